namespace Velmora.Simulation;

/// <summary>Where an entity stands and which way it looks: an angle of 0 looks up.</summary>
[Record]
public partial struct Transform2D
{
    public FpVec2 Position;
    public Fp Rotation;

    public readonly FpVec2 Up => FpVec2.Up.Rotate(Rotation);
    public readonly FpVec2 Right => FpVec2.Right.Rotate(Rotation);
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
    public BodyKind Kind;
    public ShapeType Shape;
    public Fp Radius;               // of a circle
    public FpVec2 Extents;          // half the size of a box, which turns with its entity
    public FpVec2 Offset;           // of the middle, turning with the entity
    public int Layer;
    public bool IsTrigger, Enabled;
    public ContactReports Reports;

    /// <summary>The distance from the middle to the farthest point.</summary>
    public readonly Fp BoundingRadius => Shape == ShapeType.Circle ? Radius : Extents.Length;
}
