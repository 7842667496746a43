using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>
/// Shows the damage that the local hero has just taken, beside its bar. Hits add up until there is a
/// pause. Only damage that the hero deals flies over the battlefield.
/// </summary>
public sealed class DamageTakenLabel(Widget plate)
{
    /// <summary>Seconds for which a sum stays, for which it fades, and for which it pops up at each hit.</summary>
    const float Stay = 1.5f, Fade = .3f, Pop = .15f;

    float sum, age = Stay;
    int shown;

    /// <summary>The right edge of the plate, or that of the bar while the plate is hidden.</summary>
    public float Right => plate.Visible ? plate.Position.X + plate.Size.X * (1 - plate.Pivot.X)
        + plate.Parent!.Size.X * plate.Anchor.X : plate.Parent!.Size.X;

    public void Add(float lost)
    {
        if (age >= Stay) sum = 0;
        sum += lost;
        age = 0;
    }

    public void Update(float time)
    {
        plate.Visible = age < Stay && sum >= 1;
        if (!plate.Visible) return;
        if (shown != (int)sum) plate.Text = Numbers.Format(-(shown = (int)sum));
        plate.Alpha = Math.Min(1, (Stay - age) / Fade);
        plate.Scale = 1 + .25f * Ease.Out.Apply(Math.Max(0, 1 - age / Pop));
        age += time;
    }
}
