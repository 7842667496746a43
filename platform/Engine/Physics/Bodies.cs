namespace Velmora.Engine;

/// <summary>The position and direction of an entity. At rotation 0, the entity faces up.</summary>
[Record, State]
public partial struct Transform2D
{
    public FpVec2 Position;
    public Fp Rotation;

    public readonly FpVec2 Up => FpVec2.Up.Rotate(Rotation);
}

/// <summary>The kind of a body. It only determines which searches find the body: physics never pushes bodies.</summary>
public enum BodyKind { Static, Kinematic, Dynamic }

public enum ShapeType { Circle, Box }

/// <summary>The trigger contacts that are reported to the rules.</summary>
[Flags]
public enum ContactReports { None = 0, Enter = 1, Stay = 2 }

/// <summary>
/// The body of an entity. Boxes only touch circles, so everything that moves freely must be a circle.
/// </summary>
[Record]
public partial struct PhysicsCollider2D
{
    /// <summary>Which searches find the body: skills look for kinematic and dynamic ones.</summary>
    public BodyKind Kind;

    /// <summary>A circle, or a box that turns with its entity.</summary>
    public ShapeType Shape;

    /// <summary>Initial radius of a circle.</summary>
    public Fp Radius;

    /// <summary>Half the width and height of a box.</summary>
    public FpVec2 Extents;

    /// <summary>Position of the body's centre relative to the entity. The offset turns with the entity.</summary>
    public FpVec2 Offset;

    /// <summary>Collision layer. The map defines which layers touch each other.</summary>
    public int Layer;

    /// <summary>
    /// If true, other entities can walk through the body, and its contacts are reported to the rules. The bodies of
    /// fallen units become triggers.
    /// </summary>
    public bool IsTrigger;

    /// <summary>If false, nothing touches or finds the body.</summary>
    public bool Enabled;

    /// <summary>
    /// The contacts to report: when one begins, while it lasts, or both. Objects that skills create always report both.
    /// </summary>
    public ContactReports Reports;

    /// <summary>Distance from the centre to the farthest point.</summary>
    public readonly Fp BoundingRadius => Shape == ShapeType.Circle ? Radius : Extents.Length;
}
