/*
 * Checks when a skill object acts on units: on touch, after a delay, near its target, or by
 * spawning and bouncing to others. Each test hands Define a name with behaviour JSON, and often
 * effect JSON, and then creates an object of that name with Shoot. Many then move the object onto
 * a unit before the first Arena.Run, because it starts at the hero and would otherwise touch the
 * wrong things. The results are read from health lost, from the objects that still exist and from
 * their fields. The numbers rest on 60 ticks per second, with Hero at the origin and Opponent at
 * (4, 0).
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Objects;

public sealed class ContactTests : SkillObjectTestBase
{
    /// <summary>
    /// A negative Value takes health, so one application costs 10 and the tests can count hits by
    /// dividing the health lost by 10.
    /// </summary>
    const string Damage = """{ "STATS": { "Value": -10, "Flags": "MultipleShots" } }""";

    /// <summary>
    /// Team 0 is the side of the hero who shoots. The rows come in pairs that differ in one input,
    /// so a failing row points to a single condition: a tower, for instance, is only hit once the
    /// last argument, IsValidForTower, is true.
    /// </summary>
    [Theory]
    [InlineData("EnemyTeam", UnitType.Hero, 1, true)]
    [InlineData("EnemyTeam", UnitType.Hero, 0, false)]
    [InlineData("SameTeam", UnitType.Hero, 0, true)]
    [InlineData("SameTeam", UnitType.Hero, 1, false)]
    [InlineData("EnemyTeam", UnitType.Minion, 1, true)]
    [InlineData("EnemyTeam, IgnoreMinion", UnitType.Minion, 1, false)]
    [InlineData("EnemyTeam, InitOwnerAsTarget", UnitType.Hero, 1, false)]
    [InlineData("EnemyTeam", UnitType.Tower, 1, false)]
    [InlineData("EnemyTeam", UnitType.Tower, 1, true, true)]
    [InlineData("EnemyTeam", UnitType.Base, 1, true, true)]
    public void Conditions_choose_the_units_that_a_skill_object_affects(
        string conditions, UnitType type, int team, bool isHit, bool isValidForTower = false)
    {
        Define("area", $$"""{ "APPLYONTOUCH": { "Conditions": "{{conditions}}" } }""", Damage);
        // A hero takes a number where the other units take a team: 2 + team gives 2 for the
        // shooter's side and 3 for the enemy side. All are placed at (0, 6), away from Opponent,
        // so the object touches nothing else.
        var unit = type switch
        {
            UnitType.Hero => Arena.AddHero(2 + team, 0, 6),
            UnitType.Minion => Arena.AddMinion(team, 0, 6),
            _ => Arena.AddTower(team, 0, 6, type == UnitType.Base),
        };
        var area = Shoot("area", skillObject: new() { IsValidForTower = isValidForTower });
        Frame.Get<Transform2D>(area).Position = PositionOf(unit);
        // Three ticks in contact give 3 - 1 = 2 applications, hence the 20 below.
        Arena.Run(3);
        Assert.Equal(isHit ? 20 : 0, GetHealthLost(unit));   // the first tick of a contact only counts as its start
    }

    [Fact]
    public void TriggerEnter_affects_a_unit_once_per_contact()
    {
        Define("area", """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam", "TouchType": "TriggerEnter" } }""", Damage);
        Frame.Get<Transform2D>(Shoot("area")).Position = PositionOf(Opponent);
        // Ten ticks leave plenty of room for repeats, so a loss of just 10 shows that staying in
        // contact doesn't apply the effect again.
        Arena.Run(10);
        Assert.Equal(10, GetHealthLost(Opponent));
    }

    [Fact]
    public void Skill_objects_touch_a_destroyed_tower_but_not_a_destroyed_palace()
    {
        Define("area", """
            { "INSTANTIATEONTOUCH": { "Conditions": "EnemyTeam", "TouchType": "TriggerEnter",
              "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }
            """);
        foreach (bool isBase in new[] { false, true })
        {
            var building = Arena.AddTower(1, 0, 6, isBase);
            // Zero health is what makes the building count as destroyed. It has to be set before
            // the contact is reported.
            Arena.Unit(building).BaseStats.Health.Value = 0;
            var area = Shoot("area", skillObject: new() { IsValidForTower = true });
            // The contact is reported by hand, without running a tick, so the result depends only
            // on how OnTrigger judges the building.
            Item(area).OnTrigger(Frame, area, building, CollisionType.TriggerEnter);
            // Both buildings stand at the same place, and the first round's objects are still
            // there in the second, so the balls are told apart by their target.
            Assert.Equal(isBase ? 0 : 1, FindObjects(i => i.Target == building).Count);
        }
    }

    [Fact]
    public void SingleTarget_only_affects_the_first_unit_that_the_object_touches()
    {
        Define("area", """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam, SingleTarget" } }""", Damage);
        var area = Shoot("area");
        Frame.Get<Transform2D>(area).Position = PositionOf(Opponent);
        // These ticks let the object settle on Opponent before a second enemy exists. If both were
        // there from the start, either could be the first one touched.
        Arena.Run(4);
        var other = Arena.AddHero(3, 4, 1);
        Arena.Run(10);
        // The object was shot without a target, so this value can only have come from the contact.
        Assert.Equal(Opponent, Item(area).Target);
        Assert.Equal(0, GetHealthLost(other));
    }

    [Fact]
    public void Homing_shot_passes_through_other_enemies()
    {
        Define("bolt", """{ "FOLLOW": { "Speed": 12 } }, { "APPLYONTOUCH": { "Conditions": "EnemyTeam, Destroy" } }""",
            Damage);
        // The minion stands at (2, 0), halfway along the bolt's path to Opponent at (4, 0).
        var minion = Arena.AddMinion(1, 2);
        var bolt = Shoot("bolt", Opponent);
        // At speed 12 the bolt could cover 6 units in 30 ticks, which is enough to pass the minion
        // and reach Opponent. Destroy then ends it after a single hit of 10.
        Arena.Run(30);
        Assert.Equal((0, 10), (GetHealthLost(minion), GetHealthLost(Opponent)));
        Assert.False(Frame.Exists(bolt));
    }

    [Fact]
    public void Basic_attack_without_a_target_hits_nobody()
    {
        Define("area", """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam" } }""", Damage);
        // The same area would hurt Opponent as a plain skill object. Only IsOrdinaryAttack
        // combined with the missing target keeps it from doing so.
        var area = Shoot("area", skillObject: new() { IsOrdinaryAttack = true });
        Frame.Get<Transform2D>(area).Position = PositionOf(Opponent);
        Arena.Run(5);
        Assert.Equal(0, GetHealthLost(Opponent));
    }

    [Fact]
    public void Grapple_catches_a_wall_or_a_tower_without_damaging_it()
    {
        // A catch spawns two balls, one aimed at whatever was caught and one at the owner. The
        // second is how the test notices a catch on a wall, which is no unit.
        Define("claw", """
            { "APPLYONTOUCH": { "Conditions": "Building" } },
            { "INSTANTIATEONTOUCH": { "Conditions": "Building", "ProjectileDatas": [
                { "ProjectilePrototype": "ball" }, { "ProjectilePrototype": "ball", "IsOwnerAsTarget": true }] } }
            """, Damage);
        var wallClaw = Shoot("claw");
        // At y = 19 the claw doesn't reach the wall yet, so it must still be the only object. At
        // 19.8 it does.
        Frame.Get<Transform2D>(wallClaw).Position = new(0, 19);
        Arena.Run(2);
        Assert.Equal([wallClaw], FindObjects());
        Frame.Get<Transform2D>(wallClaw).Position = new(0, (Fp)19.8);
        Arena.Run(5);
        Assert.Equal(Hero, Item(Assert.Single(FindObjects(i => i.Target == Hero))).Target);
        // The catch sets the claw's own damage effect from -10 to 0, which is why a caught
        // building loses no health.
        Assert.Equal(0, Frame.Open(Item(wallClaw).Active)[0].Stats.Value);

        var tower = Arena.AddTower(1, 0, 6);
        // Without IsValidForTower the claw would ignore the tower, and the check for lost health
        // would pass for the wrong reason.
        var towerClaw = Shoot("claw", skillObject: new() { IsValidForTower = true });
        Frame.Get<Transform2D>(towerClaw).Position = PositionOf(tower);
        Arena.Run(4);
        Assert.Equal(0, GetHealthLost(tower));
        Assert.Single(FindObjects(i => i.Target == tower));
    }

    [Fact]
    public void Delayed_effect_hits_all_units_inside_in_one_tick()
    {
        Define("blast", """
            { "APPLYONTIME": { "Conditions": "EnemyTeam, DestroyAfterApply", "TimedApply": 0.5,
              "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }
            """, Damage);
        // The minion shares Opponent's position, so both are inside the blast when it goes off.
        var other = Arena.AddMinion(1, 4);
        var blast = Shoot("blast");
        Frame.Get<Transform2D>(blast).Position = PositionOf(Opponent);
        // TimedApply of 0.5 seconds is 30 ticks. After 29 nothing may have happened, and the next
        // 5 take the blast past its moment.
        Arena.Run(29);
        Assert.Equal(0, GetHealthLost(Opponent));
        Arena.Run(5);
        Assert.Equal((10, 10), (GetHealthLost(Opponent), GetHealthLost(other)));
        Assert.False(Frame.Exists(blast));
        // One ball is spawned for each unit hit, so just one is aimed at the minion.
        Assert.Single(FindObjects(i => i.Target == other));
    }

    [Fact]
    public void Repeated_effect_hits_one_unit_at_a_time_and_each_up_to_LoopApplyCount_times()
    {
        // TimedApply of 100 seconds lies far beyond the run, so the damage seen here comes from
        // the loop alone.
        Define("beats", """
            { "APPLYONTIME": { "Conditions": "EnemyTeam", "TimedApply": 100,
              "IsLoopApply": true, "LoopApplyCount": 2, "LoopApplyTime": 0.1 } }
            """, Damage);
        var other = Arena.AddMinion(1, 4);
        Frame.Get<Transform2D>(Shoot("beats")).Position = PositionOf(Opponent);
        Arena.Run(4);
        // The sum is compared because the test leaves open which of the two units is hit first.
        Assert.Equal(10, GetHealthLost(Opponent) + GetHealthLost(other));
        // A beat every 0.1 seconds, or 6 ticks, leaves time for about 20 beats, but the limit of 2
        // holds for each unit separately: 2 · 10 = 20 apiece.
        Arena.Run(120);
        Assert.Equal((20, 20), (GetHealthLost(Opponent), GetHealthLost(other)));
    }

    /// <summary>
    /// Opponent is exactly 4 units away, so a distance equal to the limit already counts as close.
    /// In 5 ticks, Destroy allows one hit of 10 and Auto gives 5 · 10 = 50.
    /// </summary>
    [Theory]
    [InlineData("Destroy", 10, false)]
    [InlineData("Auto", 50, true)]
    public void Skill_object_near_its_target_acts_once_or_in_every_tick(string conditions, int damage, bool survives)
    {
        Define("spark", $$"""{ "APPLYWHENCLOSE": { "Conditions": "{{conditions}}", "Distance": 4 } }""", Damage);
        var spark = Shoot("spark", Opponent);
        Arena.Run(5);
        Assert.Equal((damage, survives), (GetHealthLost(Opponent), Frame.Exists(spark)));
        // Losing its target ends the surviving spark in the next tick. In the Destroy row it is
        // already gone.
        Frame.Destroy(Opponent);
        Arena.Run();
        Assert.False(Frame.Exists(spark));
    }

    [Fact]
    public void Bouncing_shot_goes_to_the_weakest_enemy_that_hasnt_been_hit()
    {
        Define("jolt", """{ "APPLYWHENCLOSE": { "Conditions": "Destroy", "Distance": 1 } }""",
            """{ "STATS": { "Value": -1 } }""");
        // The arc's Value of -30 replaces the -1 that jolt was defined with: each unit struck
        // loses exactly 30.
        Define("arc", """
            { "EJECTION": { "ProjectilePrototype": "jolt", "EjectionRange": 3, "MaxEjectionCount": 3, "Value": -30 } }
            """);
        EntityRef[] crowd =
            [Opponent, Arena.AddMinion(1, 5), Arena.AddMinion(1, 3), Arena.AddMinion(1, 4, 1),
                Arena.AddMinion(1, 4, -1)];
        // Health becomes 900, 800, 500, 600 and 500. Full health is 1000, so 100, 200, 500, 400
        // and 500 already count as lost before the shot.
        for (int i = 0; i < 5; i++) Arena.Unit(crowd[i]).BaseStats.Health.Value = i == 2 ? 500 : 900 - 100 * i;
        Frame.Get<Transform2D>(Shoot("arc")).Position = PositionOf(Opponent);
        Arena.Run(20);
        // The three bounces take 30 each from the units with 500, 500 and 600. A unit that was hit
        // drops to 470 and would be the weakest again, so skipping it is what lets the shot move
        // on.
        Assert.Equal([100, 200, 530, 430, 530], crowd.Select(unit => (int)GetHealthLost(unit)));
    }

    [Theory]
    [InlineData(0, 0)]
    [InlineData(1, 1)]
    public void Random_spawn_always_draws_a_random_number_even_if_the_result_is_certain(double chance, int spawnCount)
    {
        Define("egg", $$"""
            { "RANDOMINSTANTIATION": { "Random": {{chance}}, "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }
            """);
        var expectedRandom = Frame.Random;
        // One number is drawn by hand, and the frame's generator must end in the same state. Later
        // draws therefore don't depend on whether the chance was 0, 1 or between.
        expectedRandom.Next(Fp.Zero, Fp.One);
        Shoot("egg", Opponent);
        Assert.Equal(expectedRandom, Frame.Random);
        // The egg itself is the 1. No tick has run, so the spawning happens within Shoot.
        Assert.Equal(1 + spawnCount, FindObjects().Count);
    }

    [Fact]
    public void Long_flight_increases_the_damage_and_stun_of_a_shot()
    {
        Define("hoop", """
            { "DISTANCEINCREASESDAMAGE": { "MaxTime": 1,
              "DamageRange": { "MinValue": -20 }, "StunnedRange": { "MaxValue": 0.5 } } }
            """, """{ "STATS": { "Value": -10 } }, { "STUNNED": { "StunnedTime": 1 } }""");
        // The flight outlasts MaxTime, so the full bonus applies. Damage grows with the level, -10
        // - 20 · 3 = -70, but the stun doesn't: 1 + 0.5 = 1.5 seconds.
        var hoop = Shoot("hoop", skillObject: new() { ItemLevel = 3 });
        Arena.Run(100);
        var effects = Frame.Open(Item(hoop).Active);
        Assert.InRange(effects[0].Stats.Value.ToDouble(), -70.1, -69);
        Assert.InRange(effects[1].Stunned.StunnedTime.ToDouble(), 1.48, 1.51);
    }

    [Fact]
    public void Tether_points_from_the_place_where_its_owner_stood_to_the_target()
    {
        Define("tether", """{ "CHAIN": {} }""");
        var tether = Shoot("tether", Opponent);
        // Rotation 0 points up and positive angles turn left, so a target to the right gives -π/2.
        // Shoot already sets it, while later moves of the target need a tick.
        AssertNear(-Math.PI / 2, Frame.Get<Transform2D>(tether).Rotation);
        Frame.Get<Transform2D>(Opponent).Position = new(0, 3);
        Arena.Run();
        AssertNear(0, Frame.Get<Transform2D>(tether).Rotation);
    }
}
