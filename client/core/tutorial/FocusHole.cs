using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;

namespace Velmora.Client.Core;

/// <summary>Dims the whole screen but for a round hole, which may be stretched while it moves.</summary>
sealed class FocusHole : Node
{
    Color shade, rim;
    float thick;

    /// <summary>Counted from the middle of the screen.</summary>
    public Vector2 Middle, Opening;

    /// <summary>The width that the hole will have when it is still: for that its edge is drawn.</summary>
    public float Rest;

    /// <summary>How dark it has become.</summary>
    public float Shade = 1;

    /// <summary>Takes the colours of a still picture from the tables, and its place.</summary>
    public static FocusHole InPlaceOf(Widget still)
    {
        var look = Look.Of(still.Look);
        var hole = new FocusHole
            { Ids = still.Ids, Size = still.Size, Grow = still.Grow, shade = look.Colors[0], rim = look.Colors[1], thick = still.Detail.Ring };
        still.AddBehind(hole);
        still.Destroy();
        return hole;
    }

    protected override void Draw(Painter painter)
    {
        float still = Math.Clamp(2 - Opening.X / Math.Max(Rest, 1), 0, 1);       // a hole on its way out has no rim
        painter.Hole(Place, new(Place.Middle + Middle - Opening / 2, Opening), Rest, shade * (Shade * TotalAlpha), rim * (still * TotalAlpha), thick);
    }
}
