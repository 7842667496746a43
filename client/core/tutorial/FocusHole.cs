using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;

namespace Velmora.Client.Core;

/// <summary>Dims the whole screen except for a round hole, which may be stretched while it moves.</summary>
sealed class FocusHole : Node
{
    Color shade, rim;
    float rimWidth;

    /// <summary>The centre of the hole, relative to the middle of the screen, and its size.</summary>
    public Vector2 Middle, Opening;

    /// <summary>The width of the hole when it stops moving. Its edge is drawn for this width.</summary>
    public float RestWidth;

    /// <summary>Opacity of the dimmed area, from 0 to 1.</summary>
    public float Shade = 1;

    /// <summary>Replaces a widget of a table by a hole with the widget's colours, size and position.</summary>
    public static FocusHole Replace(Widget widget)
    {
        var look = Look.Of(widget.Look);
        var hole = new FocusHole
        {
            Ids = widget.Ids,
            Size = widget.Size,
            Grow = widget.Grow,
            shade = look.Colors[0],
            rim = look.Colors[1],
            rimWidth = widget.Detail.Ring
        };
        widget.AddBehind(hole);
        widget.Destroy();
        return hole;
    }

    protected override void Draw(Painter painter)
    {
        // The rim fades out while the hole grows to disappear.
        float rimOpacity = Math.Clamp(2 - Opening.X / Math.Max(RestWidth, 1), 0, 1);
        painter.DrawAroundHole(Bounds, new(Bounds.Middle + Middle - Opening / 2, Opening), RestWidth,
            shade * (Shade * TotalAlpha), rim * (rimOpacity * TotalAlpha), rimWidth);
    }
}
