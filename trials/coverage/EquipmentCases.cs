/*
 * Plays each equipment skill in a small arena scene and compares the measured number with one
 * calculated from the skill's text. A case pairs an `Expected` formula with a `Play` scene, and
 * `Run` plays it in a new arena with the skill on or off. `FindIneffective` runs both variants for
 * each case, reports results that miss the text or equal the run without the skill, and then asks
 * `TextNumbers` which numbers are still unproven. `FindConflicts` replays one case per skill and
 * piece next to other equipment, to find pairs in which the skill stops making a difference. The
 * helpers at the end build the scenes, and rely on units that start with 5000 health.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>One effect of an equipment skill, and the number that shows it.</summary>
/// <param name="PieceIndex">piece of equipment with the skill</param>
/// <param name="Expected">result of <paramref name="Play"/> if the skill does what its text says</param>
sealed record EquipmentCase(EquipSkillName Skill, int PieceIndex, Func<TextNumbers, double> Expected,
    Func<TestArena, TextNumbers, Fp> Play, bool IsRanged = false)
{
    /// <summary>
    /// For scenes that don't need the numbers in the text. The number of parameters of the lambda
    /// or method picks the constructor: `HealOnLevelUp` comes here, while `Reincarnate`, which also
    /// takes the numbers, goes to the primary one.
    /// </summary>
    public EquipmentCase(EquipSkillName skill, int pieceIndex, Func<TextNumbers, double> expected,
        Func<TestArena, Fp> play, bool isRanged = false)
        : this(skill, pieceIndex, expected, (arena, _) => play(arena), isRanged) { }

    /// <summary>
    /// Plays the case once in an arena of its own, so no state carries over between the run with
    /// the skill and the one without.
    /// </summary>
    public double Run(Content content, TextNumbers numbers, bool isSkillOff)
    {
        // Only the run with the skill gets `Measures`; otherwise something that happens without
        // the skill could count as proof of a number in its text.
        using var arena = new TestArena(content, IsRanged) { Measures = isSkillOff ? null : numbers.CreateMeasures() };
        arena.Equip(PieceIndex, isSkillOff ? Skill : null);
        // The result is taken before the extra seconds below, so they add measurements without
        // changing it.
        double result = Play(arena, numbers).ToDouble();
        if (!isSkillOff) arena.RunSeconds(6);   // until the effect has ended
        return result;
    }

    /// <summary>Whether the skill has no effect if the hero also has another piece of equipment.</summary>
    public bool IsDisabledBy(Content content, TextNumbers numbers, CommodityInfo other)
    {
        // Index 0 holds the result with the skill and index 1 the one without it. If they are the
        // same, the skill adds nothing next to the other piece.
        double[] results = [.. new[] { false, true }.Select(isSkillOff =>
        {
            using var arena = new TestArena(content, IsRanged);
            // The other piece is bought first, so that buying this equipment can use it up as a
            // component, which is checked below.
            arena.Buy(other.Index);
            // The used-up case returns 1 and 0, which `IsSame` tells apart, so a component is
            // never reported as disabling the equipment built from it.
            arena.Equip(PieceIndex, isSkillOff ? Skill : null);
            // If the other piece is a component of this equipment, buying this equipment has used it up.
            if (!arena.HasCommodity(other.Index)) return isSkillOff ? 0 : 1;
            return Play(arena, numbers).ToDouble();
        })];
        return EquipmentCases.IsSame(results[0], results[1]);
    }
}

/// <summary>
/// Cases for all equipment skills and their variants. Expected results are calculated from the numbers in their texts.
/// </summary>
static class EquipmentCases
{
    // t: the numbers in the skill's text. r: the arena. Its heroes have 5000 health and a speed of 4.
    public static readonly EquipmentCase[] All =
    [
        new(EquipSkillName.Dilapidated, 1305, t => t[0] * 4000, r => r.HitDummy(1000, isBasic: true) - 1000),
        new(EquipSkillName.Cut, 1307, t => t[0], r => r.Stats.PhysicalPierceThrough.ModifiedValue),
        new(EquipSkillName.Cut, 1207, t => t[0], r => r.Stats.PhysicalPierceThrough.ModifiedValue),
        new(EquipSkillName.Disabled, 3306, t => 4 * (1 - t[0]),
            r => DummySpeedAfter(r, () => r.HitDummy(100, ticks: 5))),
        new(EquipSkillName.Reincarnation, 2207, t => t[1], Reincarnate),
        new(EquipSkillName.Reincarnation, 2306, t => t[1], Reincarnate),
        new(EquipSkillName.EndlessBlade, 1301, t => 200 + 100 * (t[0] - t[1]), HitCritical),
        new(EquipSkillName.ElectricArc, 1304, t => t[0], r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.ElectricArc, 1304, t => t[1] * t[2], ChainHits),
        new(EquipSkillName.BreakTheArmy, 1302, t => t[1] * 200,
            (r, t) => HitAt(r, (int)(t[0] * 5000) - 100, 200) - 200),
        new(EquipSkillName.RewardForBravery, 3207, t => t[0] * 5000, HealOnLevelUp),
        new(EquipSkillName.RewardForBravery, 3308, t => t[0] * 5000, HealOnLevelUp),
        new(EquipSkillName.Guard, 2309, t => t[0] * 400, r => r.Stats.PhysicalResistance.ModifiedValue),
        new(EquipSkillName.Guard, 2309, t => t[0] * 400, r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.Guard, 2309, t => t[1],
            r => MeasureAfter(() => Grow(r, ref r.Stats.MagicDamage), () => r.Stats.MagicResistance.ModifiedValue)),
        new(EquipSkillName.VirtualUnableStaff, 2305, t => 300 * (1 - t[0]), r => Resist(r, DamageType.Magic, 300)),
        new(EquipSkillName.Ruin, 2302, t => -400 * (1 + t[0]), r => r.Stats.MagicDamage.ModifiedValue),
        new(EquipSkillName.Echo, 2303, t => 3 * (t[0] + t[1] * 400), r => HitCrowd(r, () => r.HitDummy(100)) - 100),
        new(EquipSkillName.Echo, 2303, t => 4 * (1 + t[2]), r => WearerSpeedAfter(r, () => r.HitDummy(100, ticks: 5))),
        new(EquipSkillName.Engrave, 2307, t => -100 * (1 + 6 * t[0]), r => Engrave(r, hits: 7)),
        new(EquipSkillName.Engrave, 2307, t => -100 * (1 + t[1]), r => Engrave(r, hits: 12)),
        new(EquipSkillName.Bloodthirsty, 2307, t => t[0] * 400, Lifesteal),
        new(EquipSkillName.Bloodthirsty, 2203, t => t[0] * 400, Lifesteal),
        new(EquipSkillName.ColdIron, 3303, t => 0.5 - t[0], r => AttackSpeedAfter(r, r.Dummy, () => r.HitWearer(100))),
        new(EquipSkillName.ColdIron, 3303, t => 4 * (1 - t[1]), r => DummySpeedAfter(r, () => r.HitWearer(100))),
        new(EquipSkillName.Ancestry, 3305, t => 100 * (1 + t[0] + Math.Floor(0.55 / t[2]) * t[1]),
            r => Heal(r, r.Wearer, r.Wearer, 2250, 100)),
        new(EquipSkillName.DenseFog, 3304, t => t[0], MeasureShield),
        new(EquipSkillName.ResistTheDevil, 3304, t => t[0], r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.BingXin, 3306, t => t[1],
            (r, t) => MeasureLostHealth(r, () => r.HitWearer((int)(t[0] * 5000)))),
        new(EquipSkillName.BingXin, 3306, t => 4 * (1 - t[2]), r => DummySpeedAfter(r, () => r.HitWearer(600))),
        new(EquipSkillName.Fearless, 1310, t => 4 * (1 + 3 * t[0]),
            r => WearerSpeedAfter(r, () => HitWearerOften(r, hits: 3))),
        new(EquipSkillName.Fearless, 1310, t => 4 * (1 + t[1]),
            r => WearerSpeedAfter(r, () => HitWearerOften(r, hits: 8))),
        new(EquipSkillName.Recovery, 3301, t => t[0] * 2000, r => Regenerate(r, isOutOfCombat: false)),
        new(EquipSkillName.Recovery, 3301, t => t[1] * 5000, r => Regenerate(r, isOutOfCombat: true)),
        new(EquipSkillName.ThistlesAndThorns, 3302, t => t[0] * 400,
            r => MeasureLostHealth(r, () => r.HitWearer(400, DamageType.Physical))),
        new(EquipSkillName.TurnOverThorn, 3302, t => t[2] * 5000, HitMinionWithThorns),
        new(EquipSkillName.ArmorBreaking, 1309, t => 300 * (1 - t[0]), r => Resist(r, DamageType.Physical, 300)),
        new(EquipSkillName.DarkCurtain, 1306, _ => 0, r => r.HitWearer(6000, ticks: 5) + r.HitWearer(6000, ticks: 40)),
        new(EquipSkillName.DarkCurtain, 1306, _ => 0, r => r.HitWearer(6000, ticks: 5) + r.HitWearer(6000, ticks: 15),
            isRanged: true),
        new(EquipSkillName.SeriouslyInjured, 1206, _ => 100, HealWounded),
        new(EquipSkillName.SeriouslyInjured, 1309, _ => 100, HealWounded),
        new(EquipSkillName.SeriouslyInjured, 2205, _ => 100, HealWounded),
        new(EquipSkillName.SeriouslyInjured, 2304, _ => 100, HealWounded),
        new(EquipSkillName.StrikeHard, 1205, t => t[0] * 350, HitCharged),
        new(EquipSkillName.StrikeHard, 1307, t => t[0] * 350, HitCharged),
        new(EquipSkillName.Storm, 1304, t => t[0], r => AttackSpeedAfter(r, r.Wearer, () => HitCritical(r)) - Fp.Half),
        new(EquipSkillName.Storm, 1304, t => 4 * (1 + t[1]), r => WearerSpeedAfter(r, () => HitCritical(r))),
        new(EquipSkillName.BreakTheDevil, 1308, t => t[0] * 100, r => r.Stats.MagicResistance.ModifiedValue),
        new(EquipSkillName.BreakTheDevil, 1308, t => t[1],
            r => MeasureAfter(() => Grow(r, ref r.Stats.PhysicalDamage), () => r.Stats.MagicResistance.ModifiedValue)),
        new(EquipSkillName.DawnArmorBreaking, 1303, t => 300 * (1 - t[1]), r => Resist(r, DamageType.Physical, 300)),
        new(EquipSkillName.DawnArmorBreaking, 1303, t => 300 * (1 - t[0]), r => Resist(r, DamageType.Physical, 300),
            isRanged: true),
        new(EquipSkillName.DawnArmorBreaking, 1208, t => 300 * (1 - t[1]), r => Resist(r, DamageType.Physical, 300)),
        new(EquipSkillName.DawnArmorBreaking, 1208, t => 300 * (1 - t[0]), r => Resist(r, DamageType.Physical, 300),
            isRanged: true),
        new(EquipSkillName.Dawn, 1303, t => t[1], r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.Dawn, 1303, t => t[0], r => r.HitDummy(100, isBasic: true) - 100, isRanged: true),
        new(EquipSkillName.Dawn, 1208, t => t[0], r => r.HitDummy(100, isBasic: true) - 100),
        new(EquipSkillName.MagicShield, 2306, t => t[1] + t[2] * 400, MoonShield),
        new(EquipSkillName.FrozenIce, 2301, t => 4 * (1 - t[0]), r => DummySpeedAfter(r, () => r.HitDummy(100))),
        new(EquipSkillName.Frostbite, 2301, t => t[0], r => r.HitDummy(100) - 100),
        new(EquipSkillName.Torment, 2304, t => t[0] * 4000, r => r.HitDummy(1000) - 1000),
        new(EquipSkillName.MagicStrikeHard, 2308, t => t[0] * 400 + t[1] * 100, HitCharged),
        new(EquipSkillName.MagicStrikeHard, 2204, t => t[0] * 400 + t[1] * 100, HitCharged),
        new(EquipSkillName.Twilight, 2309, t => t[0], r => Pierce(r, hits: 1)),
        new(EquipSkillName.Twilight, 2309, t => t[1] * t[0], r => Pierce(r, hits: 8)),
        new(EquipSkillName.FireOfRetribution, 3307, t => t[0] * 5000,
            r => MeasureLostHealth(r, () => r.Run(EverySecond))),
        new(EquipSkillName.FireOfRetribution, 3307, t => 2 * t[0] * 5000, BurnMinion),
        new(EquipSkillName.FireOfRetribution, 3206, t => t[0] * 5000,
            r => MeasureLostHealth(r, () => r.Run(EverySecond))),
        new(EquipSkillName.WarriorStrikeHard, 1310, t => t[0], HitCharged),
        new(EquipSkillName.WarriorStrikeHard, 1310, t => 4 * (1 - t[1]), r => DummySpeedAfter(r, () => HitCharged(r))),
        new(EquipSkillName.WarriorStrikeHard, 1310, t => 4 * (1 - t[2]), r => DummySpeedAfter(r, () => HitCharged(r)),
            isRanged: true),
        new(EquipSkillName.WarriorGuard, 3308, t => t[1] + t[2] * 5000, SurviveHeavyHits),
        new(EquipSkillName.WarriorGuard, 3205, t => t[1] + t[2] * 5000, SurviveHeavyHits),
        new(EquipSkillName.DivineAction, 4201, t => 4 + t[0] / 100, r => r.Stats.Speed.ModifiedValue),
        new(EquipSkillName.DivineAction, 4201, t => 4 + (t[0] + t[1]) / 100,
            r => MeasureAfter(() => r.RunSeconds(8), () => r.Stats.Speed.ModifiedValue)),
        new(EquipSkillName.ShadowForbearance, 4202, t => 100 * (1 - t[0]), r => r.HitWearer(100, isBasic: true)),
        new(EquipSkillName.Resistance, 4205, t => 2 * (1 - t[0]), Stun),
        new(EquipSkillName.CalmBoots, 4203, t => 10 * (1 - t[0]), MeasureCooldown),
        new(EquipSkillName.MagicWave, 2206, t => 3 * (t[0] + t[1] * 400),
            r => HitCrowd(r, () => r.HitDummy(100)) - 100),
        new(EquipSkillName.BreakMagic, 2202, t => 100 - t[0], r => Resist(r, DamageType.Magic, 100)),
    ];

    /// <summary>Ticks after which a skill with a cooldown of one second can be used again.</summary>
    const int EverySecond = 61;

    /// <summary>
    /// Ends the messages about a wrong or missing effect. It names all three places because the
    /// rule, the text or the case may be the one to change.
    /// </summary>
    const string Advice = "; change the skill in sim/combat/equipment/skills, its text in data/texts/game.tsv, "
        + "or its case in trials/coverage/EquipmentCases.cs";

    /// <summary>Finds skills that make no difference, or don't do what their texts say.</summary>
    public static IEnumerable<string> FindIneffective(Content content)
    {
        // Goes through the enum rather than the table, so a newly added skill name is reported
        // until it has a case.
        foreach (var name in Enum.GetValues<EquipSkillName>())
            if (All.All(c => c.Skill != name))
                yield return $"{name} has no case; add one to trials/coverage/EquipmentCases.cs";
        // Cases of the same skill and piece share one `TextNumbers`, because one text often has
        // several numbers and each case may prove only some of them.
        foreach (var cases in All.GroupBy(static item => (item.Skill, item.PieceIndex)))
        {
            var numbers = TextNumbers.Of(content, cases.Key.Skill, cases.Key.PieceIndex);
            foreach (var item in cases)
            {
                // Both runs use the same scene and differ only in the skill.
                double withSkill = item.Run(content, numbers, isSkillOff: false);
                double withoutSkill = item.Run(content, numbers, isSkillOff: true);
                double expected = item.Expected(numbers);
                string name = $"{item.Skill} of {item.PieceIndex}";
                // The measured value goes first, because `IsSame` takes its relative tolerance
                // from the first argument.
                if (!IsSame(withSkill, expected))
                    yield return $"{name} gives {withSkill:0.##}, not {expected:0.##}{Advice}";
                // Needed in addition to the check above, because a scene could give the expected
                // number without the skill. `DarkCurtain` expects 0 lost health, which proves
                // something only if the same hits do harm when it is off. A case can fail both
                // checks.
                if (IsSame(withSkill, withoutSkill)) yield return $"{name} does nothing{Advice}";
            }
            // Must come after the loop, when all cases of this text have been played and measured.
            foreach (string problem in numbers.FindUnproven())
                yield return $"{cases.Key.Skill} of {cases.Key.PieceIndex}: \"{numbers.Text}\", but {problem}";
        }
    }

    /// <summary>
    /// Pairs of a skill and another one that is allowed to disable it. FireOfRetribution keeps the hero in combat, so
    /// DenseFog doesn't start. Guard reduces physical damage, so TurnOverThorn needs harder hits.
    /// </summary>
    static readonly (EquipSkillName, EquipSkillName)[] allowedConflicts =
        [(EquipSkillName.DenseFog, EquipSkillName.FireOfRetribution),
            (EquipSkillName.TurnOverThorn, EquipSkillName.Guard)];

    /// <summary>
    /// Finds skills that have no effect if the hero also has another piece of equipment. Pairs of skills with the same
    /// name are left out.
    /// </summary>
    public static IEnumerable<string> FindConflicts(Content content)
    {
        // Only equipment with skills takes part, so pieces that merely add stats are not tried as
        // the other piece.
        var pieces = content.Assets.All<CommodityInfo>().Where(static info => info.EquipSkills.Count > 0).ToArray();
        // One case per skill and piece is enough here: the first in the table. The work runs in
        // parallel because each pair needs two scenes, and `AsOrdered` keeps the messages in table
        // order. Each worker creates its own numbers and arenas and shares only `content`,
        // `pieces` and the static tables.
        return All.DistinctBy(static item => (item.Skill, item.PieceIndex)).AsParallel().AsOrdered().SelectMany(item =>
        {
            var numbers = TextNumbers.Of(content, item.Skill, item.PieceIndex);
            // Throws if the table names a piece that doesn't exist, or one without this skill.
            int skillId = pieces.First(info => info.Index == item.PieceIndex)
                .EquipSkills.Find(skill => skill.EquipSkillName == item.Skill)!.SkillId;
            // The cheap checks stand before `IsDisabledBy`, which plays two scenes. Equal skills
            // are recognised by `SkillId`. An allowed pair works in one direction only:
            // `FireOfRetribution` may disable `DenseFog`, but not the reverse. One match exempts
            // the whole other piece, including its other skills.
            return pieces.Where(other => other.Index != item.PieceIndex
                    && !other.EquipSkills.Exists(skill => skill.SkillId == skillId
                        || allowedConflicts.Contains((item.Skill, skill.EquipSkillName)))
                    && item.IsDisabledBy(content, numbers, other))
                .Select(other => $"{item.Skill} of {item.PieceIndex} does nothing together with {other.Index}; let its "
                    + $"case hit harder, or add the pair to {nameof(allowedConflicts)}, both in "
                    + "trials/coverage/EquipmentCases.cs");
        });
    }

    /// <summary>Compares numbers with the precision of the players' texts, which say 30 % for 30.3 %.</summary>
    public static bool IsSame(double a, double b) => Math.Abs(a - b) <= Math.Max(0.01, Math.Abs(a) * 0.012);

    /// <summary>
    /// Takes the measurement as a function so that it is read after the action. A plain argument
    /// would be evaluated before the action had run.
    /// </summary>
    public static Fp MeasureAfter(Action action, Func<Fp> measure)
    {
        action();
        return measure();
    }

    /// <summary>
    /// Units start at a speed of 4, so a slow of 25 % gives 3. The cases write this as 4 * (1 -
    /// share).
    /// </summary>
    static Fp DummySpeedAfter(TestArena arena, Action action) =>
        MeasureAfter(action, () => arena.Frame.Get<KCC>(arena.Dummy).MaxSpeed);

    /// <summary>
    /// The same measurement for the hero with the equipment; a bonus of 10 % gives 4.4.
    /// </summary>
    static Fp WearerSpeedAfter(TestArena arena, Action action) =>
        MeasureAfter(action, () => arena.Frame.Get<KCC>(arena.Wearer).MaxSpeed);

    /// <summary>Returns the health that the dummy loses.</summary>
    static Fp MeasureLostHealth(TestArena arena, Action action)
    {
        // The dummy is measured even if the action hits the wearer, which is how damage thrown
        // back at the attacker is found. Healing would give a negative result.
        Fp before = arena.DummyStats.Health.Value;
        action();
        return before - arena.DummyStats.Health.Value;
    }

    /// <summary>Returns the health that the dummy and two minions next to it lose.</summary>
    static Fp HitCrowd(TestArena arena, Action action)
    {
        // The minions must exist before the action, so that an effect on an area can reach them.
        EntityRef[] crowd = [arena.Dummy, arena.AddMinion(2, 0), arena.AddMinion(2, 1)];
        action();
        // Adds up 5000 minus the remaining health of each unit, direct hit included. Callers
        // subtract that hit: with a blow of 100 and 50 splash damage on all three units the sum is
        // 250, and 150 remains.
        return crowd.Aggregate(Fp.Zero, (sum, unit) => sum + 5000 - arena[unit].BaseStats.Health.Value);
    }

    /// <summary>
    /// Brings the dummy to a chosen health before the hit, for skills that depend on the target's
    /// health. If the threshold were 50 %, the `BreakTheArmy` case would start at 2400, just under
    /// 2500.
    /// </summary>
    static Fp HitAt(TestArena arena, int health, int damage)
    {
        arena.DummyStats.Health.Value = health;
        return arena.HitDummy(damage);
    }

    /// <summary>Returns the effective resistance, calculated from the damage of a hit.</summary>
    static Fp Resist(TestArena arena, DamageType type, int resistance)
    {
        // Both resistances get the same value, so `type` only chooses which kind of damage is
        // tested.
        ref var stats = ref arena.DummyStats;
        stats.PhysicalResistance.Value = resistance;
        stats.MagicResistance.Value = resistance;
        Fp damage = arena.HitDummy(1000, type: type, ticks: 1);
        // Solves damage = 1000 * 602 / (602 + resistance) for the resistance. At 300 the hit deals
        // about 667, and 602 * (1000 / 667.4 - 1) gives 300 again. A skill that ignores part of
        // the resistance lets more damage through and so gives a smaller number.
        return 602 * (1000 / damage - 1);
    }

    /// <summary>
    /// Sets the critical probability to its maximum of 1. The `EndlessBlade` case counts on 200 for
    /// a critical hit of 100 before the skill's own bonus.
    /// </summary>
    static Fp HitCritical(TestArena arena)
    {
        arena.Stats.CriticalHitProbability = new() { Value = 1, MaxValue = 1 };
        return arena.HitDummy(100, isBasic: true, isCritical: true);
    }

    /// <summary>
    /// Returns the damage that the arc itself adds to a group of six units during three basic
    /// attacks.
    /// </summary>
    static Fp ChainHits(TestArena arena)
    {
        EntityRef[] wave = [arena.AddMinion(2, 0), arena.AddMinion(2, 1), arena.AddMinion(3, 0), arena.AddMinion(3, 1),
            arena.AddMinion(3, -1)];
        // All three attacks hit the same minion, so damage on the other units can only come from
        // the chain.
        for (int i = 0; i < 3; i++) arena.Hit(arena.Wearer, wave[0], 100, isBasic: true, ticks: 30);
        // The dummy is counted too, because the chain can jump to it. As in `HitCrowd`, each unit
        // must start with 5000 health.
        Fp lostHealth = wave.Append(arena.Dummy)
            .Aggregate(Fp.Zero, (sum, unit) => sum + 5000 - arena[unit].BaseStats.Health.Value);
        return lostHealth - 3 * 167;   // Each attack deals 100 damage, and 67 more through the same skill.
    }

    /// <summary>
    /// Puts the hero exactly at the health limit from the text, cut to a whole number, and returns
    /// what is regained in six seconds.
    /// </summary>
    static Fp Reincarnate(TestArena arena, TextNumbers numbers)
    {
        Fp lowHealth = (int)(numbers[0] * 5000);
        arena.Stats.Health.Value = lowHealth;
        arena.RunSeconds(6);
        return arena.Stats.Health.Value - lowHealth;
    }

    static Fp HealOnLevelUp(TestArena arena)
    {
        // Starting at 3000 leaves room for 2000 healing below the maximum of 5000. At full health
        // nothing could be gained.
        arena.Stats.Health.Value = 3000;
        arena[arena.Wearer].Level++;
        arena.RunSeconds(4);
        return arena.Stats.Health.Value - 3000;
    }

    /// <summary>Makes the hero strong enough to reach the limit of a skill's bonus.</summary>
    static void Grow(TestArena arena, ref StatsData damage)
    {
        // Damage stats are negative here, so -2000 means a high attack value. The tick that
        // follows lets the skill calculate its bonus again; without it the old value would be
        // read.
        damage.Value = -2000;
        arena.Run();
    }

    /// <summary>
    /// Many weak hits build up a bonus that counts hits while costing little health. Three hits
    /// show three steps in the `Fearless` case, and eight reach its limit. The last ticks let the
    /// speed follow.
    /// </summary>
    static void HitWearerOften(TestArena arena, int hits)
    {
        for (int i = 0; i < hits; i++) arena.HitWearer(10, ticks: 1);
        arena.Run(3);
    }

    /// <summary>
    /// Reads the bonus after the given number of hits: one hit shows a single step, eight the full
    /// stack.
    /// </summary>
    static Fp Pierce(TestArena arena, int hits)
    {
        for (int i = 0; i < hits; i++) arena.HitDummy(10);
        return arena.Stats.MagicPierceThrough.ModifiedValue;
    }

    /// <summary>Returns the attack speed factor of a unit that starts with 50 % more attack speed.</summary>
    static unsafe Fp AttackSpeedAfter(TestArena arena, EntityRef unit, Action action)
    {
        // The starting bonus of 0.5 leaves room to measure a loss as well as a gain, and the limit
        // of 2 keeps a gain from being cut off. It has to be set before the action whose effect is
        // measured.
        arena[unit].BaseStats.AttackSpeedAddition = new() { Value = Fp.Half, MaxValue = 2 };
        action();
        return arena.Frame.Get<Abilities>(unit).GetAbility(arena.Frame, AbilityType.Attack)->ReductionFactor;
    }

    /// <summary>
    /// The case expects six steps from seven hits, so the first hit adds none. Twelve hits go
    /// beyond the limit. The result is negative, like other damage stats.
    /// </summary>
    static Fp Engrave(TestArena arena, int hits)
    {
        for (int i = 0; i < hits; i++) arena.HitDummy(10, ticks: 60);
        return arena.Stats.PhysicalDamage.ModifiedValue;
    }

    /// <summary>
    /// Returns the health gained from a magic hit of 400, again from 3000 so that the maximum
    /// doesn't cut it off. A share of 10 % would give 40.
    /// </summary>
    static Fp Lifesteal(TestArena arena)
    {
        arena.Stats.Health.Value = 3000;
        arena.HitDummy(400, type: DamageType.Magic, ticks: 2);
        return arena.Stats.Health.Value - 3000;
    }

    /// <summary>
    /// Healing is a hit with a negative amount, so the sign is turned back for the result. The
    /// ticks between setting the health and healing let skills react to the new health. `Ancestry`
    /// uses 2250, where 55 % is missing: with a step of 10 %, that counts as five steps.
    /// </summary>
    static Fp Heal(TestArena arena, EntityRef healer, EntityRef target, int health, int amount)
    {
        arena[target].BaseStats.Health.Value = health;
        arena.Run(TestArena.SetupTicks);
        return -arena.Hit(healer, target, -amount, ticks: 1);
    }

    /// <summary>
    /// The hit comes first and is followed by 7.1 seconds without another, because the shield forms
    /// only once the hero is out of combat.
    /// </summary>
    static Fp MeasureShield(TestArena arena)
    {
        arena.HitWearer(100);
        arena.RunSeconds(7.1);
        return arena.Stats.MagicShield.Value;
    }

    static Fp Regenerate(TestArena arena, bool isOutOfCombat)
    {
        // Eight quiet seconds take the hero out of combat, while the small hit keeps the hero in
        // it.
        if (isOutOfCombat) arena.RunSeconds(8);
        else arena.HitWearer(10);
        // Set only now, so healing during the wait doesn't count. It also leaves 2000 health
        // missing, the amount on which the case for combat is based.
        arena.Stats.Health.Value = 3000;
        arena.Run(EverySecond);
        return arena.Stats.Health.Value - 3000;
    }

    /// <summary>
    /// Two hits must together pass the damage limit from the text. For a limit of 1000 each deals
    /// 510, which makes 1020. The margin is small, so reduced physical damage can keep the skill
    /// from starting. The result is the health that a minion nearby loses.
    /// </summary>
    static Fp HitMinionWithThorns(TestArena arena, TextNumbers numbers)
    {
        var minion = arena.AddMinion(2, 0);
        int damage = (int)(numbers[0] + numbers[1] * 5000) / 2 + 10;
        arena.HitWearer(damage, DamageType.Physical);
        arena.HitWearer(damage, DamageType.Physical);
        return 5000 - arena[minion].BaseStats.Health.Value;
    }

    static Fp HealWounded(TestArena arena)
    {
        arena.HitDummy(10);
        // The dummy heals itself for 200 after being hit, and the cases expect only 100 to arrive.
        // This result is final; the steps after it only feed the measurements.
        Fp healing = Heal(arena, arena.Dummy, arena.Dummy, 3000, 200);
        arena.RunSeconds(2);
        arena.HitDummy(10, isBasic: true);   // also measure the effect of a basic attack, which lasts longer
        return healing;
    }

    static Fp HitCharged(TestArena arena)
    {
        // Sets the flag directly instead of casting a skill, so no skill damage mixes with the
        // result. Two ticks pass before the basic attack, whose own 100 damage is subtracted.
        arena.Frame.Get<Inventory>(arena.Wearer).IsReleaseSkill = true;
        arena.Run(2);
        return arena.HitDummy(100, isBasic: true) - 100;
    }

    /// <summary>
    /// Checks three things in one number: the stun is lifted, the shield has the right size, and it
    /// is gone after its time.
    /// </summary>
    static Fp MoonShield(TestArena arena, TextNumbers numbers)
    {
        ref var unit = ref arena[arena.Wearer];
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, 5);
        arena.Stats.Health.Value = (int)(numbers[0] * 5000);
        arena.Run(5);
        // If the hero is still stunned, -1 takes the place of the shield, and the result can't
        // match the positive number expected.
        Fp shield = unit.PlayerState == PlayerState.Normal ? arena.Stats.Shield.Value : -1;
        arena.RunSeconds(4.2);
        // A shield that outlasts the 4.2 seconds is subtracted again, so one that never ends gives
        // 0.
        return shield - arena.Stats.Shield.Value;
    }

    /// <summary>
    /// The minion stands beside the wearer for just over one second, enough for one round of
    /// burning. The case expects twice the share that the dummy loses.
    /// </summary>
    static Fp BurnMinion(TestArena arena)
    {
        var minion = arena.AddMinion(2, 0);
        Fp before = arena[minion].BaseStats.Health.Value;
        arena.Run(EverySecond);
        return before - arena[minion].BaseStats.Health.Value;
    }

    static Fp SurviveHeavyHits(TestArena arena, TextNumbers numbers)
    {
        // Three hits together slightly exceed the share of health in the text. At 30 % each deals
        // 1500 / 3 + 20 = 520, so 1560 in all.
        int damage = (int)(numbers[0] * 5000) / 3 + 20;
        for (int i = 0; i < 3; i++) arena.HitWearer(damage, ticks: 2);
        arena.RunSeconds(3);
        // Compares the health with what three full hits would have left. The difference is what
        // the skill absorbed or healed.
        return arena.Stats.Health.Value - (5000 - 3 * damage);
    }

    /// <summary>
    /// Reads the state time right after applying a stun of 2, before any tick can shorten it. A
    /// resistance of 35 % leaves 1.3.
    /// </summary>
    static Fp Stun(TestArena arena)
    {
        var effect = new StunnedEffect { StunnedTime = 2 };
        effect.Apply(arena.Frame, arena.Wearer, arena.Dummy);
        return arena[arena.Wearer].StateTime;
    }

    /// <summary>
    /// Gives the first skill a cooldown of 10 and starts it with the hero's current reduction, so
    /// 15 % less gives 8.5. The tick before the reset lets the equipment take effect on the factor.
    /// </summary>
    static unsafe Fp MeasureCooldown(TestArena arena)
    {
        ref var abilities = ref arena.Frame.Get<Abilities>(arena.Wearer);
        var skill = abilities.GetAbility(arena.Frame, AbilityType.Skill_1);
        skill->TimeControl = new() { Cooldown = 10 };
        arena.Run();
        skill->TimeControl.Reset(false, skill->ReductionFactor, AbilityType.Skill_1, arena[arena.Wearer]);
        return skill->TimeControl.Time;
    }
}
