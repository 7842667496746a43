namespace Velmora.Screen.Nodes;

/// <summary>A switch made of two widgets: a tap on the first one changes the state, the second one shows it.</summary>
public sealed class Toggle
{
    readonly Widget indicator;
    readonly string onLook, offLook;

    public Toggle(Widget tapTarget, Widget indicator, bool isOn = false, string onLook = "toggle_on",
        string offLook = "toggle_off")
    {
        this.indicator = indicator;
        this.onLook = onLook;
        this.offLook = offLook;
        tapTarget.Clicked += () => Set(!IsOn);
        Set(isOn, silent: true);
    }

    public bool IsOn { get; private set; }
    public event Action<bool>? Changed;

    /// <param name="silent">shows the value without raising <see cref="Changed"/></param>
    public void Set(bool value, bool silent = false)
    {
        indicator.Look = value ? onLook : offLook;
        if (value == IsOn) return;
        IsOn = value;
        if (!silent) Changed?.Invoke(value);
    }
}
