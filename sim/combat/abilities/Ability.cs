using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// One castable action. It cools down, waits for a request and a target (Ready), winds up (Warming), fires its skill
/// objects and cools down again.
/// </summary>
public unsafe partial struct Ability
{
    /// <param name="isSkill">whether this is a skill: neither a basic attack nor the recovery ability</param>
    public void Update(Frame frame, EntityRef owner, ref Abilities abilities, bool isSkill, bool isRecovery)
    {
        ref var unit = ref frame.Get<CharacterData>(owner);
        TimeControl.Update(frame);
        Drift.IntervalControl.Update(frame);
        if (UnControlled) unit.IsReleaseControl = false;
        if (IsHideHeroImage) frame.Events.HideHeroImage(owner, AnimationPlayTime > 0);
        UpdateDrift(frame, owner, ref abilities, !isSkill && !isRecovery);
        UpdateAnimation(frame, owner, unit, isSkill);
        if (OwesCooldown && AnimationPlayTime <= 0) RestartCooldown(frame, owner, unit, isSkill);
        if (ProjectilePrototype.Id == 0) return;

        if (unit.IsDead)
        {
            frame.Destroy(abilities.Passive.PassiveEffectProjectile);
            abilities.Passive.IsEnabled = false;
        }
        if (IsInterruptEntity && unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned
            && frame.Exists(CurrentProjectile))
        {
            frame.Events.StopSound(owner);
            frame.Destroy(CurrentProjectile);
        }
        if (IsShield && unit.BaseStats.Shield.Value <= 0) EndShield(frame);
        if (frame.Exists(CurrentProjectile)) return;
        CurrentProjectile = EntityRef.None;

        if (IsCancelled(unit, isSkill))
        {
            Cancel(frame, owner, unit, isRecovery);
            return;
        }
        if (unit.Type is UnitType.Tower or UnitType.Base) DropDistantTarget(frame, owner);

        if (State == AbilityState.Cooldown)
        {
            // Keep a request for the recovery ability if it was made during a stun or just before. The ability is cast
            // as soon as the stun ends.
            if (!isRecovery || !TimeControl.Enabled) ResetData();
            if (!TimeControl.Enabled) return;
            State = AbilityState.Ready;
        }
        if (State == AbilityState.Ready) UpdateReady(frame, owner, ref abilities, isSkill, isRecovery);
        if (State == AbilityState.Warming) UpdateWarming(frame, owner, ref abilities, isSkill, isRecovery);
    }

    bool IsCancelled(in CharacterData unit, bool isSkill) =>
        unit.IsDead || !UnControlled && IsCastBlocked(unit, isSkill) && !IsExemptionControl;

    /// <summary>Whether a control state keeps the unit from casting the ability. Silence only blocks skills.</summary>
    static bool IsCastBlocked(in CharacterData unit, bool isSkill) =>
        unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned
            || isSkill && unit.PlayerState == PlayerState.Silenced;

    /// <summary>
    /// Cancels the cast without restarting the cooldown, so a hero stunned during the wind-up can cast again at once.
    /// </summary>
    void Cancel(Frame frame, EntityRef owner, in CharacterData unit, bool isRecovery)
    {
        if (isRecovery && State == AbilityState.Warming && !unit.IsDead)
        {
            SetEnabled(true);
            AnimationPlayTime = 0;
        }
        State = AbilityState.Cooldown;
        if (!CompositeAnimation.IsEnabled || AnimationPlayTime <= 0 || unit.IsSecondForm) return;
        AnimationPlayTime = 0;
        CompositeAnimation.State = CompositeAnimationState.End;
        frame.Events.PlayCompositeAnimation(owner, CompositeAnimationState.End, 0, 0, Type, 0);
    }

    /// <summary>Ends the skill object of a shield that is used up, and the shield's animation.</summary>
    void EndShield(Frame frame)
    {
        var item = frame.Find<ItemData>(CurrentProjectile);
        if (item == null || item->BehaviorData.IsNone) return;
        foreach (ref var behavior in frame.Open(item->BehaviorData))
            if (behavior.Field == BehaviorData.TIMEDDESTROY
                && behavior.TimedDestroy.Timeout != behavior.TimedDestroy.Time)
                behavior.TimedDestroy.Timeout = 0;
        if (!CompositeAnimation.IsEnabled) return;
        AnimationPlayTime = 0;
        CompositeAnimation.State = CompositeAnimationState.Loop;
    }

    void DropDistantTarget(Frame frame, EntityRef owner)
    {
        if (Data.Field != AbilityData.AUTOABILITY || Data.AutoAbility.Target.IsNone) return;
        foreach (ref readonly var hit in FindAround(frame, owner, Data.AutoAbility.Range))
            if (hit.Entity == Data.AutoAbility.Target) return;
        Data.AutoAbility.Target = EntityRef.None;
    }

    /// <summary>Withdraws a pending request to cast.</summary>
    public void ResetData() => SetEnabled(false);

    /// <summary>
    /// Requests a cast or withdraws the request. Abilities that find their own targets don't need one.
    /// </summary>
    public void SetEnabled(bool value)
    {
        if (Data.Field == AbilityData.SKILLSHOT) Data.SkillShot.Enabled = value;
        else if (Data.Field == AbilityData.RANGESKILL) Data.RangeSkill.Enabled = value;
    }

    bool IsRequested => Data.Field switch
    {
        AbilityData.SKILLSHOT => Data.SkillShot.Enabled,
        AbilityData.RANGESKILL => Data.RangeSkill.Enabled,
        _ => false,
    };

    void RestartCooldown(Frame frame, EntityRef owner, in CharacterData unit, bool isSkill)
    {
        OwesCooldown = false;
        if (!unit.IsCooling || !isSkill) TimeControl.Reset(false, ReductionFactor, Type, unit);
        frame.Events.ChangesCD(owner, Type, TimeControl.Time);
    }

    /// <summary>Starts the cooldown after the strengthened form has been cast in place of this ability.</summary>
    public void ReleaseSkill(Frame frame, EntityRef owner)
    {
        State = AbilityState.Cooldown;
        RestartCooldown(frame, owner, frame.Get<CharacterData>(owner), !Type.IsAttack);
        Target = EntityRef.None;
        FireDirection = FpVec2.Zero;
        AnimationPlayTime = 0;
        if (!IsStrengthenChangeProjectile)
        {
            var item = frame.Find<ItemData>(CurrentProjectile);
            if (item != null) item->Destroy(frame, CurrentProjectile);
            else frame.Destroy(CurrentProjectile);
        }
        if (!CompositeAnimation.IsEnabled) return;
        CompositeAnimation.State = CompositeAnimationState.End;
        frame.Events.PlayCompositeAnimation(owner, CompositeAnimationState.End, 0, 0, Type, CompositeLength);
    }
}
