/*
 * Checks how skill objects move and what ends them: homing, straight, curved and lobbed flight,
 * timeouts, and a hook that comes back. Each test defines a behaviour, shoots it and compares
 * positions after a number of ticks, at 60 ticks per second. Some values, such as directions,
 * control points and timeouts, are worked out while the object is created, so those tests read
 * them from BehaviorData before any tick. The index into BehaviorData follows the order of the
 * behaviours in the JSON.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Objects;

public sealed class MotionTests : SkillObjectTestBase
{
    [Fact]
    public void Homing_shot_follows_its_target_and_ends_when_the_target_dies()
    {
        Define("bolt", """{ "FOLLOW": { "Speed": 6 } }""");
        var bolt = Shoot("bolt", Opponent);
        // 20 ticks at speed 6 cover 2 units, half the way to Opponent.
        Arena.Run(20);
        AssertNear(2, 0, PositionOf(bolt));
        Frame.Get<Transform2D>(Opponent).Position = new(2, 3);
        // The target is now 3 units away and the bolt could fly 4, so the exact match below shows
        // that it stops on the target instead of overshooting.
        Arena.Run(40);
        Assert.Equal(PositionOf(Opponent), PositionOf(bolt));
        Arena.Unit(Opponent).BaseStats.Health.Value = 0;
        Arena.Run();
        Assert.False(Frame.Exists(bolt));
    }

    [Fact]
    public void Disappearing_hero_escapes_attacks_but_keeps_helpful_skill_objects()
    {
        Define("bolt", """{ "FOLLOW": { "Speed": 1 } }""");
        // In order: Opponent's own bolt, one from a teammate, one from a creature, one from an
        // enemy hero, and a creature's basic attack. The first three survive.
        EntityRef[] bolts =
        [
            Shoot("bolt", Opponent, skillObject: new() { Owner = Opponent }),
            Shoot("bolt", Opponent, skillObject: new() { Owner = Arena.AddHero(3) }),
            Shoot("bolt", Opponent), Shoot("bolt", Opponent),
            Shoot("bolt", Opponent, skillObject: new() { IsOrdinaryAttack = true })
        ];
        // The last bolt gets the creature's team as well, so being a basic attack is the only
        // thing that can end it.
        Item(bolts[2]).TeamID = Item(bolts[4]).TeamID = -1;          // sent by a creature
        Arena.Unit(Opponent).PlayerState = PlayerState.Disappear;
        Arena.Unit(Opponent).StateTime = 1;
        Arena.Run();
        Assert.Equal([true, true, true, false, false], bolts.Select(Frame.Exists));
    }

    [Fact]
    public void Homing_shot_without_a_target_flies_ahead_for_its_distance()
    {
        Define("bolt", """{ "FOLLOW": { "Speed": 6, "Distance": 3 } }""");
        var bolt = Shoot("bolt", direction: FpVec2.Up);
        var aimlessBolt = Shoot("bolt");
        // Distance 3 at speed 6 takes 30 ticks: after 25 the bolt is at 2.5, and after 31 it is
        // gone. The other bolt has neither target nor direction and is gone by the first check.
        Arena.Run(25);
        AssertNear(0, 2.5, PositionOf(bolt));
        Assert.False(Frame.Exists(aimlessBolt));
        Arena.Run(6);
        Assert.False(Frame.Exists(bolt));
    }

    [Theory]
    [InlineData(0, 0.5)]
    [InlineData(1, 0.75)]
    public void Neighbouring_shots_of_a_volley_fly_in_different_arcs(int index, double peakShare)
    {
        // Equal minimum and maximum heights take the chance out of the curve's height.
        Define("rocket", """
            { "FOLLOW": { "Speed": 4,
              "BezierCurve": { "IsEnabled": true, "MinRandomHeight": 2, "MaxRandomHeight": 2 } } }
            """);
        var rocket = Shoot("rocket", Opponent, skillObject: new() { EntityIndex = index });
        var controlPoint = Frame.Open(Item(rocket).BehaviorData)[0].Follow.BezierCurve.ThirdPointPos;
        // The bend lies at half the 4 units for index 0 and at three quarters, x = 3, for index 1.
        AssertNear(4 * peakShare, controlPoint.X);
        Assert.True(controlPoint.Y > 1);
        // The flight takes 4 / 4 = 1 second, or 60 ticks, so Speed applies to the straight
        // distance and not to the longer curve.
        Arena.Run(61);
        AssertNear(4, 0, PositionOf(rocket));
    }

    /// <summary>
    /// A positive SpeedAttenuation makes the shot faster and a negative one slower. For -0.5, 3t -
    /// 0.25t² = 6 gives t = 6 - √12 = 2.536, and a tick makes it 2.553.
    /// </summary>
    [Theory]
    [InlineData(0, 2)]
    [InlineData(2, 1.389)]      // time for 6 units: (√(2 · 2 · 6 + 3²) - 3) / 2, and a tick
    [InlineData(-0.5, 2.553)]
    public void Shot_at_a_fixed_point_lasts_until_it_arrives(double attenuation, double seconds)
    {
        Define("lob", $$"""
            { "MOVEDIRECTION": { "SpeedAttenuation": {{attenuation}},
              "MoveToFixedPos": { "IsEnabled": true, "Speed": 3 } } },
            { "TIMEDDESTROY": {} }
            """);
        var lob = Shoot("lob", skillObject: new() { SkillPosition = new(0, 6) });
        // The JSON gives no Timeout. It is worked out from the distance to SkillPosition, so the
        // shot ends as it arrives.
        AssertNear(seconds, Frame.Open(Item(lob).BehaviorData)[1].TimedDestroy.Timeout);
        Arena.RunSeconds(seconds - 0.05);
        Assert.InRange(PositionOf(lob).Y.ToDouble(), 5.6, 6.1);
        Arena.Run(6);
        Assert.False(Frame.Exists(lob));
    }

    [Fact]
    public void Shot_without_a_direction_flies_where_its_owner_faces()
    {
        Define("lance", """{ "MOVEDIRECTION": { "Speed": 6, "InitOffset": 1, "AnchorOffset": [0.5, 0.25] } }""");
        Frame.Get<Transform2D>(Hero).Rotation = FpMath.Pi;
        var aimedLance = Shoot("lance", direction: new(-1, 0));
        var unaimedLance = Shoot("lance");
        // InitOffset moves the start 1 unit along the flight and AnchorOffset adds 0.5, mirrored
        // because the shot flies left: -1 - 0.5 = -1.5. The height of 0.25 isn't mirrored.
        AssertNear(-1.5, 0.25, PositionOf(aimedLance));
        Arena.Run(10);
        AssertNear(-2.5, 0.25, PositionOf(aimedLance));
        // At rotation π the hero faces down. Ten ticks at speed 6 make 1 unit, so this lance
        // started at the hero itself, without either offset.
        AssertNear(0, -1, PositionOf(unaimedLance));
    }

    [Fact]
    public void Lobbed_shot_aims_one_second_ahead_of_a_walking_minion()
    {
        Define("lob", """{ "MOVEDIRECTION": {} }, { "TANK": {} }""");
        var minion = Arena.AddMinion(1, 3);
        // One second at this velocity takes the minion from (3, 0) to (3, 4). That is 5 units from
        // the hero, hence speed 5 and direction (3/5, 4/5).
        Frame.Add(minion, new KCC { Velocity = new(0, 4) });
        ref var flight = ref Frame.Open(Item(Shoot("lob", minion)).BehaviorData)[0].MoveDirection;
        AssertNear(5, flight.Speed);
        AssertNear(0.6, 0.8, flight.Direction);
    }

    [Fact]
    public void Toughness_shortens_a_slow_and_release_from_control_ends_it()
    {
        const string leash = """{ "FOLLOW": { "Conditions": "Snap" } }, { "TIMEDDESTROY": { "Timeout": 1 } }""";
        Define("slow", leash, """{ "STATS": { "Type": "Speed", "Value": -0.3 } }""");
        Define("sting", leash, """{ "STATS": { "Type": "Speed", "Value": -0.3 } }, { "STATS": { "Value": -5 } }""");
        Arena.Unit(Opponent).BaseStats.Toughness.Value = (Fp)0.3;
        var slow = Shoot("slow", Opponent);
        var sting = Shoot("sting", Opponent);
        // Toughness of 0.3 cuts the slow from 60 ticks to 42, so it is alive after 40 and gone
        // after 45. The sting also does damage and keeps its full second.
        Arena.Run(40);
        Assert.True(Frame.Exists(slow));
        Arena.Run(5);
        Assert.False(Frame.Exists(slow));
        Assert.True(Frame.Exists(sting));

        slow = Shoot("slow", Opponent);
        Arena.Unit(Opponent).IsReleaseControl = true;
        // A fresh slow would last 42 ticks, so its end after one tick is due to IsReleaseControl.
        Arena.Run();
        Assert.False(Frame.Exists(slow));
    }

    [Fact]
    public void Skill_object_can_spawn_others_when_its_time_is_up()
    {
        Define("bomb", """
            { "TIMEDDESTROY": { "Timeout": 0.1, "ProjectileDatas": [
                { "ProjectilePrototype": "ball" }, { "ProjectilePrototype": "ball", "IsOwnerAsTarget": true }] } }
            """);
        var bomb = Shoot("bomb", Opponent);
        // Moving the bomb away from the hero tells the two spawn places apart: the first ball
        // appears where the bomb was, the owner's ball at the hero.
        Frame.Get<Transform2D>(bomb).Position = new(2, 2);
        Arena.Run(8);
        Assert.False(Frame.Exists(bomb));
        Assert.Equal(new(2, 2), PositionOf(Assert.Single(FindObjects(i => i.Target == Opponent))));
        Assert.Equal(PositionOf(Hero), PositionOf(Assert.Single(FindObjects(i => i.Target == Hero))));
    }

    [Fact]
    public void Hook_flies_out_stops_and_returns_with_its_trail()
    {
        Define("line", """{ "MOVEDIRECTION": {} }, { "TIMEDDESTROY": { "Timeout": 1 } }""");
        Define("hook", """
            { "MOVEDIRECTION": { "Speed": 16 } }, { "TIMEDDESTROY": { "Timeout": 1 } },
            { "TRAIL": { "ProjectilePrototype": "line", "Interval": 0.05, "MinInterval": 0.05,
                "TakeBack": { "IsEnabled": true, "Time": 0.5, "StopTime": 0.1, "Speed": -27 } } }
            """);
        var hook = Shoot("hook", direction: FpVec2.Right);
        // The hook flies out for 0.5 seconds, 16 · 0.5 = 8 units in 30 ticks, and then rests for
        // 6, so tick 33 falls into the pause. One trail piece every 3 ticks makes about 10.
        Arena.Run(33);
        Assert.InRange(PositionOf(hook).X.ToDouble(), 7.5, 8.1);
        Assert.InRange(Frame.Open(Item(hook).Items).Count, 8, 11);
        // The limit on Tick makes a hook that never returns fail the test instead of hanging it.
        while (Frame.Exists(hook) && Frame.Tick < 100)
        {
            Arena.Run();
            if (Frame.Exists(hook)) Assert.True(PositionOf(hook).X > -1);
        }
        // The way back takes 8 / 27 seconds, about 18 ticks, so the hook should end near tick 30 +
        // 6 + 18 = 54.
        Assert.InRange(Frame.Tick, 50, 62);
        Arena.Run(5);
        // The last pieces were laid around tick 30 and would live for 60 more, so an empty list
        // shows that they are removed along with the hook.
        Assert.Empty(FindObjects());
    }
}
