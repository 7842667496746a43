/*
 * Puts a walker into a scene, holds a stick or asks the bot steering for one, and checks after a
 * number of ticks where he is. Scenes built by hand come from Arena; in the garden, the game's own
 * map, a Stroll drives one hero on a bare frame, and a Ring serves the tests of pathfinding.
 * Several tests look for running to and fro: they compare successive steps and count those that
 * point against the one before. Times are given in ticks, 60 to the second.
 */
using System.Runtime.CompilerServices;
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests.Movement;

public class WalkingTests
{
    /// <summary>
    /// Values count from 1 upwards, two degrees to the left each: Left is (46 - 1) * 2 = 90 degrees
    /// from Up. The value 0 is a released stick.
    /// </summary>
    const byte Up = 1, Left = 46, Down = 91, Right = 136;

    [Theory]
    [InlineData(Up, 0, 1)]
    [InlineData(Left, -1, 0)]
    [InlineData(Down, 0, -1)]
    [InlineData(Right, 1, 0)]
    public void A_straight_stick_walks_a_straight_line(byte stick, int x, int y)
    {
        using var arena = new Arena();
        var hero = arena.Hero(0);
        arena[0].Direction = stick;
        arena.RunSeconds(3);
        var position = arena.Position(hero);
        // The dot product with the expected direction is the way made along it, and the cross
        // product is the drift to the side. For Down, (0, -1), they are -Y and -X.
        double along = (position.X * x + position.Y * y).ToDouble(), aside = (position.X * y - position.Y * x).ToDouble();
        Assert.InRange(along, 11.7, 12);
        // Relative to the distance: on 12 units a drift of 0.048 is allowed, to either side.
        Assert.InRange(aside / along, -0.004, 0.004);
    }

    [Fact]
    public void A_hero_walks_round_a_tower()
    {
        using var arena = new Arena();
        // He comes in 0.1 above the axis, so that it is not a perfectly central hit.
        var hero = arena.Hero(0, -5, (Fp)0.1);
        var tower = arena.Tower(1);
        arena[0].Direction = Right;
        // Larger than the upper limit below, so the test also fails if he doesn't come near the
        // tower.
        double nearest = 9;
        for (int tick = 0; tick < 240; tick++)
        {
            arena.Run();
            nearest = Math.Min(nearest, FpVec2.Distance(arena.Position(hero), arena.Position(tower)).ToDouble());
        }
        Assert.True(arena.Position(hero).X > 4, $"he got to {arena.Position(hero)}");
        // Between 1.45 and 1.75: he neither enters the tower nor gives it a wide berth.
        Assert.InRange(nearest, 1.25 + 0.2, 1.25 + 0.5);
    }

    [Fact]
    public void A_hero_slides_along_a_wall()
    {
        using var arena = new Arena(blocks: Arena.Rectangle(10, 1, 0, 3));
        var hero = arena.Hero(0, -5);
        arena[0].Direction = 158;      // right and up, 44 degrees
        arena.RunSeconds(2.5);
        var position = arena.Position(hero);
        // Free of the wall he would climb to about 6.9 in this time, at 4 units a second and 44
        // degrees.
        Assert.InRange(position.Y.ToDouble(), 1.3, 1.7);
        // He starts at X -5, and the horizontal part of his speed would take him to about 2.2. To
        // get to 3 he has to move faster along the wall than that part alone.
        Assert.InRange(position.X.ToDouble(), 3, 5);
    }

    /// <summary>One hero in the garden, and nobody else.</summary>
    sealed class Stroll : IDisposable
    {
        readonly TickInput input = new();
        readonly Frame frame;
        readonly EntityRef hero;
        /// <summary>
        /// Memory of the bot steering. It has to outlast a tick, and the hero's own AiConfig is
        /// removed in the constructor.
        /// </summary>
        AiConfig bot;

        /// <summary>
        /// Prepares a practice match so that the first step already is normal play: the lobby is
        /// off, the gameplay systems are on and the status is set to match. The speed decides how
        /// far he gets in a tick; 6 makes 0.1 units.
        /// </summary>
        public Stroll(int speed)
        {
            var content = Shipped.Content;
            var config = content.NewConfig();
            config.MatchModeType = MatchModeType.Practice;
            frame = content.NewMatch(config).FirstFrame();
            // Towers and bases stay, because he is to bump into them.
            foreach (var unit in frame.All())
                if (frame.Has<CharacterData>(unit) && frame.Get<CharacterData>(unit).Type is not (UnitType.Tower or UnitType.Base)) frame.Destroy(unit);
            frame.Disable<LobbySystem>();
            frame.Enable<GameplaySystems>();
            frame.Global.Status = GamePlayStatus.Game;
            hero = frame.Create(content.Heroes[0].Prototype);
            // Takes the bot's mind away from him, so that he obeys the stick alone. Player 0 reads
            // slot 0 of the input.
            frame.Remove<AiConfig>(hero);
            frame.Remove<HFSMAgent>(hero);
            frame.Get<PlayerData>(hero).Player = PlayerRef.Of(0);
            frame.Get<CharacterData>(hero).BaseStats.Speed = new() { Value = speed, MaxValue = 10 };
        }

