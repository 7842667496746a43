/*
 * Checks trigger contacts and the spatial searches of the physics engine in the small Yard world.
 * The contact test moves a body tick by tick and compares the log that a listening system writes.
 * The search tests query a fresh frame without stepping it; one of them compares the results with
 * a plain calculation in doubles. The last test follows the reported hit points until a place
 * inside a wall is free.
 */
using Velmora.Engine.Tests.Toy;

namespace Velmora.Engine.Tests.Physics;

public class PhysicsTests
{
    sealed class ContactLog : GameSystem, ISignalOnTriggerEnter2D, ISignalOnTrigger2D
    {
        public readonly List<string> Contacts = [];

        /// <summary>
        /// The tick is part of the text, so the log proves when a contact was reported as well as
        /// in which order.
        /// </summary>
        public void OnTriggerEnter2D(Frame frame, in TriggerInfo2D info) =>
            Contacts.Add($"{frame.Tick} begins {info.Entity.Index}-{info.Other.Index}");
        public void OnTrigger2D(Frame frame, in TriggerInfo2D info) =>
            Contacts.Add($"{frame.Tick} goes on {info.Entity.Index}-{info.Other.Index}");
    }

    [Fact]
    public void Trigger_contact_begins_once_and_continues_until_the_bodies_separate()
    {
        var contactLog = new ContactLog();
        using var frame = new Yard(new PhysicsSystem2D(), contactLog).NewFrame();
        var area = Yard.AddUnit(frame, 4, 4, 1, ContactReports.Enter | ContactReports.Stay, isTrigger: true);
        var walker = Yard.AddUnit(frame, 7, 4, Fp.Half);
        var input = new TickInput();
        // The radii 1 and 0.5 touch below a distance of 1.5. At x = 7 the distance is 3, so ticks
        // 1 and 4 log nothing; x = 5 begins a contact in ticks 2 and 5, and x = 4 continues it in
        // tick 3.
        foreach (int x in (int[])[7, 5, 4, 7, 5])
        {
            frame.Get<Transform2D>(walker).Position.X = x;
            frame.Step(input, verified: true);
        }
        // Each contact is reported for both bodies, even if only one of them has asked for reports.
        string pair = $"{area.Index}-{walker.Index}", reversed = $"{walker.Index}-{area.Index}";
        Assert.Equal(
        [
            $"2 begins {pair}", $"2 begins {reversed}", $"3 goes on {pair}", $"3 goes on {reversed}",
            $"5 begins {pair}", $"5 begins {reversed}"
        ], contactLog.Contacts);

        // A new entity at the index of a destroyed one begins a new contact.
        frame.Destroy(walker);
        // This step is tick 6, in which the walker is gone. The unit added next appears in tick 7
        // and must reuse the walker's index for the expected text to match.
        frame.Step(input, verified: true);
        Yard.AddUnit(frame, 4, 4, Fp.Half);
        frame.Step(input, verified: true);
        Assert.Equal($"7 begins {reversed}", contactLog.Contacts[^1]);
    }

    [Fact]
    public void Physics_searches_sort_by_distance_and_apply_their_filters()
    {
        using var frame = new Yard(new PhysicsSystem2D()).NewFrame();
        // The far unit is created before the near one, so the expected order can't come from the
        // order of creation.
        EntityRef far = Yard.AddUnit(frame, 6, 4, Fp.Half);
        EntityRef near = Yard.AddUnit(frame, 4, 4, Fp.Half);
        EntityRef trigger = Yard.AddUnit(frame, 3, 4, Fp.Half, isTrigger: true);
        var bodies = QueryKinds.Dynamic;
        Assert.Equal([near, far], Entities(frame.Physics.OverlapCircle(new(3, 4), 3, -1, bodies)));
        Assert.Equal([trigger, near, far],
            Entities(frame.Physics.OverlapCircle(new(3, 4), 3, -1, bodies | QueryKinds.Triggers)));
        // Radius 1 reaches the near unit, whose edge is 0.5 away, but not the far one, whose edge
        // is 2.5 away.
        Assert.Equal([near], Entities(frame.Physics.OverlapCircle(new(3, 4), 1, -1, bodies)));
        // The mask has a single bit, for a layer that none of these units is in, whereas -1 has
        // all bits set.
        Assert.Empty(Entities(frame.Physics.OverlapCircle(new(3, 4), 3, 1 << 5, bodies)));
        // The line also crosses the trigger, which is left out because the query kinds don't
        // include triggers.
        Assert.Equal([near, far], Entities(frame.Physics.Linecast(new(1, 4), new(8, 4), -1, bodies)));

        static EntityRef[] Entities(ReadOnlySpan<Hit2D> hits) => [.. hits.ToArray().Select(h => h.Entity)];
    }

