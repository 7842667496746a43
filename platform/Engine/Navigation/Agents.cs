namespace Velmora.Engine;

/// <summary>Moves an entity to a target, corner by corner.</summary>
[Record, State]
public partial struct NavMeshPathfinder
{
    public bool IsActive;
    public bool KnowsWay;       // false: the next tick searches for the path and sets Waypoint
    public FpVec2 Target;       // where the rules sent the entity
    public FpVec2 Goal;         // the walkable point nearest to the target
    public FpVec2 Waypoint;     // the next corner of the path

    public void SetTarget(Frame frame, FpVec2 target)
    {
        if (target != Target) KnowsWay = false;
        IsActive = true;
        Target = target;
    }

    public void Stop() => IsActive = false;
}

/// <summary>The current velocity of a walking entity.</summary>
[Record, State]
public partial struct NavMeshSteeringAgent
{
    public FpVec2 Velocity;
}

[Flags]
public enum WaypointFlags { None = 0, Target = 1 }

/// <summary>Asks the rules to move an agent. The direction has length 1, or 0 if the agent has arrived.</summary>
public interface ISignalOnNavMeshMoveAgent
{
    void OnNavMeshMoveAgent(Frame frame, EntityRef entity, FpVec2 desiredDirection);
}

/// <summary>
/// An agent has reached a corner of its path. With <see cref="WaypointFlags.Target"/>, the corner is the end of the
/// path. The agent stops there unless a receiver clears <c>resetAgent</c>.
/// </summary>
public interface ISignalOnNavMeshWaypointReached
{
    void OnNavMeshWaypointReached(Frame frame, EntityRef entity, FpVec2 waypoint, WaypointFlags flags,
        ref bool resetAgent);
}
