namespace Velmora.Client.Core;

/// <summary>A slider with a range of its own, and its value in words beside it.</summary>
public sealed class SliderRow
{
    readonly Widget bar, label;
    readonly Slider slider;
    readonly float least, most, step;
    readonly Func<float, string> say;

    /// <param name="row">has the widgets "slideBar", "fill", "knob" and "value"</param>
    /// <param name="say">the words for a value; usually its percentage</param>
    public SliderRow(Node row, float least = 0, float most = 1, float step = 0, Func<float, string>? say = null)
    {
        (this.least, this.most, this.step) = (least, most, step);
        this.say = say ?? Percent;
        (bar, label) = (row.Find<Widget>("slideBar"), row.Find<Widget>("value"));
        slider = new(bar, row.Find<Widget>("fill"), row.Find<Widget>("knob"));
        slider.Changed += _ =>
        {
            label.Text = this.say(Value);
            Changed?.Invoke(Value);
        };
    }

    public float Value
    {
        get
        {
            float value = least + slider.Value * (most - least);
            return step > 0 ? MathF.Round(value / step) * step : value;
        }
    }

    /// <summary>The player has moved it.</summary>
    public event Action<float>? Changed;

    /// <summary>Shows a value, and whether it can be moved, without telling anybody.</summary>
    public void Show(float value, bool isUsable = true)
    {
        slider.Set((value - least) / (most - least), silent: true);
        label.Text = say(Value);
        (bar.Enabled, bar.Alpha) = (isUsable, isUsable ? 1 : .5f);
    }

    // The hair more keeps 100 from being written as 99.
    static string Percent(float value) => Numbers.Of((int)(value * 100 + .001f)) + "%";
}
