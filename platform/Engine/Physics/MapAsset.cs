namespace Velmora.Engine;

/// <summary>The ground of a match: what stands in the way for good, and the ways between.</summary>
public sealed class MapAsset : Asset
{
    public static readonly MapAsset Empty = new();

    public Walls Walls { get; init; } = new([]);
    public NavPolygons Ways { get; init; } = new([], [], []);

    /// <summary>For each layer the layers whose bodies it can touch, one bit each.</summary>
    public int[] Meets { get; init; } = [.. Enumerable.Repeat(-1, Physics2D.Layers)];

    /// <summary>What else the game keeps for this map.</summary>
    public Asset? UserAsset { get; init; }
}

public sealed partial class Frame
{
    public MapAsset Map => field ??= Rules.FindMap(this) ?? MapAsset.Empty;
}
