using Velmora.Engine;

namespace Velmora.Sim;

// Lifesteal, and the hit records that equipment, passives and the score rely on.
unsafe ref partial struct HealthChange
{
    /// <summary>Lifesteal: heals the attacker by a share of the damage.</summary>
    readonly void SuckBlood()
    {
        if (attacker == null || attacker->IsDead || unit.Type is not (UnitType.Hero or UnitType.Minion)) return;
        ref var stats = ref attacker->BaseStats;
        Fp rate = 0;
        if (effect.DamageType == DamageType.Magic)
        {
            rate = stats.MagicBloodSucking.ModifiedViewValue;
            if (effect.Flags == EffectFlags.MultipleShots) rate /= 2;   // objects that act several times give half
        }
        else if (effect.DamageType == DamageType.Physical
            && (item.IsOrdinaryAttack || (effect.TriggerEffect & TriggerEffect.Bloodsucking) != 0))
        {
            rate = stats.PhysicalBloodSucking.ModifiedViewValue;
        }
        if (rate <= 0) return;

        Fp heal = -(rate * amount);
        heal += heal * stats.TreatmentEffectBonus.ModifiedViewValue;
        heal = FpMath.Min(heal, stats.Health.MaxValue - stats.Health.Value);
        stats.Health.Value += heal;
        frame.Events.ChangesHealth(owner, owner, heal, effect.Flags, false, effect.DamageType);
    }

    /// <summary>Records the hit so that equipment and passives of both units can react to it.</summary>
    readonly void RecordHit()
    {
        bool isContinuous = (effect.Flags & EffectFlags.Continuous) != 0;
        var hit = new DamageInfo
        {
            DamageType = effect.DamageType,
            IsCriticalHit = unit.IsCriticalHit,
            IsEnabled = true,
            IsOrdinaryAttack = item.IsOrdinaryAttack || (effect.TriggerEffect & TriggerEffect.EquipmentEffect) != 0,
            Owner = target,
            Target = owner,
            Amount = amount,
            FrameNumber = frame.Tick,
        };
        var inventory = frame.Find<Inventory>(target);
        if (inventory != null && !IsSideEffect)
        {
            inventory->SufferDamage = hit;
            frame.Open(inventory->SufferDamagesInTick).Add(hit);
            if (!isContinuous) frame.Open(inventory->SufferDamages).Add(hit);
        }
        var passive = frame.Find<PassiveAbility>(target);
        if (passive != null && !IsSideEffect) passive->SufferDamage = hit;
        if (!item.IsEquipSkill && !effect.IsRefractiveDamage) unit.RefractiveDamage += amount;

        if (isContinuous || attacker == null || attacker->BaseStats.NoEquipmentEffect.ModifiedViewValue != 0) return;
        (hit.Owner, hit.Target) = (owner, target);
        inventory = frame.Find<Inventory>(owner);
        if (inventory != null && !IsSideEffect && (!item.IsOrdinaryAttack || target == item.Target))
        {
            Fp bonus = effect.EquipmentEffectBonus > 0 ? effect.EquipmentEffectBonus : item.EquipmentEffectBonus;
            AddHit(frame.Open(inventory->CauseDamages), hit with { EquipmentEffectBonus = bonus });
            if (unit.Type == UnitType.Hero) frame.Open(inventory->CauseDamageFrameNumber).Add(frame.Tick);
        }
        passive = frame.Find<PassiveAbility>(owner);
        if (passive != null && !item.IsPassiveSkill && !passive->CauseDamages.IsNone)
            frame.Open(passive->CauseDamages).Add(hit with { IsEquipSkill = item.IsEquipSkill });
    }

    /// <summary>
    /// Adds a hit for equipment. If several objects of a skill hit the same unit together, they count as one hit.
    /// </summary>
    readonly void AddHit(ListView<DamageInfo> hits, in DamageInfo hit)
    {
        foreach (ref var other in hits)
            if (other.Target == hit.Target && other.IsOrdinaryAttack == hit.IsOrdinaryAttack)
            {
                other = hit;
                return;
            }
        hits.Add(hit);
        // Equipment skills with a cooldown only react to the first hit, so that should be one on a hero.
        if (unit.Type == UnitType.Hero) (hits[0], hits[^1]) = (hits[^1], hits[0]);
    }

    readonly void CountScore()
    {
        var ownerScore = frame.Find<Score>(owner);
        var targetScore = frame.Find<Score>(target);
        if (ownerScore == null || targetScore == null) return;
        if (amount > 0)
        {
            // An enemy's object can heal a hero, for example after a kill. The healing then counts for the healed hero.
            var healer = attacker->TeamID == unit.TeamID ? ownerScore : targetScore;
            healer->TotalHeal += amount;
            return;
        }
        ownerScore->TotalDamage -= amount;
        targetScore->TotalSufferDamage -= amount;
    }
}
