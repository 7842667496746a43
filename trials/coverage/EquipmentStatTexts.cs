/*
 * Tests the stat lines of equipment descriptions by measuring a hero with and without the piece.
 * `FindWrongTexts` splits each description at backslashes, takes the attribute and number from
 * each matching line, and looks up how to measure it in `measurements`. `Measure` plays that in a
 * new arena, and the gain over the hero's base value must equal the number in the text. The
 * helpers below turn healing, damage and cooldowns into the units used by the texts.
 */
using System.Globalization;
using System.Text.RegularExpressions;
using Velmora.Sim;

namespace Velmora.Trials;

/// <summary>
/// Compares each stat in the description of equipment, such as "物理攻击+18", with its effect in play. The skills are
/// switched off.
/// </summary>
static partial class EquipmentStatTexts
{
    /// <summary>
    /// Divides the healing in the lifesteal measurements, so 100 health regained from one hit is a
    /// share of 0.1.
    /// </summary>
    const int HitDamage = 1000;

    /// <summary>
    /// Takes the letters before the plus sign as the attribute and remembers whether a percent sign
    /// follows the number.
    /// </summary>
    [GeneratedRegex(@"^(?<what>\p{L}+)\+(?<number>[\d.]+)(?<share>%?)")]
    private static partial Regex LinePattern { get; }

    /// <summary>
    /// The keys must be spelled exactly as in the descriptions. Damage stats are stored as negative
    /// numbers, so their sign is turned.
    /// </summary>
    static readonly Dictionary<string, Func<TestArena, double>> measurements = new()
    {
        ["最大生命"] = static arena => arena.Stats.Health.Value.ToDouble(),
        ["每秒回血"] = static arena => MeasureHealing(arena, () => arena.RunSeconds(1)),
        ["物理防御"] = static arena => MeasureResistance(arena, DamageType.Physical),
        ["法术防御"] = static arena => MeasureResistance(arena, DamageType.Magic),
        ["物理吸血"] = static arena =>
            MeasureHealing(arena, () => arena.HitDummy(HitDamage, isBasic: true, DamageType.Physical,
                ticks: 2)) / HitDamage,
        ["法术吸血"] = static arena =>
            MeasureHealing(arena, () => arena.HitDummy(HitDamage, type: DamageType.Magic, ticks: 2)) / HitDamage,
        ["攻击速度"] = static arena => GetAbility(arena, AbilityType.Attack).ReductionFactor.ToDouble(),
        ["冷却缩减"] = static arena => 1 - MeasureCooldown(arena) / 10,
        ["移动速度"] = static arena => 100 * arena.Frame.Get<KCC>(arena.Wearer).MaxSpeed.ToDouble(),
        // The following attributes are read from the stats: damage also depends on the hero, and measuring a
        // probability would take thousands of hits.
        ["物理攻击"] = static arena => -arena.Stats.PhysicalDamage.ModifiedValue.ToDouble(),
        ["法术攻击"] = static arena => -arena.Stats.MagicDamage.ModifiedValue.ToDouble(),
        ["暴击率"] = static arena => arena.Stats.CriticalHitProbability.ModifiedValue.ToDouble(),
    };

    public static IEnumerable<string> FindWrongTexts(Content content)
    {
        // Measured once per attribute and reused for all pieces, since the hero without equipment
        // stays the same.
        var baseValues = measurements.ToDictionary(static attribute => attribute.Key,
            attribute => Measure(content, null, attribute.Value));
        foreach (var info in content.Assets.All<CommodityInfo>())
            foreach (string line in info.Detailed.Split('\\'))
            {
                // Other lines, such as skill descriptions, don't have this form and are skipped.
                if (LinePattern.Match(line) is not { Success: true } match) continue;
                string attribute = match.Groups["what"].Value;
                double number = double.Parse(match.Groups["number"].ValueSpan, CultureInfo.InvariantCulture);
                // The measurements give shares as fractions, so 10 % must become 0.1 before the
                // comparison.
                if (match.Groups["share"].Length > 0) number /= 100;
                // An attribute missing from `measurements` stops the check with an exception
                // rather than being passed over.
                double gain = Measure(content, info, measurements[attribute]) - baseValues[attribute];
                if (!EquipmentCases.IsSame(gain, number))
                    yield return $"{info.Index}: \"{line}\", but it is {gain:0.###}; change the description in "
                        + "sim/content/EquipmentReader.cs, or the rule of this stat";
            }
    }

    /// <summary>
    /// Without equipment this gives the base value. Each call needs its own arena, because a
    /// measurement leaves health and cooldowns changed.
    /// </summary>
    static double Measure(Content content, CommodityInfo? equipment, Func<TestArena, double> measure)
    {
        using var arena = new TestArena(content);
        if (equipment != null) arena.EquipWithoutSkills(equipment.Index);
        return measure(arena);
    }

    /// <summary>
    /// Half the health is taken away first, so there is room for the healing to show.
    /// </summary>
    static double MeasureHealing(TestArena arena, Action action)
    {
        arena.Stats.Health.Value /= 2;
        var before = arena.Stats.Health.Value;
        action();
        return (arena.Stats.Health.Value - before).ToDouble();
    }

    /// <summary>
    /// Reverses the damage rule 602 / (602 + resistance). If 1000 damage arrives as 800, the
    /// resistance is 602 * 0.25, about 150.
    /// </summary>
    static double MeasureResistance(TestArena arena, DamageType type) =>
        602 * (HitDamage / arena.HitWearer(HitDamage, type, ticks: 1).ToDouble() - 1);

    /// <summary>
    /// Returns a reference to the ability in the frame, not a copy, so that `MeasureCooldown` can
    /// change its timer.
    /// </summary>
    static unsafe ref Ability GetAbility(TestArena arena, AbilityType type) =>
        ref *arena.Frame.Get<Abilities>(arena.Wearer).GetAbility(arena.Frame, type);

    static double MeasureCooldown(TestArena arena)
    {
        ref var skill = ref GetAbility(arena, AbilityType.Skill_1);
        skill.TimeControl = new() { Cooldown = 10 };
        // Starts the timer with the hero's reduction factor, and the remaining time shows how much
        // of the 10 was saved.
        skill.TimeControl.Reset(false, skill.ReductionFactor, AbilityType.Skill_1, arena[arena.Wearer]);
        return skill.TimeControl.Time.ToDouble();
    }
}
