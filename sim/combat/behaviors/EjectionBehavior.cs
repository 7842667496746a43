using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Bounces from a unit that was hit to other enemies nearby, the weakest first.</summary>
public unsafe partial struct EjectionBehavior
{
    public void OnTrigger(Frame frame, ref ItemData item, EntityRef other)
    {
        if (!frame.Exists(other) || EjectedCount >= MaxEjectionCount) return;
        var nextTarget = GetClosestTarget(frame, ref item, other);
        if (nextTarget.IsNone) return;
        EjectedCount += 1;
        TryInstantiateProjectile(frame, ref item, nextTarget);
        frame.Open(item.EjectionApplyEntity).Add(nextTarget);
    }

    /// <summary>
    /// Returns the enemy with the least health that hasn't been hit yet. If two have equal health, the lower entity
    /// index wins.
    /// </summary>
    readonly EntityRef GetClosestTarget(Frame frame, ref ItemData item, EntityRef lastTarget)
    {
        if (EjectionRange <= 0) return EntityRef.None;
        var hitUnits = frame.Open(item.EjectionApplyEntity);
        var weakestEnemy = EntityRef.None;
        var minHealth = Fp.Max;
        foreach (ref readonly var hit in Ability.FindAround(frame, lastTarget, EjectionRange))
        {
            var unit = frame.Find<CharacterData>(hit.Entity);
            if (unit == null || hitUnits.Contains(hit.Entity)) continue;
            var health = unit->BaseStats.Health.ModifiedValue;
            if (health > minHealth || health == minHealth && hit.Entity.Index > weakestEnemy.Index) continue;
            if (Ability.ValidateTarget(frame, item.TeamID, BehaviorConditions.EnemyTeam, hit.Entity))
            {
                weakestEnemy = hit.Entity;
                minHealth = health;
            }
        }
        return weakestEnemy;
    }

    /// <summary>Sends an object to the next unit.</summary>
    readonly void TryInstantiateProjectile(Frame frame, ref ItemData item, EntityRef target) => new SkillObject
    {
        Target = target,
        Owner = item.Owner,
        IsOrdinaryAttack = item.IsOrdinaryAttack,
        IsEquipSkill = item.IsEquipSkill,
        EquipmentEffectBonus = item.EquipmentEffectBonus,
        Damage = Value != 0 ? Value : null,
        Position = frame.Get<Transform2D>(target).Position,
    }.Spawn(frame, ProjectilePrototype);
}
