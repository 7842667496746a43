using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>One effect of an equipment skill, and the number that shows it.</summary>
/// <param name="Worn">piece of equipment with the skill</param>
/// <param name="Sees">result of <paramref name="Play"/> if the skill does what its text says</param>
sealed record EquipmentCase(EquipSkillName Skill, int Worn, Func<Said, double> Sees, Func<Ring, Said, Fp> Play, bool IsRanged = false)
{
    public EquipmentCase(EquipSkillName skill, int worn, Func<Said, double> sees, Func<Ring, Fp> play, bool isRanged = false)
        : this(skill, worn, sees, (ring, _) => play(ring), isRanged) { }

    public double Run(Content content, Said said, bool without)
    {
        using var ring = new Ring(content, IsRanged) { Measures = without ? null : said.Look() };
        ring.Wear(Worn, without ? Skill : null);
        double seen = Play(ring, said).ToDouble();
        if (!without) ring.RunSeconds(6);   // until the effect has ended
        return seen;
    }

    /// <summary>Whether the skill has no effect if the hero also has another piece of equipment.</summary>
    public bool IsSilencedBy(Content content, Said said, CommodityInfo other)
    {
        double[] seen = [.. new[] { false, true }.Select(without =>
        {
            using var ring = new Ring(content, IsRanged);
            ring.Buy(other.Index);
            ring.Wear(Worn, without ? Skill : null);
            return ring.Holds(other.Index) ? Play(ring, said).ToDouble() : without ? 0 : 1;   // otherwise it was used up as a part of this one
        })];
        return EquipmentCases.IsSame(seen[0], seen[1]);
    }
}

