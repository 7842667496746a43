using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Applies damage or healing to a unit.</summary>
unsafe ref partial struct HealthChange
{
    /// <summary>Resistance that halves the damage.</summary>
    const int HalfResistance = 602;

    /// <summary>Minimum damage of a heavy hit, and the maximum number of heavy hits recorded per unit.</summary>
    const int HeavyHit = 80, MaxHeavyHits = 10;

    /// <summary>Seconds for which a unit can't hide after it has been hit.</summary>
    static readonly Fp VictimRevealTime = (Fp)0.75;

    /// <summary>Seconds for which a unit can't hide after it has hit an enemy.</summary>
    static readonly Fp AttackerRevealTime = 5;

    /// <summary>Seconds for which a unit is invincible after a prevented death.</summary>
    static readonly Fp RescueTime = (Fp)0.05;

    readonly Frame frame;
    readonly EntityRef target, owner;
    readonly ref CharacterData unit;    // the target
    readonly CharacterData* attacker;   // the owner; null if it doesn't exist or isn't a unit
    readonly Abilities* abilities;      // the target's, or null
    readonly ref StatsEffect effect;
    readonly ref readonly ItemData item;
    Fp amount;

    public HealthChange(Frame frame, EntityRef target, EntityRef owner, ref StatsEffect effect, in ItemData item)
    {
        this.frame = frame;
        this.target = target;
        this.owner = owner;
        this.effect = ref effect;
        this.item = ref item;
        unit = ref frame.Get<CharacterData>(target);
        attacker = frame.Find<CharacterData>(owner);
        abilities = frame.Find<Abilities>(target);
    }

    readonly ref StatsData Health => ref unit.BaseStats.Health;
    readonly bool IsDamage => effect.Value < 0;
    readonly bool IsFromBuilding => attacker != null && attacker->Type is UnitType.Tower or UnitType.Base;
    readonly bool IsSideEffect => item.IsEquipSkill || item.IsPassiveSkill;

    public void Run()
    {
        if (IsDamage && unit.PlayerStateTime.InjuryConvertedToTreatmentTime > 0 && attacker != null && !IsFromBuilding)
            effect.Value = -effect.Value;
        if (IsDamage)
        {
            if (unit.PlayerState == PlayerState.Invincible || unit.IsInvincible) return;
            MarkInjury();
        }
        if (IsDamage) ConvertShareOfHealth();
        Fp multiplier = 1;
        if (IsDamage && !GetsThrough(out multiplier))
        {
            RaiseImmunity();
            return;
        }
        multiplier = effect.Value > 0
            ? multiplier + multiplier * unit.BaseStats.TreatmentEffectBonus.ModifiedViewValue
            : multiplier - multiplier * unit.BaseStats.DamageReduction.ModifiedViewValue;

        frame.Signals.OnAttack(owner, target);
        if (IsDamage && attacker != null && unit.IsUnderAttack) MarkAttack();
        if (!Change(multiplier)) return;
        frame.Events.ChangesHealth(target, owner, amount, effect.Flags, false, effect.DamageType);
        if (!AddAdditionalDamage()) return;

        if (amount < 0)
        {
            SuckBlood();
            var heavy = frame.Open(unit.SufferDamages);
            if (amount <= -HeavyHit && !unit.SufferDamages.IsNone && heavy.Count < MaxHeavyHits) heavy.Add(frame.Tick);
            RecordHit();
        }
        CountScore();
    }

    readonly void MarkInjury()
    {
        unit.InjuredFrame = frame.Tick;
        unit.IsUnderAttack = true;
        unit.Invisible.InvisibleCD = VictimRevealTime;
        unit.IsBackToCity = false;
        if (attacker != null && attacker->TeamID != unit.TeamID) attacker->Invisible.InvisibleCD = AttackerRevealTime;
    }

    readonly void MarkAttack()
    {
        attacker->AttackingTarget = target;
        attacker->AttackingFrame = frame.Tick;
        if (attacker->Type != UnitType.Hero || unit.Type != UnitType.Hero) return;
        unit.CollectAttackedHeroInfo(frame, owner);
        attacker->AttackingHeroTarget = target;
        attacker->AttackingHeroFrame = frame.Tick;
    }

    /// <summary>Turns damage that is a share of the maximum health into plain physical or magic damage.</summary>
    readonly void ConvertShareOfHealth()
    {
        if (effect.DamageType is not (DamageType.PercentageMagic or DamageType.PercentagePhysical)) return;
        effect.DamageType = effect.DamageType == DamageType.PercentageMagic ? DamageType.Magic : DamageType.Physical;
        effect.Value *= Health.MaxValue;
    }

    /// <summary>Calculates the share of the damage that gets through. Returns false if the unit is immune.</summary>
    readonly bool GetsThrough(out Fp multiplier)
    {
        multiplier = 1;
        if (effect.ValueType != StatsValue.Value) return true;

        ref var stats = ref unit.BaseStats;
        Fp attackShare = item.IsOrdinaryAttack ? 1 - stats.OrdinaryAttackResistance.ModifiedViewValue : 1;
        switch (effect.DamageType)
        {
            case DamageType.None:
                multiplier = attackShare * (1 - stats.TrueImmunity.ModifiedValue);
                return abilities == null || !abilities->IsTrueDamageImmunity(frame);
            case DamageType.Physical:
                Fp physicalResistance = stats.PhysicalResistance.ModifiedViewValue;
                if (IsFromBuilding) physicalResistance = 0;
                else if (attacker != null)
                    physicalResistance = Pierce(physicalResistance, attacker->BaseStats.PhysicalPierceThrough,
                        attacker->BaseStats.PhysicalPierceThroughPercentage, effect.PhysicalPierceThroughPercentage);
                multiplier =
                    GetDamageShare(physicalResistance) * attackShare * (1 - stats.PhysicalImmunity.ModifiedViewValue);
                return abilities == null || stats.PhysicalImmunity.ModifiedViewValue != 1
                    && !abilities->IsPhysicsImmunity(frame);
            case DamageType.Magic:
                Fp magicResistance = stats.MagicResistance.ModifiedViewValue;
                if (attacker != null)
                    magicResistance = Pierce(magicResistance, attacker->BaseStats.MagicPierceThrough,
                        attacker->BaseStats.MagicPierceThroughPercentage, effect.MagicPierceThroughPercentage);
                multiplier = GetDamageShare(magicResistance) * (1 - stats.MagicImmunity.ModifiedViewValue);
                return abilities == null || stats.MagicImmunity.ModifiedViewValue != 1
                    && !abilities->IsMagicImmunity(frame);
            default:
                return true;
        }
    }

    static Fp Pierce(Fp resistance, in StatsData flat, in StatsData share, Fp effectShare) =>
        FpMath.Max(0, (resistance - flat.ModifiedViewValue) * (1 - (share.ModifiedViewValue + effectShare)));

    static Fp GetDamageShare(Fp resistance) => 1 - Fp.SafeDiv(resistance, resistance + HalfResistance);

    /// <summary>Notifies the client that the unit was immune.</summary>
    readonly void RaiseImmunity() =>
        frame.Events.ChangesHealth(target, owner, 0, effect.Flags, true, effect.DamageType);

    /// <summary>
    /// Applies the change to the shields and the health. Returns false if a lethal hit was prevented.
    /// </summary>
    bool Change(Fp multiplier)
    {
        switch (effect.DamageType)
        {
            case DamageType.None or DamageType.Physical or DamageType.Magic:
                unit.IsCriticalHit = false;
                unit.CriticalHitEffect = 0;
                if (!IsDamage)
                {
                    CharacterData.Apply(frame, ref Health, ref effect, multiplier, out amount);
                    return true;
                }
                RollCriticalHit();
                Fp damage = -(CharacterData.PerTick(frame, effect) * multiplier);
                if (unit.IsCriticalHit) damage *= unit.CriticalHitEffect;
                if (IsLeftToPlayer(damage)) return false;
                if (IsDeadly(damage - Shields) && TryRescue()) return false;
                if (Shields > 0)
                {
                    DamageShields(damage);
                    return true;
                }
                CharacterData.Apply(frame, ref Health, ref effect, multiplier, out amount, unit.IsCriticalHit,
                    unit.CriticalHitEffect);
                return true;
            case DamageType.Percentage:
                Fp loss = -(CharacterData.PerTick(frame, effect) * Health.MaxValue);
                if (IsDamage && IsDeadly(loss) && TryRescue()) return false;
                Fp share = IsDamage ? 1 : multiplier;
                CharacterData.ApplyPercentage(frame, ref Health, ref effect, share, out amount, true);
                return true;
            default:
                return true;
        }
    }

    readonly bool IsDeadly(Fp damage) => damage > 0 && damage >= Health.ModifiedValue;

    /// <summary>Prevents a lethal hit if an effect or the tutorial allows it. Uses up the effect.</summary>
    readonly bool TryRescue()
    {
        if (unit.IsImmuneFatalHurt)
        {
            unit.ResetFamousKnifeCD = true;
            unit.IsImmuneFatalHurt = false;
            unit.MakeInvincible(RescueTime);         // so that further hits in the same tick don't kill the unit
            return true;
        }
        if (!frame.IsTutorial || unit.Type != UnitType.Hero || unit.TeamID != TutorialRules.PlayerTeam) return false;
        RaiseImmunity();
        return true;
    }

    /// <summary>
    /// Whether the tutorial prevents damage to an enemy tower or palace, so that the player can destroy the building.
    /// Minions can only damage it until a fifth of its health is left.
    /// </summary>
    readonly bool IsLeftToPlayer(Fp damage) =>
        frame.IsTutorial && unit.TeamID == 1 && unit.Type is UnitType.Tower or UnitType.Base
            && (attacker == null || attacker->Type != UnitType.Hero) && Health.Value - damage < Health.MaxValue / 5;

    readonly void RollCriticalHit()
    {
        if (!item.IsOrdinaryAttack && (effect.TriggerEffect & TriggerEffect.CriticalHit) == 0) return;
        if (unit.Type is UnitType.Tower or UnitType.Base || attacker == null) return;
        ref var stats = ref attacker->BaseStats;
        if (stats.NoCriticalHit.ModifiedViewValue != 0) return;

        unit.IsCriticalHit = frame.Random.Next((Fp)0, 1) < stats.CriticalHitProbability.ModifiedValue;
        stats.CriticalHitProbability.Modifier = 0;
        if (!unit.IsCriticalHit) return;
        Fp min = FpMath.Min(stats.CriticalHitEffectMin.ModifiedValue, stats.CriticalHitEffectMin.MaxValue);
        Fp max = FpMath.Min(stats.CriticalHitEffectMax.ModifiedValue, stats.CriticalHitEffectMax.MaxValue);
        unit.CriticalHitEffect = frame.Random.NextInclusive(min, max);
    }

    /// <summary>
    /// Strength of the magic shield against this damage: 0 unless the damage is magic. Magic damage uses up the magic
    /// shield before the general one.
    /// </summary>
    readonly Fp MagicShield =>
        effect.DamageType == DamageType.Magic ? FpMath.Max(0, unit.BaseStats.MagicShield.Value) : 0;

    readonly Fp Shields => MagicShield + FpMath.Max(0, unit.BaseStats.Shield.Value);

    /// <summary>Damages the shields. Damage that the shields don't absorb reduces the unit's health.</summary>
    void DamageShields(Fp damage)
    {
        Fp absorbed = FpMath.Min(MagicShield, damage);
        Fp rest = damage - absorbed;
        unit.BaseStats.MagicShield.Value -= absorbed;
        absorbed = FpMath.Min(FpMath.Max(0, unit.BaseStats.Shield.Value), rest);
        CharacterData.UseShields(frame, target, absorbed);
        unit.BaseStats.Shield.Value -= absorbed;
        rest -= absorbed;
        // Players see the loss of health or, if the shields absorb everything, the damage to the shields.
        amount = rest > 0 ? -rest : -damage;
        if (rest <= 0) return;
        Health.Value -= rest;
        effect.Accumulated -= rest;
    }

    /// <summary>
    /// Adds the damage of an ADDITIONALDAMAGE effect on the attacker. Returns false if that damage was lethal and was
    /// prevented.
    /// </summary>
    readonly bool AddAdditionalDamage()
    {
        if (!IsDamage || attacker == null || !attacker->AdditionalDamage.IsEnabled || IsSideEffect) return true;
        if (unit.Type is not (UnitType.Hero or UnitType.Minion)) return true;
        ref var bonus = ref attacker->AdditionalDamage;
        Fp damage = bonus.DamageType == DamageType.Percentage ? -(Health.MaxValue * bonus.Value) : bonus.Value;
        if (IsDeadly(-damage) && TryRescue()) return false;
        Health.Value += damage;
        frame.Events.ChangesHealth(target, owner, damage, EffectFlags.Second, false, bonus.DamageType);
        return true;
    }
}
