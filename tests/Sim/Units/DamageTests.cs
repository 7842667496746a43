/*
 * Checks how a hit turns into lost health, through resistance, penetration, shields, healing,
 * critical hits and protection from death. Most tests set stats on a hero and an opponent, then
 * call arena.Hit with the target first and the source second; it returns the health lost, which is
 * negative if the target was healed. Amounts passed as plain numbers are positive, while a
 * StatsEffect describes damage by a negative Value. Hits take effect at once, and the arena only
 * has to run where time must pass.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Units;

public sealed class DamageTests : IDisposable
{
    readonly Arena arena = new();
    readonly EntityRef hero, opponent;

    public DamageTests() => (hero, opponent) = (arena.AddHero(0), arena.AddHero(1, 5));

    public void Dispose() => arena.Dispose();

    ref CharacterStats HeroStats => ref arena.Unit(hero).BaseStats;
    ref CharacterStats OpponentStats => ref arena.Unit(opponent).BaseStats;

    [Fact]
    public void Tutorial_towers_can_only_be_destroyed_by_the_player()
    {
        // A separate arena in tutorial mode; it and the local hero hide the fields of the same
        // names.
        using var arena = new Arena(MatchModeType.NoviceGuidance);
        var hero = arena.AddHero(0);
        var minion = arena.AddMinion(0);
        var tower = arena.AddTower(1);
        ref var health = ref arena.Unit(tower).BaseStats.Health;
        // Thirty hits of a tenth add up to three times the tower's health, yet a fifth must
        // remain. The same thirty hits from the hero then destroy it.
        for (int i = 0; i < 30; i++) arena.Hit(tower, minion, health.MaxValue / 10);
        Assert.True(health.Value >= health.MaxValue / 5);
        for (int i = 0; i < 30; i++) arena.Hit(tower, hero, health.MaxValue / 10);
        Assert.True(health.Value <= 0);
    }

    [Fact]
    public void Resistance_of_602_halves_all_damage_except_that_of_towers()
    {
        OpponentStats.PhysicalResistance.Value = OpponentStats.MagicResistance.Value = 602;
        Assert.Equal(50, arena.Hit(opponent, hero, 100, DamageType.Physical));
        Assert.Equal(50, arena.Hit(opponent, hero, 100, DamageType.Magic));
        // Without a damage type, resistance doesn't apply. A tower's physical damage also passes
        // in full, but physical damage without any source is still halved.
        Assert.Equal(100, arena.Hit(opponent, hero, 100));
        Assert.Equal(100, arena.Hit(opponent, arena.AddTower(0, 0, 9), 100, DamageType.Physical));
        Assert.Equal(50, arena.Hit(opponent, EntityRef.None, 100, DamageType.Physical));
    }

    [Fact]
    public void Flat_penetration_applies_before_the_percentage()
    {
        OpponentStats.PhysicalResistance.Value = 100;
        HeroStats.PhysicalPierceThrough.Value = 30;
        HeroStats.PhysicalPierceThroughPercentage.Value = (Fp)0.2;
        Fp withPenetration = arena.Hit(opponent, hero, 100, DamageType.Physical);
        // Flat first gives (100 - 30) * 0.8 = 56. The other order would give 100 * 0.8 - 30 = 50.
        // The comparison hit has no source, so no penetration touches the 56.
        OpponentStats.PhysicalResistance.Value = 56;
        Fp withoutPenetration = arena.Hit(opponent, EntityRef.None, 100, DamageType.Physical);
        Assert.InRange((withPenetration - withoutPenetration).ToDouble(), -0.01, 0.01);
    }

    [Fact]
    public void Magic_damage_uses_up_the_magic_shield_before_the_general_one()
    {
        OpponentStats.MagicShield = new() { Value = 100, MaxValue = 100 };
        // The first hit leaves 40 of the magic shield, so 50 of the next 90 get through. With 100
        // and 30 restored, a hit of 150 loses 130 to the two shields and 20 to health.
        Assert.Equal(0, arena.Hit(opponent, hero, 60, DamageType.Magic));
        Assert.Equal(50, arena.Hit(opponent, hero, 90, DamageType.Magic));
        Assert.Equal(0, OpponentStats.MagicShield.Value);
        (OpponentStats.MagicShield.Value, OpponentStats.Shield.Value) = (100, 30);
        Assert.Equal(20, arena.Hit(opponent, hero, 150, DamageType.Magic));
        Assert.Equal((0, 0), (OpponentStats.MagicShield.Value, OpponentStats.Shield.Value));
    }

    [Fact]
    public void Percentage_damage_ignores_resistance_and_shields()
    {
        (OpponentStats.Health.Value, OpponentStats.Health.MaxValue) = (2000, 2000);
        OpponentStats.PhysicalResistance.Value = 602;
        OpponentStats.Shield.Value = 500;
        Fp tenth = (Fp)0.1;
        // Written as a product because 0.1 has no exact fixed-point value, so the result may
        // differ slightly from 200.
        Assert.Equal(tenth * 2000, arena.Hit(opponent, hero, tenth, DamageType.Percentage));
    }

    [Fact]
    public void Percentage_magic_damage_is_reduced_by_magic_resistance()
    {
        OpponentStats.MagicResistance.Value = 602;
        // A quarter of the opponent's 1000 health is 250, and a resistance of 602 halves it.
        Assert.Equal(125, arena.Hit(opponent, hero, (Fp)0.25, DamageType.PercentageMagic));
    }

    [Fact]
    public void Damage_from_towers_is_never_turned_into_healing()
    {
        // Lowered from full so that there is room for the 100 points of healing.
        OpponentStats.Health.Value = 500;
        arena.Unit(opponent).PlayerStateTime.InjuryConvertedToTreatmentTime = 1;
        Assert.Equal(-100, arena.Hit(opponent, hero, 100));
        // The healing is credited to the healed hero.
        Assert.Equal((100, 0), (arena.Frame.Get<Score>(opponent).TotalHeal, arena.Frame.Get<Score>(hero).TotalHeal));
        Assert.Equal(100, arena.Hit(opponent, arena.AddTower(0, 0, 9), 100));
    }

    [Fact]
    public void Additional_damage_ignores_shields()
    {
        OpponentStats.Shield.Value = 500;
        arena.Unit(hero).AdditionalDamage = new() { IsEnabled = true, Time = 1, Value = -30 };
        // The shield takes the whole 100, and only the additional 30 reaches health. The next hit
        // comes from equipment, which doesn't trigger the addition, so the shield takes all of it.
        Assert.Equal(30, arena.Hit(opponent, hero, 100));
        Assert.Equal(0, arena.Hit(opponent, hero, new StatsEffect { Value = -100 },
            new ItemData { IsEquipSkill = true }));
    }

    [Fact]
    public void Protection_from_a_lethal_hit_works_once_and_lasts_for_a_moment()
    {
        ref var unit = ref arena.Unit(opponent);
        unit.IsImmuneFatalHurt = true;
        OpponentStats.Shield.Value = 500;
        Assert.Equal(600, arena.Hit(opponent, hero, 1100));
        Fp lostHealth = arena.Hit(opponent, hero, new StatsEffect { Value = -6000, Flags = EffectFlags.Continuous });
        // Integer division gives 0 for anything from -100 to 100, which leaves room for rounding
        // in the share of the continuous damage that a single hit applies.
        Assert.Equal(0, lostHealth.FloorToInt / 101);
        Assert.True(unit.IsImmuneFatalHurt);   // neither hit was lethal
        // The protection has to hold for repeated lethal hits in the same moment, not just for the
        // one that triggered it. After ten more runs it is over, and the same hit kills.
        for (int i = 0; i < 3; i++) Assert.Equal(0, arena.Hit(opponent, hero, 1000));
        Assert.True(unit.ResetFamousKnifeCD);
        arena.Run(10);
        arena.Hit(opponent, hero, 1000);
        Assert.True(unit.IsDead);
    }

    [Theory]
    [InlineData(EffectFlags.MultipleShots, 10)]
    [InlineData(EffectFlags.MultipleShots | EffectFlags.Second, 20)]
    public void Lifesteal_is_halved_for_MultipleShots(EffectFlags flags, int healing)
    {
        // Just above 0.2, as 0.2 * 65536 is 13107.2. Damage of 100 then heals 20, or 10 for
        // MultipleShots without Second.
        HeroStats.MagicBloodSucking.Value = Fp.FromRaw(13108);
        HeroStats.Health.Value = 500;
        arena.Hit(opponent, hero, new StatsEffect { Value = -100, DamageType = DamageType.Magic, Flags = flags });
        Assert.Equal(healing, (HeroStats.Health.Value - 500).RoundToInt);
    }

    [Fact]
    public void Critical_hit_multiplies_the_damage_and_uses_up_the_added_chance()
    {
        HeroStats.CriticalHitProbability.Modifier = 1;
        // Minimum and maximum are equal, which fixes the multiplier at 2. A modifier of 1 makes
        // the first hit critical for certain; the second deals plain damage because that added
        // chance is gone.
        HeroStats.CriticalHitEffectMin = HeroStats.CriticalHitEffectMax = new() { Value = 2, MaxValue = 2 };
        var effect = new StatsEffect { Value = -100, TriggerEffect = TriggerEffect.CriticalHit };
        Assert.Equal(200, arena.Hit(opponent, hero, effect));
        Assert.True(arena.Unit(opponent).IsCriticalHit);
        Assert.Equal(100, arena.Hit(opponent, hero, effect));
    }

    [Fact]
    public void Slow_beyond_40_percent_counts_half()
    {
        arena.Hit(opponent, hero, new StatsEffect
        {
            Type = StatsType.Speed, DamageType = DamageType.Percentage, Value = (Fp)(-0.6)
        });
        // The first 40 percent count in full and the other 20 count half, so the slow is 50
        // percent and a speed of 4 drops to 2.
        Assert.InRange(OpponentStats.Speed.ModifiedValue.ToDouble(), 1.999, 2.001);
    }

    [Fact]
    public void Healing_bonus_never_makes_reduced_healing_worse()
    {
        foreach (double healingReduction in new[] { -0.3, -0.5, -0.9 })
        {
            // Set anew in each pass, so the result of the last one doesn't carry over. The bonus
            // scales what is left: at -0.3 it gives 0.7 * 1.2 - 1 = -0.16, and at -0.9 it gives
            // -0.88.
            OpponentStats.TreatmentEffectBonus.Modifier = (Fp)healingReduction;
            arena.Hit(opponent, hero, new StatsEffect { Type = StatsType.TreatmentEffectBonus, Value = (Fp)0.2 });
            Assert.Equal((1 + healingReduction) * 1.2 - 1, OpponentStats.TreatmentEffectBonus.Modifier.ToDouble(), 3);
        }
    }

    [Fact]
    public void End_of_a_temporary_health_bonus_never_kills()
    {
        var bonus = new StatsEffect { Value = -0, Flags = EffectFlags.Restore, Accumulated = 300 };
        OpponentStats.Health.Value = 200;
        // Reverting takes back the accumulated 300 from a health of 200. That would end at -100,
        // so health stops at 1.
        arena.Unit(opponent).ApplyStatsEffect(arena.Frame, opponent, hero, ref bonus, default, revert: true);
        Assert.Equal(1, OpponentStats.Health.Value);
    }

    [Fact]
    public void Effect_isnt_changed_by_the_shield_of_its_first_target()
    {
        var otherOpponent = arena.AddHero(3, 6);
        OpponentStats.Shield.Value = 90;
        var effect = new StatsEffect { Value = -100 };
        effect.Apply(arena.Frame, opponent, hero, default);
        effect.Flags = EffectFlags.MultipleShots;
        // The first target's shield absorbed 90, but the effect itself must still carry -100. Had
        // its Value been cut to -10, this unit would keep 990 health instead of 900.
        effect.Apply(arena.Frame, otherOpponent, hero, default);
        Assert.Equal(990, OpponentStats.Health.Value);
        Assert.Equal(900, arena.Unit(otherOpponent).BaseStats.Health.Value);
    }
}
