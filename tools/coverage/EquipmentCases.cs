/*
 * Shows that equipment skills work by acting out a tiny scene for each and comparing one number. A
 * case names a skill, a commodity that carries it, the expected number and a delegate that plays
 * the scene. FindIdle runs each case twice, with the skill and without it, and reports a result
 * that misses the expected number or that is the same both ways. The helpers at the end are the
 * scenes: they prepare health or state on a Ring, let something happen, and return what changed.
 * Their results already have the known part subtracted, so a new case must use the same
 * convention.
 */
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>One thing that an equipment skill does, and the number that shows it.</summary>
/// <param name="Worn">the commodity that carries the skill</param>
/// <param name="Sees">what <paramref name="Play"/> gives when the skill works</param>
sealed record EquipmentCase(EquipSkillName Skill, int Worn, double Sees, Func<Ring, Fp> Play, bool IsRanged = false)
{
    public double Run(Content content, bool without)
    {
        // Every run gets a ring of its own, because the scenes change health, levels and states
        // that would otherwise leak into the next run.
        using var ring = new Ring(content, IsRanged);
        // The second argument names the skill to leave out. The commodity is worn in both runs, so
        // that its other effects cancel out in the comparison.
        ring.Wear(Worn, without ? Skill : null);
        return Play(ring).ToDouble();
    }
}

