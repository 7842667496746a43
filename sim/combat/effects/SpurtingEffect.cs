/*
 * Searches around the unit hit, but picks enemies by the owner's team, and spawns one object for
 * each. The new objects take over the level and attack data of the object that hit.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Sends a skill object to each enemy around the unit that was hit.</summary>
public partial struct SpurtingEffect
{
    public readonly void Apply(Frame frame, EntityRef target, EntityRef owner, in ItemData item)
    {
        // The owner must still be a unit, because its team is read next.
        if (SpurtingRange <= 0 || !frame.Exists(target) || !frame.Has<CharacterData>(owner)) return;
        int team = frame.Get<CharacterData>(owner).TeamID;
        foreach (ref readonly var hit in Ability.FindAround(frame, target, SpurtingRange))
        {
            // The unit hit is left out, so only its neighbours receive an object.
            if (hit.Entity == target || !Ability.ValidateTarget(frame, team, BehaviorConditions.EnemyTeam, hit.Entity))
                continue;
            new SkillObject
            {
                Target = hit.Entity,
                Owner = owner,
                IsOrdinaryAttack = item.IsOrdinaryAttack,
                EquipmentEffectBonus = item.EquipmentEffectBonus,
                ItemLevel = item.ItemLevel,
                Position = frame.Get<Transform2D>(hit.Entity).Position,
            }.Spawn(frame, ProjectilePrototype);
        }
    }
}
