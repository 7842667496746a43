namespace Velmora.Client.Settings;

/// <summary>
/// The player's settings, in the menu and in a match. A choice works at once and is remembered by this device;
/// <see cref="Init"/> tells all of them again to those who listen in a new match.
/// </summary>
/// <param name="screen">the table of its panel</param>
/// <param name="opener">the button that opens and closes it</param>
public sealed class SettingView(string screen, Widget opener) : Component
{
    public const string SoundValue = "LAST-SOUND-VALUE", MusicValue = "LAST-MUSIC-VALUE";
    const string SoundEnable = "last-soundToggleEnable", MusicEnable = "last-musicToggleEnable", PortraitLock = "LAST-PORTRAIT-LOCK",
        AutoAttackMode = "LAST-AUTO-ATTACK-MODE", AttackIndicator = "LAST-ATTACK-INDICATOR", Analog = "LAST-ANALOG-MODE-VALUE",
        AttackFixed = "LAST-ATTACK-FIXED", DragSensitivity = "LAST_DRAG_FIELD_SENSITIVITY";

    /// <summary>Leaves a match that one only watches; null where nothing can be left so.</summary>
    public Action? Leave { get; init; }

    Node content = null!;
    SliderRow soundSlider = null!, musicSlider = null!, dragSlider = null!;
    Toggle soundToggle = null!, musicToggle = null!, portraitLock = null!, attackIndicator = null!, attackFixed = null!;
    Tabs analogMode = null!, autoAttack = null!;

    protected override void OnCreate()
    {
        content = Scene.Root.Add(App.Screens.Build(screen)).Find("settingContent");
        content.Visible = false;
        opener.Clicked += ChangeActive;
        // What leads on from here closes it, too.
        foreach (string way in (string[])["close", "beside", "layoutBtn", "surrenderBtn"])
            if (content.Seek(way) is Widget button) button.Clicked += ChangeActive;
        if (content.Seek("disconnectBtn") is Widget leave)
        {
            leave.Visible = Leave != null;
            leave.Clicked += () => Leave?.Invoke();
            foreach (string own in (string[])["layoutBtn", "surrenderBtn"]) content.Find(own).Visible = !leave.Visible;
        }
        content.Find<Widget>("version").Text = "v" + typeof(SettingView).Assembly.GetName().Version!.ToString(3);
        Link("community", DiscordLink, 0);
        Link("group", QQLink, 1);

        (soundSlider, musicSlider, dragSlider) = (new(content.Find("sound")), new(content.Find("music")), new(content.Find("drag"), most: 2));
        soundSlider.Changed += OnChangeSFXVolume;
        musicSlider.Changed += OnChangeMusicVolume;
        dragSlider.Changed += OnChangeDragFieldSensitivity;
        soundToggle = Switch("sound", "toggle", OnToggleSound);
        musicToggle = Switch("music", "toggle", OnToggleMusic);
        portraitLock = Switch("portraitLock", "portraitLock", OnChangePortraitLock);
        attackIndicator = Switch("attackIndicator", "attackIndicator", OnChangeAttackIndicator);
        attackFixed = Switch("attackFixed", "attackFixed", OnChangeAttackFixed);
        analogMode = new([content.Find<Widget>("stickFree"), content.Find<Widget>("stickHalf"), content.Find<Widget>("stickFixed")]);
        analogMode.Changed += ChooseAnalogMode;
        autoAttack = new([content.Find<Widget>("attackPercent"), content.Find<Widget>("attackValue")], 1);
        autoAttack.Changed += ChooseAutoAttack;
    }

    Toggle Switch(string row, string touch, Action<bool> changed)
    {
        var toggle = new Toggle(content.Find(row).Find<Widget>(touch), content.Find(row).Find<Widget>("switch"));
        toggle.Changed += changed;
        return toggle;
    }

    void Link(string id, Action open, int page)
    {
        var button = content.Find<Widget>(id);
        button.Visible = page < Cloud.Edition.CommunityPages.Length;
        button.Clicked += open;
    }

    // ---- what is remembered

    public float GetInternalSetting(string key, float other) => App.Preferences.GetFloat(key, other);
    public void SetInternalSetting(string key, float value) => App.Preferences.SetFloat(key, value);

    bool IsSoundOn => App.Preferences.GetInt(SoundEnable, 1) == 1;
    bool IsMusicOn => App.Preferences.GetInt(MusicEnable, 1) == 1;
    float Sound => IsSoundOn ? GetInternalSetting(SoundValue, 1) : 0;
    float Music => IsMusicOn ? GetInternalSetting(MusicValue, 1) : 0;

