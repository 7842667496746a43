namespace Velmora.Engine;

/// <summary>Where an entity stands and which way it looks: an angle of 0 looks up.</summary>
[Record, State]
public partial struct Transform2D
{
    public FpVec2 Position;
    public Fp Rotation;

    public readonly FpVec2 Up => FpVec2.Up.Rotate(Rotation);
}

/// <summary>Nothing is pushed by physics: the kinds only choose who is found by a search.</summary>
public enum BodyKind { Static, Kinematic, Dynamic }

public enum ShapeType { Circle, Box }

/// <summary>Which contacts of a trigger are told to the rules.</summary>
[Flags]
public enum ContactReports { None = 0, Enter = 1, Stay = 2 }

/// <summary>The body of an entity. Whatever moves freely is a circle: boxes meet circles only.</summary>
[Record]
public partial struct PhysicsCollider2D
{
    /// <summary>Who finds it: skills look for kinematic and dynamic bodies.</summary>
    public BodyKind Kind;

    /// <summary>A circle, or a box that turns with its entity.</summary>
    public ShapeType Shape;

    /// <summary>Of a circle, at first.</summary>
    public Fp Radius;

    /// <summary>Half the width and height of a box.</summary>
    public FpVec2 Extents;

    /// <summary>Of the middle; it turns with the entity.</summary>
    public FpVec2 Offset;

    /// <summary>The map says which layers touch each other.</summary>
    public int Layer;

    /// <summary>Others walk through it, and its contacts are told to the rules. So it is with whoever has fallen.</summary>
    public bool IsTrigger;

    /// <summary>Without it nobody touches or finds the body.</summary>
    public bool Enabled;

    /// <summary>Which contacts are told: when somebody comes, or as long as he is there. Of what a skill makes, both are.</summary>
    public ContactReports Reports;

    /// <summary>The distance from the middle to the farthest point.</summary>
    public readonly Fp BoundingRadius => Shape == ShapeType.Circle ? Radius : Extents.Length;
}
