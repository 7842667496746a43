namespace Velmora.Client.Settings;

/// <summary>A setting that is stored on this device. Each change raises an event.</summary>
/// <param name="key">the preference key</param>
/// <param name="defaultValue">the default value</param>
/// <param name="eventName">the event that reports changes</param>
/// <param name="show">shows a value on the setting's row</param>
sealed class DeviceSetting(SettingView view, string key, float defaultValue, string eventName, Action<float> show)
{
    float Value => view.GetInternalSetting(key, defaultValue);

    public void Show() => show(Value);
    public void NotifyChanged() => view.NotifyChanged(eventName, Value);

    public void Save(float value)
    {
        view.SetInternalSetting(key, value);
        NotifyChanged();
    }
}
