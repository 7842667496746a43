using Velmora.Client.Heroes;
using Velmora.Client.History;
using Velmora.Client.Settings;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The settings of a practice match: what is visible, what helps the player, and what the hero gets.</summary>
public sealed partial class Setting : Component
{
    const int NearestCamera = 7, FarthestCamera = 14;
    static readonly Color onColour = new(1, 1, 1), offColour = new(241, 230, 189);

    public readonly SettingInfo settingInfo = new();
    Node panel = null!;
    SliderRow musicSlider = null!, soundSlider = null!;

    static readonly SingletonComponent<Setting> instance = new();
    public static Setting? Instance { get => instance.Value; private set => instance.Value = value; }

    protected override void OnCreate()
    {
        Instance = this;
        var practice = Scene.Root.Find("PracticeSettingView");
        panel = practice.Find("practiceContent");
        panel.Visible = false;
        (string Button, Action Act)[] buttons =
        [
            ("practiceBtn", ChangeActive), ("practiceClose", ChangeActive),
            ("showHud", ChangeHUDToggle), ("showHealth", ChangeHealthToggle),
            ("showSkillIndicator", ChangeSkillIndicatorToggle), ("showController", ChangeControllerToggle),
            ("showPlayer", ChangeShowPlayerToggle), ("showMinion", ChangeMinionToggle),
            ("invincible", ChangeInvincibleToggle), ("cooling", ChangeCoolingToggle),
            ("aiDisable", ChangeAiDisableToggle), ("exchange", OnExchange),
            ("levelUp", OnLevelUp), ("resetLevel", OnResetLevel), ("addCoins", OnAddCoins),
        ];
        foreach (var (button, act) in buttons) practice.Find<Widget>(button).Clicked += act;
        practice.Find("practiceClose").Attach(new KeyShortcut());
        var camera = new SliderRow(panel.Find("cameraSize"), NearestCamera, FarthestCamera,
            format: static size => Numbers.Format((int)size));
        camera.Show(NearestCamera);
        camera.Changed += OnChangeCameraSize;
        musicSlider = new(panel.Find("practiceMusic"));
        musicSlider.Changed += OnChangeMusic;
        soundSlider = new(panel.Find("practiceSound"));
        soundSlider.Changed += OnChangeSound;
        CreateFollowPanel();
    }

    /// <summary>Opens or closes the settings.</summary>
    public void ChangeActive()
    {
        panel.Visible = !panel.Visible;
        if (!panel.Visible)
        {
            GUISoundManager.Instance?.PlayBackReturnSound();
            return;
        }
        musicSlider.Show(SettingView.GetMusicVolume(App));
        soundSlider.Show(SettingView.GetSoundVolume(App));
    }

    void DispatchEvent(string name, object? data = null) =>
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, data), this);

    // ---- view and sound

    public void OnChangeCameraSize(float size)
    {
        if (TopDownCameraController.Instance is { } camera) camera.ExtraSize = size - NearestCamera;
    }

    public void OnChangeMusic(float value)
    {
        SettingView.SaveMusicVolume(App, value);
        DispatchEvent(EventTypeName.MUSIC_VALUE_SLIDER, new FloatData(value));
    }

    public void OnChangeSound(float value)
    {
        SettingView.SaveSoundVolume(App, value);
        App.Sound.Volume = value;
    }

    /// <summary>Toggles a setting, shows it on its button, and sends its events.</summary>
    bool ToggleSetting(ref bool isOn, string button, params ReadOnlySpan<string> eventNames)
    {
        isOn = !isOn;
        var buttonWidget = panel.Find<Widget>(button);
        buttonWidget.Look = isOn ? "plaque_on" : "plaque";
        buttonWidget.Style = buttonWidget.Style with { Colour = isOn ? onColour : offColour };
        var data = new BoolData(isOn);
        foreach (string name in eventNames) DispatchEvent(name, data);
        return isOn;
    }

    public void ChangeHUDToggle()
    {
        bool isShown = ToggleSetting(ref settingInfo.isShowHud, "showHud", EventTypeName.HUD_TOGGLE);
        // "canvas" contains panels and controls. "Canvas" is the whole interface, with the bars above the units.
        Node.Find("canvas").Visible = isShown;
    }

    public void ChangeHealthToggle() => ToggleSetting(ref settingInfo.isShowHealth, "showHealth");
    public void ChangeShowPlayerToggle() => ToggleSetting(ref settingInfo.isShowPlayer, "showPlayer");
    public void ChangeSkillIndicatorToggle() =>
        ToggleSetting(ref settingInfo.isShowSkillIndicator, "showSkillIndicator", EventTypeName.SKILL_INDICATOR_TOGGLE);
    public void ChangeControllerToggle() =>
        ToggleSetting(ref settingInfo.isShowController, "showController", EventTypeName.CONTROLLER_TOGGLE,
            EventTypeName.CONTROLLER_TOGGLE_FX);

    /// <summary>
    /// Turns minions on or off. Changes the configuration directly, because all frames share it and a practice match
    /// has no other players. A recording doesn't contain this change.
    /// </summary>
    public void ChangeMinionToggle()
    {
        bool isShown = ToggleSetting(ref settingInfo.isShowMinion, "showMinion");
        if (MatchSimulation.Session is not { } match) return;
        match.Predicted.Config.IsSpawnMinion = isShown;
        ReplayDataManager.Discard(match);
    }

    // ---- help for the player, which needs commands to the simulation

    public void ChangeInvincibleToggle() =>
        ToggleSetting(ref settingInfo.isInvincible, "invincible", EventTypeName.INVINCIBLE_TOGGLE);

    /// <summary>Turns the cooldowns of skills off or on.</summary>
    public void ChangeCoolingToggle() => ToggleSetting(ref settingInfo.isCooling, "cooling", EventTypeName.COOLING);

    /// <summary>Makes bots stand still, or lets them play.</summary>
    public void ChangeAiDisableToggle() =>
        ToggleSetting(ref settingInfo.isAiDisable, "aiDisable", EventTypeName.AI_DISABLE_TOGGLE);

    public void OnLevelUp() => DispatchEvent(EventTypeName.LEVEL_UP);
    public void OnResetLevel() => DispatchEvent(EventTypeName.RESET_LEVEL);
    public void OnAddCoins() => DispatchEvent(EventTypeName.ADD_COINS);

    /// <summary>Lets the player choose another hero, which starts at the team's base.</summary>
    public void OnExchange()
    {
        var selection = SelectionHero.GetOrCreate(Scene, hero =>
        {
            var records = MenuManager.Instance?.Records ?? new(MatchSimulation.Session!, App.Preferences);
            records.SwitchHero(hero.Index);
            ChangeActive();
        });
        selection.ChangeActive();
    }
}