        /// <summary>
        /// A reference into the frame: assigning to it sets him down elsewhere at once.
        /// </summary>
        public ref FpVec2 Position => ref frame.Get<Transform2D>(hero).Position;
        public bool IsGround(FpVec2 place) => frame.Map.Walls.IsGround(place);

        /// <summary>
        /// Exact equality is enough, because a point on the mesh is its own nearest point. IsGround
        /// asks the walls instead, and the two can disagree.
        /// </summary>
        public bool IsWay(FpVec2 place) => frame.Navigation.Nearest(place) == place;
        public FpVec2 WayTo(FpVec2 goal) => AIUtils.WayTo(frame, hero, goal);

        /// <summary>One of the gates slides aside in half a second.</summary>
        /// <returns>where it is</returns>
        public FpVec2 OpenSoon(int which)
        {
            // Gates are numbered in the order in which the frame yields them, from 0.
            var gates = new List<EntityRef>();
            foreach (var entity in frame.With<MovablePassage>()) gates.Add(entity);
            // Secret gates have an opening time of their own, and other gates share the second
            // one. Half a second before it, 30 ticks remain.
            frame.Global.GameTime = -Fp.Half
                + (frame.Get<MovablePassage>(gates[which]).Type == MovableType.Secret ? frame.LanePaths.OpenSecretTime : frame.LanePaths.OpenGankTime);
            return frame.Get<Transform2D>(gates[which]).Position;
        }

        /// <summary>
        /// One call is one tick, so callers measure time by counting their calls.
        /// </summary>
        public void Walk(byte stick)
        {
            // Refilled each tick, or the towers he walks past could kill him and end the walk.
            frame.Get<CharacterData>(hero).BaseStats.Health.Value = 1000;
            // Packs the input into the slot's 128 bits. This works as long as Input has exactly
            // that size.
            input.Slots[0].Input = Unsafe.BitCast<Input, UInt128>(new Input { Direction = stick });
            frame.Step(input, true);
        }

        /// <summary>Holds the stick for four seconds, and is not moved back and forth.</summary>
        /// <param name="from">the tick from which on that counts</param>
        public void WalkSteadily(FpVec2 start, byte stick, int from)
        {
            // Sets him down at the start and remembers it, so that the first step is measured from
            // there and not from where the last walk ended.
            FpVec2 before = Position = start, step = default;
            int turns = 0;
            for (int tick = 0; tick < 240; tick++)
            {
                Walk(stick);
                var next = Position - before;
                // Two steps that point more than 90 degrees apart have a negative dot product:
                // (0.06, 0) and (-0.06, 0) give -0.0036. A step of zero gives 0, so standing still
                // doesn't count as a turn.
                if (tick > from && FpVec2.Dot(next, step) < 0) turns++;
                (before, step) = (Position, next);
            }
            // One turn may happen when he meets an obstacle. Two mean that he is going to and fro.
            Assert.True(turns < 2, $"from {start} with the stick at {stick} he comes to {Position} and turns {turns} times");
        }

        /// <summary>As a bot does.</summary>
        public void Walk(FpVec2 way)
        {
            // The steering turns the wish into a stick value, and the other overload plays it.
            AIUtils.Walk(frame, hero, ref bot, way);
            Walk(bot.Input.Direction);
        }

        public void Dispose() => frame.Dispose();
    }

    [Fact]
    public void A_closed_gate_stops_whoever_turns_aside_at_the_last_moment()
    {
        using var stroll = new Stroll(speed: 6);
        stroll.Position = new((Fp)(-27.5), (Fp)(-0.3));
        // First to the right and down, then sharply to the left and down, then 10 degrees beside
        // straight down. Each entry is held for 20 ticks, a third of a second.
        foreach (byte stick in (byte[])[120, 62, 96, 96])
            for (int tick = 0; tick < 20; tick++)
            {
                stroll.Walk(stick);
                // Checked within the loop, so he may not be behind the gate even for a single
                // tick.
                Assert.False(stroll.Position.X > (Fp)(-25.3) && stroll.Position.Y < (Fp)(-1.1), $"he is in the hidden way, at {stroll.Position}");
            }
    }

