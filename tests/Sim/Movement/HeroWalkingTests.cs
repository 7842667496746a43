/*
 * Steps heroes, bots and a bare pathfinding unit through the simulation and checks where they end
 * up. Small scenes use an Arena with towers, walls and bushes placed by the test. Tests on the
 * game's map use a TestArena or the nested Stroll, which steps a frame itself with one hero in it.
 * A test sets a position, feeds in a stick value or a direction, runs ticks and reads the position
 * back; 60 ticks make a second. Where trembling matters, it counts the steps whose dot product
 * with the step before is negative.
 */
using System.Runtime.CompilerServices;
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests.Movement;

public class HeroWalkingTests
{
    // Directions of the stick. They count from 1, in steps of two degrees to the left.
    const byte Up = 1, Left = 46, Down = 91, Right = 136;

    [Theory]
    [InlineData(Up, 0, 1)]
    [InlineData(Left, -1, 0)]
    [InlineData(Down, 0, -1)]
    [InlineData(Right, 1, 0)]
    public void Hero_walks_in_a_straight_line_if_the_stick_is_held_straight(byte stick, int x, int y)
    {
        using var arena = new Arena();
        var hero = arena.AddHero(0);
        arena[0].Direction = stick;
        arena.RunSeconds(3);
        var position = arena.Position(hero);
        // Projects the position onto the expected direction and onto its perpendicular. For Left,
        // (-1, 0), that gives -X forward and Y sideways, so the same two formulas serve the four
        // cases.
        double forwardDistance = (position.X * x + position.Y * y).ToDouble();
        double sideDistance = (position.X * y - position.Y * x).ToDouble();
        // Three seconds at 4 units a second would be 12 units, and the lower limit allows for a
        // slower start. The sideways limit is a ratio: after 12 units the hero may be 0.048 off
        // the line.
        Assert.InRange(forwardDistance, 11.7, 12);
        Assert.InRange(sideDistance / forwardDistance, -0.004, 0.004);
    }

    [Fact]
    public void Hero_walks_around_a_tower()
    {
        using var arena = new Arena();
        // The hero starts slightly above the axis it walks along, so it doesn't meet the tower
        // exactly head-on.
        var hero = arena.AddHero(0, -5, (Fp)0.1);
        var tower = arena.AddTower(1);
        arena[0].Direction = Right;
        // The starting value lies outside the range checked at the end, so a hero that stays far
        // away from the tower fails the test.
        double minDistance = 9;
        for (int tick = 0; tick < 240; tick++)
        {
            arena.Run();
            minDistance = Math.Min(minDistance, FpVec2.Distance(arena.Position(hero), arena.Position(tower))
                .ToDouble());
        }
        Assert.True(arena.Position(hero).X > 4, $"the hero got to {arena.Position(hero)}");
        // The closest approach has to be between 1.45 and 1.75. A smaller value means that the
        // hero cuts into the tower, a larger one that it makes too wide a detour.
        Assert.InRange(minDistance, 1.25 + 0.2, 1.25 + 0.5);
    }

    [Fact]
    public void Hero_slides_along_a_wall()
    {
        using var arena = new Arena(blocks: Arena.Rectangle(10, 1, 0, 3));
        var hero = arena.AddHero(0, -5);
        arena[0].Direction = 158;      // right and up, 44 degrees
        arena.RunSeconds(2.5);
        var position = arena.Position(hero);
        // The wall has to stop the climb: without it, 2.5 seconds at 4 units a second and 44
        // degrees would bring the hero to a Y of about 6.9.
        Assert.InRange(position.Y.ToDouble(), 1.3, 1.7);
        // The stick's horizontal share alone would be about 7.2 units, from -5 to 2.2. Reaching 3
        // therefore shows that the hero gains speed along the wall instead of losing it.
        Assert.InRange(position.X.ToDouble(), 3, 5);
    }

    /// <summary>A hero alone on the game's map.</summary>
    sealed class Stroll : IDisposable
    {
        readonly TickInput input = new();
        readonly Frame frame;
        readonly EntityRef hero;
        /// <summary>
        /// Lives here because the hero's own AiConfig is removed. AIUtils.Walk gets it by
        /// reference, so what it stores there carries over to the next tick.
        /// </summary>
        AiConfig bot;

