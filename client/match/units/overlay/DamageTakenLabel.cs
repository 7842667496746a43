using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>
/// Shows the damage that the local hero has just taken, beside its bar. Hits are added up until there is a
/// pause. Damage that the hero deals is shown by <see cref="FloatingNumbers"/>.
/// </summary>
public sealed class DamageTakenLabel(Widget plate)
{
    /// <summary>
    /// Seconds from the last hit until the sum has disappeared; duration of the fade at the end; and seconds for which
    /// the label is larger after a hit.
    /// </summary>
    const float DisplayTime = 1.5f, FadeTime = .3f, PopTime = .15f;

    float sum, age = DisplayTime;
    int shownSum;

    /// <summary>The right edge of the plate, or the right edge of the bar while the plate is hidden.</summary>
    public float RightEdge
    {
        get
        {
            float barWidth = plate.Parent!.Size.X;
            if (!plate.Visible) return barWidth;
            return plate.Position.X + plate.Size.X * (1 - plate.Pivot.X) + barWidth * plate.Anchor.X;
        }
    }

    public void Add(float damage)
    {
        if (age >= DisplayTime) sum = 0;
        sum += damage;
        age = 0;
    }

    public void Update(float time)
    {
        plate.Visible = age < DisplayTime && sum >= 1;
        if (!plate.Visible) return;
        if (shownSum != (int)sum) plate.Text = Numbers.Format(-(int)sum);
        shownSum = (int)sum;
        plate.Alpha = Math.Min(1, (DisplayTime - age) / FadeTime);
        plate.Scale = 1 + .25f * Ease.Out.Apply(Math.Max(0, 1 - age / PopTime));
        age += time;
    }
}