    [Fact]
    public void Physics_search_finds_the_same_bodies_as_a_check_of_each_body()
    {
        using var frame = new Yard(new PhysicsSystem2D()).NewFrame();
        var random = new Random(3);
        // Draws a raw fixed-point value; max itself is excluded. The constant seed repeats the
        // same bodies and queries in each run.
        Fp NextNumber(int min, int max) => Fp.FromRaw(random.Next(min * 65536, max * 65536));
        var expectedBodies = new List<(EntityRef Entity, FpVec2 Place, Fp Radius, FpVec2 Extents, Fp Rotation)>();
        for (int i = 0; i < 300; i++)
        {
            var entity = Yard.AddUnit(frame, NextNumber(-20, 40), NextNumber(-20, 30), NextNumber(0, 2));
            ref var body = ref frame.Get<PhysicsCollider2D>(entity);
            ref var transform = ref frame.Get<Transform2D>(entity);
            // Every third body becomes a rotated box. It keeps its random radius, which the
            // expected distance must ignore.
            if (i % 3 == 0)
            {
                body.Shape = ShapeType.Box;
                body.Extents = new(NextNumber(0, 3), NextNumber(0, 2));
                transform.Rotation = NextNumber(-4, 4);
            }
            expectedBodies.Add((entity, transform.Position, body.Radius, body.Extents, transform.Rotation));
        }
        for (int i = 0; i < 200; i++)
        {
            FpVec2 center = new(NextNumber(-20, 40), NextNumber(-20, 30));
            Fp reach = NextNumber(0, 8);
            var found = frame.Physics.OverlapCircle(center, reach, -1, QueryKinds.Dynamic).ToArray();
            // Equal distances are ordered by entity index, which makes the complete order of the
            // result predictable.
            Assert.Equal(found.OrderBy(h => h.Distance).ThenBy(h => h.Entity.Index), found);
            foreach (var (entity, place, radius, extents, rotation) in expectedBodies)
            {
                double distance = Distance(center - place, radius, extents, rotation) - reach.ToDouble();
                // Bodies within 0.02 of the circle's edge are skipped because fixed-point numbers
                // and doubles round differently. A distance of -0.5 must be a hit and 0.5 must
                // not; 0.01 is left undecided.
                if (Math.Abs(distance) > 0.02) Assert.Equal(distance < 0, found.Any(h => h.Entity == entity));
            }
        }

        static double Distance(FpVec2 offset, Fp radius, FpVec2 extents, Fp rotation)
        {
            if (extents == default) return offset.Length.ToDouble() - radius.ToDouble();
            // Turns the offset back by the box's rotation, so that the box is aligned with the
            // axes. The extents are half sizes: an offset of (3, 0) from an unrotated box with
            // extents (1, 1) gives a distance of 2. Inside the box the result is 0.
            var (sin, cos) = Math.SinCos(-rotation.ToDouble());
            double x = offset.X.ToDouble(), y = offset.Y.ToDouble();
            return double.Hypot(Math.Max(0, Math.Abs(x * cos - y * sin) - extents.X.ToDouble()),
                Math.Max(0, Math.Abs(x * sin + y * cos) - extents.Y.ToDouble()));
        }
    }

    [Theory]
    [InlineData(10, 4)]     // in the middle of the wall
    [InlineData(9.1, 2)]    // just inside the wall
    [InlineData(10, -3)]    // outside the map
    public void Physics_search_from_inside_a_wall_points_to_the_way_out(double x, double y)
    {
        using var frame = new Yard(new PhysicsSystem2D()).NewFrame();
        FpVec2 place = new((Fp)x, (Fp)y);
        // 400 steps of 0.05 cover up to 20 units.
        for (int i = 0; i < 400; i++)
        {
            var hits = frame.Physics.OverlapCircle(place, (Fp)0.4, -1, QueryKinds.Static);
            if (hits.Length == 0) return;
            // Moves away from the reported point. This leads out of the wall only if that point
            // lies deeper in the wall than the place itself.
            place += (place - hits[0].Point).Normalized * (Fp)0.05;
        }
        Assert.Fail($"still inside at {place}");
    }
}
