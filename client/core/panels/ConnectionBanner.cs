namespace Velmora.Client.Core;

/// <summary>
/// A small banner in every scene while the client is offline, waits for a turn to sign in, or can't save what the
/// player does.
/// </summary>
public sealed class ConnectionBanner : Component
{
    /// <summary>Default distance from the top of the screen, below the clock of a match.</summary>
    public const float DefaultTop = 100;

    /// <summary>
    /// Seconds for which the banner says that this device's settings can't be saved. It then disappears, because the
    /// player can continue without them.
    /// </summary>
    const float SettingsWarningSeconds = 10;

    /// <summary>
    /// Seconds for which the settings couldn't be saved. They count on in the next scene, so that the warning doesn't
    /// appear again.
    /// </summary>
    static readonly PerGame<float> secondsWithUnsavedSettings = new();

    /// <summary>Distance from the top of the screen. A screen may choose a better one.</summary>
    public float Top { get; set; } = DefaultTop;

    Widget band = null!;
    string offlineText = "";

    static bool HasUnsavedSettings => secondsWithUnsavedSettings.Value is > 0 and < SettingsWarningSeconds;

    /// <summary>Adds the banner to all open scenes, and to each scene that opens later.</summary>
    public static void ShowIn(App app)
    {
        Cloud.Connectivity.Watch(app);
        app.Scenes.Changed += Show;
        Show();

        void Show()
        {
            foreach (var scene in app.Scenes.All)
                if (scene.Root.GetComponent<ConnectionBanner>() == null) scene.Root.Attach(new ConnectionBanner());
        }
    }

    protected override void OnCreate()
    {
        band = (Widget)Scene.Root.Add(App.Screens.BuildPart("dialogs", "lineBand"));
        offlineText = band.Text;
        band.Anchor = band.Pivot = new(.5f, 0);
        band.Position = default;
    }

    protected override void OnUpdate(float time)
    {
        bool isInFront = App.Scenes.All[^1] == Scene;
        if (isInFront) CountUnsavedSettings(time);
        var connectivity = Cloud.Connectivity;
        band.Visible = isInFront && (connectivity.IsOffline || connectivity.IsInLoginQueue
            || connectivity.IsUnableToSave || HasUnsavedSettings || Cloud.IsSaveDamaged);
        if (!band.Visible) return;
        band.Position.Y = Top;
        band.Text = ChooseText();
        band.MoveToFront();
    }

    void CountUnsavedSettings(float time) => secondsWithUnsavedSettings.Value =
        App.Preferences.SaveError == null ? 0 : secondsWithUnsavedSettings.Value + time;

    string ChooseText()
    {
        if (Cloud.IsSaveDamaged) return MenuManager.Localization("你的存档损坏了，请重新打开游戏");
        int pendingCount = Outbox.Instance.PendingChanges.Count;
        if (Cloud.Connectivity.IsInLoginQueue) return MenuManager.Localization("现在人很多，马上轮到你");
        if (Cloud.Connectivity.BlockedPort is { } port)
            return string.Format(MenuManager.Localization("UDP端口{0}不通，进不了对局"), port);
        if (!Cloud.Connectivity.IsOffline)
            return MenuManager.Localization(HasUnsavedSettings || Cloud.HasOwnServer
                ? ErrorTexts.UnusableFiles : ErrorTexts.ServerBusy);
        if (pendingCount == 0) return offlineText;
        return string.Format(MenuManager.Localization("连上服务器后送出：{0}"), pendingCount);
    }
}