    /// <summary>Hedges, corners, towers: he slides along or stands still, wherever he pushes.</summary>
    [Fact]
    public void Nobody_trembles_at_a_hedge()
    {
        using var stroll = new Stroll(speed: 4);
        var random = new Random(1);
        byte[] straight = [Up, Left, Down, Right];
        for (int walks = 0; walks < 80; walks++)
        {
            FpVec2 start;
            // Draws whole coordinates, X from -60 to 59 and Y from -14 to 15, until one is free of
            // walls. The fixed seed gives the same walks each time.
            do start = new(random.Next(-60, 60), random.Next(-14, 16));
            while (!stroll.IsGround(start));
            // Even walks push along an axis, odd ones in one of the 180 directions, so both square
            // and slanting contacts occur.
            byte stick = walks % 2 == 0 ? straight[random.Next(4)] : (byte)random.Next(1, 181);
            // He has three seconds to arrive somewhere; turns are counted in the last one.
            stroll.WalkSteadily(start, stick, from: 180);
        }
    }

    /// <summary>He pushes into the corner, and each of its walls sends him along itself to the other one.</summary>
    [Theory]
    [InlineData(-35, 23)]
    [InlineData(13, 163)]
    public void Nobody_swings_between_two_walls(int x, byte stick)
    {
        using var stroll = new Stroll(speed: 6);
        // The starts differ by 0.1 units, because the swinging may depend on where exactly he
        // comes into the corner. It counts from the start of the walk.
        for (int i = 0; i < 10; i++) stroll.WalkSteadily(new(x + i * (Fp)0.1, 11), stick, from: 0);
    }

    /// <summary>A mate who is never quite still pushes him into hedges and corners.</summary>
    [Fact]
    public void A_bot_who_can_get_no_farther_stands()
    {
        const int Pushes = 120, Shift = 3;
        using var stroll = new Stroll(speed: 4);
        var random = new Random(1);
        for (int push = 0; push < Pushes; push++)
        {
            FpVec2 start;
            do start = new(random.Next(-60, 60), random.Next(-14, 16));
            while (!stroll.IsWay(start));
            FpVec2 before = stroll.Position = start, step = default;
            // Between 4 and 177, so that three steps to either side stay within 1 to 180 and don't
            // become 0, the released stick.
            int stick = random.Next(1 + Shift, 181 - Shift), turns = 0;
            for (int tick = 0; tick < 300; tick++)
            {
                // Swings by 12 degrees in all, changing sides ten times a second.
                stroll.Walk(Input.ConvertDirectionGet((byte)(stick + (tick / 6 % 2 == 0 ? Shift : -Shift))));
                var next = stroll.Position - before;
                // Ticks 241 to 299 count, after four seconds for getting stuck.
                if (tick > 240 && FpVec2.Dot(next, step) < 0) turns++;
                (before, step) = (stroll.Position, next);
            }
            // Allows one turn more than WalkSteadily does, because the direction itself keeps
            // changing here.
            Assert.True(turns < 3, $"from {start}, with the stick at {stick}, he turns {turns} times in a second at {stroll.Position}");
        }
    }

    /// <summary>The tower turns him towards the mate, and the mate sends him back.</summary>
    [Fact]
    public void A_bot_between_a_tower_and_a_mate_stands()
    {
        using var arena = new Arena();
        arena.Tower(0);
        var hero = arena.Hero(0, -2, -1);
        // Heroes 0 and 2 are on the same side. The mate has no input, so he stands still and
        // whatever movement there is comes from the bot.
        arena.Hero(2, (Fp)(-2.46));
        arena.Run();
        FpVec2 before = arena.Position(hero), step = default;
        var bot = new AiConfig();
        int turns = 0;
        for (int tick = 0; tick < 240; tick++)
        {
            // Among first bends the wished direction around mates, and Walk then makes a stick
            // value of it. It depends on the positions after the last tick, so it has to be asked
            // for again in each.
            AIUtils.Walk(arena.Frame, hero, ref bot, AIUtils.Among(arena.Frame, hero, new((Fp)0.73, (Fp)0.68)));
            arena[0] = bot.Input;
            arena.Run();
            var next = arena.Position(hero) - before;
            if (FpVec2.Dot(next, step) < 0) turns++;
            (before, step) = (arena.Position(hero), next);
        }
        Assert.True(turns < 3, $"he turns {turns} times, at {before}");
    }

