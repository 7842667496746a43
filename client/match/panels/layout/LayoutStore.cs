using Velmora.Screen.Storage;

namespace Velmora.Client.Match;

/// <summary>
/// Stores layouts on this device. If the player is signed in, it also stores them with the account, for the player's
/// other devices.
/// </summary>
sealed class LayoutStore(Preferences preferences)
{
    public const string CurrentKey = "LAST-CUSTOM-LAYOUT-DATA-V2", DefaultKey = "LAST-CUSTOM-LAYOUT-INITIAL-DATA-V2";

    /// <summary>
    /// Exists if the player has chosen the current layout before the account was loaded. The value is the account ID if
    /// it was known, otherwise empty.
    /// </summary>
    const string UnsentChoiceKey = "LAST-CUSTOM-LAYOUT-UNSENT";

    static Dictionary<string, string> AccountLayouts => UserManager.Instance.customLayout;

    /// <summary>Whether the account's layouts are loaded. Until then, nothing may overwrite them.</summary>
    public bool IsSignedIn { get; private set; }

    public bool Has(string key) => preferences.Has(key) || IsSignedIn && AccountLayouts.ContainsKey(key);

    public string? Read(string key)
    {
        if (IsSignedIn && AccountLayouts.TryGetValue(key, out var record)) return record;
        return preferences.Has(key) ? preferences.GetText(key) : null;
    }

    public void Save(string key, string record)
    {
        preferences.SetText(key, record);
        if (!IsSignedIn) return;
        AccountLayouts[key] = record;
        Upload(key);
    }

    /// <summary>Saves the layout that the player has chosen.</summary>
    public void SaveChoice(string record)
    {
        Save(CurrentKey, record);
        if (!IsSignedIn) preferences.SetText(UnsentChoiceKey, UserManager.Instance.ObjectId);
    }

    /// <summary>
    /// Uploads the layouts that the account lacks, and the player's latest choice. Layouts that are saved later are
    /// uploaded, too.
    /// </summary>
    public void SignIn()
    {
        IsSignedIn = true;
        if (preferences.Has(UnsentChoiceKey))
        {
            string account = preferences.GetText(UnsentChoiceKey);
            if (account == "" || account == UserManager.Instance.ObjectId)
                Save(CurrentKey, preferences.GetText(CurrentKey));
            preferences.Delete(UnsentChoiceKey);
        }
        foreach (string key in (string[])[CurrentKey, DefaultKey])
        {
            if (!preferences.Has(key)) continue;
            bool isMissing = AccountLayouts.TryAdd(key, preferences.GetText(key));
            if (isMissing) Upload(key);
        }
    }

    static void Upload(string key) =>
        _ = TapDataStorage.Instance.SetCustomData(customLayout: new() { [key] = AccountLayouts[key] });
}
