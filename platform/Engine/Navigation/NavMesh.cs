namespace Velmora.Engine;

/// <summary>Moves the agents along their paths. While it is disabled, no entity walks by itself.</summary>
public sealed class NavigationSystem : GameSystem
{
    public override void Update(Frame frame) => frame.Navigation.MoveAgents();
}

/// <summary>Pathfinding for the agents of a frame.</summary>
public sealed class NavMesh
{
    const int TicksBetweenSearches = 30;

    static readonly Fp SameGoalDistance = 1;    // two goals that are closer to each other count as the same

    /// <summary>Distance at which a point counts as reached: with another step, an agent would overshoot it.</summary>
    public static Fp ArrivalDistance => PathFinder.ArrivalDistance;

    readonly Frame frame;
    PathFinder? finder;

    internal NavMesh(Frame frame) => this.frame = frame;

    /// <summary>Opens or closes a region of the mesh.</summary>
    /// <param name="gate">the gate of the region's polygons, see <see cref="NavPolygons"/></param>
    public void SetRegion(int gate, bool open)
    {
        bool startsOpen = gate < 0;
        if (open != startsOpen) frame.ToggledRegions |= NavPolygons.RegionBit(gate);
        else frame.ToggledRegions &= ~NavPolygons.RegionBit(gate);
    }

    /// <summary>Returns the first corner of the shortest path between two points.</summary>
    public FpVec2 NextCorner(FpVec2 from, FpVec2 to)
    {
        finder ??= new(frame.Map.Ground);
        return finder.NextCorner(from, ref to, frame.ToggledRegions);
    }

    /// <summary>Returns the walkable point nearest to a place. A path to the place itself ends there.</summary>
    public FpVec2 Nearest(FpVec2 place) => NextCorner(place, place);

    /// <summary>Returns the walkable point that would be nearest to a place if a region were open.</summary>
    /// <param name="gate">a region that is closed at the start, so a positive number</param>
    public FpVec2 Nearest(FpVec2 place, int gate)
    {
        finder ??= new(frame.Map.Ground);
        var nearest = place;
        return finder.NextCorner(place, ref nearest, frame.ToggledRegions | NavPolygons.RegionBit(gate));
    }

    internal void MoveAgents()
    {
        finder ??= new(frame.Map.Ground);     // created in the first tick, so that later ticks allocate nothing
        foreach (var entity in frame.With<Transform2D, NavMeshPathfinder>().SkipCulled())
        {
            ref var agent = ref frame.Get<NavMeshPathfinder>(entity);
            if (!agent.IsActive)
            {
                agent.KnowsWay = false;
                agent.Waypoint = agent.Goal;        // forgets the old path, so that TurnsBack accepts any new one
                continue;
            }
            // Repeat the search regularly, because other entities may have pushed the agent off its path. The entity's
            // index spreads the searches over different ticks.
            if ((frame.Tick + entity.Index) % TicksBetweenSearches == 0) agent.KnowsWay = false;
            var position = frame.Get<Transform2D>(entity).Position;
            FindPath(ref agent, position);
            if (FpVec2.Distance(position, agent.Waypoint) <= PathFinder.ArrivalDistance)
            {
                Arrive(entity, ref agent);
                if (!agent.IsActive || !frame.Exists(entity)) continue;
                FindPath(ref agent, position);
            }
            foreach (var system in frame.Receivers<ISignalOnNavMeshMoveAgent>())
                try
                {
                    system.OnNavMeshMoveAgent(frame, entity, (agent.Waypoint - position).Normalized);
                }
                catch (Exception exception)
                {
                    frame.LogSystemError(system, exception);
                }
        }
    }

    void FindPath(ref NavMeshPathfinder agent, FpVec2 position)
    {
        if (agent.KnowsWay) return;
        agent.KnowsWay = true;
        var goal = agent.Target;
        var corner = finder!.NextCorner(position, ref goal, frame.ToggledRegions);
        if (TurnsBack(agent, position, corner, goal)) return;
        agent.Waypoint = corner;
        agent.Goal = goal;
    }

    /// <summary>
    /// Whether a new path turns back although the next corner of the old path can be reached. Without this check, an
    /// agent would switch to and fro between two paths of nearly the same length.
    /// </summary>
    bool TurnsBack(in NavMeshPathfinder agent, FpVec2 position, FpVec2 corner, FpVec2 goal)
    {
        var oldCorner = agent.Waypoint;
        return oldCorner != agent.Goal && FpVec2.Distance(goal, agent.Goal) < SameGoalDistance
            && FpVec2.Distance(position, oldCorner) > PathFinder.ArrivalDistance
            && FpVec2.FullDot(corner - position, oldCorner - position) < 0
            && finder!.NextCorner(position, ref oldCorner, frame.ToggledRegions) == agent.Waypoint;
    }

    void Arrive(EntityRef entity, ref NavMeshPathfinder agent)
    {
        agent.KnowsWay = false;
        var waypoint = agent.Waypoint;
        bool isGoal = waypoint == agent.Goal;
        bool reset = isGoal;
        var flags = isGoal ? WaypointFlags.Target : WaypointFlags.None;
        foreach (var system in frame.Receivers<ISignalOnNavMeshWaypointReached>())
            system.OnNavMeshWaypointReached(frame, entity, waypoint, flags, ref reset);
        if (isGoal && reset) agent.Stop();
    }
}
