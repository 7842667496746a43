namespace Velmora.Client.Settings;

/// <summary>A setting that this device remembers. Who needs it hears of each change.</summary>
/// <param name="key">under this name</param>
/// <param name="first">holds until the player chooses</param>
/// <param name="name">the event that tells it</param>
/// <param name="show">puts a value on its row</param>
sealed class Choice(SettingView view, string key, float first, string name, Action<float> show)
{
    float Value => view.GetInternalSetting(key, first);

    public void Show() => show(Value);
    public void Tell() => view.Tell(name, Value);

    public void Keep(float value)
    {
        view.SetInternalSetting(key, value);
        Tell();
    }
}