/// <summary>A case for every equipment skill and for each of its variants.</summary>
static class EquipmentCases
{
    /// <summary>
    /// A skill needs one entry for each effect that a single number can't show: Echo has one for
    /// the damage to a crowd and one for the wearer's speed. Entries also differ by commodity and
    /// by IsRanged: DawnArmorBreaking of 1303 leaves 240 of 300 resistance in melee, but 180 when
    /// ranged.
    /// </summary>
    public static readonly EquipmentCase[] All =
    [
        new(EquipSkillName.Dilapidated, 1305, 320, r => r.HitDummy(1000, isBasic: true) - 1000),
        new(EquipSkillName.Cut, 1307, 130, r => r.Stats.PhysicalPierceThrough.ModifiedValue),
        new(EquipSkillName.Cut, 1207, 60, r => r.Stats.PhysicalPierceThrough.ModifiedValue),
        new(EquipSkillName.Disabled, 3306, 2.6, r => SpeedAfter(r, () => r.HitDummy(100, ticks: 5))),
        new(EquipSkillName.Reincarnation, 2207, 535, Reincarnate),
        new(EquipSkillName.Reincarnation, 2306, 535, Reincarnate),
        new(EquipSkillName.EndlessBlade, 1301, 240, Critical),
        new(EquipSkillName.ElectricArc, 1304, 67, r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.ElectricArc, 1304, 4 * 270, Arc),
        new(EquipSkillName.BreakTheArmy, 1302, 60.7, r => HitAt(r, 2400, 200) - 200),
        new(EquipSkillName.RewardForBravery, 3207, 1000, LevelUp),
        new(EquipSkillName.RewardForBravery, 3308, 1000, LevelUp),
        new(EquipSkillName.Guard, 2309, 160, r => r.Stats.PhysicalResistance.ModifiedValue),
        new(EquipSkillName.Guard, 2309, 160, r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.VirtualUnableStaff, 2305, 165, r => Felt(r, DamageType.Magic, 300)),
        new(EquipSkillName.Ruin, 2302, -520, r => r.Stats.MagicDamage.ModifiedValue),
        new(EquipSkillName.Echo, 2303, 3 * 254, r => OnCrowd(r, () => r.HitDummy(100)) - 100),
        new(EquipSkillName.Echo, 2303, 4.6, r => OwnSpeedAfter(r, () => r.HitDummy(100, ticks: 5))),
        new(EquipSkillName.Engrave, 2307, -112, Engrave),
        new(EquipSkillName.Bloodthirsty, 2307, 100, Drink),
        new(EquipSkillName.Bloodthirsty, 2203, 80, Drink),
        new(EquipSkillName.ColdIron, 3303, 3.4, r => SpeedAfter(r, () => r.HitWearer(100))),
        new(EquipSkillName.Ancestry, 3305, 140, r => Heal(r, r.Wearer, r.Wearer, 2250, 100)),
        new(EquipSkillName.DenseFog, 3304, 1100, Rest),
        new(EquipSkillName.ResistTheDevil, 3304, 80, r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.BingXin, 3306, 150, r => Answer(r, () => r.HitWearer(600))),
        new(EquipSkillName.BingXin, 3306, 2.8, r => SpeedAfter(r, () => r.HitWearer(600))),
        new(EquipSkillName.Fearless, 1310, 4.24, r => OwnSpeedAfter(r, () => { for (int i = 0; i < 3; i++) r.HitWearer(10, ticks: 5); })),
        new(EquipSkillName.Recovery, 3301, 10, r => Broth(r, calm: false)),
        new(EquipSkillName.Recovery, 3301, 150, r => Broth(r, calm: true)),
        new(EquipSkillName.ThistlesAndThorns, 3302, 100, r => Answer(r, () => r.HitWearer(400, DamageType.Physical))),
        new(EquipSkillName.TurnOverThorn, 3302, 400, Bristle),
        new(EquipSkillName.ArmorBreaking, 1309, 180, r => Felt(r, DamageType.Physical, 300)),
        new(EquipSkillName.DarkCurtain, 1306, 0, r => r.HitWearer(6000, ticks: 5) + r.HitWearer(6000, ticks: 40)),
        new(EquipSkillName.SeriouslyInjured, 1206, 100, Wound),
        new(EquipSkillName.SeriouslyInjured, 1309, 100, Wound),
        new(EquipSkillName.SeriouslyInjured, 2205, 100, Wound),
        new(EquipSkillName.SeriouslyInjured, 2304, 100, Wound),
        new(EquipSkillName.StrikeHard, 1205, 280, Charged),
        new(EquipSkillName.StrikeHard, 1307, 280, Charged),
        new(EquipSkillName.Storm, 1304, 4.4, r => OwnSpeedAfter(r, () => Critical(r))),
        new(EquipSkillName.BreakTheDevil, 1308, 60, r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.DawnArmorBreaking, 1303, 240, r => Felt(r, DamageType.Physical, 300)),
        new(EquipSkillName.DawnArmorBreaking, 1303, 180, r => Felt(r, DamageType.Physical, 300), IsRanged: true),
        new(EquipSkillName.DawnArmorBreaking, 1208, 270, r => Felt(r, DamageType.Physical, 300)),
        new(EquipSkillName.DawnArmorBreaking, 1208, 240, r => Felt(r, DamageType.Physical, 300), IsRanged: true),
        new(EquipSkillName.Dawn, 1303, 50, r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.Dawn, 1303, 100, r => r.HitDummy(100, isBasic: true) - 100, IsRanged: true),
        new(EquipSkillName.Dawn, 1208, 40, r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.MagicShield, 2306, 1100, MoonShield),
        new(EquipSkillName.FrozenIce, 2301, 3.2, r => SpeedAfter(r, () => r.HitDummy(100))),
        new(EquipSkillName.Frostbite, 2301, 300, r => r.HitDummy(100) - 100),
        new(EquipSkillName.Torment, 2304, 120, r => r.HitDummy(1000) - 1000),
        new(EquipSkillName.MagicStrikeHard, 2308, 310, Charged),
        new(EquipSkillName.MagicStrikeHard, 2204, 171, Charged),
        new(EquipSkillName.Twilight, 2309, 138, r => After(() => { for (int i = 0; i < 3; i++) r.HitDummy(10); }, () => r.Stats.MagicPierceThrough.ModifiedValue)),
        new(EquipSkillName.FireOfRetribution, 3307, 100, r => Answer(r, () => r.Run(EverySecond))),
        new(EquipSkillName.FireOfRetribution, 3307, 200, BurnMinion),
        new(EquipSkillName.FireOfRetribution, 3206, 50, r => Answer(r, () => r.Run(EverySecond))),
        new(EquipSkillName.WarriorStrikeHard, 1310, 340, Charged),
        new(EquipSkillName.WarriorStrikeHard, 1310, 2.8, r => SpeedAfter(r, () => Charged(r))),
        new(EquipSkillName.WarriorGuard, 3308, 720, ToughItOut),
        new(EquipSkillName.WarriorGuard, 3205, 360, ToughItOut),
        new(EquipSkillName.DivineAction, 4201, 4.3, r => r.Stats.Speed.ModifiedValue),
        new(EquipSkillName.DivineAction, 4201, 4.9, r => After(() => r.RunSeconds(8), () => r.Stats.Speed.ModifiedValue)),
        new(EquipSkillName.ShadowForbearance, 4202, 85, r => r.HitWearer(100, isBasic: true)),
        new(EquipSkillName.Resistance, 4205, 1.29, Stun),
        new(EquipSkillName.CalmBoots, 4203, 9.3, Calm),
        new(EquipSkillName.MagicWave, 2206, 3 * 156, r => OnCrowd(r, () => r.HitDummy(100)) - 100),
        new(EquipSkillName.BreakMagic, 2202, 40, r => Felt(r, DamageType.Magic, 100)),
    ];