    void Tell(string name, float value) => ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, new FloatData(value)), this);

    void Keep(string key, float value, string name)
    {
        SetInternalSetting(key, value);
        Tell(name, value);
    }

    public void Init()
    {
        Tell(EventTypeName.MUSIC_VALUE_SLIDER, Music);
        App.Sound.Volume = Sound;
        OnChangePortraitLock(GetInternalSetting(PortraitLock, 0) == 1);
        ChooseAutoAttack((int)GetInternalSetting(AutoAttackMode, 2) - 1);
        OnChangeAttackIndicator(GetInternalSetting(AttackIndicator, 1) == 1);
        ChooseAnalogMode((int)GetInternalSetting(Analog, 0));
        OnChangeAttackFixed(GetInternalSetting(AttackFixed, 1) == 1);
        OnChangeDragFieldSensitivity(GetInternalSetting(DragSensitivity, 1));
        App.Soon.Panel(content);
    }

    // ---- the panel

    public void ChangeActive()
    {
        content.Visible = !content.Visible;
        if (!content.Visible) { GUISoundManager.Instance?.PlayBackReturnSound(); return; }
        GUISoundManager.Instance?.PlayCommonButtonClick();
        content.Parent!.ToFront();
        Show();
        var panel = content.Find("SettingView");
        App.Tweens.Run(panel, .2f, t => panel.Alpha = t);
    }

    void Show()
    {
        soundSlider.Show(Sound, IsSoundOn);
        musicSlider.Show(Music, IsMusicOn);
        dragSlider.Show(GetInternalSetting(DragSensitivity, 1));
        soundToggle.Set(IsSoundOn, silent: true);
        musicToggle.Set(IsMusicOn, silent: true);
        portraitLock.Set(GetInternalSetting(PortraitLock, 0) == 1, silent: true);
        attackIndicator.Set(GetInternalSetting(AttackIndicator, 1) == 1, silent: true);
        attackFixed.Set(GetInternalSetting(AttackFixed, 1) == 1, silent: true);
        analogMode.Choose((int)GetInternalSetting(Analog, 0), silent: true);
        autoAttack.Choose((int)GetInternalSetting(AutoAttackMode, 2) - 1, silent: true);
    }

    public void OnToggleSound(bool on)
    {
        App.Preferences.SetInt(SoundEnable, on ? 1 : 0);
        App.Sound.Volume = Sound;
        soundSlider.Show(Sound, on);
        if (on) GUISoundManager.Instance?.PlayCommonButtonClick();
    }

    public void OnToggleMusic(bool on)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        App.Preferences.SetInt(MusicEnable, on ? 1 : 0);
        musicSlider.Show(Music, on);
        Tell(EventTypeName.MUSIC_VALUE_SLIDER, Music);
    }

    public void OnChangeSFXVolume(float value)
    {
        SetInternalSetting(SoundValue, value);
        App.Sound.Volume = Sound;
    }

    public void OnChangeMusicVolume(float value)
    {
        SetInternalSetting(MusicValue, value);
        if (IsMusicOn) Tell(EventTypeName.MUSIC_VALUE_SLIDER, value);
    }

    public void OnChangeDragFieldSensitivity(float value) => Keep(DragSensitivity, value, EventTypeName.CHANGE_DRAG_FIELD_SENSITIVITY);
    public void OnChangePortraitLock(bool on) => Keep(PortraitLock, on ? 1 : 0, EventTypeName.CHANGE_PORTRAIT_LOCK);
    public void OnChangeAttackIndicator(bool on) => Keep(AttackIndicator, on ? 1 : 0, EventTypeName.CHANGE_ATTACK_INDICATOR);
    public void OnChangeAttackFixed(bool on) => Keep(AttackFixed, on ? 1 : 2, EventTypeName.CHANGE_ATTACK_FIXED);

    /// <param name="choice">0: the lowest share of health first; 1: the lowest health</param>
    void ChooseAutoAttack(int choice) => Keep(AutoAttackMode, choice + 1, EventTypeName.CHANGE_AUTO_ATTACK_MODE);

    void ChooseAnalogMode(int mode) => Keep(Analog, mode, EventTypeName.CHANGE_ANALOG_MODE);

    public void DiscordLink() => OpenPage(0);
    public void QQLink() => OpenPage(1);

    void OpenPage(int page)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        App.Browse(Cloud.Edition.CommunityPages[page]);
    }
}
