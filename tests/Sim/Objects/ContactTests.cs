using Velmora.Engine;

namespace Velmora.Sim.Tests.Objects;

public sealed class ContactTests : Shots
{
    const string Sting = """{ "STATS": { "Value": -10, "Flags": "MultipleShots" } }""";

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
    public void Conditions_choose_whom_an_object_acts_on(string conditions, UnitType type, int team, bool isHit, bool isValidForTower = false)
    {
        Write("area", $$"""{ "APPLYONTOUCH": { "Conditions": "{{conditions}}" } }""", Sting);
        var unit = type switch
        {
            UnitType.Hero => Arena.Hero(2 + team, 0, 6),
            UnitType.Minion => Arena.Minion(team, 0, 6),
            _ => Arena.Tower(team, 0, 6, type == UnitType.Base),
        };
        Frame.Get<Transform2D>(Shoot("area", order: new() { IsValidForTower = isValidForTower })).Position = At(unit);
        Arena.Run(3);
        Assert.Equal(isHit ? 20 : 0, Lost(unit));       // the first tick of a contact counts as its beginning only
    }

    [Fact]
    public void A_beginning_contact_counts_once()
    {
        Write("area", """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam", "TouchType": "TriggerEnter" } }""", Sting);
        Frame.Get<Transform2D>(Shoot("area")).Position = At(Foe);
        Arena.Run(10);
        Assert.Equal(10, Lost(Foe));
    }

    [Fact]
    public void A_dead_tower_is_touched_and_a_dead_base_is_not()
    {
        Write("area", """
            { "INSTANTIATEONTOUCH": { "Conditions": "EnemyTeam", "TouchType": "TriggerEnter", "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }
            """);
        foreach (bool isBase in new[] { false, true })
        {
            var building = Arena.Tower(1, 0, 6, isBase);
            Arena.Unit(building).BaseStats.Health.Value = 0;
            Item(Shoot("area", order: new() { IsValidForTower = true })).OnTrigger(Frame, Objects()[^1], building, CollisionType.TriggerEnter);
            Assert.Equal(isBase ? 0 : 1, Objects(i => i.Target == building).Count);
        }
    }

    [Fact]
    public void The_first_one_touched_becomes_the_only_target()
    {
        Write("area", """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam, SingleTarget" } }""", Sting);
        var area = Shoot("area");
        Frame.Get<Transform2D>(area).Position = At(Foe);
        Arena.Run(4);
        var other = Arena.Hero(3, 4, 1);
        Arena.Run(10);
        Assert.Equal(Foe, Item(area).Target);
        Assert.Equal(0, Lost(other));
    }

    [Fact]
    public void A_homing_shot_passes_through_other_foes()
    {
        Write("bolt", """{ "FOLLOW": { "Speed": 12 } }, { "APPLYONTOUCH": { "Conditions": "EnemyTeam, Destroy" } }""", Sting);
        var minion = Arena.Minion(1, 2);
        var bolt = Shoot("bolt", Foe);
        Arena.Run(30);
        Assert.Equal((0, 10), (Lost(minion), Lost(Foe)));
        Assert.False(Frame.Exists(bolt));
    }

    [Fact]
    public void A_basic_attack_without_a_target_touches_nobody()
    {
        Write("area", """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam" } }""", Sting);
        Frame.Get<Transform2D>(Shoot("area", order: new() { IsOrdinaryAttack = true })).Position = At(Foe);
        Arena.Run(5);
        Assert.Equal(0, Lost(Foe));
    }

    [Fact]
    public void A_grapple_bites_a_wall_or_a_tower_without_hurting()
    {
        Write("claw", """
            { "APPLYONTOUCH": { "Conditions": "Building" } },
            { "INSTANTIATEONTOUCH": { "Conditions": "Building", "ProjectileDatas": [
                { "ProjectilePrototype": "ball" }, { "ProjectilePrototype": "ball", "IsOwnerAsTarget": true }] } }
            """, Sting);
        var atWall = Shoot("claw");
        Frame.Get<Transform2D>(atWall).Position = new(0, 19);
        Arena.Run(2);
        Assert.Equal([atWall], Objects());
        Frame.Get<Transform2D>(atWall).Position = new(0, (Fp)19.8);
        Arena.Run(5);
        Assert.Equal(Hero, Item(Assert.Single(Objects(i => i.Target == Hero))).Target);
        Assert.Equal(0, Frame.Open(Item(atWall).Active)[0].Stats.Value);

        var tower = Arena.Tower(1, 0, 6);
        Frame.Get<Transform2D>(Shoot("claw", order: new() { IsValidForTower = true })).Position = At(tower);
        Arena.Run(4);
        Assert.Equal(0, Lost(tower));
        Assert.Single(Objects(i => i.Target == tower));
    }

