using System.Numerics;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>How the game shows the map; no rule of a match asks for it.</summary>
public sealed class MapLook : Asset
{
    /// <summary>Between the two halves: each is the mirror image of the other.</summary>
    public float Middle { get; internal set; }

    /// <summary>Where the drawn garden ends.</summary>
    public float Left, Right, Bottom, Top;

    /// <summary>Drawings of the bare ground, from left to right.</summary>
    public GroundStrip[] Ground = [];

    /// <summary>At this y the drawings of the ground have their middle.</summary>
    public float Axis;

    /// <summary>The lower left corner of the first cell that is seen or hidden as a whole.</summary>
    public FpVec2 FirstCell;

    /// <summary>How wide and high each cell is.</summary>
    public Fp Cell = 1;

    /// <summary>Where the picture looks before there is a hero.</summary>
    public Vector2 Start;

    /// <summary>A hero who is farther from the middle of the picture isn't followed: the picture is with him at once.</summary>
    public float MaxHorizontalOffset;

    /// <summary>The map in the corner, and the one that opens from it.</summary>
    public MapSheet Minimap = new(), BigMap = new();
}

/// <summary>A drawing that covers the ground from one x to another. To the left it is mirrored.</summary>
public sealed class GroundStrip
{
    /// <summary>A picture of data/art.</summary>
    public string Drawing = "";

    /// <summary>Where it begins and ends.</summary>
    public float From, To;
}

/// <summary>A small map of the garden.</summary>
public sealed class MapSheet
{
    /// <summary>Units of the screen for one of the garden.</summary>
    public float Scale;

    /// <summary>The point of the garden on which the map is hung up.</summary>
    public Vector2 Centre;
}