    /// <summary>A cooldown of a second is over in the tick after it.</summary>
    const int EverySecond = 61;

    /// <summary>Skills that leave everything as it is without them, or don't do what they should.</summary>
    public static IEnumerable<string> FindIdle(Content content)
    {
        // Going through the enum rather than the table means that a newly added skill is reported
        // until it gets a case.
        foreach (var name in Enum.GetValues<EquipSkillName>())
            if (All.All(c => c.Skill != name)) yield return $"{name} has no case";
        foreach (var item in All)
        {
            // Nothing runs until the caller enumerates the result, and each case is played only
            // when its turn comes.
            double with = item.Run(content, without: false), without = item.Run(content, without: true);
            // The first argument sets the tolerance, here the measured value. A result near 1000
            // may be off by about 5, while one near 0 may be off by 0.01.
            if (!IsSame(with, item.Sees)) yield return $"{item.Skill} of {item.Worn} makes {with:0.##}, not {item.Sees:0.##}";
            // This is needed besides the check above, because a right number alone doesn't prove
            // that the skill made it. DarkCurtain expects 0 damage, which counts only if the
            // wearer loses health without the skill. One case can give both messages.
            if (IsSame(with, without)) yield return $"{item.Skill} of {item.Worn} does nothing";
        }
    }

    /// <summary>Equal as far as the players' texts go: half a percent, for broken numbers are cut off.</summary>
    public static bool IsSame(double a, double b) => Math.Abs(a - b) <= Math.Max(0.01, Math.Abs(a) * 0.005);

    static Fp After(Action act, Func<Fp> see)
    {
        // The value is passed as a function so that it is read after the action; a plain argument
        // would be evaluated before it.
        act();
        return see();
    }

    /// <summary>
    /// Reads the speed limit as it stands when the action returns, so an action must run few enough
    /// ticks that the effect hasn't worn off.
    /// </summary>
    static Fp SpeedAfter(Ring ring, Action act) => After(act, () => ring.Frame.Get<KCC>(ring.Dummy).MaxSpeed);

    static Fp OwnSpeedAfter(Ring ring, Action act) => After(act, () => ring.Frame.Get<KCC>(ring.Wearer).MaxSpeed);

    /// <summary>What the dummy loses by it.</summary>
    static Fp Answer(Ring ring, Action act)
    {
        Fp before = ring.DummyStats.Health.Value;
        act();
        return before - ring.DummyStats.Health.Value;
    }

