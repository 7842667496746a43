/*
 * Looks for living heroes of the owner's team within 15 on each update, and raises their
 * PhysicalDamage by a share of their own attack, not of the owner's.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Increases the attack of the hero and of its team mates nearby.</summary>
public unsafe partial struct MoonBlessPassive
{
    public readonly void Update(Frame frame, EntityRef owner)
    {
        int team = frame.Get<CharacterData>(owner).TeamID;
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, 15))
        {
            var hero = frame.Find<CharacterData>(hit.Entity);
            if (hero == null || hero->IsDead || hero->TeamID != team || hero->Type != UnitType.Hero) continue;
            ref var stats = ref hero->BaseStats;
            // With 100 base damage, a modified value of 50 and a share of 0.1, the modifier grows
            // by 15.
            Fp attack = stats.BaseDamage.Value + stats.PhysicalDamage.ModifiedValue;
            stats.PhysicalDamage.Modifier += PhysicsDamagePercent * attack;
        }
    }
}
