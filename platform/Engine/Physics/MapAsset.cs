namespace Velmora.Engine;

/// <summary>The map of a match: its fixed obstacles and the walkable ground between them.</summary>
public sealed class MapAsset : Asset
{
    public static readonly MapAsset Empty = new();

    public Walls Walls { get; init; } = new([]);
    public NavPolygons Ground { get; init; } = new([], [], []);

    /// <summary>For each layer, the layers that it touches, one bit each.</summary>
    public int[] TouchedLayers { get; init; } = [.. Enumerable.Repeat(-1, Physics2D.Layers)];

    /// <summary>Additional data that the game keeps for this map.</summary>
    public Asset? UserAsset { get; init; }
}

public sealed partial class Frame
{
    public MapAsset Map => field ??= Rules.FindMap(this) ?? MapAsset.Empty;
}