        /// <summary>
        /// Takes the first frame of a practice match and turns it into a running game without a
        /// lobby. Towers and bases stay as obstacles, while other characters are destroyed so that
        /// nobody gets in the hero's way.
        /// </summary>
        public Stroll(int speed)
        {
            var content = GameContent.Content;
            var config = content.NewConfig();
            config.MatchModeType = MatchModeType.Practice;
            frame = content.NewMatch(config).FirstFrame();
            foreach (var unit in frame.All())
            {
                if (!frame.Has<CharacterData>(unit)) continue;
                if (frame.Get<CharacterData>(unit).Type is not (UnitType.Tower or UnitType.Base)) frame.Destroy(unit);
            }
            frame.Disable<LobbySystem>();
            frame.Enable<GameplaySystems>();
            frame.Global.Status = GamePlayStatus.Game;
            hero = frame.Create(content.Heroes[0].Prototype);
            // Without these two components the hero has no bot logic of its own that could compete
            // with the stick. As player 0 it obeys input slot 0, which Walk fills.
            frame.Remove<AiConfig>(hero);
            frame.Remove<HFSMAgent>(hero);
            frame.Get<PlayerData>(hero).Player = PlayerRef.Of(0);
            frame.Get<CharacterData>(hero).BaseStats.Speed = new() { Value = speed, MaxValue = 10 };
        }

        /// <summary>
        /// Returned by reference, so a test can also assign to it and put the hero somewhere else
        /// without walking.
        /// </summary>
        public ref FpVec2 Position => ref frame.Get<Transform2D>(hero).Position;
        public bool IsGround(FpVec2 place) => frame.Map.Walls.IsGround(place);

        /// <summary>
        /// The navigation mesh returns the same point if it is walkable, and another one if it
        /// isn't. This is a different question from IsGround, which asks the map's walls.
        /// </summary>
        public bool IsWalkable(FpVec2 place) => frame.Navigation.Nearest(place) == place;
        public FpVec2 GetDirection(FpVec2 goal) => AIUtils.GetDirectionTo(frame, hero, goal);

        /// <summary>Sets the time to half a second before a gate begins to open.</summary>
        /// <returns>position of the gate</returns>
        public FpVec2 OpenGateSoon(int gateIndex)
        {
            // The index counts the gates in the order in which the frame lists them.
            var gates = new List<EntityRef>();
            foreach (var entity in frame.With<MovablePassage>()) gates.Add(entity);
            bool isSecret = frame.Get<MovablePassage>(gates[gateIndex]).Type == MovableType.Secret;
            Fp opensAt = isSecret ? frame.LanePaths.OpenSecretTime : frame.LanePaths.OpenGankTime;
            // Moves just the clock. The gate itself begins to open while the following ticks run,
            // after about 30 of them.
            frame.Global.GameTime = opensAt - Fp.Half;
            return frame.Get<Transform2D>(gates[gateIndex]).Position;
        }

        /// <summary>
        /// Runs exactly one tick with the stick held in this direction; 0 means that the stick is
        /// released.
        /// </summary>
        public void Walk(byte stick)
        {
            // Health is restored before each tick, so that towers near the path don't kill the
            // hero during a long walk.
            frame.Get<CharacterData>(hero).BaseStats.Health.Value = 1000;
            // The slot holds the input as raw bits. BitCast demands that both types have the same
            // size, so Input has to stay 16 bytes long.
            input.Slots[0].Input = Unsafe.BitCast<Input, UInt128>(new Input { Direction = stick });
            frame.Step(input, true);
        }

