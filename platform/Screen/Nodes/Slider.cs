/*
 * Keeps a value, the knob's position and the fill's width in step: touches on the bar and calls
 * from code both go through Set, which limits the value, lays out the widgets and then reports a
 * change.
 */
namespace Velmora.Screen.Nodes;

/// <summary>A slider for a value from 0 to 1: a knob on a bar that is filled up to the knob.</summary>
public sealed class Slider
{
    readonly Widget bar, fill, knob;

    public Slider(Widget bar, Widget fill, Widget knob, float value = 1)
    {
        this.bar = bar;
        this.fill = fill;
        this.knob = knob;
        bar.TakesTouches = true;
        knob.TakesTouches = fill.TakesTouches = false;
        bar.Touched += touch =>
        {
            // Taking off half the knob centres it under the finger: on a bar of 200 with a knob of
            // 20, 100 gives (100 - 10) / 180 = 0.5.
            if (touch.Phase is TouchPhase.Down or TouchPhase.Move && bar.IsActive)
                Set(((touch.Position.X - bar.Bounds.X) / bar.TotalScale - knob.Size.X / 2) / TrackLength);
        };
        foreach (var widget in (ReadOnlySpan<Widget>)[fill, knob])
        {
            widget.Anchor = new(0, widget.Anchor.Y);
            widget.Pivot = new(0, widget.Pivot.Y);
            widget.Position = new(0, widget.Position.Y);
        }
        Set(value, silent: true);
    }

    float TrackLength => bar.Size.X - knob.Size.X;

    public float Value { get; private set; }
    public event Action<float>? Changed;

    /// <param name="silent">shows the value without raising <see cref="Changed"/></param>
    public void Set(float value, bool silent = false)
    {
        // Clamp lets NaN through, which 0 / 0 gives if bar and knob are equally wide.
        value = float.IsNaN(value) ? 0 : Math.Clamp(value, 0, 1);
        knob.Position.X = value * TrackLength;
        fill.Size.X = knob.Position.X + knob.Size.X / 2;
        // Returns only after the layout, so an initial 0, equal to the default Value, still places
        // the widgets.
        if (value == Value) return;
        Value = value;
        if (!silent) Changed?.Invoke(value);
    }
}
