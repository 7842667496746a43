/*
 * Raises the first Health effect in the object's list for each enemy hero or minion near the
 * owner. Init stores the damage without enemies in InitValue, and Apply later rewrites that
 * effect's Value from it, so Init has to run first. No damage is dealt here, as the result is only
 * written into the list.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Adds damage for each enemy around the owner. In the object's list of effects, this effect must come before the
/// damage.
/// </summary>
public unsafe partial struct BonusOfEnemyUnitsInRangeEffect
{
    public void Init(Frame frame, EntityRef owner, ref ItemData item)
    {
        foreach (ref var effect in frame.Open(item.Active))
        {
            if (effect.Field != EffectData.STATS || effect.Stats.Type != StatsType.Health) continue;
            ref var damage = ref effect.Stats;
            // Only a PHYSICAL bonus adds the owner's attack. With other kinds the ratio is 0 and
            // InitValue is the plain Value.
            Fp ratio = damage.AttributeBonus.Field == AttributeBonus.PHYSICAL ? damage.AttributeBonus.Physical.Value
                : 0;
            InitValue = damage.Value + ratio * GetPhysicalAttack(frame, owner);
            return;
        }
    }

    public void Apply(Frame frame, EntityRef owner, EntityRef itemEntity)
    {
        var item = frame.Find<ItemData>(itemEntity);
        if (item == null || !frame.Has<CharacterData>(owner)) return;
        // Units hit in the same tick share one count, which saves repeating the search around the
        // owner.
        if (ApplyFrame != frame.Tick)
        {
            EnemyCount = GetEnemyUnitsCount(frame, owner);
            ApplyFrame = frame.Tick;
        }
        foreach (ref var effect in frame.Open(item->Active))
        {
            if (effect.Field != EffectData.STATS || effect.Stats.Type != StatsType.Health) continue;
            // Built from InitValue and not from the current Value, so repeated hits don't add up.
            // With InitValue -100, 3 enemies, PhysicBonus 0.1 and an attack of -50, the result is
            // -100 + 3 * -5 = -115.
            effect.Stats.Value = InitValue + EnemyCount * (PhysicBonus * GetPhysicalAttack(frame, owner));
            return;
        }
    }

    readonly int GetEnemyUnitsCount(Frame frame, EntityRef owner)
    {
        int count = 0;
        int team = frame.Get<CharacterData>(owner).TeamID;
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, Range))
        {
            var unit = frame.Find<CharacterData>(hit.Entity);
            if (unit != null && unit->Type is UnitType.Hero or UnitType.Minion
                && Ability.ValidateTarget(frame, team, BehaviorConditions.EnemyTeam, hit.Entity)) count++;
        }
        return count;
    }

    static Fp GetPhysicalAttack(Frame frame, EntityRef owner)
    {
        ref var stats = ref frame.Get<CharacterData>(owner).BaseStats;
        return stats.BaseDamage.ModifiedViewValue + stats.PhysicalDamage.ModifiedViewValue;
    }
}
