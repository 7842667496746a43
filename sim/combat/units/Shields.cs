using System.Runtime.CompilerServices;
using Velmora.Engine;

namespace Velmora.Sim;

// A unit can have several shields, and each of them expires at a different time. Damage uses up the shield that expires
// first. The unit's own shield, which comes from no skill object, is used up last.
public unsafe partial struct CharacterData
{
    /// <summary>Uses up shields that skill objects have given the unit.</summary>
    internal static void UseShields(Frame frame, EntityRef unit, Fp amount)
    {
        while (amount > 0)
        {
            var shield = FindFirstShield(frame, unit);
            if (shield == null) return;
            Fp used = FpMath.Min(amount, shield->Accumulated);
            shield->Accumulated -= used;
            amount -= used;
        }
    }

    static StatsEffect* FindFirstShield(Frame frame, EntityRef unit)
    {
        StatsEffect* firstShield = null;
        Fp minLifetime = Fp.Max;
        foreach (var entity in frame.With<ItemData>())
        {
            ref var item = ref frame.Get<ItemData>(entity);
            var shield = FindGrantedShield(frame, item, unit);
            if (shield == null) continue;
            Fp lifetime = item.GetLifetime(frame);
            // The first shield always counts: one that never expires has the lifetime Fp.Max.
            if (firstShield != null && lifetime >= minLifetime) continue;
            firstShield = shield;
            minLifetime = lifetime;
        }
        return firstShield;
    }

    /// <summary>
    /// Returns what is left of the unit's own shield: its total shield without those from skill objects.
    /// </summary>
    internal readonly Fp GetOwnShield(Frame frame, EntityRef unit)
    {
        Fp strength = BaseStats.Shield.Value;
        if (strength <= 0) return 0;
        foreach (var entity in frame.With<ItemData>())
        {
            var shield = FindGrantedShield(frame, frame.Get<ItemData>(entity), unit);
            if (shield != null) strength -= shield->Accumulated;
        }
        return strength;
    }

    /// <summary>
    /// Returns the shield that a skill object gives a unit. Returns null if there is none, or if it is used up.
    /// </summary>
    static StatsEffect* FindGrantedShield(Frame frame, in ItemData item, EntityRef unit)
    {
        if (item.Target != unit) return null;
        foreach (ref var effect in frame.Open(item.Active))
            if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Shield
                && effect.Stats.Accumulated > 0)
                return (StatsEffect*)Unsafe.AsPointer(ref effect.Stats);
        return null;
    }
}