/// <summary>Cases for all equipment skills and their variants. Expected results are calculated from the numbers in their texts.</summary>
static class EquipmentCases
{
    public static readonly EquipmentCase[] All =
    [
        new(EquipSkillName.Dilapidated, 1305, t => t[0] * 4000, r => r.HitDummy(1000, isBasic: true) - 1000),
        new(EquipSkillName.Cut, 1307, t => t[0], r => r.Stats.PhysicalPierceThrough.ModifiedValue),
        new(EquipSkillName.Cut, 1207, t => t[0], r => r.Stats.PhysicalPierceThrough.ModifiedValue),
        new(EquipSkillName.Disabled, 3306, t => 4 * (1 - t[0]), r => SpeedAfter(r, () => r.HitDummy(100, ticks: 5))),
        new(EquipSkillName.Reincarnation, 2207, t => t[1], Reincarnate),
        new(EquipSkillName.Reincarnation, 2306, t => t[1], Reincarnate),
        new(EquipSkillName.EndlessBlade, 1301, t => 200 + 100 * (t[0] - t[1]), Critical),
        new(EquipSkillName.ElectricArc, 1304, t => t[0], r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.ElectricArc, 1304, t => t[1] * t[2], Arc),
        new(EquipSkillName.BreakTheArmy, 1302, t => t[0] * 200, r => HitAt(r, 2400, 200) - 200),
        new(EquipSkillName.RewardForBravery, 3207, t => t[0] * 5000, LevelUp),
        new(EquipSkillName.RewardForBravery, 3308, t => t[0] * 5000, LevelUp),
        new(EquipSkillName.Guard, 2309, t => t[0] * 400, r => r.Stats.PhysicalResistance.ModifiedValue),
        new(EquipSkillName.Guard, 2309, t => t[0] * 400, r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.Guard, 2309, t => t[1], r => After(() => Grow(r, ref r.Stats.MagicDamage), () => r.Stats.MagicResistance.ModifiedValue)),
        new(EquipSkillName.VirtualUnableStaff, 2305, t => 300 * (1 - t[0]), r => Felt(r, DamageType.Magic, 300)),
        new(EquipSkillName.Ruin, 2302, t => -400 * (1 + t[0]), r => r.Stats.MagicDamage.ModifiedValue),
        new(EquipSkillName.Echo, 2303, t => 3 * (t[0] + t[1] * 400), r => OnCrowd(r, () => r.HitDummy(100)) - 100),
        new(EquipSkillName.Echo, 2303, t => 4 * (1 + t[2]), r => OwnSpeedAfter(r, () => r.HitDummy(100, ticks: 5))),
        new(EquipSkillName.Engrave, 2307, t => -100 * (1 + 6 * t[0]), r => Engrave(r, hits: 7)),
        new(EquipSkillName.Engrave, 2307, t => -100 * (1 + t[1]), r => Engrave(r, hits: 12)),
        new(EquipSkillName.Bloodthirsty, 2307, t => t[0] * 400, Drink),
        new(EquipSkillName.Bloodthirsty, 2203, t => t[0] * 400, Drink),
        new(EquipSkillName.ColdIron, 3303, t => 0.5 - t[0], r => AttackSpeedAfter(r, r.Dummy, () => r.HitWearer(100))),
        new(EquipSkillName.ColdIron, 3303, t => 4 * (1 - t[1]), r => SpeedAfter(r, () => r.HitWearer(100))),
        new(EquipSkillName.Ancestry, 3305, t => 100 * (1 + t[0] + Math.Floor(0.55 / t[2]) * t[1]), r => Heal(r, r.Wearer, r.Wearer, 2250, 100)),
        new(EquipSkillName.DenseFog, 3304, t => t[0], Rest),
        new(EquipSkillName.ResistTheDevil, 3304, t => t[0], r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.BingXin, 3306, t => t[1], (r, t) => Answer(r, () => r.HitWearer((int)(t[0] * 5000)))),
        new(EquipSkillName.BingXin, 3306, t => 4 * (1 - t[2]), r => SpeedAfter(r, () => r.HitWearer(600))),
        new(EquipSkillName.Fearless, 1310, t => 4 * (1 + 3 * t[0]), r => OwnSpeedAfter(r, () => Suffer(r, hits: 3))),
        new(EquipSkillName.Fearless, 1310, t => 4 * (1 + t[1]), r => OwnSpeedAfter(r, () => Suffer(r, hits: 8))),
        new(EquipSkillName.Recovery, 3301, t => t[0] * 2000, r => Broth(r, calm: false)),
        new(EquipSkillName.Recovery, 3301, t => t[1] * 5000, r => Broth(r, calm: true)),
        new(EquipSkillName.ThistlesAndThorns, 3302, t => t[0] * 400, r => Answer(r, () => r.HitWearer(400, DamageType.Physical))),
        new(EquipSkillName.TurnOverThorn, 3302, t => t[2] * 5000, Bristle),
        new(EquipSkillName.ArmorBreaking, 1309, t => 300 * (1 - t[0]), r => Felt(r, DamageType.Physical, 300)),
        new(EquipSkillName.DarkCurtain, 1306, _ => 0, r => r.HitWearer(6000, ticks: 5) + r.HitWearer(6000, ticks: 40)),
        new(EquipSkillName.DarkCurtain, 1306, _ => 0, r => r.HitWearer(6000, ticks: 5) + r.HitWearer(6000, ticks: 15), isRanged: true),
        new(EquipSkillName.SeriouslyInjured, 1206, _ => 100, Wound),
        new(EquipSkillName.SeriouslyInjured, 1309, _ => 100, Wound),
        new(EquipSkillName.SeriouslyInjured, 2205, _ => 100, Wound),
        new(EquipSkillName.SeriouslyInjured, 2304, _ => 100, Wound),
        new(EquipSkillName.StrikeHard, 1205, t => t[0] * 350, Charged),
        new(EquipSkillName.StrikeHard, 1307, t => t[0] * 350, Charged),
        new(EquipSkillName.Storm, 1304, t => t[0], r => AttackSpeedAfter(r, r.Wearer, () => Critical(r)) - Fp.Half),
        new(EquipSkillName.Storm, 1304, t => 4 * (1 + t[1]), r => OwnSpeedAfter(r, () => Critical(r))),
        new(EquipSkillName.BreakTheDevil, 1308, t => t[0] * 100, r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.BreakTheDevil, 1308, t => t[1], r => After(() => Grow(r, ref r.Stats.PhysicalDamage), () => r.Stats.MagicResistance.ModifiedValue)),
        new(EquipSkillName.DawnArmorBreaking, 1303, t => 300 * (1 - t[1]), r => Felt(r, DamageType.Physical, 300)),
        new(EquipSkillName.DawnArmorBreaking, 1303, t => 300 * (1 - t[0]), r => Felt(r, DamageType.Physical, 300), isRanged: true),
        new(EquipSkillName.DawnArmorBreaking, 1208, t => 300 * (1 - t[1]), r => Felt(r, DamageType.Physical, 300)),
        new(EquipSkillName.DawnArmorBreaking, 1208, t => 300 * (1 - t[0]), r => Felt(r, DamageType.Physical, 300), isRanged: true),
        new(EquipSkillName.Dawn, 1303, t => t[1], r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.Dawn, 1303, t => t[0], r => r.HitDummy(100, isBasic: true) - 100, isRanged: true),
        new(EquipSkillName.Dawn, 1208, t => t[0], r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.MagicShield, 2306, t => t[1] + t[2] * 400, MoonShield),
        new(EquipSkillName.FrozenIce, 2301, t => 4 * (1 - t[0]), r => SpeedAfter(r, () => r.HitDummy(100))),
        new(EquipSkillName.Frostbite, 2301, t => t[0], r => r.HitDummy(100) - 100),
        new(EquipSkillName.Torment, 2304, t => t[0] * 4000, r => r.HitDummy(1000) - 1000),
        new(EquipSkillName.MagicStrikeHard, 2308, t => t[0] * 400 + t[1] * 100, Charged),
        new(EquipSkillName.MagicStrikeHard, 2204, t => t[0] * 400 + t[1] * 100, Charged),
        new(EquipSkillName.Twilight, 2309, t => t[0], r => Pierce(r, hits: 1)),
        new(EquipSkillName.Twilight, 2309, t => t[1] * t[0], r => Pierce(r, hits: 8)),
        new(EquipSkillName.FireOfRetribution, 3307, t => t[0] * 5000, r => Answer(r, () => r.Run(EverySecond))),
        new(EquipSkillName.FireOfRetribution, 3307, t => 2 * t[0] * 5000, BurnMinion),
        new(EquipSkillName.FireOfRetribution, 3206, t => t[0] * 5000, r => Answer(r, () => r.Run(EverySecond))),
        new(EquipSkillName.WarriorStrikeHard, 1310, t => t[0], Charged),
        new(EquipSkillName.WarriorStrikeHard, 1310, t => 4 * (1 - t[1]), r => SpeedAfter(r, () => Charged(r))),
        new(EquipSkillName.WarriorStrikeHard, 1310, t => 4 * (1 - t[2]), r => SpeedAfter(r, () => Charged(r)), isRanged: true),
        new(EquipSkillName.WarriorGuard, 3308, t => t[1] + t[2] * 5000, ToughItOut),
        new(EquipSkillName.WarriorGuard, 3205, t => t[1] + t[2] * 5000, ToughItOut),
        new(EquipSkillName.DivineAction, 4201, t => 4 + t[0] / 100, r => r.Stats.Speed.ModifiedValue),
        new(EquipSkillName.DivineAction, 4201, t => 4 + (t[0] + t[1]) / 100, r => After(() => r.RunSeconds(8), () => r.Stats.Speed.ModifiedValue)),
        new(EquipSkillName.ShadowForbearance, 4202, t => 100 * (1 - t[0]), r => r.HitWearer(100, isBasic: true)),
        new(EquipSkillName.Resistance, 4205, t => 2 * (1 - t[0]), Stun),
        new(EquipSkillName.CalmBoots, 4203, t => 10 * (1 - t[0]), Calm),
        new(EquipSkillName.MagicWave, 2206, t => 3 * (t[0] + t[1] * 400), r => OnCrowd(r, () => r.HitDummy(100)) - 100),
        new(EquipSkillName.BreakMagic, 2202, t => 100 - t[0], r => Felt(r, DamageType.Magic, 100)),
    ];