        /// <summary>Holds the stick for four seconds, and checks that the hero isn't moved back and forth.</summary>
        /// <param name="firstTick">tick after which changes of direction are counted</param>
        public void WalkSteadily(FpVec2 start, byte stick, int firstTick)
        {
            Position = start;
            var lastPosition = start;
            FpVec2 lastStep = default;
            int turns = 0;
            for (int tick = 0; tick < 240; tick++)
            {
                Walk(stick);
                var nextStep = Position - lastPosition;
                // A negative dot product means that the hero moved more than 90 degrees away from
                // its last step. Standing still gives 0 and isn't counted, and neither is the
                // first step after a stop.
                if (tick > firstTick && FpVec2.Dot(nextStep, lastStep) < 0) turns++;
                (lastPosition, lastStep) = (Position, nextStep);
            }
            // A single turn is tolerated, since a hero may bounce off an obstacle once. Trembling
            // would add turns tick after tick.
            Assert.True(turns < 2,
                $"from {start} with the stick at {stick} the hero comes to {Position} and turns {turns} times");
        }

        /// <summary>Walks as a bot does.</summary>
        public void Walk(FpVec2 direction)
        {
            // Chooses the overload by type: a vector first passes through the bot's steering,
            // which leaves a stick value in bot.Input, and that value is then played for one tick.
            AIUtils.Walk(frame, hero, ref bot, direction);
            Walk(bot.Input.Direction);
        }

        public void Dispose() => frame.Dispose();
    }

    [Fact]
    public void Closed_gate_stops_a_hero_that_turns_aside_at_the_last_moment()
    {
        using var stroll = new Stroll(speed: 6);
        stroll.Position = new((Fp)(-27.5), (Fp)(-0.3));
        // The hero heads right and 32 degrees down, then left and 32 degrees down, and at last
        // almost straight down, for 20 ticks per entry. The position is checked after each tick,
        // so even a brief slip through the gate is noticed.
        foreach (byte stick in (byte[])[120, 62, 96, 96])
            for (int tick = 0; tick < 20; tick++)
            {
                stroll.Walk(stick);
                Assert.False(stroll.Position.X > (Fp)(-25.3) && stroll.Position.Y < (Fp)(-1.1),
                    $"the hero is behind the gate, at {stroll.Position}");
            }
    }

    /// <summary>At hedges, corners and towers the hero slides along or stands still.</summary>
    [Fact]
    public void Hero_pushing_against_an_obstacle_doesnt_tremble()
    {
        using var stroll = new Stroll(speed: 4);
        // The fixed seed repeats the same walks in each run, so a failure can be reproduced from
        // its message.
        var random = new Random(1);
        byte[] straight = [Up, Left, Down, Right];
        for (int walks = 0; walks < 80; walks++)
        {
            FpVec2 start;
            // The upper bounds are exclusive: X is -60 to 59 and Y is -14 to 15. Places inside
            // walls are drawn again.
            do start = new(random.Next(-60, 60), random.Next(-14, 16));
            while (!stroll.IsGround(start));
            byte stick = walks % 2 == 0 ? straight[random.Next(4)] : (byte)random.Next(1, 181);
            // With 180 as the first tick, only ticks 181 to 239 count. The hero has three seconds
            // to reach an obstacle and settle there.
            stroll.WalkSteadily(start, stick, firstTick: 180);
        }
    }

    /// <summary>The hero pushes into the corner, and each wall deflects the hero towards the other wall.</summary>
    [Theory]
    [InlineData(-35, 23)]
    [InlineData(13, 163)]
    public void Hero_pushing_into_a_corner_doesnt_swing_between_its_walls(int x, byte stick)
    {
        using var stroll = new Stroll(speed: 6);
        // Ten starts, 0.1 apart, vary how the hero meets the corner. Turns count from the
        // beginning here, because swinging between the walls may start at once.
        for (int i = 0; i < 10; i++) stroll.WalkSteadily(new(x + i * (Fp)0.1, 11), stick, firstTick: 0);
    }