    /// <summary>Whoever wants to get into the hidden way comes as near as he can, and goes in when the gate lets him.</summary>
    [Fact]
    public void Nobody_runs_to_and_fro_before_a_gate_that_opens()
    {
        var random = new Random(1);
        for (int walks = 0; walks < 24; walks++)
        {
            // A fresh frame for each walk, since time has run on in the last one. The remainder
            // runs through gates 0 to 3, six times each.
            using var stroll = new Stroll(speed: 4);
            var gate = stroll.OpenSoon(walks % 4);
            FpVec2 start;
            // Up to 2 units from the gate in X and in Y, drawn again until pathfinding accepts the
            // place.
            do start = gate + new FpVec2((Fp)(random.NextDouble() * 4 - 2), (Fp)(random.NextDouble() * 4 - 2));
            while (!stroll.IsWay(start));
            // Six units past the gate, seen from the start: with the gate at X -25 and a start at
            // -26, the goal is at -19.
            FpVec2 goal = new(start.X < gate.X ? gate.X + 6 : gate.X - 6, gate.Y), before = stroll.Position = start, step = default;
            int turns = 0;
            for (int tick = 0; tick < 600 && FpVec2.Distance(stroll.Position, goal) > 1; tick++)
            {
                // Asks for the way anew in each tick, so the opening of the gate can change the
                // answer while he is walking. The vector is turned into a stick value, so the byte
                // overload of Walk plays it.
                stroll.Walk(Input.ConvertDirectionSet(stroll.WayTo(goal)));
                var next = stroll.Position - before;
                if (FpVec2.Dot(next, step) < 0) turns++;
                (before, step) = (stroll.Position, next);
            }
            Assert.True(turns < 2, $"from {start} to {goal} he turns {turns} times");
        }
    }

    /// <summary>The gate of the hidden way above slides aside just then, and lets people in before any way leads there.</summary>
    [Theory]
    [InlineData(-41, 5, false)]         // in a tower
    [InlineData(-21, 10, false)]        // behind the hedge, next to that way
    [InlineData(-21, 12, true)]
    public void Whom_a_leap_leaves_where_nobody_can_walk_stands_beside_it_soon(int x, int y, bool stays)
    {
        using var stroll = new Stroll(speed: 4);
        stroll.OpenSoon(0);
        // After this second the gate has been opening for about half a second.
        for (int tick = 0; tick < 60; tick++) stroll.Walk(0);
        FpVec2 place = stroll.Position = new(x, y);
        for (int tick = 0; tick < 20; tick++) stroll.Walk(0);
        // If he stays, he is at the same place and it is no way; if not, he has been moved to a
        // place that is one. The two flags are opposite in both cases.
        Assert.Equal((stays, !stays), (stroll.Position == place, stroll.IsWay(stroll.Position)));
    }

    [Fact]
    public void Whoever_starts_inside_a_wall_gets_out()
    {
        using var arena = new Arena(blocks: Arena.Rectangle(2, 2));
        var hero = arena.Hero(0, 1);
        arena[0].Direction = Right;
        arena.RunSeconds(1);
        // Two units within a second. With nothing in his way he would make almost four.
        Assert.True(arena.Position(hero).X > 3, $"he got to {arena.Position(hero)}");
    }

    /// <summary>However far he gets.</summary>
    [Theory]
    [InlineData(0, -1)]
    [InlineData(-39.5, -39.5)]      // straight at a wall
    public void A_push_moves_a_hero_once_and_leaves_him_facing_as_he_was(double x, double to)
    {
        using var arena = new Arena();
        var hero = arena.Hero(0, (Fp)x);
        // The reference is kept across the five ticks, so the last check reads the component as
        // the ticks left it.
        ref var controller = ref arena.Frame.Get<KCC>(hero);
        controller.FaceRight = true;
        controller.Force = new(-60, 0);
        arena.Run(5);
        // A force of 60 during a single tick moves him by 60 / 60 = 1 unit. Further ticks with it
        // would carry him past -1, and at the wall he has to stay where he is.
        Assert.Equal(to, arena.Position(hero).X.ToDouble(), 2);
        Assert.True(controller.FaceRight);
    }