    /// <summary>Ticks between two uses of a skill with a cooldown of one second, which ends in the tick after it.</summary>
    const int EverySecond = 61;

    /// <summary>Finds skills that make no difference, or don't do what their texts say.</summary>
    public static IEnumerable<string> FindIdle(Content content)
    {
        foreach (var name in Enum.GetValues<EquipSkillName>())
            if (All.All(c => c.Skill != name)) yield return $"{name} has no case";
        foreach (var cases in All.GroupBy(static item => (item.Skill, item.Worn)))
        {
            var said = Said.Of(content, cases.Key.Skill, cases.Key.Worn);
            foreach (var item in cases)
            {
                double with = item.Run(content, said, without: false), without = item.Run(content, said, without: true), sees = item.Sees(said);
                if (!IsSame(with, sees)) yield return $"{item.Skill} of {item.Worn} gives {with:0.##}, not {sees:0.##}";
                if (IsSame(with, without)) yield return $"{item.Skill} of {item.Worn} does nothing";
            }
            foreach (string claim in said.Unproved)
                yield return $"{cases.Key.Skill} of {cases.Key.Worn}: \"{said.Text}\", but {claim} isn't observed";
        }
    }

    /// <summary>
    /// Skills that are allowed to disable others. FireOfRetribution keeps the hero in combat, so DenseFog doesn't start. Guard reduces physical
    /// damage, so TurnOverThorn needs harder hits.
    /// </summary>
    static readonly (EquipSkillName, EquipSkillName)[] meant =
        [(EquipSkillName.DenseFog, EquipSkillName.FireOfRetribution), (EquipSkillName.TurnOverThorn, EquipSkillName.Guard)];

