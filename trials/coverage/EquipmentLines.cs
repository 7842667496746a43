/*
 * Reads lines such as an attribute, a plus sign and a number from each equipment description, and
 * checks that wearing the equipment changes the attribute by that number. `FindLies` first
 * measures each attribute on a bare hero, then plays the same measurement with the piece worn and
 * compares the difference. `Play` gives every measurement a new `Ring`, because the measurements
 * hit, heal and change the hero.
 */
using System.Globalization;
using System.Text.RegularExpressions;
using Velmora.Sim;

namespace Velmora.Trials;

/// <summary>Compares each stat in the description of equipment, such as "物理攻击+18", with its effect in play. The skills are switched off.</summary>
static partial class EquipmentLines
{
    /// <summary>
    /// Damage of a test hit. It is large so that shares and resistances can be calculated from it
    /// with little rounding.
    /// </summary>
    const int Blow = 1000;

    /// <summary>
    /// Anchored only at the start: text after the number is ignored, and a line that begins
    /// otherwise doesn't match.
    /// </summary>
    [GeneratedRegex(@"^(?<what>\p{L}+)\+(?<number>[\d.]+)(?<share>%?)")]
    private static partial Regex Line { get; }

    /// <summary>
    /// Maps each attribute to its measurement, in the unit of the text: a speed of 4 counts as 400,
    /// and shares are fractions of 1.
    /// </summary>
    static readonly Dictionary<string, Func<Ring, double>> seen = new()
    {
        ["最大生命"] = static ring => ring.Stats.Health.Value.ToDouble(),
        ["每秒回血"] = static ring => Healed(ring, () => ring.RunSeconds(1)),
        ["物理防御"] = static ring => Resists(ring, DamageType.Physical),
        ["法术防御"] = static ring => Resists(ring, DamageType.Magic),
        ["物理吸血"] = static ring => Healed(ring, () => ring.HitDummy(Blow, isBasic: true, DamageType.Physical, ticks: 2)) / Blow,
        ["法术吸血"] = static ring => Healed(ring, () => ring.HitDummy(Blow, type: DamageType.Magic, ticks: 2)) / Blow,
        ["攻击速度"] = static ring => AbilityOf(ring, AbilityType.Attack).ReductionFactor.ToDouble(),
        ["冷却缩减"] = static ring => 1 - Cooldown(ring) / 10,
        ["移动速度"] = static ring => 100 * ring.Frame.Get<KCC>(ring.Wearer).MaxSpeed.ToDouble(),
        // These are read from the stats: damage also depends on the hero, and testing a probability would take thousands of hits.
        ["物理攻击"] = static ring => -ring.Stats.PhysicalDamage.ModifiedValue.ToDouble(),
        ["法术攻击"] = static ring => -ring.Stats.MagicDamage.ModifiedValue.ToDouble(),
        ["暴击率"] = static ring => ring.Stats.CriticalHitProbability.ModifiedValue.ToDouble(),
    };

    public static IEnumerable<string> FindLies(Content content)
    {
        // Subtracting these values removes what the hero has without equipment, such as natural
        // regeneration.
        var bare = seen.ToDictionary(static what => what.Key, what => Play(content, null, what.Value));
        foreach (var info in content.Assets.All<CommodityInfo>())
            foreach (string line in info.Detailed.Split('\\'))
            {
                if (Line.Match(line) is not { Success: true } said) continue;
                string what = said.Groups["what"].Value;
                // A percentage becomes a fraction, so 5 % is compared as 0.05. An attribute
                // without an entry in `seen` throws here, so a new one needs a measurement.
                double number = double.Parse(said.Groups["number"].ValueSpan, CultureInfo.InvariantCulture) / (said.Groups["share"].Length > 0 ? 100 : 1),
                    gain = Play(content, info, seen[what]) - bare[what];
                if (!EquipmentCases.IsSame(gain, number)) yield return $"{info.Index}: \"{line}\", but it is {gain:0.###}";
            }
    }

    static double Play(Content content, CommodityInfo? worn, Func<Ring, double> see)
    {
        using var ring = new Ring(content);
        if (worn != null) ring.WearPlain(worn.Index);
        return see(ring);
    }

    /// <summary>
    /// Halves the health first, because healing at full health would not show.
    /// </summary>
    static double Healed(Ring ring, Action act)
    {
        ring.Stats.Health.Value /= 2;
        var before = ring.Stats.Health.Value;
        act();
        return (ring.Stats.Health.Value - before).ToDouble();
    }

    /// <summary>
    /// Solves damage = 1000 * 602 / (602 + resistance) for the resistance: 667.4 damage means about
    /// 300.
    /// </summary>
    static double Resists(Ring ring, DamageType type) => 602 * (Blow / ring.HitWearer(Blow, type, ticks: 1).ToDouble() - 1);

    static unsafe ref Ability AbilityOf(Ring ring, AbilityType type) => ref *ring.Frame.Get<Abilities>(ring.Wearer).GetAbility(ring.Frame, type);

    /// <summary>
    /// Starts a cooldown of 10, so a result of 9 means a reduction of 10 %.
    /// </summary>
    static double Cooldown(Ring ring)
    {
        ref var skill = ref AbilityOf(ring, AbilityType.Skill_1);
        skill.TimeControl = new() { Cooldown = 10 };
        skill.TimeControl.Reset(false, skill.ReductionFactor, AbilityType.Skill_1, ring[ring.Wearer]);
        return skill.TimeControl.Time.ToDouble();
    }
}