    /// <summary>The direction keeps changing slightly, as it does next to a team mate who moves.</summary>
    [Fact]
    public void Bot_stands_still_if_it_cant_get_any_farther()
    {
        const int Pushes = 120, Shift = 3;
        using var stroll = new Stroll(speed: 4);
        var random = new Random(1);
        for (int push = 0; push < Pushes; push++)
        {
            FpVec2 start;
            do start = new(random.Next(-60, 60), random.Next(-14, 16));
            while (!stroll.IsWalkable(start));
            stroll.Position = start;
            var lastPosition = start;
            FpVec2 lastStep = default;
            // Leaves room for the shift: the stick is 4 to 177, so adding or subtracting 3 stays
            // within the valid 1 to 180.
            int stick = random.Next(1 + Shift, 181 - Shift);
            int turns = 0;
            for (int tick = 0; tick < 300; tick++)
            {
                // Changes sides every 6 ticks: +3 in ticks 0 to 5, -3 in ticks 6 to 11. With two
                // degrees a step, the direction jumps by 12 degrees.
                int shift = tick / 6 % 2 == 0 ? Shift : -Shift;
                stroll.Walk(Input.ConvertDirectionGet((byte)(stick + shift)));
                var nextStep = stroll.Position - lastPosition;
                // Counts during the last second only, after the bot has had four seconds to get
                // stuck.
                if (tick > 240 && FpVec2.Dot(nextStep, lastStep) < 0) turns++;
                (lastPosition, lastStep) = (stroll.Position, nextStep);
            }
            Assert.True(turns < 3, $"from {start}, with the stick at {stick}, "
                + $"the bot turns {turns} times in a second at {stroll.Position}");
        }
    }

    /// <summary>The tower deflects the bot towards the team mate, and the team mate sends it back.</summary>
    [Fact]
    public void Bot_between_a_tower_and_a_team_mate_stands_still()
    {
        using var arena = new Arena();
        arena.AddTower(0);
        var hero = arena.AddHero(0, -2, -1);
        arena.AddHero(2, (Fp)(-2.46));
        arena.Run();
        FpVec2 lastPosition = arena.Position(hero), lastStep = default;
        var bot = new AiConfig();
        int turns = 0;
        for (int tick = 0; tick < 240; tick++)
        {
            // The wish stays the same in each tick, so a change of direction comes from steering
            // around the team mate or from the bot's walking. The resulting input has to be set
            // before the arena runs.
            var direction = AIUtils.SteerAroundTeamMates(arena.Frame, hero, new((Fp)0.73, (Fp)0.68));
            AIUtils.Walk(arena.Frame, hero, ref bot, direction);
            arena[0] = bot.Input;
            arena.Run();
            var nextStep = arena.Position(hero) - lastPosition;
            if (FpVec2.Dot(nextStep, lastStep) < 0) turns++;
            (lastPosition, lastStep) = (arena.Position(hero), nextStep);
        }
        Assert.True(turns < 3, $"the bot turns {turns} times, at {lastPosition}");
    }

    /// <summary>
    /// The hero walks as close to the gate as it can, and enters the hidden path once the gate is open.
    /// </summary>
    [Fact]
    public void Hero_doesnt_run_back_and_forth_at_a_gate_that_is_opening()
    {
        var random = new Random(1);
        for (int walks = 0; walks < 24; walks++)
        {
            // Each walk needs a new frame, because the previous one has moved the clock on and
            // opened the gate. The 24 walks use each of the four gate indexes six times.
            using var stroll = new Stroll(speed: 4);
            var gate = stroll.OpenGateSoon(walks % 4);
            FpVec2 start;
            do start = gate + new FpVec2((Fp)(random.NextDouble() * 4 - 2), (Fp)(random.NextDouble() * 4 - 2));
            while (!stroll.IsWalkable(start));
            // The goal lies 6 units beyond the gate, on the side away from the start, so the
            // direct way leads through the gate.
            FpVec2 goal = new(start.X < gate.X ? gate.X + 6 : gate.X - 6, gate.Y);
            stroll.Position = start;
            var lastPosition = start;
            FpVec2 lastStep = default;
            int turns = 0;
            // Ends within 1 unit of the goal or after ten seconds. The turns are judged in both
            // cases.
            for (int tick = 0; tick < 600 && FpVec2.Distance(stroll.Position, goal) > 1; tick++)
            {
                stroll.Walk(Input.ConvertDirectionSet(stroll.GetDirection(goal)));
                var nextStep = stroll.Position - lastPosition;
                if (FpVec2.Dot(nextStep, lastStep) < 0) turns++;
                (lastPosition, lastStep) = (stroll.Position, nextStep);
            }
            Assert.True(turns < 2, $"from {start} to {goal} the hero turns {turns} times");
        }
    }