    /// <summary>Finds skills that have no effect next to another piece of equipment. Skills with the same name are left out.</summary>
    public static IEnumerable<string> FindSilenced(Content content)
    {
        var pieces = content.Assets.All<CommodityInfo>().Where(static info => info.EquipSkills.Count > 0).ToArray();
        return All.DistinctBy(static item => (item.Skill, item.Worn)).AsParallel().AsOrdered().SelectMany(item =>
        {
            var said = Said.Of(content, item.Skill, item.Worn);
            int name = pieces.First(info => info.Index == item.Worn).EquipSkills.Find(skill => skill.EquipSkillName == item.Skill)!.SkillId;
            return pieces.Where(other => other.Index != item.Worn
                    && !other.EquipSkills.Exists(skill => skill.SkillId == name || meant.Contains((item.Skill, skill.EquipSkillName)))
                    && item.IsSilencedBy(content, said, other))
                .Select(other => $"{item.Skill} of {item.Worn} does nothing together with {other.Index}");
        });
    }

    /// <summary>Compares numbers with the precision of the players' texts, which say 30 % for 30.3 %.</summary>
    public static bool IsSame(double a, double b) => Math.Abs(a - b) <= Math.Max(0.01, Math.Abs(a) * 0.012);

    static Fp After(Action act, Func<Fp> see)
    {
        act();
        return see();
    }

    static Fp SpeedAfter(Ring ring, Action act) => After(act, () => ring.Frame.Get<KCC>(ring.Dummy).MaxSpeed);

    static Fp OwnSpeedAfter(Ring ring, Action act) => After(act, () => ring.Frame.Get<KCC>(ring.Wearer).MaxSpeed);

    /// <summary>Returns the health that the dummy loses.</summary>
    static Fp Answer(Ring ring, Action act)
    {
        Fp before = ring.DummyStats.Health.Value;
        act();
        return before - ring.DummyStats.Health.Value;
    }

    /// <summary>Returns the health that the dummy and two minions next to it lose.</summary>
    static Fp OnCrowd(Ring ring, Action act)
    {
        EntityRef[] crowd = [ring.Dummy, ring.AddMinion(2, 0), ring.AddMinion(2, 1)];
        act();
        return crowd.Aggregate(Fp.Zero, (sum, unit) => sum + 5000 - ring[unit].BaseStats.Health.Value);
    }

    static Fp HitAt(Ring ring, int health, int damage)
    {
        ring.DummyStats.Health.Value = health;
        return ring.HitDummy(damage);
    }

    /// <summary>Returns the effective resistance, calculated from the damage of a hit.</summary>
    static Fp Felt(Ring ring, DamageType type, int resistance)
    {
        ref var stats = ref ring.DummyStats;
        stats.PhysicalResistance.Value = stats.MagicResistance.Value = resistance;
        Fp felt = ring.HitDummy(1000, type: type, ticks: 1);
        return 602 * (1000 / felt - 1);
    }

    static Fp Critical(Ring ring)
    {
        ring.Stats.CriticalHitProbability = new() { Value = 1, MaxValue = 1 };
        return ring.HitDummy(100, isBasic: true, isCritical: true);
    }

    static Fp Arc(Ring ring)
    {
        EntityRef[] wave = [ring.AddMinion(2, 0), ring.AddMinion(2, 1), ring.AddMinion(3, 0), ring.AddMinion(3, 1), ring.AddMinion(3, -1)];
        for (int i = 0; i < 3; i++) ring.Hit(ring.Wearer, wave[0], 100, isBasic: true, ticks: 30);
        return wave.Append(ring.Dummy).Aggregate(Fp.Zero, (sum, unit) => sum + 5000 - ring[unit].BaseStats.Health.Value) - 3 * 167;
    }

    static Fp Reincarnate(Ring ring, Said said)
    {
        Fp low = ring.Stats.Health.Value = (int)(said[0] * 5000);
        ring.RunSeconds(6);
        return ring.Stats.Health.Value - low;
    }

