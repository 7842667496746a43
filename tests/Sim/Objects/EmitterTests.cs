/*
 * Checks how a skill object with a MULTIENTITY block fires further objects: how many, when, where
 * to and at whom. ShootEmitter builds and shoots the carrier to the left, each test runs some
 * ticks, and FindBalls then collects what was fired. Several tests use a ball's index in that list
 * as its firing order, so they depend on FindObjects returning objects in the order of their
 * creation.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Objects;

public sealed class EmitterTests : SkillObjectTestBase
{
    /// <summary>Shoots a skill object that fires balls.</summary>
    EntityRef ShootEmitter(string emitterFields, EntityRef target = default, int slotCount = 1)
    {
        // All slots get the same offset, so the balls of a volley differ only in when they are
        // fired and at whom.
        string slot = string.Join(", ", Enumerable.Repeat("""{ "pos": [1, 0.5] }""", slotCount));
        // The block is passed as extra top-level JSON and therefore starts with a comma.
        // emitterFields closes the inner object, so callers pass bare fields without a comma at
        // either end.
        Define("carrier", """{ "ROTATION": {} }""", otherFields: $$"""
            , "entityCount": { "MULTIENTITY": {
                "ProjectilePrototype": ["ball"], "Datas": [{{slot}}], "Interval": 0.1, {{emitterFields}} } }
            """);
        return Shoot("carrier", target, new(-1, 0));
    }

    List<EntityRef> FindBalls(EntityRef carrier) => [.. FindObjects().Where(ball => ball != carrier)];

    [Fact]
    public void Emitter_fires_its_slots_one_after_another()
    {
        var carrier = ShootEmitter(""" "StartInterval": 0.2, "IsFixedPosition": true, "IsStraightAhead": true """,
            slotCount: 3);
        // StartInterval of 0.2 seconds is 12 ticks, so nothing may be there after 11. The next 60
        // are far more than three slots at 6 ticks each need, which also shows that the emitter
        // stops.
        Arena.Run(11);
        Assert.Empty(FindBalls(carrier));
        Arena.Run(60);
        Assert.Equal(3, FindBalls(carrier).Count);
        AssertNear(-1, 0.5, PositionOf(FindBalls(carrier)[0]));   // mirrored, because the volley flies to the left
        Assert.Equal(new(-1, 0), Item(FindBalls(carrier)[0]).FireDirection);
    }

    [Fact]
    public void Omni_emitter_fires_in_all_directions()
    {
        var carrier = ShootEmitter(""" "SpreadType": "Omni", "ProjectileCount": 4 """);
        Arena.Run(60);
        var directions = FindBalls(carrier).Select(ball => Item(ball).FireDirection).ToArray();
        Assert.Equal(4, directions.Length);
        // The four directions are a quarter turn apart, starting from the shot's own: i = 0 gives
        // (-1, 0) and i = 2 gives (1, 0).
        for (int i = 0; i < 4; i++)
        {
            var expected = new FpVec2(-1, 0).Rotate(FpMath.Pi * i / 2);
            Assert.InRange(FpVec2.Distance(directions[i], expected).ToDouble(), 0, 0.01);
        }
    }

    [Fact]
    public void Rocket_emitter_fires_in_pairs_at_the_weakest_hero_and_a_random_one()
    {
        var weakHero = Arena.AddHero(3, 0, 3);
        Arena.Unit(weakHero).BaseStats.Health.Value = 400;
        Arena.AddHero(5, 0, -3);
        var carrier = ShootEmitter(""" "SpreadType": "RocketBarrage" """, slotCount: 8);
        // Four ticks are fewer than the 6 of one Interval, so the two balls must have been fired
        // together.
        Arena.Run(4);
        Assert.Equal(2, FindBalls(carrier).Count);
        Arena.Run(60);
        var targets = FindBalls(carrier).Select(ball => Item(ball).Target).ToArray();
        Assert.Equal(8, targets.Length);
        // Even positions hold the first ball of each pair. The second goes to a random hero, so
        // its target isn't checked.
        Assert.All(new[] { 0, 2, 4, 6 }, i => Assert.Equal(weakHero, targets[i]));
    }

    [Fact]
    public void Rocket_emitter_draws_no_random_number_for_a_single_enemy()
    {
        Arena.Run();
        // The state is taken after a tick has run, which keeps anything drawn in that tick out of
        // the comparison. With one enemy the choice is certain and must use no draw, unlike a
        // RANDOMINSTANTIATION, which draws even then.
        var before = Frame.Random;
        var carrier = ShootEmitter(""" "SpreadType": "RocketBarrage" """, slotCount: 4);
        Arena.Run(60);
        Assert.All(FindBalls(carrier), ball => Assert.Equal(Opponent, Item(ball).Target));
        Assert.Equal(before, Frame.Random);
    }

    [Fact]
    public void Emitter_that_pours_fire_shoots_at_every_enemy_in_range()
    {
        var minion = Arena.AddMinion(1, 2);
        // At 12 units this minion is out of range, while the other one and Opponent, at 2 and 4,
        // are within it.
        var farMinion = Arena.AddMinion(1, 12);
        var carrier = ShootEmitter(""" "SpreadType": "FirePouredOut" """, target: minion);
        Arena.Run();
        // Only the ball for the carrier's own target counts as a basic attack. That target is left
        // out of the later rounds.
        var balls = FindBalls(carrier).Select(ball => (Item(ball).Target, Item(ball).IsOrdinaryAttack)).ToArray();
        // After its target, the emitter shoots at all heroes, and then at all units. Heroes are units, too, so the
        // opponent is shot at twice.
        Assert.Equal([(minion, true), (Opponent, false), (Opponent, false)], balls);
        Assert.DoesNotContain(balls, ball => ball.Target == farMinion);
    }
}
