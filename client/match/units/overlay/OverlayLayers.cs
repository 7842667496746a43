namespace Velmora.Client.Match;

/// <summary>What hangs over the units, the lowest first: no number hides how a hero fares.</summary>
public enum OverlayLayer { Bars, Numbers, HeroBars, OwnBar }

static class OverlayLayers
{
    /// <summary>A layer of the canvas that holds all bars. Its zero is the canvas's upper left corner.</summary>
    public static Node LayerOf(this Node canvas, OverlayLayer layer)
    {
        while (canvas.Kids.Count <= (int)layer) canvas.Add(new Node { Anchor = Vector2.Zero, Pivot = Vector2.Zero });
        return canvas.Kids[(int)layer];
    }
}