    static Fp LevelUp(Ring ring)
    {
        ring.Stats.Health.Value = 3000;
        ring[ring.Wearer].Level++;
        ring.RunSeconds(4);
        return ring.Stats.Health.Value - 3000;
    }

    /// <summary>Makes the hero strong enough to reach the limit of a skill's bonus.</summary>
    static void Grow(Ring ring, ref StatsData damage)
    {
        damage.Value = -2000;
        ring.Run();
    }

    static void Suffer(Ring ring, int hits)
    {
        for (int i = 0; i < hits; i++) ring.HitWearer(10, ticks: 1);
        ring.Run(3);
    }

    static Fp Pierce(Ring ring, int hits)
    {
        for (int i = 0; i < hits; i++) ring.HitDummy(10);
        return ring.Stats.MagicPierceThrough.ModifiedValue;
    }

    /// <summary>Returns the attack speed factor of a unit that starts with 50 % more attack speed.</summary>
    static unsafe Fp AttackSpeedAfter(Ring ring, EntityRef unit, Action act)
    {
        ring[unit].BaseStats.AttackSpeedAddition = new() { Value = Fp.Half, MaxValue = 2 };
        act();
        return ring.Frame.Get<Abilities>(unit).GetAbility(ring.Frame, AbilityType.Attack)->ReductionFactor;
    }

    static Fp Engrave(Ring ring, int hits)
    {
        for (int i = 0; i < hits; i++) ring.HitDummy(10, ticks: 60);
        return ring.Stats.PhysicalDamage.ModifiedValue;
    }

    static Fp Drink(Ring ring)
    {
        ring.Stats.Health.Value = 3000;
        ring.HitDummy(400, type: DamageType.Magic, ticks: 2);
        return ring.Stats.Health.Value - 3000;
    }

    static Fp Heal(Ring ring, EntityRef from, EntityRef to, int health, int amount)
    {
        ring[to].BaseStats.Health.Value = health;
        ring.Run();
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
        ring.Stats.Health.Value = 3000;
        ring.Run(EverySecond);
        return ring.Stats.Health.Value - 3000;
    }

    static Fp Bristle(Ring ring, Said said)
    {
        var minion = ring.AddMinion(2, 0);
        int half = (int)(said[0] + said[1] * 5000) / 2 + 10;
        ring.HitWearer(half, DamageType.Physical);
        ring.HitWearer(half, DamageType.Physical);
        return 5000 - ring[minion].BaseStats.Health.Value;
    }

    static Fp Wound(Ring ring)
    {
        ring.HitDummy(10);
        Fp healed = Heal(ring, ring.Dummy, ring.Dummy, 3000, 200);
        ring.RunSeconds(2);
        ring.HitDummy(10, isBasic: true);   // also measure the effect of a basic attack, which lasts longer
        return healed;
    }

    static Fp Charged(Ring ring)
    {
        ring.Frame.Get<Inventory>(ring.Wearer).IsReleaseSkill = true;
        ring.Run(2);
        return ring.HitDummy(100, isBasic: true) - 100;
    }

    static Fp MoonShield(Ring ring, Said said)
    {
        ref var unit = ref ring[ring.Wearer];
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, 5);
        ring.Stats.Health.Value = (int)(said[0] * 5000);
        ring.Run(5);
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

    static Fp ToughItOut(Ring ring, Said said)
    {
        int third = (int)(said[0] * 5000) / 3 + 20;
        for (int i = 0; i < 3; i++) ring.HitWearer(third, ticks: 2);
        ring.RunSeconds(3);
        return ring.Stats.Health.Value - (5000 - 3 * third);
    }

    static Fp Stun(Ring ring)
    {
        var effect = new StunnedEffect { StunnedTime = 2 };
        effect.Apply(ring.Frame, ring.Wearer, ring.Dummy);
        return ring[ring.Wearer].StateTime;
    }

    static unsafe Fp Calm(Ring ring)
    {
        ref var abilities = ref ring.Frame.Get<Abilities>(ring.Wearer);
        var skill = abilities.GetAbility(ring.Frame, AbilityType.Skill_1);
        skill->TimeControl = new() { Cooldown = 10 };
        ring.Run();
        skill->TimeControl.Reset(false, skill->ReductionFactor, AbilityType.Skill_1, ring[ring.Wearer]);
        return skill->TimeControl.Time;
    }
}
