namespace Velmora.Screen.Drawing;

/// <summary>An effect on everything that is drawn while it is set: scaling, darkening or a shine.</summary>
/// <param name="Middle">the point that scaling doesn't move</param>
/// <param name="Brightness">factor by which all colours are multiplied</param>
/// <param name="IsAdditive">whether colours are added to what is behind them, instead of covering it</param>
/// <param name="Shine">
/// strength of the shine: each widget's picture is drawn a second time in additive mode, below its text
/// </param>
public readonly record struct DrawEffect(
    Vector2 Middle, Vector2 Scale, float Brightness = 1, bool IsAdditive = false, float Shine = 0)
{
    public static readonly DrawEffect Plain = new(default, Vector2.One);

    public bool IsUnscaled => Scale == Vector2.One;

    internal Color ApplyTo(Color colour) =>
        new((int)(colour.R * Brightness), (int)(colour.G * Brightness), (int)(colour.B * Brightness),
            IsAdditive ? 0 : colour.A);
}
