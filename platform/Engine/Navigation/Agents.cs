namespace Velmora.Engine;

/// <summary>Walks an entity to a goal, corner by corner.</summary>
[Record, State]
public partial struct NavMeshPathfinder
{
    public bool IsActive;
    public bool KnowsWay;       // the next corner is the right one
    public FpVec2 Target;       // where it was sent
    public FpVec2 Goal;         // the nearest point that can be walked to
    public FpVec2 Waypoint;     // the next corner on the way there

    public void SetTarget(Frame frame, FpVec2 target)
    {
        if (target != Target) KnowsWay = false;
        (IsActive, Target) = (true, target);
    }

    public void Stop() => IsActive = false;
}

/// <summary>How a walking entity moves at present.</summary>
[Record, State]
public partial struct NavMeshSteeringAgent
{
    public FpVec2 Velocity;
}

[Flags]
public enum WaypointFlags { None = 0, Target = 1 }

/// <summary>An agent wants to go on in a direction, of length 1, or zero when it has arrived. The rules move it.</summary>
public interface ISignalOnNavMeshMoveAgent
{
    void OnNavMeshMoveAgent(Frame frame, EntityRef entity, FpVec2 desiredDirection);
}

/// <summary>An agent has reached a corner of its way or, with <see cref="WaypointFlags.Target"/>, its end, where it stops unless told otherwise.</summary>
public interface ISignalOnNavMeshWaypointReached
{
    void OnNavMeshWaypointReached(Frame frame, EntityRef entity, FpVec2 waypoint, WaypointFlags flags, ref bool resetAgent);
}
