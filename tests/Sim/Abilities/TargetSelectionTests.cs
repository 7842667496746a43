/*
 * Checks which unit the engine picks as a target, for aimed skills, automatic attacks and area
 * skills, and how it sorts candidates. Each test places units in its own arena, because xUnit
 * creates a new instance of the class per test, and compares the choice with the expected entity.
 * Aimed searches go through FindTarget, which runs a tick first, or through FindTargetInSameTick
 * where flags set by the test must survive until the search.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public sealed class TargetSelectionTests : IDisposable
{
    readonly Arena arena = new();

    public void Dispose() => arena.Dispose();

    Frame Frame => arena.Frame;

    /// <summary>
    /// Changes only the current value, not the maximum, so it also changes the unit's health
    /// percentage. Returning the unit lets a test create and weaken it in one expression.
    /// </summary>
    EntityRef SetHealth(EntityRef unit, int health)
    {
        arena.Unit(unit).BaseStats.Health.Value = health;
        return unit;
    }

    EntityRef FindTarget(EntityRef owner, SkillShot shot)
    {
        arena.Run();   // searches use the positions from the start of the tick
        return FindTargetInSameTick(owner, shot);
    }

    /// <summary>Searches without running a tick, which would reset hiding and held buttons.</summary>
    EntityRef FindTargetInSameTick(EntityRef owner, SkillShot shot)
    {
        shot.GetClosestTarget(Frame, owner, 0, true, out var target, BehaviorConditions.EnemyTeam);
        return target;
    }

    [Fact]
    public void Units_are_sorted_by_health_then_by_distance()
    {
        var a = SetHealth(arena.AddMinion(1, 1), 500);
        var b = SetHealth(arena.AddMinion(1, 5), 200);
        var c = SetHealth(arena.AddMinion(1, 3), 500);
        // With 200 of 4000, b has 5 % and comes first by percentage as well as by value. The units
        // a and c tie on health, so their distance decides: from x 0, a is nearer (1 against 3);
        // from x 5, c is nearer (2 against 4).
        arena.Unit(b).BaseStats.Health.MaxValue = 4000;
        var units = new List<EntityRef> { c, a, b };
        units.HealthPercentSort(Frame, FpVec2.Zero);
        Assert.Equal([b, a, c], units);
        units.HealthValueSort(Frame, new(5, 0));
        Assert.Equal([b, c, a], units);
        // From x 4, both c and b are 1 away. The tie goes to c, which stood after b in the list
        // and was also added later.
        units.DistanceSort(Frame, new(4, 0));
        Assert.Equal([c, b, a], units);
    }

    [Fact]
    public void Sorting_equally_distant_units_always_gives_the_same_order()
    {
        // Here a and c are both 2 away from the origin. The expected order puts c first, although
        // a comes first in the list.
        var a = arena.AddMinion(1, 2);
        var b = arena.AddMinion(1, 1);
        var c = arena.AddMinion(1, -2);
        var units = new List<EntityRef> { a, b, c };
        units.DistanceSort(Frame, FpVec2.Zero);
        Assert.Equal([b, c, a], units);
    }

    [Fact]
    public void Basic_attack_prefers_heroes_then_the_weakest_unit_in_range()
    {
        var hero = arena.AddHero(0);
        var shot = new SkillShot { Type = AbilityType.Attack, IsOrdinaryAttack = true, AttackRange = 3, ViewRange = 8 };
        // At distance 6 this hero is outside the attack range of 3 but inside the view range of 8.
        // It is chosen only while nothing is within attack range.
        var farHero = arena.AddHero(1, 6);
        Assert.Equal(farHero, FindTarget(hero, shot));
        var minion = SetHealth(arena.AddMinion(1, 2), 900);
        Assert.Equal(minion, FindTarget(hero, shot));
        var weakMinion = SetHealth(arena.AddMinion(1, -2), 100);
        Assert.Equal(weakMinion, FindTarget(hero, shot));
        var tower = arena.AddTower(1, 0, (Fp)2.5);
        Assert.Equal(tower, FindTarget(hero, shot));
        Assert.NotEqual(tower, FindTarget(hero, shot with { IsOrdinaryAttack = false }));
        // The centre of this hero is 3.5 away, slightly more than AttackRange, yet it still beats
        // the tower at 2.5. Moving it may change the expected target.
        var nearHero = arena.AddHero(3, 0, (Fp)(-3.5));
        Assert.Equal(nearHero, FindTarget(hero, shot));
        Assert.Equal(weakMinion, FindTarget(hero, shot with { Type = AbilityType.Skill_1, IsOrdinaryAttack = false }));

        arena.Unit(nearHero).Invisible.IsInvisible = true;
        Assert.Equal(tower, FindTargetInSameTick(hero, shot));
        // The buttons stay set from here on. In the last search both are held, and the one for
        // towers wins.
        arena.Unit(hero).InputInfo.IsAttackMinion = true;
        Assert.Equal(weakMinion, FindTargetInSameTick(hero, shot));
        arena.Unit(hero).InputInfo.IsAttackTowerBase = true;
        Assert.Equal(tower, FindTargetInSameTick(hero, shot));
    }

    [Fact]
    public void Minions_attack_minions_first_and_tanks_attack_towers()
    {
        // The enemy hero at distance 1 is the nearest unit, but the minion at 3 is expected, so
        // the kind of unit counts before the distance.
        var minion = arena.AddMinion(0);
        arena.AddHero(1, 1);
        var opponent = arena.AddMinion(1, 3);
        var tower = arena.AddTower(1, 4);
        Assert.True(AutoAbility.GetClosestTarget(Frame, minion, 6, out var target));
        Assert.Equal(opponent, target);
        arena.Unit(minion).MinionType = MinionType.Tank;
        AutoAbility.GetClosestTarget(Frame, minion, 6, out target);
        Assert.Equal(tower, target);
    }

    [Theory]
    [InlineData(34, true)]
    [InlineData(35, false)]
    public void Tower_targets_an_enemy_that_has_just_hit_a_hero(int ticksSinceHit, bool isTargeted)
    {
        EntityRef friend = arena.AddHero(0, 1);
        EntityRef tower = arena.AddTower(0);
        EntityRef minion = arena.AddMinion(1, 2);
        EntityRef opponent = arena.AddHero(1, 4);
        // The ticks that pass here ensure that the hit, up to 35 ticks ago, lies within the match.
        arena.Run(60);
        ref var unit = ref arena.Unit(opponent);
        unit.AttackingHeroTarget = friend;
        unit.AttackingHeroFrame = Frame.Tick - ticksSinceHit;
        var attack = new AutoAbility { Range = 8 };
        Assert.True(attack.Update(Frame, tower, Frame.Get<Abilities>(tower), out var target));
        // After 34 ticks the tower still picks the hero at distance 4 over the minion at 2. After
        // 35 the hit is forgotten and the nearer minion is chosen.
        Assert.Equal(isTargeted ? opponent : minion, target);
    }

    [Fact]
    public void Automatic_attacks_search_for_targets_only_every_few_ticks()
    {
        var minion = arena.AddMinion(0);
        var opponent = arena.AddMinion(1, 2);
        var attack = new AutoAbility { Range = 6 };
        var abilities = new Abilities { ScheduleInterval = 6 };
        int targetCount = 0;
        for (int i = 0; i < 12; i++)
        {
            arena.Run();
            // Clearing the target makes each success the result of a new search, not of a target
            // kept from an earlier tick.
            attack.Target = EntityRef.None;
            if (!attack.Update(Frame, minion, abilities, out _)) continue;
            Assert.Equal(opponent, attack.Target);
            // The entity index shifts the schedule, so units with different indexes can search in
            // different ticks. With an interval of 6, an index of 8 searches when the tick modulo
            // 6 is 2, and any 12 successive ticks contain two such ticks.
            Assert.Equal(minion.Index % 6, Frame.Tick % 6);
            targetCount++;
        }
        Assert.Equal(2, targetCount);
    }

    [Fact]
    public void Area_skill_that_needs_a_hero_waits_until_a_hero_is_in_the_area()
    {
        var hero = arena.AddHero(0);
        arena.AddMinion(1, 4);
        var opponent = arena.AddHero(1, 6);
        var area = new RangeSkill
        {
            Enabled = true, AttackRange = 8, SkillRange = 3, IsCancelIfSkillRangeNoHero = true,
            Position = new(4, 0), Direction = new(1, 0)
        };
        var abilities = Frame.Get<Abilities>(hero);
        Assert.False(area.Update(Frame, hero, abilities, out _));
        // Enabled is set again so that the second attempt starts from the same state, whatever the
        // first one left. The opponent at x 6 was 2 away from the first centre, which wasn't
        // enough; from x 5 it is 1 away. On success the area moves onto the hero.
        area.Enabled = true;
        area.Position = new(5, 0);
        Assert.True(area.Update(Frame, hero, abilities, out var target));
        Assert.Equal((opponent, new FpVec2(6, 0)), (target, area.Position));
    }
}
