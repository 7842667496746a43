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
            CompleteModifiers();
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
    /// Starts a new sum for each stat, because effects, equipment and passives add their modifiers in every tick. Two
    /// modifiers stay: the critical hit chance until the next critical hit is rolled, and the immunity to true damage
    /// until its effect ends.
    /// </summary>
    void CompleteModifiers()
    {
        ref var stats = ref BaseStats;
        SpeedBonus = 0;
        stats.Speed.PassiveModifier = 0;
        stats.BaseDamage.CompleteTick();
        stats.MagicDamage.CompleteTick();
        stats.PhysicalDamage.CompleteTick();
        stats.Energy.CompleteTick();
        stats.EnergyRegen.CompleteTick();
        stats.Health.CompleteTick();
        stats.HealthRegen.CompleteTick();
        stats.MagicResistance.CompleteTick();
        stats.PhysicalResistance.CompleteTick();
        stats.OrdinaryAttackResistance.CompleteTick();
        stats.AttackSpeedAddition.CompleteTick();
        stats.CDReduction.CompleteTick();
        stats.CalmBoots.CompleteTick();
        stats.Speed.CompleteTick();
        stats.StrengthenAttack.CompleteTick();
        stats.StrengthenSkill1.CompleteTick();
        stats.StrengthenSkill2.CompleteTick();
        stats.StrengthenSkill3.CompleteTick();
        stats.Shield.CompleteTick();
        stats.MagicShield.CompleteTick();
        stats.TreatmentEffectBonus.CompleteTick();
        stats.MagicBloodSucking.CompleteTick();
        stats.PhysicalBloodSucking.CompleteTick();
        stats.MagicPierceThrough.CompleteTick();
        stats.MagicPierceThroughPercentage.CompleteTick();
        stats.PhysicalPierceThrough.CompleteTick();
        stats.PhysicalPierceThroughPercentage.CompleteTick();
        stats.DamageBonus.CompleteTick();
        stats.NoCriticalHit.CompleteTick();
        stats.NoEquipmentEffect.CompleteTick();
        stats.PhysicalImmunity.CompleteTick();
        stats.MagicImmunity.CompleteTick();
        stats.DamageReduction.CompleteTick();
        stats.CriticalHitEffectMin.CompleteTick();
        stats.CriticalHitEffectMax.CompleteTick();
        stats.Toughness.CompleteTick();
    }
}
