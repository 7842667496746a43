/*
 * Gives a hero one passive at a time and checks its effect on the units around it. The constructor
 * builds an arena with the hero in slot 0 and an opponent in slot 1, and xUnit creates a new
 * instance for each test, so no state carries over. A test assigns a member of Passive, prepares
 * stats or hit lists in the frame, runs the arena and reads the stats or counts the marks.
 */
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests;

/// <summary>Behaviour of passives that <see cref="PassiveCases"/> doesn't cover.</summary>
public sealed class PassiveTests : IDisposable
{
    readonly Arena arena = new();
    readonly EntityRef hero, opponent;

    public PassiveTests() => (hero, opponent) = (arena.AddHero(0), arena.AddHero(1, 3));

    public void Dispose() => arena.Dispose();

    /// <summary>
    /// Returned by reference, so assignments in the tests write into the frame and not into a copy.
    /// </summary>
    ref PassiveAbilityData Passive => ref arena.Frame.Get<PassiveAbility>(hero).Passive;
    ref CharacterStats Stats => ref arena.Unit(hero).BaseStats;

    /// <summary>
    /// The mark carries ItemData because CountMarks finds it by that component. Unless something
    /// restarts its timer, it removes itself after a timeout of 1.
    /// </summary>
    AssetRef<EntityPrototype> TestMark => new Prototypes(arena.Frame.Assets).Add("mark", """
        { "Transform2D": {}, "ItemData": { "BehaviorData": [
          { "FOLLOW": { "Conditions": "Snap" } }, { "TIMEDDESTROY": { "Timeout": 1 } }] } }
        """);

    int CountMarks()
    {
        int count = 0;
        foreach (var item in arena.Frame.With<ItemData>()) count++;
        return count;
    }

    [Fact]
    public void Passives_do_what_their_texts_say()
    {
        var errors = PassiveCases.FindIneffective(GameContent.Content).ToArray();
        Assert.True(errors.Length == 0, string.Join('\n', errors));
    }

    [Fact]
    public void ReactiveArmor_passive_gains_up_to_eight_layers_that_last_four_seconds()
    {
        Passive.ReactiveArmor = default;
        var hits = arena.Frame.Open(arena.Unit(hero).SufferDamages);
        // Nine hits in the same tick are one more than the cap: the expected 96 is 8 layers of 12,
        // where nine would give 108.
        for (int i = 0; i < 9; i++) hits.Add(arena.Frame.Tick);
        arena.Run();
        Assert.Equal(8 * 12, Stats.HealthRegen.Modifier);
        arena.RunSeconds(4.1);
        Assert.Equal(0, Stats.HealthRegen.Modifier);
    }

    [Fact]
    public void MoonBless_passive_only_strengthens_living_team_mates()
    {
        Passive.MoonBless = new() { PhysicsDamagePercent = Fp.Half };
        var teamMate = arena.AddHero(2, 1);
        var deadTeamMate = arena.AddHero(4, 2);
        EntityRef[] heroes = [hero, teamMate, deadTeamMate, opponent];
        foreach (var unit in heroes) arena.Unit(unit).BaseStats.BaseDamage.Value = -100;
        // Health is emptied before the first run, so the passive meets this team mate already dead
        // and must leave the modifier at 0.
        arena.Unit(deadTeamMate).BaseStats.Health.Value = 0;
        arena.Run(3);
        Assert.Equal([-50, -50, 0, 0], heroes.Select(u => (int)arena.Unit(u).BaseStats.PhysicalDamage.Modifier));
    }

    [Fact]
    public void Grow_passive_extends_the_attack_range()
    {
        Passive.Grow = new() { ShapeAddition = 1 };
        ref var attack = ref arena.Frame.Open(arena.Frame.Get<Abilities>(hero).Abilitys)[0];
        attack.Data.SkillShot = new() { ViewRange = 6 };
        var layers = new List<Fp>();
        // Each maximum health is held for two ticks but only one event is expected for it, so the
        // event must not repeat while the layers stay the same. The numbers fit one layer per full
        // 100 health: 1250 gives 12 and 1300 gives 13.
        arena.Events.Subscribe<EventGolemGrow>(this, e => layers.Add(e.Layers));
        Stats.Health.MaxValue = 1250;
        arena.Run(2);
        Stats.Health.MaxValue = 1300;
        arena.Run(2);
        Assert.Equal([12, 13], layers);
        Assert.Equal(2.33, attack.Data.SkillShot.AttackRange.ToDouble(), 3);
    }

    [Fact]
    public void Windward_passive_restores_the_shield_after_a_walk()
    {
        Passive.Windward = default;
        arena.Unit(hero).Level = 2;
        arena.Frame.Get<Transform2D>(hero).Position = new(-8, 1);
        // The check comes before the step, so the last pass still expects no shield after 15
        // units. The run after the loop is the first to see all 16.
        for (int i = 0; i < 16; i++)
        {
            arena.Run();
            Assert.Equal(0, Stats.Shield.Value);
            arena.Frame.Get<Transform2D>(hero).Position += new FpVec2(1, 0);
        }
        arena.Run();
        Assert.Equal(280, Stats.Shield.Value);
    }

    [Fact]
    public void Windward_passive_doesnt_save_a_refill_for_later_if_the_shield_is_full()
    {
        Passive.Windward = new() { IsRefreshImmediately = true };
        Stats.Shield.Value = 200;
        arena.Run();
        // The run above met a full shield with a refill pending and must have dropped it;
        // otherwise the next run would lift these 50.
        Stats.Shield.Value = 50;
        arena.Run();
        Assert.Equal(50, Stats.Shield.Value);
    }

    [Fact]
    public void Desolation_passive_marks_a_lone_enemy_until_a_team_mate_comes()
    {
        Passive.Desolation = new() { MarkPrototype = TestMark, Range = 5 };
        arena.Run(2);
        Assert.Equal(1, CountMarks());
        // Slot 3 is on the opponent's team and stands 3 units from it, within the Range of 5, so
        // the opponent is no longer alone.
        arena.AddHero(3, 6);
        arena.Run(8);
        Assert.Equal(0, CountMarks());
    }

    [Fact]
    public void Burning_passive_still_works_when_the_hero_is_dead()
    {
        Passive.Burning = new()
        {
            ProjectilePrototype = TestMark, BurningProjectiles = arena.Frame.NewMap<EntityRef, EntityRef>()
        };
        var hits = arena.Frame.Open(arena.Frame.Get<PassiveAbility>(hero).CauseDamages);
        Stats.Health.Value = 0;
        hits.Add(new() { Target = opponent, IsOrdinaryAttack = true });
        arena.Run();
        Assert.Equal(0, CountMarks());
        // Only hits that aren't ordinary attacks start the fire. The second one comes at 0.5
        // seconds and moves the end from 1 to 1.5, so the mark is still there at 1.25 and gone at
        // 1.75. A count of 1 also shows that no second mark was added.
        hits.Add(new() { Target = opponent });
        arena.RunSeconds(0.5);
        hits.Add(new() { Target = opponent });
        arena.RunSeconds(0.75);
        Assert.Equal(1, CountMarks());   // the second hit has restarted the fire's lifetime
        arena.RunSeconds(0.5);
        Assert.Equal(0, CountMarks());
    }
}