    /// <summary>
    /// The gate of the upper hidden path is opening. Heroes can enter the path, but pathfinding doesn't use it yet.
    /// </summary>
    [Theory]
    [InlineData(-41, 5, false)]         // in a tower
    [InlineData(-21, 10, false)]        // behind the hedge, next to the hidden path
    [InlineData(-21, 12, true)]
    public void Hero_that_leaps_into_an_unwalkable_place_is_soon_moved_out(int x, int y, bool stays)
    {
        using var stroll = new Stroll(speed: 4);
        stroll.OpenGateSoon(0);
        // One second passes: half a second until the gate begins to open, and another half while
        // it is opening.
        for (int tick = 0; tick < 60; tick++) stroll.Walk(0);
        FpVec2 place = stroll.Position = new(x, y);
        for (int tick = 0; tick < 20; tick++) stroll.Walk(0);
        // One flag covers both results. A hero that stays is still exactly at the place, although
        // pathfinding calls it unwalkable; one that doesn't stay has left it and stands on
        // walkable ground.
        Assert.Equal((stays, !stays), (stroll.Position == place, stroll.IsWalkable(stroll.Position)));
    }

    [Fact]
    public void Hero_inside_a_wall_can_walk_out()
    {
        using var arena = new Arena(blocks: Arena.Rectangle(2, 2));
        var hero = arena.AddHero(0, 1);
        arena[0].Direction = Right;
        arena.RunSeconds(1);
        Assert.True(arena.Position(hero).X > 3, $"the hero got to {arena.Position(hero)}");
    }

    [Theory]
    [InlineData(0, -1)]
    [InlineData(-39.5, -39.5)]      // right next to a wall
    public void Push_moves_a_hero_once_and_doesnt_turn_it(double x, double expectedX)
    {
        using var arena = new Arena();
        var hero = arena.AddHero(0, (Fp)x);
        ref var controller = ref arena.Frame.Get<KCC>(hero);
        controller.FaceRight = true;
        // One tick at 60 units a second is 1 unit, which matches the expected -1. If the force
        // stayed on for the five ticks, the hero would be pushed about five times as far.
        controller.Force = new(-60, 0);
        arena.Run(5);
        Assert.Equal(expectedX, arena.Position(hero).X.ToDouble(), 2);
        // The hero faces right while it is pushed to the left, so a turn caused by the push would
        // show here.
        Assert.True(controller.FaceRight);
    }

    [Fact]
    public void Bush_hides_a_hero_until_an_enemy_enters_it()
    {
        using var arena = new Arena();
        arena.AddBush(5, 0);
        EntityRef hero = arena.AddHero(0, 3), opponent = arena.AddHero(1, 5, 5);
        bool IsHidden(EntityRef unit) => arena.Unit(unit).Invisible.IsInvisible;

        arena[0].Direction = Right;
        arena.RunSeconds(0.5);
        arena[0].Direction = 0;
        // Being in the bush and being invisible are separate states: the hero is in the grass at
        // once, but disappears within the next half second.
        Assert.True(arena.Unit(hero).InTheGrass);
        Assert.False(IsHidden(hero));
        arena.RunSeconds(0.5);
        Assert.True(IsHidden(hero));

        arena[1].Direction = Down;
        arena.RunSeconds(1.2);
        arena[1].Direction = 0;
        // The opponent has walked about 4.8 units down from Y 5 into the bush, and now both see
        // each other.
        Assert.False(IsHidden(hero) || IsHidden(opponent));
        arena[1].Direction = Up;
        arena.RunSeconds(0.8);
        Assert.False(IsHidden(hero));
        // The stick is still up, so the opponent walks on. Shortly after it has left, the hero is
        // still visible; it has to be hidden again two seconds after the opponent set off.
        arena.RunSeconds(1.2);
        Assert.True(IsHidden(hero));
    }

