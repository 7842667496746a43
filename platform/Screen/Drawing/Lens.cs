namespace Velmora.Screen.Drawing;

/// <summary>How all that is drawn next is seen: narrower and smaller about a point, darker, or as a shine over what is there.</summary>
/// <param name="Light">what each colour is multiplied by</param>
/// <param name="Adds">nothing is covered: its colours only come on top</param>
/// <param name="Shine">so much of each picture comes on top of it once more, below what is written there</param>
public readonly record struct Lens(Vector2 Middle, Vector2 Scale, float Light = 1, bool Adds = false, float Shine = 0)
{
    public static readonly Lens Plain = new(default, Vector2.One);

    public bool IsStraight => Scale == Vector2.One;

    internal Color Of(Color colour) => new((int)(colour.R * Light), (int)(colour.G * Light), (int)(colour.B * Light), Adds ? 0 : colour.A);
}
