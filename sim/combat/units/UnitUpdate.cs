using Velmora.Engine;

namespace Velmora.Sim;

// Per-tick update of a unit: timers, motion in the air, regeneration and respawn.
public unsafe partial struct CharacterData
{
    /// <summary>Regeneration per second above which the healing is displayed.</summary>
    const int ShownRegen = 50;

    public void Update(Frame frame, EntityRef entity)
    {
        frame.Events.CharacterState(entity, IsDead, Type);
        UpdateTimers(frame.DeltaTime);
        if (!IsDead)
        {
            Regenerate(frame, entity);
            ClearModifiers();
            GainedCoinsAndXPOverTime(frame, entity);
        }
        else if (!UpdateDeadUnit(frame, entity))
        {
            return;
        }
        IsTeleport = !ResetTeleport;
        ResetTeleport = true;

        SearchPlayerInTowerBaseRange(frame, entity);
        UpdateMinionsNavigationState(frame, entity);
    }

    /// <summary>Makes the client place the unit at once instead of moving it smoothly.</summary>
    public void ForceTeleport() => ResetTeleport = false;

    static void CountDown(ref Fp time, Fp deltaTime)
    {
        if (time > 0) time -= deltaTime;
    }

    void UpdateTimers(Fp deltaTime)
    {
        UpdateStates(deltaTime);
        if (InvincibleTime > 0) InvincibleTime -= deltaTime;
        else IsInvincible = false;

        CountDown(ref BackToCityTime, deltaTime);
        CountDown(ref Invisible.InvisibleCD, deltaTime);
        if (Airborne.IsEnabled) Fly(ref Airborne, deltaTime);

        if (!AdditionalDamage.IsEnabled) return;
        if (AdditionalDamage.Time > 0) AdditionalDamage.Time -= deltaTime;
        else AdditionalDamage.IsEnabled = false;
    }

    /// <summary>Moves an airborne unit up, keeps it at the top for a moment, and lets it fall.</summary>
    static void Fly(ref AirborneData air, Fp deltaTime)
    {
        Fp rise = air.AirbornePower * deltaTime;
        if (rise < 0 && air.AirborneTime > 0)
        {
            air.AirborneTime -= deltaTime;
            return;
        }
        air.AirborneY += rise;
        if (air.AirborneY <= 0)
        {
            air.IsEnabled = false;
            air.AirborneY = 0;
        }
        air.AirbornePower += air.AirborneGravity * deltaTime;
    }

    /// <summary>Counts down to the respawn. Returns false if the unit has been removed instead.</summary>
    bool UpdateDeadUnit(Frame frame, EntityRef entity)
    {
        PlayerState = PlayerState.Normal;
        StateTime = 0;
        PlayerStateTime = default;
        ControlTimes = default;
        IsBackToCity = false;
        TimeSinceCooldown += frame.DeltaTime;
        Cooldown -= frame.DeltaTime;
        IsSecondForm = false;
        if (Cooldown > 0) return true;
        if (Type == UnitType.Hero) SpawnHero(frame, entity);
        if (Type is not (UnitType.Minion or UnitType.NPC)) return true;
        frame.Destroy(entity);
        return false;
    }

    void Regenerate(Frame frame, EntityRef entity)
    {
        ref var energy = ref BaseStats.Energy;
        Fp restored = energy.Value + BaseStats.EnergyRegen.ModifiedValue * frame.DeltaTime;
        energy.Value = FpMath.Min(energy.MaxValue, restored);

        ref var health = ref BaseStats.Health;
        Fp gain = BaseStats.HealthRegen.ModifiedValue * frame.DeltaTime;
        gain += gain * BaseStats.TreatmentEffectBonus.ModifiedValue;
        if (gain < 0 || health.Value == health.MaxValue) gain = 0;
        health.Value += gain;
        if (gain > ShownRegen * frame.DeltaTime)
            frame.Events.ChangesHealth(entity, entity, gain, EffectFlags.Continuous, false, DamageType.Physical);
        health.Value = FpMath.Min(health.Value, health.MaxValue);
        BaseStats.Shield.Value = FpMath.Min(BaseStats.Shield.Value, BaseStats.Shield.MaxValue);
    }

    /// <summary>
    /// Resets the modifiers, because effects, equipment and passives add them in every tick. Two modifiers stay: the
    /// critical hit chance until the next critical hit is rolled, and the immunity to true damage until its effect
    /// ends.
    /// </summary>
    void ClearModifiers()
    {
        ref var stats = ref BaseStats;
        stats.MagicResistance.ViewModifier = stats.MagicResistance.Modifier;
        stats.PhysicalDamage.ViewModifier = stats.PhysicalDamage.Modifier;
        stats.PhysicalResistance.ViewModifier = stats.PhysicalResistance.Modifier;

        SpeedBonus = 0;
        stats.Speed.PassiveModifier = 0;
        stats.BaseDamage.Modifier = 0;
        stats.MagicDamage.Modifier = 0;
        stats.PhysicalDamage.Modifier = 0;
        stats.Energy.Modifier = 0;
        stats.EnergyRegen.Modifier = 0;
        stats.Health.Modifier = 0;
        stats.HealthRegen.Modifier = 0;
        stats.MagicResistance.Modifier = 0;
        stats.PhysicalResistance.Modifier = 0;
        stats.OrdinaryAttackResistance.Modifier = 0;
        stats.AttackSpeedAddition.Modifier = 0;
        stats.CDReduction.Modifier = 0;
        stats.CalmBoots.Modifier = 0;
        stats.Speed.Modifier = 0;
        stats.StrengthenAttack.Modifier = 0;
        stats.StrengthenSkill1.Modifier = 0;
        stats.StrengthenSkill2.Modifier = 0;
        stats.StrengthenSkill3.Modifier = 0;
        stats.Shield.Modifier = 0;
        stats.MagicShield.Modifier = 0;
        stats.TreatmentEffectBonus.Modifier = 0;
        stats.MagicBloodSucking.Modifier = 0;
        stats.PhysicalBloodSucking.Modifier = 0;
        stats.MagicPierceThrough.Modifier = 0;
        stats.MagicPierceThroughPercentage.Modifier = 0;
        stats.PhysicalPierceThrough.Modifier = 0;
        stats.PhysicalPierceThroughPercentage.Modifier = 0;
        stats.DamageBonus.Modifier = 0;
        stats.NoCriticalHit.Modifier = 0;
        stats.NoEquipmentEffect.Modifier = 0;
        stats.PhysicalImmunity.Modifier = 0;
        stats.MagicImmunity.Modifier = 0;
        stats.DamageReduction.Modifier = 0;
        stats.CriticalHitEffectMin.Modifier = 0;
        stats.CriticalHitEffectMax.Modifier = 0;
        stats.Toughness.Modifier = 0;
    }
}
