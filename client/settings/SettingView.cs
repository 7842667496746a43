namespace Velmora.Client.Settings;

/// <summary>
/// The panel with the player's settings, in the menu and in a match. Changes apply at once and are stored on this
/// device. A switch with the name of a field in <see cref="PlayerSettings"/> is stored on the server instead, for all
/// devices of the player.
/// </summary>
public class SettingView(string table)
    : Panel(table, "SettingView", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    /// <summary>The preferences that store the volumes.</summary>
    public const string SoundValue = "LAST-SOUND-VALUE", MusicValue = "LAST-MUSIC-VALUE";
    const string SoundSwitch = "last-soundToggleEnable", MusicSwitch = "last-musicToggleEnable";

    /// <summary>The area next to the panel. A tap on it closes the panel.</summary>
    [Id] readonly Widget beside = null!;

    /// <summary>The buttons that open the first and the second community page.</summary>
    [Id] readonly Widget community = null!, group = null!;
    [Id] readonly Widget layoutBtn = null!, version = null!;
    [Id] readonly Node settingContent = null!;
    Volume[] volumes = [];
    DeviceSetting[] deviceSettings = [];

    static TapDataStorage Store => TapDataStorage.Instance;

    public SettingView() : this("settings") { }

    protected override void OnCreate()
    {
        // The screen's table also contains windows that open separately from the settings.
        foreach (var window in Widgets.Children.Where(child => child != settingContent).ToArray())
            Scene.Root.Add(window);
        beside.Clicked += Close;
        layoutBtn.Clicked += Close;
        BindCommunityButton(community, DiscordLink, 0);
        BindCommunityButton(group, QQLink, 1);
        volumes =
        [
            new(this, Widgets.Find("music"), MusicValue, MusicSwitch,
                value => NotifyChanged(EventTypeName.MUSIC_VALUE_SLIDER, value)),
            new(this, Widgets.Find("sound"), SoundValue, SoundSwitch, value => App.Sound.Volume = value),
        ];
        deviceSettings =
        [
            AddSwitch("portraitLock", "LAST-PORTRAIT-LOCK", 0, EventTypeName.CHANGE_PORTRAIT_LOCK),
            AddChoice(["attackPercent", "attackValue"], "LAST-AUTO-ATTACK-MODE", 2,
                EventTypeName.CHANGE_AUTO_ATTACK_MODE, firstValue: 1),
            AddSwitch("attackIndicator", "LAST-ATTACK-INDICATOR", 1, EventTypeName.CHANGE_ATTACK_INDICATOR),
            AddChoice(["stickFree", "stickHalf", "stickFixed"], "LAST-ANALOG-MODE-VALUE", 0,
                EventTypeName.CHANGE_ANALOG_MODE),
            AddSwitch("attackFixed", "LAST-ATTACK-FIXED", 1, EventTypeName.CHANGE_ATTACK_FIXED, offValue: 2),
            AddSlider("drag", "LAST_DRAG_FIELD_SENSITIVITY", 1, EventTypeName.CHANGE_DRAG_FIELD_SENSITIVITY,
                maxValue: 2),
        ];
        foreach (var fieldInfo in typeof(PlayerSettings).GetFields())
        {
            if (fieldInfo.FieldType != typeof(bool) || Widgets.FindOrNull(fieldInfo.Name) is not { } row) continue;
            row.Attach(new AccountSwitch("switch", () => fieldInfo.GetValue(Store.GetOwn<PlayerSettings>()) is true,
                isOn => Store.SaveFields<PlayerSettings>(new() { [fieldInfo.Name] = isOn })));
        }
    }

    // ---- the kinds of rows

    DeviceSetting AddSwitch(string row, string key, float defaultValue, string eventName, float offValue = 0)
    {
        var toggle = new Toggle(Widgets.Find<Widget>(row), Widgets.Find(row).Find<Widget>("switch"));
        var setting = new DeviceSetting(this, key, defaultValue, eventName,
            value => toggle.Set(value == 1, silent: true));
        toggle.Changed += on => setting.Save(on ? 1 : offValue);
        return setting;
    }

    /// <param name="firstValue">the value of the first button</param>
    DeviceSetting AddChoice(string[] buttons, string key, int defaultValue, string eventName, int firstValue = 0)
    {
        var tabs = new Tabs([.. buttons.Select(Widgets.Find<Widget>)], defaultValue - firstValue);
        var setting = new DeviceSetting(this, key, defaultValue, eventName,
            value => tabs.Select((int)value - firstValue, silent: true));
        tabs.Changed += button => setting.Save(button + firstValue);
        return setting;
    }

    DeviceSetting AddSlider(string row, string key, float defaultValue, string eventName, float maxValue)
    {
        var slider = new SliderRow(Widgets.Find(row), max: maxValue);
        var setting = new DeviceSetting(this, key, defaultValue, eventName, value => slider.Show(value));
        slider.Changed += setting.Save;
        return setting;
    }

    // ---- stored values

    public float GetInternalSetting(string key, float defaultValue) => App.Preferences.GetFloat(key, defaultValue);
    public void SetInternalSetting(string key, float value) => App.Preferences.SetFloat(key, value);

    internal void NotifyChanged(string eventName, float value) =>
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(eventName, new FloatData(value)), this);

    /// <summary>Returns the sound volume on this device, even if no settings panel exists.</summary>
    public static float GetSoundVolume(App app) => Volume.Load(app.Preferences, SoundValue, SoundSwitch);
    public static float GetMusicVolume(App app) => Volume.Load(app.Preferences, MusicValue, MusicSwitch);
    public static void SaveSoundVolume(App app, float value) =>
        Volume.Save(app.Preferences, SoundValue, SoundSwitch, value);
    public static void SaveMusicVolume(App app, float value) =>
        Volume.Save(app.Preferences, MusicValue, MusicSwitch, value);

    /// <summary>Raises the events for all settings, so that a new match receives their values.</summary>
    public void Init()
    {
        foreach (var volume in volumes) volume.ApplyValue();
        foreach (var setting in deviceSettings) setting.NotifyChanged();
    }

    public override void Open()
    {
        foreach (var volume in volumes) volume.Show();
        foreach (var setting in deviceSettings) setting.Show();
        // Other players can search for this ID.
        version.Text = $"v{MenuManager.matchVersion}   ID {UserManager.Instance.ShortId}";
        base.Open();
        Widgets.MoveToFront();                  // also above the tutorial
    }

    // ---- community pages

    void BindCommunityButton(Widget button, Action openPage, int pageIndex)
    {
        button.Visible = pageIndex < Cloud.Edition.CommunityPages.Length;
        button.Clicked += openPage;
    }

    /// <summary>Opens the first community page, and removes the red dot from the buttons that lead there.</summary>
    public void DiscordLink()
    {
        OpenPage(0);
        Scene.Root.GetComponentInChildren<Lobby.PlayerSummary>()?.JoinDiscord();
    }

    /// <summary>Opens the second community page.</summary>
    public void QQLink() => OpenPage(1);

    void OpenPage(int page) => App.OpenWebPage(Cloud.Edition.CommunityPages[page]);
}
