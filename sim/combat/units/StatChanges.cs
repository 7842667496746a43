/*
 * Changes a unit's stats and takes the changes back. Callers pick a stat, often with Get, and pass
 * it to Apply or ApplyPercentage, which work out the amount and leave the booking to Add. Add
 * changes Value, MaxValue or Modifier, as the effect's ValueType says, and sums up the change in
 * effect.Accumulated. DeApply subtracts that sum, so it needs the effect that was applied, not a
 * fresh one. CompleteTick closes the sum of the modifiers, which effects then build up anew.
 */
using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

public partial struct StatsData
{
    /// <summary>Keeps the sum of the modifiers for those who need it complete, and starts a new one.</summary>
    internal void CompleteTick()
    {
        // The copy must come before the reset. While effects add to Modifier again, it holds only
        // part of the sum, and ViewModifier still has the complete one.
        ViewModifier = Modifier;
        Modifier = 0;
    }
}

public partial struct CharacterStats
{
    /// <summary>
    /// Returns a stat by its type. Throws for Invisibility, which isn't a stat, and for CriticalHitEffect, which
    /// consists of two stats.
    /// </summary>
    [UnscopedRef]
    public ref StatsData Get(StatsType type)
    {
        // The result refers to the field itself, so callers change the unit through it. ChangeStat
        // and UndoStatsEffect sort out Invisibility and CriticalHitEffect before they call this. A
        // StatsType without a case here throws.
        switch (type)
        {
            case StatsType.Health: return ref Health;
            case StatsType.Energy: return ref Energy;
            case StatsType.MagicResistance: return ref MagicResistance;
            case StatsType.PhysicalResistance: return ref PhysicalResistance;
            case StatsType.Speed: return ref Speed;
            case StatsType.HealthRegen: return ref HealthRegen;
            case StatsType.EnergyRegen: return ref EnergyRegen;
            case StatsType.BaseDamage: return ref BaseDamage;
            case StatsType.Shield: return ref Shield;
            case StatsType.AttackSpeedAddition: return ref AttackSpeedAddition;
            case StatsType.CDReduction: return ref CDReduction;
            case StatsType.MagicDamage: return ref MagicDamage;
            case StatsType.PhysicalDamage: return ref PhysicalDamage;
            case StatsType.PhysicalBloodSucking: return ref PhysicalBloodSucking;
            case StatsType.MagicBloodSucking: return ref MagicBloodSucking;
            case StatsType.CriticalHitProbability: return ref CriticalHitProbability;
            case StatsType.TreatmentEffectBonus: return ref TreatmentEffectBonus;
            case StatsType.DamageBonus: return ref DamageBonus;
            case StatsType.NoCriticalHit: return ref NoCriticalHit;
            case StatsType.NoEquipmentEffect: return ref NoEquipmentEffect;
            case StatsType.PhysicalImmunity: return ref PhysicalImmunity;
            case StatsType.MagicImmunity: return ref MagicImmunity;
            case StatsType.TrueImmunity: return ref TrueImmunity;
            case StatsType.Toughness: return ref Toughness;
            case StatsType.DamageReduction: return ref DamageReduction;
            default: throw new ArgumentOutOfRangeException(nameof(type), type, "not a single stat");
        }
    }
}

// Applies an effect to one stat, and undoes it.
public partial struct CharacterData
{
    /// <param name="amount">the actual change</param>
    public static void Apply(Frame frame, ref StatsData stat, ref StatsEffect effect, Fp multiplier, out Fp amount,
        bool isCriticalHit = false, Fp criticalHitEffect = default)
    {
        // For an effect of 30 that isn't continuous, a multiplier of 2 and a critical hit effect
        // of 1.5 give 90. A critical hit needs criticalHitEffect: its default of 0 would make the
        // amount 0.
        amount = PerTick(frame, effect) * multiplier;
        if (isCriticalHit) amount *= criticalHitEffect;
        Add(ref stat, ref effect, ref amount);
    }

    public static void Apply(Frame frame, ref StatsData stat, ref StatsEffect effect) =>
        Apply(frame, ref stat, ref effect, 1, out _);

    /// <summary>Applies an effect whose value is a share of the stat or of its maximum.</summary>
    public static void ApplyPercentage(Frame frame, ref StatsData stat, ref StatsEffect effect, Fp multiplier,
        out Fp amount, bool isMaxValue)
    {
        // The share counts from Value without Modifier, so modifiers from other effects don't
        // enlarge it.
        Fp baseValue = multiplier * (isMaxValue ? stat.MaxValue : stat.Value);
        // Attack speed is a share already: 20 % more adds 0.2.
        if (!isMaxValue && effect.Type == StatsType.AttackSpeedAddition) baseValue = 1;
        amount = effect.Value * baseValue;
        // A continuous share is a rate per second: 0.1 of a maximum of 1000 gives 100 per second,
        // spread over the ticks.
        if ((effect.Flags & EffectFlags.Continuous) != 0) amount *= frame.DeltaTime;
        Add(ref stat, ref effect, ref amount);
    }

    /// <summary>Returns the amount of an effect in one tick.</summary>
    internal static Fp PerTick(Frame frame, in StatsEffect effect) =>
        (effect.Flags & EffectFlags.Continuous) != 0 ? effect.Value * frame.DeltaTime : effect.Value;

    static void Add(ref StatsData stat, ref StatsEffect effect, ref Fp amount)
    {
        effect.Accumulated += amount;
        switch (effect.ValueType)
        {
            case StatsValue.Value:
                stat.Value += amount;
                // At 90 of 100, a first amount of 30 makes 120. The excess of 20 comes off both
                // the amount and Accumulated, which leaves 10 in each, so undoing the effect takes
                // away only what it gave. Negative amounts have no lower limit here.
                Fp excess = stat.Value - stat.MaxValue;
                if (excess <= 0) break;
                amount -= excess;
                effect.Accumulated -= excess;
                stat.Value = stat.MaxValue;
                break;
            case StatsValue.Max:
                stat.MaxValue += amount;
                break;
            case StatsValue.Modifier:
                stat.Modifier += amount;
                // Other modifiers have no limit here. With a Value of 0 and a maximum of 2, a
                // Modifier of 2.5 becomes 2. An attack speed bonus of -0.4 becomes -0.2.
                if (effect.Type is not (StatsType.AttackSpeedAddition or StatsType.CDReduction)) break;
                if (stat.ModifiedValue > stat.MaxValue) stat.Modifier = stat.MaxValue - stat.Value;
                // The part below 0 only counts half.
                if (effect.Type == StatsType.AttackSpeedAddition && stat.ModifiedValue < 0)
                    stat.Modifier -= stat.ModifiedValue / 2;
                break;
        }
    }

    /// <summary>Undoes an effect with the flag Restore.</summary>
    public static void DeApply(ref StatsData stat, in StatsEffect effect)
    {
        if ((effect.Flags & EffectFlags.Restore) == 0) return;
        switch (effect.ValueType)
        {
            // Undoing a reduction raises the stat, which may have recovered since: 95 with -20
            // accumulated would be 115, so a maximum of 100 holds it there.
            case StatsValue.Value: stat.Value = FpMath.Min(stat.Value - effect.Accumulated, stat.MaxValue); break;
            // Value may now exceed the maximum. For health, energy and shield, Regenerate cuts it
            // down while the unit lives.
            case StatsValue.Max: stat.MaxValue -= effect.Accumulated; break;
            case StatsValue.Modifier: stat.Modifier -= effect.Accumulated; break;
        }
    }
}
