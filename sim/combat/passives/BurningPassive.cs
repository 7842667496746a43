/*
 * Goes through the hits in CauseDamages and keeps one fire per victim in the map
 * BurningProjectiles, so that a further hit prolongs a burning fire instead of adding a second
 * one.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Sets heroes hit by skills on fire, even after the caster's death.</summary>
public unsafe partial struct BurningPassive
{
    public readonly void Update(Frame frame, EntityRef owner, in PassiveAbility passive)
    {
        var burning = frame.Open(BurningProjectiles);
        foreach (ref var hit in frame.Open(passive.CauseDamages))
        {
            var target = hit.Target;
            var victim = frame.Find<CharacterData>(target);
            if (hit.IsOrdinaryAttack || hit.IsEquipSkill || victim == null || victim->Type != UnitType.Hero) continue;
            var fire = burning.Find(target);
            var item = fire == null ? null : frame.Find<ItemData>(*fire);
            if (item != null)
            {
                item->RestartLifetime(frame);
                continue;
            }
            // An existing fire without ItemData can't be prolonged, but still blocks a new one. A
            // reference to a vanished fire gets past this line and is replaced.
            if (fire != null && frame.Exists(*fire)) continue;
            var newFire = PassiveAbility.TryInstantiateProjectile(frame, owner, target, ProjectilePrototype);
            burning.Set(target, newFire);
        }
    }
}
