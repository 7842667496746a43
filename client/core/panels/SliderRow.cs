namespace Velmora.Client.Core;

/// <summary>A slider with its own range and a label for its value.</summary>
public sealed class SliderRow
{
    readonly Widget bar, label;
    readonly Slider slider;
    readonly float minimum, maximum, step;
    readonly Func<float, string> format;

    /// <param name="row">contains the widgets "slideBar", "fill", "knob" and "value"</param>
    /// <param name="format">formats a value for the label; a percentage by default</param>
    public SliderRow(Node row, float min = 0, float max = 1, float step = 0, Func<float, string>? format = null)
    {
        minimum = min;
        maximum = max;
        this.step = step;
        this.format = format ?? Percent;
        bar = row.Find<Widget>("slideBar");
        label = row.Find<Widget>("value");
        slider = new(bar, row.Find<Widget>("fill"), row.Find<Widget>("knob"));
        slider.Changed += _ =>
        {
            label.Text = this.format(Value);
            Changed?.Invoke(Value);
        };
    }

    public float Value
    {
        get
        {
            float value = minimum + slider.Value * (maximum - minimum);
            return step > 0 ? MathF.Round(value / step) * step : value;
        }
    }

    /// <summary>Raised when the player moves the slider.</summary>
    public event Action<float>? Changed;

    /// <summary>Shows a value without raising <see cref="Changed"/>.</summary>
    /// <param name="isUsable">whether the player can move the slider</param>
    public void Show(float value, bool isUsable = true)
    {
        slider.Set((value - minimum) / (maximum - minimum), silent: true);
        label.Text = format(Value);
        bar.Enabled = isUsable;
        bar.Alpha = isUsable ? 1 : .5f;
    }

    // The addition prevents a rounding error from showing 100 as 99.
    static string Percent(float value) => Numbers.Format((int)(value * 100 + .001f)) + "%";
}
