namespace Velmora.Engine;

/// <summary>Asks the agents to move. While it is switched off, nobody walks by himself.</summary>
public sealed class NavigationSystem : GameSystem
{
    public override void Update(Frame frame) => frame.Navigation.MoveAgents();
}

/// <summary>The ways of a frame and those who walk on them.</summary>
public sealed class NavMesh
{
    const int TicksBetweenLooks = 30;

    static readonly Fp SameGoal = 1;

    /// <summary>Who is so near to a place is there: with another step he would be past it.</summary>
    public static Fp Near => WayFinder.Near;

    readonly Frame frame;
    WayFinder? finder;

    internal NavMesh(Frame frame) => this.frame = frame;

    /// <summary>Opens or closes a region of the mesh.</summary>
    public void SetRegion(int gate, bool open)
    {
        if (open == gate > 0) frame.OpenRegions |= 1UL << gate;
        else frame.OpenRegions &= ~(1UL << gate);
    }

    /// <summary>Where to turn first on the way from one place to another.</summary>
    public FpVec2 NextCorner(FpVec2 from, FpVec2 to) => (finder ??= new(frame.Map.Ways)).NextCorner(from, ref to, frame.OpenRegions);

    /// <summary>Where one can walk, as near to a place as possible.</summary>
    public FpVec2 Nearest(FpVec2 place) => NextCorner(place, place);

    /// <summary>The same once a region is open.</summary>
    public FpVec2 Nearest(FpVec2 place, int gate)
    {
        var nearest = place;
        return (finder ??= new(frame.Map.Ways)).NextCorner(place, ref nearest, frame.OpenRegions | 1UL << gate);
    }

    internal void MoveAgents()
    {
        finder ??= new(frame.Map.Ways);     // before the first agent sets out: his tick makes no garbage either
        foreach (var entity in frame.With<Transform2D, NavMeshPathfinder>().Visible())
        {
            ref var agent = ref frame.Get<NavMeshPathfinder>(entity);
            if (!agent.IsActive)
            {
                agent.KnowsWay = false;
                agent.Waypoint = agent.Goal;
                continue;
            }
            // Now and then, each at his own time: others may have pushed him off his way.
            if ((frame.Tick + entity.Index) % TicksBetweenLooks == 0) agent.KnowsWay = false;
            var position = frame.Get<Transform2D>(entity).Position;
            LookForWay(ref agent, position);
            if (FpVec2.Distance(position, agent.Waypoint) <= WayFinder.Near)
            {
                Arrive(entity, ref agent);
                if (!agent.IsActive || !frame.Exists(entity)) continue;
                LookForWay(ref agent, position);
            }
            foreach (var system in frame.Receivers<ISignalOnNavMeshMoveAgent>())
                try
                {
                    system.OnNavMeshMoveAgent(frame, entity, (agent.Waypoint - position).Normalized);
                }
                catch (Exception fault)
                {
                    frame.Fault(system, fault);
                }
        }
    }

    void LookForWay(ref NavMeshPathfinder agent, FpVec2 position)
    {
        if (agent.KnowsWay) return;
        agent.KnowsWay = true;
        var goal = agent.Target;
        var corner = finder!.NextCorner(position, ref goal, frame.OpenRegions);
        if (!TurnsBack(agent, position, corner, goal)) (agent.Waypoint, agent.Goal) = (corner, goal);
    }

    /// <summary>Of two ways that are nearly as long now this one looks shorter, now that one: he stays on his.</summary>
    bool TurnsBack(in NavMeshPathfinder agent, FpVec2 position, FpVec2 corner, FpVec2 goal)
    {
        var ahead = agent.Waypoint;
        return ahead != agent.Goal && FpVec2.Distance(goal, agent.Goal) < SameGoal && FpVec2.Distance(position, ahead) > WayFinder.Near
            && FpVec2.FullDot(corner - position, ahead - position) < 0 && finder!.NextCorner(position, ref ahead, frame.OpenRegions) == agent.Waypoint;
    }

    void Arrive(EntityRef entity, ref NavMeshPathfinder agent)
    {
        agent.KnowsWay = false;
        var waypoint = agent.Waypoint;
        bool isGoal = waypoint == agent.Goal, reset = isGoal;
        foreach (var system in frame.Receivers<ISignalOnNavMeshWaypointReached>())
            system.OnNavMeshWaypointReached(frame, entity, waypoint, isGoal ? WaypointFlags.Target : WaypointFlags.None, ref reset);
        if (isGoal && reset) agent.Stop();
    }
}
