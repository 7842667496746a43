namespace Velmora.Screen.Nodes;

/// <summary>A switch made of two widgets: a tap on the first one changes the state, the second one shows it.</summary>
public sealed class Toggle
{
    readonly Widget indicator;
    readonly string on, off;

    public Toggle(Widget touch, Widget indicator, bool isOn = false, string on = "toggle_on", string off = "toggle_off")
    {
        this.indicator = indicator;
        this.on = on;
        this.off = off;
        touch.Clicked += () => Set(!IsOn);
        Set(isOn, silent: true);
    }

    public bool IsOn { get; private set; }
    public event Action<bool>? Changed;

    /// <param name="silent">shows the value without raising <see cref="Changed"/></param>
    public void Set(bool value, bool silent = false)
    {
        indicator.Look = value ? on : off;
        if (value == IsOn) return;
        IsOn = value;
        if (!silent) Changed?.Invoke(value);
    }
}
