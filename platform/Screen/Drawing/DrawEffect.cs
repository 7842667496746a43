namespace Velmora.Screen.Drawing;

/// <summary>An effect on everything that is drawn next: scaled about a point, darkened, or added as a shine.</summary>
/// <param name="Light">the factor for each colour</param>
/// <param name="IsAdditive">whether colours are added to what is behind them, instead of covering it</param>
/// <param name="Shine">strength with which each picture is added a second time, below its text</param>
public readonly record struct DrawEffect(
    Vector2 Middle, Vector2 Scale, float Light = 1, bool IsAdditive = false, float Shine = 0)
{
    public static readonly DrawEffect Plain = new(default, Vector2.One);

    public bool IsUnscaled => Scale == Vector2.One;

    internal Color ApplyTo(Color colour) =>
        new((int)(colour.R * Light), (int)(colour.G * Light), (int)(colour.B * Light), IsAdditive ? 0 : colour.A);
}
