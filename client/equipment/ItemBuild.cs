using System.Globalization;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Equipment;

/// <summary>
/// The items that a hero buys in matches, in order. The build is stored on the device and in the account. Matches read
/// it from the account.
/// </summary>
public sealed class ItemBuild
{
    public const int SlotCount = 12;

    readonly Preferences preferences;
    readonly HeroInfo hero;
    List<int> commodities;

    public ItemBuild(HeroInfo hero, Preferences preferences)
    {
        this.hero = hero;
        this.preferences = preferences;
        commodities = FindSaved(hero, preferences) ?? DefaultOf(hero);
        while (commodities.Count < SlotCount) commodities.Add(-1);
    }

    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// Returns the build that the player has saved for a hero; null if there is none. The build in the account has
    /// priority over the build on this device, because another device may have changed it.
    /// </summary>
    public static List<int>? FindSaved(HeroInfo hero, Preferences preferences)
    {
        if (Player.preparation.TryGetValue(hero.HeroName, out var savedText)) return Parse(savedText);
        return preferences.Has(KeyOf(hero)) ? Parse(preferences.GetText(KeyOf(hero))) : null;
    }

    public HeroInfo Hero => hero;

    /// <summary>The commodity in a slot, or -1.</summary>
    public int this[int slot] => slot >= 0 && slot < commodities.Count && commodities[slot] > 0
        ? commodities[slot] : -1;

    /// <summary>
    /// Fills a slot. After <see cref="RestoreDefault"/>, the build may have fewer slots. If the slot doesn't exist, the
    /// commodity is appended.
    /// </summary>
    public void Add(int slot, int commodity)
    {
        if (slot < commodities.Count) commodities[slot] = commodity;
        else if (commodities.Count < SlotCount) commodities.Add(commodity);
    }

    public void Replace(int slot, int commodity)
    {
        if (slot < commodities.Count) commodities[slot] = commodity;
    }

    public void Clear(int slot) => Replace(slot, -1);

    public void RestoreDefault() => commodities = DefaultOf(hero);

    public Task Save()
    {
        string text = Format(commodities);
        preferences.SetText(KeyOf(hero), text);
        if (Player.ObjectId == "") return Task.CompletedTask;
        Player.preparation[hero.HeroName] = text;
        return TapDataStorage.Instance.SetCustomData(preparation: new() { [hero.HeroName] = text });
    }

    /// <summary>
    /// Adds a build to the account for every hero that has none. Only call this after the account has been loaded,
    /// because the new builds would replace those that haven't been loaded.
    /// </summary>
    public static Task AddMissingBuilds(Preferences preferences)
    {
        var heroesWithoutBuild = GameData.Heroes.Where(hero => !Player.preparation.ContainsKey(hero.HeroName))
            .ToArray();
        foreach (var hero in heroesWithoutBuild)
        {
            bool isOnDevice = preferences.Has(KeyOf(hero));
            Player.preparation[hero.HeroName] = isOnDevice ? preferences.GetText(KeyOf(hero)) : Format(DefaultOf(hero));
        }
        var newBuilds = heroesWithoutBuild.ToDictionary(static hero => hero.HeroName,
            static hero => Player.preparation[hero.HeroName]);
        return TapDataStorage.Instance.SetCustomData(preparation: newBuilds);
    }

    static string KeyOf(HeroInfo hero) => "preparation-" + hero.HeroName;

    static unsafe List<int> DefaultOf(HeroInfo hero)
    {
        var build = new List<int>();
        if (GameData.Content.Assets.Find(hero.Prototype) is not { } prototype) return build;
        var inventory = prototype.Find<Inventory>();
        if (inventory == null) return build;
        foreach (int commodity in prototype.Open(inventory->Preset)) build.Add(commodity);
        return build;
    }

    static string Format(IEnumerable<int> commodities) =>
        string.Concat(commodities.Where(static commodity => commodity > 0)
            .Select(static commodity => "/" + commodity.ToString(CultureInfo.InvariantCulture)));

    static List<int> Parse(string text)
    {
        var numbers = text.Split('/').Select(static part =>
            int.TryParse(part, CultureInfo.InvariantCulture, out int commodity) ? commodity : 0);
        return [.. numbers.Where(static commodity => commodity > 0).Take(SlotCount)];
    }
}
