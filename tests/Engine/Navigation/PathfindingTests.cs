/*
 * Checks that navigation leads units around obstacles by the shorter way and never returns a
 * corner outside the map. One test runs whole ticks: NavigationSystem raises signals, Walker moves
 * the unit in response, and the test watches the position after each step. The other two ask for
 * the next corner directly, once on a small hand-built mesh and once with extreme targets.
 */
using Velmora.Engine.Tests.Toy;

namespace Velmora.Engine.Tests.Navigation;

public class PathfindingTests
{
    sealed class Walker : GameSystem, ISignalOnNavMeshMoveAgent, ISignalOnNavMeshWaypointReached
    {
        public int CornerCount;
        public bool HasArrived;

        /// <summary>
        /// The unit moves only through this handler, at 4 units per second if direction has length
        /// 1.
        /// </summary>
        public void OnNavMeshMoveAgent(Frame frame, EntityRef entity, FpVec2 direction) =>
            frame.Get<Transform2D>(entity).Position += direction * 4 * frame.DeltaTime;

        public void OnNavMeshWaypointReached(Frame frame, EntityRef entity, FpVec2 waypoint, WaypointFlags flags,
            ref bool resetAgent)
        {
            if (flags == WaypointFlags.Target) HasArrived = true;
            else CornerCount++;
        }
    }

    [Fact]
    public void Pathfinding_leads_a_unit_around_a_wall_to_its_target()
    {
        var walker = new Walker();
        using var frame = new Yard(new NavigationSystem(), walker).NewFrame();
        var unit = Yard.AddUnit(frame, 2, 2, Fp.Half);
        frame.Add(unit, new NavMeshPathfinder());
        frame.Get<NavMeshPathfinder>(unit).SetTarget(frame, new(18, 2));
        var input = new TickInput();
        Fp maxY = 0;
        // The limit of 600 ticks ends the loop when the unit gets stuck, and HasArrived then fails
        // the test.
        for (int i = 0; i < 600 && !walker.HasArrived; i++)
        {
            frame.Step(input, verified: true);
            var position = frame.Get<Transform2D>(unit).Position;
            Assert.False(position.X > (Fp)9.1 && position.X < (Fp)10.9 && position.Y < (Fp)6.9,
                $"went through the wall at {position}");
            maxY = FpMath.Max(maxY, position.Y);
        }
        Assert.True(walker.HasArrived);
        Assert.Equal(2, walker.CornerCount);
        Assert.InRange(maxY.ToDouble(), 6.9, 7.3);      // just above the wall's upper corners
    }

    [Fact]
    public void Pathfinding_takes_the_shorter_way_around_an_obstacle()
    {
        FpVec2[] corners =
        [
            new(-3, 0), new(3, 0), new(3, 1), new(-3, 1), new(-3, 5), new(3, 5), new(3, 6), new(-3, 6),
            new(-2, 1), new(-2, 5), new(2, 1), new(2, 5),
        ];
        // The four polygons form a ring around a hole from (-2, 1) to (2, 5): bottom and top
        // strips joined by a left and a right passage.
        var finder = new PathFinder(new(corners, [[0, 1, 2, 3], [4, 5, 6, 7], [3, 8, 9, 4], [10, 2, 5, 11]],
            [0, 0, 0, 0]));
        foreach (int side in (int[])[-1, 1])
        {
            // The goal lies slightly on the other side from the start, so its own side would
            // mislead. For side 1, the way from (0.5, 0.5) to (-0.1, 5.5) is about 7.74 long on
            // the right and 8.51 on the left, hence the corner (2, 1).
            var goal = new FpVec2(-side * (Fp)0.1, (Fp)5.5);
            Assert.Equal(new FpVec2(2 * side, 1), finder.NextCorner(new(side * Fp.Half, Fp.Half), ref goal, 0));
        }
    }

    /// <summary>A modified client can send any target.</summary>
    [Fact]
    public void Pathfinding_leads_to_the_edge_of_the_map_if_the_target_is_outside()
    {
        using var frame = new Yard(new NavigationSystem()).NewFrame();
        // The 25 pairs mix a coordinate inside the map with huge ones, up to the raw limits, where
        // arithmetic on distances could overflow.
        Fp[] coordinates = [5, 100_000, int.MaxValue, Fp.FromRaw(long.MaxValue), Fp.FromRaw(long.MinValue)];
        foreach (var (x, y) in coordinates.SelectMany(x => coordinates.Select(y => (x, y))))
        {
            var corner = frame.Navigation.NextCorner(new(2, 2), new(x, y));
            Assert.InRange(corner.X.ToDouble(), 0, 20);
            Assert.InRange(corner.Y.ToDouble(), 0, 20);
        }
    }
}
