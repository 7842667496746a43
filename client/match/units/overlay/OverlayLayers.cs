namespace Velmora.Client.Match;

/// <summary>The layers above the units, from bottom to top. Numbers never hide a hero's health.</summary>
public enum OverlayLayer { Bars, Numbers, HeroBars, OwnBar }

static class OverlayLayers
{
    /// <summary>
    /// Returns a layer of the canvas for bars. Positions in the layer start at the canvas's upper left corner.
    /// </summary>
    public static Node LayerOf(this Node canvas, OverlayLayer layer)
    {
        while (canvas.Children.Count <= (int)layer)
            canvas.Add(new Node { Anchor = Vector2.Zero, Pivot = Vector2.Zero });
        return canvas.Children[(int)layer];
    }
}
