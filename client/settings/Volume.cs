using Velmora.Screen.Storage;

namespace Velmora.Client.Settings;

/// <summary>
/// A volume with a slider and a switch. If the volume is switched off, the slider moves to 0, but the stored volume
/// stays for the next time.
/// </summary>
sealed class Volume
{
    readonly SettingView view;
    readonly string key, switchKey;
    readonly Action<float> apply;
    readonly SliderRow slider;
    readonly Toggle toggle;

    /// <param name="apply">receives the current volume</param>
    public Volume(SettingView view, Node row, string key, string switchKey, Action<float> apply)
    {
        this.view = view;
        this.key = key;
        this.switchKey = switchKey;
        this.apply = apply;
        slider = new(row);
        slider.Changed += value =>
        {
            view.SetInternalSetting(key, value);
            if (IsOn) apply(value);
        };
        toggle = new(row.Find<Widget>("toggle"), row.Find<Widget>("switch"));
        toggle.Changed += on =>
        {
            view.App.Preferences.SetInt(switchKey, on ? 1 : 0);
            slider.Show(Value, on);
            ApplyValue();
        };
    }

    bool IsOn => view.App.Preferences.GetInt(switchKey, 1) == 1;
    float Value => Load(view.App.Preferences, key, switchKey);

    /// <summary>Returns a stored volume; 0 if it is switched off.</summary>
    public static float Load(Preferences preferences, string key, string switchKey) =>
        preferences.GetInt(switchKey, 1) == 1 ? preferences.GetFloat(key, 1) : 0;

    /// <summary>
    /// Stores a volume for screens that have a slider but no switch. Also switches the volume on, because players who
    /// move the slider want to hear the sound.
    /// </summary>
    public static void Save(Preferences preferences, string key, string switchKey, float value)
    {
        preferences.SetFloat(key, value);
        preferences.SetInt(switchKey, 1);
    }

    public void ApplyValue() => apply(Value);

    public void Show()
    {
        slider.Show(Value, IsOn);
        toggle.Set(IsOn, silent: true);
    }
}
