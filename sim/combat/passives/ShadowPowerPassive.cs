/*
 * Sums the hits in CauseDamages, where damage is negative, and turns the total into health for the
 * owner, up to the maximum.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Heals the hero by a share of the damage it deals to anything but buildings.</summary>
public unsafe partial struct ShadowPowerPassive
{
    public readonly void Update(Frame frame, EntityRef owner, ref CharacterData unit, in PassiveAbility passive)
    {
        Fp damage = 0;
        foreach (ref var hit in frame.Open(passive.CauseDamages))
        {
            var victim = frame.Find<CharacterData>(hit.Target);
            if (victim != null && victim->Type is not (UnitType.Tower or UnitType.Base)) damage += hit.Amount;
        }
        if (damage >= 0) return;

        ref var health = ref unit.BaseStats.Health;
        Fp share = unit.PlayerStateTime.DamageConvertedToTreatmentTime > 0 ? (Fp)0.4 : (Fp)0.2;
        // Hits of -300 and -200 give 500 * 0.2 = 100. A treatment bonus of 0.2 makes it 120, and
        // with 50 health missing only 50 is added.
        Fp heal = damage * -share;
        heal += heal * unit.BaseStats.TreatmentEffectBonus.ModifiedViewValue;
        heal = FpMath.Min(heal, health.MaxValue - health.Value);
        health.Value += heal;
        if (heal > 0) frame.Events.ChangesHealth(owner, owner, heal, EffectFlags.MultipleShots, false, DamageType.None);
    }
}
