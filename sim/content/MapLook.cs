using System.Numerics;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>How the client shows the map. Match rules don't use it.</summary>
public sealed class MapLook : Asset
{
    /// <summary>x of the line between the two halves, which are mirror images of each other.</summary>
    public float Middle { get; internal set; }

    /// <summary>Borders of the drawn garden.</summary>
    public float Left, Right, Bottom, Top;

    /// <summary>Drawings of the ground, from left to right.</summary>
    public GroundStrip[] Ground = [];

    /// <summary>y of the centre line of the ground drawings.</summary>
    public float Axis;

    /// <summary>
    /// Lower left corner of the first cell of the fog of war. A cell is hidden or visible as a whole.
    /// </summary>
    public FpVec2 FirstCell;

    /// <summary>Width and height of each cell.</summary>
    public Fp Cell = 1;

    /// <summary>Position of the camera until the player's hero exists.</summary>
    public Vector2 Start;

    /// <summary>
    /// Distance of the hero from the centre of the screen above which the camera jumps to it instead of following
    /// smoothly.
    /// </summary>
    public float MaxHorizontalOffset;

    /// <summary>Minimap: the map in the corner. BigMap: the large map that opens from it.</summary>
    public MapSheet Minimap = new(), BigMap = new();
}

/// <summary>A drawing that covers the ground between two x coordinates.</summary>
public sealed class GroundStrip
{
    /// <summary>Name of a picture in data/art.</summary>
    public string Drawing = "";

    /// <summary>
    /// x coordinates at which the drawing begins and ends. If To is less than From, the drawing is mirrored.
    /// </summary>
    public float From, To;
}

/// <summary>A map of the garden on the screen.</summary>
public sealed class MapSheet
{
    /// <summary>Screen units per map unit.</summary>
    public float Scale;

    /// <summary>Point of the garden at the origin of this map.</summary>
    public Vector2 Centre;
}