    /// <summary>What the dummy and two minions beside it lose by it.</summary>
    static Fp OnCrowd(Ring ring, Action act)
    {
        // The minions must be there before the action, or a skill that hits an area would find
        // only the dummy.
        EntityRef[] crowd = [ring.Dummy, ring.AddMinion(2, 0), ring.AddMinion(2, 1)];
        act();
        // Each unit is taken to start with 5000 health. The direct hit is part of the sum, so the
        // callers subtract it: Echo expects 3 * 254 = 762 after taking off 100.
        return crowd.Aggregate(Fp.Zero, (sum, unit) => sum + 5000 - ring[unit].BaseStats.Health.Value);
    }

    static Fp HitAt(Ring ring, int health, int damage)
    {
        // Health is lowered first, so that the hit meets a dummy at exactly this health.
        // BreakTheArmy expects 60.7 more than the 200 dealt at 2400 health.
        ring.DummyStats.Health.Value = health;
        return ring.HitDummy(damage);
    }

    /// <summary>The resistance that a hit seems to have met.</summary>
    static Fp Felt(Ring ring, DamageType type, int resistance)
    {
        ref var stats = ref ring.DummyStats;
        // Both resistances get the same value, so the scene works for either damage type.
        stats.PhysicalResistance.Value = stats.MagicResistance.Value = resistance;
        Fp felt = ring.HitDummy(1000, type: type, ticks: 1);
        // Solves damage = 1000 * 602 / (602 + resistance) for the resistance. A hit that meets all
        // 300 deals about 667, which gives 300 again; about 770 gives 180, as ArmorBreaking
        // expects. The hit must deal damage, because the formula divides by it.
        return 602 * (1000 / felt - 1);
    }

    static Fp Critical(Ring ring)
    {
        // The probability is raised to 1 along with its maximum, and the hit is also marked as
        // critical, so chance plays no part.
        ring.Stats.CriticalHitProbability = new() { Value = 1, MaxValue = 1 };
        return ring.HitDummy(100, isBasic: true, isCritical: true);
    }

    static Fp Arc(Ring ring)
    {
        EntityRef[] wave = [ring.AddMinion(2, 0), ring.AddMinion(2, 1), ring.AddMinion(3, 0), ring.AddMinion(3, 1), ring.AddMinion(3, -1)];
        for (int i = 0; i < 3; i++) ring.Hit(ring.Wearer, wave[0], 100, isBasic: true, ticks: 30);
        // Takes off the three direct hits, each 100 plus the 67 that the first ElectricArc case
        // expects. What remains is the arc, 4 * 270 = 1080 over all six units. Without the skill
        // the result is negative, as only the plain hits are lost.
        return wave.Append(ring.Dummy).Aggregate(Fp.Zero, (sum, unit) => sum + 5000 - ring[unit].BaseStats.Health.Value) - 3 * 167;
    }

    static Fp Reincarnate(Ring ring)
    {
        ring.Stats.Health.Value = 1500;
        ring.RunSeconds(6);
        // Counts all health gained in these six seconds, whatever its source; the run without the
        // skill shows how much of it is the skill's.
        return ring.Stats.Health.Value - 1500;
    }

    static Fp LevelUp(Ring ring)
    {
        ring.Stats.Health.Value = 3000;
        ring[ring.Wearer].Level++;
        ring.RunSeconds(4);
        return ring.Stats.Health.Value - 3000;
    }

    static Fp Engrave(Ring ring)
    {
        // Seven hits with 60 ticks each give the skill time to build up before the damage value is
        // read.
        for (int i = 0; i < 7; i++) ring.HitDummy(10, ticks: 60);
        return ring.Stats.PhysicalDamage.ModifiedValue;
    }

    static Fp Drink(Ring ring)
    {
        ring.Stats.Health.Value = 3000;
        // The gain is a share of the damage: of 400, commodity 2307 returns 100 and 2203 returns
        // 80.
        ring.HitDummy(400, type: DamageType.Magic, ticks: 2);
        return ring.Stats.Health.Value - 3000;
    }

    static Fp Heal(Ring ring, EntityRef from, EntityRef to, int health, int amount)
    {
        ring[to].BaseStats.Health.Value = health;
        ring.Run();
        // Healing is a hit with a negative amount, so the sign is turned back to give the health
        // restored as a positive number.
        return -ring.Hit(from, to, -amount, ticks: 1);
    }

