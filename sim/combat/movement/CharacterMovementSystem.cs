using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Updates all units, and moves those that follow a path: minions, and heroes on their way to a target.
/// </summary>
public sealed unsafe class CharacterMovementSystem : GameSystem, ISignalOnComponentAdded<CharacterData>,
    ISignalOnNavMeshMoveAgent, ISignalOnNavMeshWaypointReached
{
    /// <summary>
    /// Distance that a minion looks ahead for its next goal when the tower to which it is walking has fallen.
    /// </summary>
    const int LookAheadDistance = 10;

    public override void Update(Frame frame)
    {
        foreach (var entity in frame.With<CharacterData>().SkipCulled())
            frame.Get<CharacterData>(entity).Update(frame, entity);
    }

    public void OnAdded(Frame frame, EntityRef entity, ref CharacterData unit)
    {
        unit.AttackedHeroInfos = frame.NewList<AttackedHeroInfo>();
        unit.MarkInfos = frame.NewList<MarkInfo>();
        unit.SufferDamages = frame.NewList<int>();
    }

    public void OnNavMeshMoveAgent(Frame frame, EntityRef entity, FpVec2 desiredDirection)
    {
        var proxy = CharacterProxy.Resolve(frame, entity);
        if (proxy.CharacterData == null || proxy.KCC == null || proxy.Transform == null) return;
        // This call also cuts the unit's animations short.
        if (proxy.Abilities != null) proxy.Abilities->IsMovementBlocked(frame, entity);
        if (proxy.CharacterData->IsHalted(frame, proxy.Abilities))
        {
            proxy.KCC->Stop(frame, entity);
            desiredDirection = FpVec2.Zero;
        }
        if (proxy.CharacterData->Type == UnitType.Minion && desiredDirection != FpVec2.Zero) KeepLane(frame, proxy);

        if (frame.Assets.Find(proxy.KCC->Settings) is not { } settings) return;
        var movement = settings.ComputeRawMovement(frame, entity, desiredDirection);
        proxy.KCC->MaxSpeed = proxy.CharacterData->BaseStats.Speed.ModifiedValue;
        var steering = frame.Find<NavMeshSteeringAgent>(entity);
        if (steering != null) steering->Velocity = proxy.KCC->Velocity;
        settings.SteerAndMove(frame, entity, movement);
        CheckMinionStuckMovement(frame, proxy, desiredDirection);
    }

    /// <summary>Returns the unit's next goal on its lane, as seen from a position.</summary>
    static FpVec2 LaneTarget(Frame frame, in CharacterProxy proxy, FpVec2 position)
    {
        var lane = proxy.MinionAI != null ? proxy.MinionAI->LaneType : LaneType.Up;
        return frame.LanePaths.GetTarget(position.X, position.Y, proxy.CharacterData->TeamID, frame.Global.Towers(0),
            frame.Global.Towers(1), lane);
    }

    /// <summary>
    /// Gives a minion its next goal if it stands still, or if the tower to which it is walking has fallen.
    /// </summary>
    static void KeepLane(Frame frame, in CharacterProxy proxy)
    {
        if (proxy.Agent == null) return;
        var position = proxy.Transform->Position;
        if (proxy.KCC->Velocity == FpVec2.Zero)
        {
            proxy.Agent->SetTarget(frame, LaneTarget(frame, proxy, position));
            return;
        }
        bool isLeft = proxy.CharacterData->TeamID == 0;
        int enemyTeam = Globals.GetOpposingTeam(proxy.CharacterData->TeamID);
        int towersLeft = frame.Global.Towers(enemyTeam);
        var lanes = frame.LanePaths;
        var nextTower = lanes.GetTowerPoint(enemyTeam, towersLeft);
        for (int tower = 2; tower >= 1; tower--)
        {
            var point = lanes.GetTowerPoint(enemyTeam, tower);
            if (proxy.Agent->Target.X != point.X || nextTower == point) continue;
            var positionAhead = position + new FpVec2(isLeft ? LookAheadDistance : -LookAheadDistance, 0);
            proxy.Agent->SetTarget(frame, LaneTarget(frame, proxy, positionAhead));
            return;
        }
    }

    /// <summary>
    /// Detects minions that are stuck and turn back and forth. Sends them around the obstacle, on the outer side of
    /// their lane.
    /// </summary>
    public static void CheckMinionStuckMovement(Frame frame, in CharacterProxy proxy, in FpVec2 direction)
    {
        const int windowTicks = 10, maxFlips = 3, detourDistance = 2;
        if (proxy.CharacterData->Type != UnitType.Minion || proxy.KCC->Velocity == FpVec2.Zero) return;
        ref var history = ref proxy.CharacterData->MinionHistoryMovement;
        if (frame.Tick - history.HistoryFrameNumber > windowTicks)
        {
            history = new() { HistoryFrameNumber = frame.Tick, LastDesiredDirection = direction };
            return;
        }
        if (FpVec2.Angle(history.LastDesiredDirection, direction) * FpMath.Rad2Deg > 160) history.FlipTimes++;
        history.LastDesiredDirection = direction;
        if (history.FlipTimes < maxFlips) return;
        history.HistoryFrameNumber = frame.Tick;
        history.FlipTimes = 0;
        bool isUp = proxy.MinionAI == null || proxy.MinionAI->LaneType == LaneType.Up;
        if (proxy.Agent != null)
            proxy.Agent->SetTarget(frame,
                proxy.Transform->Position + new FpVec2(0, isUp ? detourDistance : -detourDistance));
    }

    public void OnNavMeshWaypointReached(Frame frame, EntityRef entity, FpVec2 waypoint, WaypointFlags flags,
        ref bool resetAgent)
    {
        if ((flags & WaypointFlags.Target) == 0) return;
        var proxy = CharacterProxy.Resolve(frame, entity);
        if (proxy.Type is ProxyType.Minion or ProxyType.NPC && proxy.Agent != null && proxy.Transform != null)
        {
            proxy.Agent->SetTarget(frame, LaneTarget(frame, proxy, proxy.Transform->Position));
            resetAgent = false;
        }
        else if (proxy.KCC != null)
        {
            proxy.KCC->Velocity = FpVec2.Zero;
        }
    }
}
