using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>
/// Shows the damage that the local hero has just taken, beside its bar. Hits are added up until there is a
/// pause. Damage that the hero deals is shown by <see cref="FloatingNumbers"/>.
/// </summary>
public sealed class DamageTakenLabel(Widget plate)
{
    /// <summary>Seconds after the last hit until the sum disappears, and for which it fades and pops up.</summary>
    const float Stay = 1.5f, Fade = .3f, Pop = .15f;

    float sum, age = Stay;
    int shown;

    /// <summary>The right edge of the plate, or the right edge of the bar while the plate is hidden.</summary>
    public float Right
    {
        get
        {
            float barWidth = plate.Parent!.Size.X;
            if (!plate.Visible) return barWidth;
            return plate.Position.X + plate.Size.X * (1 - plate.Pivot.X) + barWidth * plate.Anchor.X;
        }
    }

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
        if (shown != (int)sum) plate.Text = Numbers.Format(-(int)sum);
        shown = (int)sum;
        plate.Alpha = Math.Min(1, (Stay - age) / Fade);
        plate.Scale = 1 + .25f * Ease.Out.Apply(Math.Max(0, 1 - age / Pop));
        age += time;
    }
}