    static Fp Rest(Ring ring)
    {
        ring.HitWearer(100);
        ring.RunSeconds(7.1);
        return ring.Stats.MagicShield.Value;
    }

    static Fp Broth(Ring ring, bool calm)
    {
        if (calm) ring.RunSeconds(8);
        else ring.HitWearer(10);
        // Health is set only after the wait or the hit, so that the result holds just the recovery
        // of the last 61 ticks: 150 when calm, 10 soon after a hit.
        ring.Stats.Health.Value = 3000;
        ring.Run(EverySecond);
        return ring.Stats.Health.Value - 3000;
    }

    static Fp Bristle(Ring ring)
    {
        var minion = ring.AddMinion(2, 0);
        ring.HitWearer(800, DamageType.Physical);
        ring.HitWearer(800, DamageType.Physical);
        // The minion is read instead of the dummy, because ThistlesAndThorns on the same commodity
        // also costs the dummy health when the wearer is hit.
        return 5000 - ring[minion].BaseStats.Health.Value;
    }

    static Fp Wound(Ring ring)
    {
        ring.HitDummy(10);
        // The wounded dummy heals itself by 200, of which the cases expect only 100 to arrive.
        return Heal(ring, ring.Dummy, ring.Dummy, 3000, 200);
    }

    static Fp Charged(Ring ring)
    {
        // Sets the mark of a released skill directly instead of casting one. The two ticks that
        // follow let the simulation take notice before the basic attack.
        ring.Frame.Get<Inventory>(ring.Wearer).IsReleaseSkill = true;
        ring.Run(2);
        return ring.HitDummy(100, isBasic: true) - 100;
    }

    static Fp MoonShield(Ring ring)
    {
        // This has to be a reference: a copy would still say Stunned after the ticks below.
        ref var unit = ref ring[ring.Wearer];
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, 5);
        ring.Stats.Health.Value = 1500;
        ring.Run(5);
        // One number checks three things. The stun must be gone, or -1 spoils the result; the
        // shield must have appeared; and it must have run out 4.2 seconds later, as 1100 - 0 gives
        // the expected 1100 but a lasting shield gives 0.
        Fp shield = unit.PlayerState == PlayerState.Normal ? ring.Stats.Shield.Value : -1;
        ring.RunSeconds(4.2);
        return shield - ring.Stats.Shield.Value;
    }

    static Fp BurnMinion(Ring ring)
    {
        var minion = ring.AddMinion(2, 0);
        Fp before = ring[minion].BaseStats.Health.Value;
        ring.Run(EverySecond);
        return before - ring[minion].BaseStats.Health.Value;
    }

    static Fp ToughItOut(Ring ring)
    {
        for (int i = 0; i < 3; i++) ring.HitWearer(700, ticks: 2);
        ring.RunSeconds(3);
        // 2900 is 5000 less three hits of 700, so the result is the health beyond what those hits
        // would leave.
        return ring.Stats.Health.Value - 2900;
    }

    static Fp Stun(Ring ring)
    {
        var effect = new StunnedEffect { StunnedTime = 2 };
        effect.Apply(ring.Frame, ring.Wearer, ring.Dummy);
        // No tick runs after the effect is applied, so this is the full duration that the stun was
        // given: 1.29 instead of 2.
        return ring[ring.Wearer].StateTime;
    }

    static unsafe Fp Calm(Ring ring)
    {
        ref var abilities = ref ring.Frame.Get<Abilities>(ring.Wearer);
        var skill = abilities.GetAbility(ring.Frame, AbilityType.Skill_1);
        skill->TimeControl = new() { Cooldown = 10 };
        ring.Run();
        // The reduction is read after the run above, and the reset starts the cooldown with it: 10
        // becomes 9.3 with CalmBoots.
        skill->TimeControl.Reset(false, skill->ReductionFactor, AbilityType.Skill_1, ring[ring.Wearer]);
        return skill->TimeControl.Time;
    }
}
