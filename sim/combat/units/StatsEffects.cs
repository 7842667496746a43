using Velmora.Engine;

namespace Velmora.Sim;

// Entry point for all effects that change a unit's stats.
public unsafe partial struct CharacterData
{
    const int TopSpeed = 10;

    /// <summary>
    /// Share of the speed that slows can take away with their full effect. Beyond this share, slows only have half of
    /// their effect.
    /// </summary>
    static readonly Fp FullSlow = Fp.FromRaw(26215);   // 40 %

    /// <summary>Applies an effect to one of the unit's stats, or undoes it.</summary>
    /// <param name="owner">unit that gets the credit; it may not exist any more</param>
    /// <param name="effect">remembers what it has changed, so pass a copy for each target</param>
    /// <param name="revert">whether to undo the effect</param>
    public void ApplyStatsEffect(Frame frame, EntityRef entity, EntityRef owner, ref StatsEffect effect,
        in ItemData item, bool revert)
    {
        if (Type is UnitType.Tower or UnitType.Base && TeamID == 0 && frame.IsTutorial) return;
        if (revert)
        {
            UndoStatsEffect(effect);
            return;
        }
        if (IsDead) return;
        if (effect.Type == StatsType.Health) new HealthChange(frame, entity, owner, ref effect, item).Run();
        else ChangeStat(frame, entity, ref effect, item.IsOrdinaryAttack);
        if (IsDead) Die(frame, entity, owner);
    }

    void UndoStatsEffect(in StatsEffect effect)
    {
        if (effect.Type is StatsType.Invisibility or StatsType.CriticalHitProbability or StatsType.CriticalHitEffect)
            return;
        ref var stat = ref BaseStats.Get(effect.Type);
        bool isHealth = effect.Type == StatsType.Health;
        if (isHealth && effect.ValueType == StatsValue.Value && IsDead) return;
        bool wasDead = IsDead;
        DeApply(ref stat, effect);
        // The end of an effect must not kill the unit.
        if (isHealth && IsDead && !wasDead) stat.Value += 1 - stat.ModifiedValue;
        if (effect.Type == StatsType.Shield && stat.Value < 0) stat.Value = 0;
    }

    void ChangeStat(Frame frame, EntityRef entity, ref StatsEffect effect, bool isOrdinaryAttack)
    {
        bool isShare = effect.DamageType == DamageType.Percentage;
        switch (effect.Type)
        {
            case StatsType.Invisibility:
                Invisible.IsInvisible = true;
                break;
            case StatsType.CriticalHitProbability or StatsType.CriticalHitEffect:
                break;                                  // only equipment and the effect CRITICALHIT change these
            case StatsType.Speed:
                ChangeSpeed(frame, entity, ref effect, isOrdinaryAttack);
                break;
            case StatsType.AttackSpeedAddition:
                ChangeAttackSpeed(frame, entity, ref effect, isShare);
                break;
            case StatsType.TreatmentEffectBonus:
                ref var healing = ref BaseStats.TreatmentEffectBonus.Modifier;
                // Reductions of healing don't add up: the first one counts.
                if (healing >= 0 || effect.Value > 0) healing += effect.Value * (1 + healing);
                break;
            case StatsType.Toughness:
                ChangeToughness(ref effect);
                break;
            case StatsType.PhysicalDamage when isShare:
                // The share counts from the whole physical attack.
                ref var damage = ref BaseStats.PhysicalDamage;
                damage.Value += BaseStats.BaseDamage.Value;
                ApplyPercentage(frame, ref damage, ref effect, 1, out _, false);
                damage.Value -= BaseStats.BaseDamage.Value;
                break;
            case StatsType.MagicResistance or StatsType.PhysicalResistance when isShare:
                ApplyPercentage(frame, ref BaseStats.Get(effect.Type), ref effect, 1, out _, false);
                break;
            case StatsType.Energy or StatsType.HealthRegen or StatsType.EnergyRegen or StatsType.BaseDamage
                or StatsType.PhysicalBloodSucking or StatsType.MagicBloodSucking or StatsType.DamageBonus
                or StatsType.NoCriticalHit or StatsType.NoEquipmentEffect when isShare:
                ApplyPercentage(frame, ref BaseStats.Get(effect.Type), ref effect, 1, out _, true);
                break;
            // The types PercentagePhysical and PercentageMagic only exist for damage.
            case StatsType.Energy or StatsType.HealthRegen or StatsType.EnergyRegen or StatsType.BaseDamage
                or StatsType.MagicResistance or StatsType.PhysicalResistance
                    when effect.DamageType > DamageType.Percentage:
                break;
            default:
                Apply(frame, ref BaseStats.Get(effect.Type), ref effect);
                break;
        }
    }

    void ChangeAttackSpeed(Frame frame, EntityRef entity, ref StatsEffect effect, bool isShare)
    {
        ref var speed = ref BaseStats.AttackSpeedAddition;
        Fp previousBonus = speed.ModifiedValue;
        if (isShare) ApplyPercentage(frame, ref speed, ref effect, 1, out _, false);
        else Apply(frame, ref speed, ref effect);

        var abilities = frame.Find<Abilities>(entity);
        if (effect.HasRefreshAttackSpeed || abilities == null) return;
        abilities->RefreshCD(frame, entity, previousBonus);
        effect.HasRefreshAttackSpeed = true;
    }

    /// <summary>
    /// Combines toughness from several sources. Each source adds its share of the difference between the current
    /// toughness and 100 %.
    /// </summary>
    void ChangeToughness(ref StatsEffect effect)
    {
        ref var toughness = ref BaseStats.Toughness;
        Fp value = effect.Value;
        Fp current = toughness.ModifiedValue;
        if (effect.ValueType == StatsValue.Value)
        {
            toughness.Value = value;
            effect.Accumulated = value;
        }
        else if (effect.ValueType == StatsValue.Modifier)
            toughness.Modifier = current <= 0 ? value : 1 - toughness.Value - (1 - value) * (1 - current);
    }

    void ChangeSpeed(Frame frame, EntityRef entity, ref StatsEffect effect, bool isOrdinaryAttack)
    {
        var abilities = frame.Find<Abilities>(entity);
        if (effect.Value < 0 && abilities != null)
        {
            bool isImmune = isOrdinaryAttack
                ? abilities->IsPhysicsExemptionControl(frame) : abilities->IsMagicExemptionControl(frame);
            if (isImmune) return;
        }

        ref var speed = ref BaseStats.Speed;
        effect.Value += effect.Attenuation * frame.DeltaTime;
        Fp share = PerTick(frame, effect);
        if (effect.DamageType != DamageType.Percentage) share = Fp.SafeDiv(share, speed.Value);
        // Two slows are multiplied. Everything else is added up.
        if (SpeedBonus < 0 && share < 0) share = (1 + SpeedBonus) * (1 + share) - 1;
        else share += SpeedBonus;
        SpeedBonus = share;

        Fp change = share * speed.Value;
        Fp limit = -(speed.Value * FullSlow);
        if (change < limit) change = limit + (change - limit) / 2;
        speed.Modifier = change + speed.PassiveModifier;
        if (speed.ModifiedValue < MinSpeed) speed.Modifier = MinSpeed - speed.Value;
        else if (speed.ModifiedValue > TopSpeed) speed.Modifier = TopSpeed - speed.Value;
    }
}