    [Fact]
    public void Dead_enemy_in_a_bush_doesnt_reveal_a_hero()
    {
        using var arena = new Arena();
        arena.AddBush(5, 0);
        EntityRef hero = arena.AddHero(0, 5), opponent = arena.AddHero(1, 5, (Fp)0.5);
        // Kills the opponent inside the bush. The hit names no attacker, so the hero isn't
        // involved in it.
        arena.Hit(opponent, EntityRef.None, 5000);
        arena.RunSeconds(2);
        Assert.True(arena.Unit(hero).Invisible.IsInvisible);
    }

    /// <summary>
    /// A hidden path and a lawn both lead to the target. The two ways are almost equally long, and the target keeps
    /// moving.
    /// </summary>
    [Theory]
    [InlineData(-0.55, 12.25, -3.12, 4.99)]
    [InlineData(-23.45, 12.25, -17.64, 6.26)]
    [InlineData(-38.01, 5.45, -34.56, 4.78)]
    [InlineData(-35.24, 7.8, -34.8125, 3.875)]
    public void Unit_following_a_moving_target_doesnt_run_back_and_forth(double fromX, double fromY, double toX,
        double toY)
    {
        using var arena = new TestArena(GameContent.Content);
        var frame = arena.Frame;
        frame.Enable<NavigationSystem>();
        // Opens both hidden paths for pathfinding, so that they compete with the open ways.
        for (int gate = 1; gate <= 2; gate++) frame.Navigation.SetRegion(gate, true);
        var walker = frame.Create();
        frame.Add(walker, new Transform2D { Position = new((Fp)fromX, (Fp)fromY) });
        frame.Add(walker, new NavMeshPathfinder());
        for (int tick = 0; tick < 600; tick++)
        {
            ref var pathfinder = ref frame.Get<NavMeshPathfinder>(walker);
            // The target jumps by 0.03 between even and odd ticks, which may tip the choice
            // between two similar ways each time.
            pathfinder.SetTarget(frame, new((Fp)(toX + tick % 2 * 0.03), (Fp)toY));
            arena.Run();
            // The pathfinder is no longer active once the unit has arrived, and this ends the test
            // with success.
            if (!pathfinder.IsActive) return;
            ref var position = ref frame.Get<Transform2D>(walker).Position;
            // The unit has no movement components, so the test moves it itself, at 4 units a
            // second. In 600 ticks that makes 40 units; a unit that keeps changing its mind uses
            // them up without arriving.
            position += (pathfinder.Waypoint - position).Normalized * 4 * frame.DeltaTime;
        }
        Assert.Fail($"after 10 s the unit is still at {frame.Get<Transform2D>(walker).Position}");
    }

    /// <summary>The places include the outermost corners, and points just behind a tower or a hedge.</summary>
    [Fact]
    public void Walking_distance_between_two_places_is_the_same_in_both_directions()
    {
        using var arena = new TestArena(GameContent.Content);
        var navigation = arena.Frame.Navigation;
        for (int gate = 1; gate <= 2; gate++) navigation.SetRegion(gate, true);
        // The second argument of Range is a count: X runs from -75 to 54 and Y from -3 to 13.
        // Points off the mesh move to the nearest walkable place, and Distinct drops those that
        // coincide.
        FpVec2[] places = [.. Enumerable.Range(-75, 130)
            .SelectMany(x => Enumerable.Range(-3, 17).Select(y => navigation.Nearest(new(x, y)))).Distinct()];
        // Every 60th place serves as a goal. The grid has 2210 points, so there are at most 37
        // goals, which keeps the number of path searches bearable.
        foreach (var goal in places.Where((_, i) => i % 60 == 0))
            foreach (var start in places)
            {
                Fp way = AIUtils.GetWalkingDistance(arena.Frame, start, goal);
                Fp wayBack = AIUtils.GetWalkingDistance(arena.Frame, goal, start);
                Assert.True(FpMath.Abs(way - wayBack) < 2, $"from {start} to {goal} it is {way}, and {wayBack} back");
            }
    }
}