    [Fact]
    public void A_delayed_blow_falls_in_one_tick_on_all_who_stand_there()
    {
        Write("blast", """
            { "APPLYONTIME": { "Conditions": "EnemyTeam, DestroyAfterApply", "TimedApply": 0.5, "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }
            """, Sting);
        var other = Arena.Minion(1, 4);
        var blast = Shoot("blast");
        Frame.Get<Transform2D>(blast).Position = At(Foe);
        Arena.Run(29);
        Assert.Equal(0, Lost(Foe));
        Arena.Run(5);
        Assert.Equal((10, 10), (Lost(Foe), Lost(other)));
        Assert.False(Frame.Exists(blast));
        Assert.Single(Objects(i => i.Target == other));
    }

    [Fact]
    public void In_beats_it_reaches_one_unit_at_a_time_and_each_only_so_often()
    {
        Write("beats", """
            { "APPLYONTIME": { "Conditions": "EnemyTeam", "TimedApply": 100, "IsLoopApply": true, "LoopApplyCount": 2, "LoopApplyTime": 0.1 } }
            """, Sting);
        var other = Arena.Minion(1, 4);
        Frame.Get<Transform2D>(Shoot("beats")).Position = At(Foe);
        Arena.Run(4);
        Assert.Equal(10, Lost(Foe) + Lost(other));
        Arena.Run(120);
        Assert.Equal((20, 20), (Lost(Foe), Lost(other)));
    }

    [Theory]
    [InlineData("Destroy", 10, false)]
    [InlineData("Auto", 50, true)]
    public void Near_its_target_it_acts_once_or_in_every_tick(string conditions, int lost, bool lives)
    {
        Write("spark", $$"""{ "APPLYWHENCLOSE": { "Conditions": "{{conditions}}", "Distance": 4 } }""", Sting);
        var spark = Shoot("spark", Foe);
        Arena.Run(5);
        Assert.Equal((lost, lives), (Lost(Foe), Frame.Exists(spark)));
        Frame.Destroy(Foe);
        Arena.Run();
        Assert.False(Frame.Exists(spark));
    }

    [Fact]
    public void Bounces_look_for_the_weakest_who_has_not_been_hit()
    {
        Write("jolt", """{ "APPLYWHENCLOSE": { "Conditions": "Destroy", "Distance": 1 } }""", """{ "STATS": { "Value": -1 } }""");
        Write("arc", """{ "EJECTION": { "ProjectilePrototype": "jolt", "EjectionRange": 3, "MaxEjectionCount": 3, "Value": -30 } }""");
        EntityRef[] crowd = [Foe, Arena.Minion(1, 5), Arena.Minion(1, 3), Arena.Minion(1, 4, 1), Arena.Minion(1, 4, -1)];
        for (int i = 0; i < 5; i++) Arena.Unit(crowd[i]).BaseStats.Health.Value = i == 2 ? 500 : 900 - 100 * i;
        Frame.Get<Transform2D>(Shoot("arc")).Position = At(Foe);
        Arena.Run(20);
        Assert.Equal([100, 200, 530, 430, 530], crowd.Select(unit => (int)Lost(unit)));
    }

    [Theory]
    [InlineData(0, 0)]
    [InlineData(1, 1)]
    public void Chance_decides_at_birth_and_is_always_asked(double chance, int born)
    {
        Write("egg", $$"""{ "RANDOMINSTANTIATION": { "Random": {{chance}}, "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }""");
        var next = Frame.Random;
        next.Next(Fp.Zero, Fp.One);
        Shoot("egg", Foe);
        Assert.Equal(next, Frame.Random);
        Assert.Equal(1 + born, Objects().Count);
    }

    [Fact]
    public void A_long_flight_makes_a_shot_hurt_and_stun_more()
    {
        Write("hoop", """{ "DISTANCEINCREASESDAMAGE": { "MaxTime": 1, "DamageRange": { "MinValue": -20 }, "StunnedRange": { "MaxValue": 0.5 } } }""",
            """{ "STATS": { "Value": -10 } }, { "STUNNED": { "StunnedTime": 1 } }""");
        var hoop = Shoot("hoop", order: new() { ItemLevel = 3 });
        Arena.Run(100);
        var effects = Frame.Open(Item(hoop).Active);
        Assert.InRange(effects[0].Stats.Value.ToDouble(), -70.1, -69);
        Assert.InRange(effects[1].Stunned.StunnedTime.ToDouble(), 1.48, 1.51);
    }

    [Fact]
    public void A_tether_points_from_where_its_owner_stood_to_the_target()
    {
        Write("tether", """{ "CHAIN": {} }""");
        var tether = Shoot("tether", Foe);
        Near(-Math.PI / 2, Frame.Get<Transform2D>(tether).Rotation);
        Frame.Get<Transform2D>(Foe).Position = new(0, 3);
        Arena.Run();
        Near(0, Frame.Get<Transform2D>(tether).Rotation);
    }
}
