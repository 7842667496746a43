/*
 * Checks how a minion picks, keeps and replaces its walking goal, and how states and obstacles
 * affect its walk. The constructor gives a plain minion the controller, pathfinder and steering
 * that lane walking needs. xUnit creates a new instance for each test case, so the cases don't
 * share the arena. The tests then set a goal or a state, run ticks and read the goal or the
 * position.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Movement;

public sealed class LaneTests : IDisposable
{
    readonly Arena arena = new();
    readonly EntityRef minion;

    public LaneTests()
    {
        minion = arena.AddMinion(0);
        arena.Frame.Add(minion, new KCC { Settings = new(AssetId.Of("controller")) });
        arena.Frame.Add<NavMeshPathfinder>(minion);
        arena.Frame.Add<NavMeshSteeringAgent>(minion);
    }

    public void Dispose() => arena.Dispose();

    /// <summary>
    /// Looks the component up at each use, so a test sees the goal as the latest tick left it.
    /// </summary>
    ref NavMeshPathfinder Pathfinder => ref arena.Frame.Get<NavMeshPathfinder>(minion);

    [Fact]
    public void Minion_walks_its_lane_at_full_speed_from_the_start()
    {
        Pathfinder.SetTarget(arena.Frame, new(5, 5));
        arena.Run(10);
        Assert.Equal(4, arena.Frame.Get<KCC>(minion).Velocity.Length.ToDouble(), 2);
        Assert.Equal(30, Pathfinder.Target.X);   // the first goal is replaced, because the minion was standing still
    }

    [Theory]
    [InlineData(PlayerState.Stunned)]
    [InlineData(PlayerState.Unmovable)]
    public void Stunned_or_rooted_minion_stands_still(PlayerState state)
    {
        Pathfinder.SetTarget(arena.Frame, new(5, 5));
        arena.Run(10);
        arena.Unit(minion).EnterState(state, 1);
        // Two ticks let the minion come to rest before its place is noted. The state lasts one
        // second, or 60 ticks: after 52 the minion still stands, after 82 it has moved on.
        arena.Run(2);
        var place = arena.Position(minion);
        arena.Run(50);
        Assert.Equal(place, arena.Position(minion));
        arena.Run(30);
        Assert.NotEqual(place, arena.Position(minion));
    }

    [Fact]
    public void Minion_gets_another_goal_when_the_tower_ahead_has_fallen()
    {
        arena.Run(5);
        Pathfinder.SetTarget(arena.Frame, Arena.Lanes.Sides[1].TowerPoints[2]);
        arena.Run(5);
        Assert.Equal(Arena.Lanes.Sides[1].TowerPoints[2], Pathfinder.Target);
        arena.Frame.Global.TowersTeam1 = 1;
        arena.Run(2);
        Assert.Equal(Arena.Lanes.Sides[0].CellTargetsUp[0], Pathfinder.Target);
    }

    [Theory]
    [InlineData(LaneType.Up, 2)]
    [InlineData(LaneType.Down, -2)]
    public void Stuck_minion_walks_around_the_outside_of_its_lane(LaneType lane, int expectedY)
    {
        arena.Frame.Get<MinionAI>(minion).LaneType = lane;
        arena.Frame.Get<KCC>(minion).Velocity = new(1, 0);
        var proxy = CharacterProxy.Resolve(arena.Frame, minion);
        // The direction flips with each call, as it does for a minion that is stuck. The check
        // before the call shows that three calls aren't enough, and the fourth sets the detour.
        for (int turn = 0; turn < 4; turn++)
        {
            Assert.NotEqual(new(0, expectedY), Pathfinder.Target);
            CharacterMovementSystem.CheckMinionStuckMovement(arena.Frame, proxy, new(turn % 2 == 0 ? 1 : -1, 0));
        }
        Assert.Equal(new(0, expectedY), Pathfinder.Target);
    }
}