    [Fact]
    public void A_bush_hides_a_hero_until_an_enemy_joins_him()
    {
        using var arena = new Arena();
        arena.Bush(5, 0);
        EntityRef hero = arena.Hero(0, 3), foe = arena.Hero(1, 5, 5);
        bool IsHidden(EntityRef who) => arena.Unit(who).Invisible.IsInvisible;

        arena[0].Direction = Right;
        arena.RunSeconds(0.5);
        arena[0].Direction = 0;
        // The bush takes him in after about two units of walking, but it hides him with a delay
        // that ends within the next half second.
        Assert.True(arena.Unit(hero).InTheGrass);
        Assert.False(IsHidden(hero));
        arena.RunSeconds(0.5);
        Assert.True(IsHidden(hero));

        arena[1].Direction = Down;
        arena.RunSeconds(1.2);
        arena[1].Direction = 0;
        // The foe has come down about 4.8 of the 5 units and stands in the bush too, so neither is
        // hidden from the other.
        Assert.False(IsHidden(hero) || IsHidden(foe));
        arena[1].Direction = Up;
        arena.RunSeconds(0.8);
        // The foe has gone up about 3.2 units, but the hero's cover doesn't come back at once. The
        // foe's stick stays up during the next run.
        Assert.False(IsHidden(hero));
        arena.RunSeconds(1.2);
        Assert.True(IsHidden(hero));
    }

    [Fact]
    public void The_fallen_in_a_bush_betray_nobody()
    {
        using var arena = new Arena();
        arena.Bush(5, 0);
        EntityRef hero = arena.Hero(0, 5), foe = arena.Hero(1, 5, (Fp)0.5);
        // The blow comes from nobody, so the hero gives himself away neither by being near nor by
        // striking.
        arena.Hit(foe, EntityRef.None, 5000);
        arena.RunSeconds(2);
        Assert.True(arena.Unit(hero).Invisible.IsInvisible);
    }

    /// <summary>Through a hidden way in the garden, or over a lawn, two ways may be nearly as long; and whom he follows moves all the time.</summary>
    [Theory]
    [InlineData(-0.55, 12.25, -3.12, 4.99)]
    [InlineData(-23.45, 12.25, -17.64, 6.26)]
    [InlineData(-38.01, 5.45, -34.56, 4.78)]
    [InlineData(-35.24, 7.8, -34.8125, 3.875)]
    public void Whoever_follows_somebody_does_not_run_to_and_fro(double fromX, double fromY, double toX, double toY)
    {
        using var ring = new Ring(Shipped.Content);
        var frame = ring.Frame;
        frame.Enable<NavigationSystem>();
        // Lets pathfinding use both hidden ways, as if their gates were open.
        for (int gate = 1; gate <= 2; gate++) frame.Navigation.SetRegion(gate, true);
        var walker = frame.Create();
        frame.Add(walker, new Transform2D { Position = new((Fp)fromX, (Fp)fromY) });
        frame.Add(walker, new NavMeshPathfinder());
        // At 4 units a second, 600 ticks are good for 40 units. Whoever switches between two ways
        // again and again doesn't arrive in that time.
        for (int tick = 0; tick < 600; tick++)
        {
            ref var way = ref frame.Get<NavMeshPathfinder>(walker);
            // Alternates between toX and toX + 0.03, so the way is decided anew against a slightly
            // different target.
            way.SetTarget(frame, new((Fp)(toX + tick % 2 * 0.03), (Fp)toY));
            ring.Run();
            // An inactive pathfinder is taken as arrival. It is read after the tick, because the
            // navigation system does its work there.
            if (!way.IsActive) return;
            ref var position = ref frame.Get<Transform2D>(walker).Position;
            position += (way.Waypoint - position).Normalized * 4 * frame.DeltaTime;
        }
        Assert.Fail($"after 10 s he is still at {frame.Get<Transform2D>(walker).Position}");
    }

    /// <summary>Also from the very corners, and to what lies just behind a tower or a hedge.</summary>
    [Fact]
    public void From_anywhere_to_anywhere_it_is_as_far_as_back()
    {
        using var ring = new Ring(Shipped.Content);
        var ways = ring.Frame.Navigation;
        for (int gate = 1; gate <= 2; gate++) ways.SetRegion(gate, true);
        // A grid of 130 by 17 points, each replaced by its nearest walkable place. Points within
        // obstacles thus land on their edges, and places found twice are kept once.
        FpVec2[] places = [.. Enumerable.Range(-75, 130).SelectMany(x => Enumerable.Range(-3, 17).Select(y => ways.Nearest(new(x, y)))).Distinct()];
        // Taking every 60th place as the goal keeps the run short, while each place still serves
        // as a start.
        foreach (var goal in places.Where((_, i) => i % 60 == 0))
            foreach (var start in places)
            {
                Fp there = AIUtils.LengthOfWay(ring.Frame, start, goal), back = AIUtils.LengthOfWay(ring.Frame, goal, start);
                // The two lengths needn't be equal, but a difference of 2 units or more means that
                // one direction misses a shorter way.
                Assert.True(FpMath.Abs(there - back) < 2, $"from {start} to {goal} it is {there}, and {back} back");
            }
    }
}
