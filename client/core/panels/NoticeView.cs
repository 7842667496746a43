namespace Velmora.Client.Core;

/// <summary>
/// The news, shown once on each device. New players don't see it automatically, because they start with the tutorial.
/// </summary>
public sealed class NoticeView : Component
{
    internal const string Key = "last-readNotice_1_3_0";            // a new notice needs a new key

    public required Node Popup { get; init; }

    /// <summary>Whether the player has seen the news on this device.</summary>
    public bool readNotice_1_3_0
    {
        get => App.Preferences.Has(Key) && App.Preferences.GetInt(Key) == 1;
        set => App.Preferences.SetInt(Key, value ? 1 : 0);
    }

    protected override void OnStart() => _ = Cloud.RunAndLogErrors(ShowOnce);

    /// <summary>
    /// Shows the news once. Waits for the player's account, which says whether the tutorial is complete.
    /// </summary>
    async Task ShowOnce()
    {
        await LoginManager.PlayerLoaded;
        if (IsDestroyed) return;
        if (!UserManager.Instance.isCompletedNoviceGuidance) readNotice_1_3_0 = true;
        else if (!readNotice_1_3_0) Popup.Visible = true;
    }

    public void ShowNotice() => Popup.Visible = true;

    public void ClosePopup()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        readNotice_1_3_0 = true;
        Popup.Visible = false;
    }
}
