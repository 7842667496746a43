using Velmora.Engine;

namespace Velmora.Sim;

// Animation of a cast. During the first part, which is called the locked part, the caster can't use other abilities.
// The rest of the animation can be cut short.
public partial struct Ability
{
    /// <summary>Factor by which attack speed shortens the animation and wind-up of a basic attack.</summary>
    readonly Fp AttackSpeedFactor => Fp.SafeDiv(1, 1 + ReductionFactor / 2);

    /// <summary>Whether the cooldown starts when the loop of the three-part animation ends.</summary>
    readonly bool HasCompositeCooldown => CompositeAnimation.IsEnabled && StrengthenAbilityType != AbilityType.None;

    /// <summary>Length of the three-part animation in seconds. 0 if there is no strengthened form.</summary>
    readonly Fp CompositeLength => StrengthenAbilityType == AbilityType.None ? 0
        : CompositeAnimation.LoopAnimationTime + CompositeAnimation.StartAnimationTime
            + CompositeAnimation.EndAnimationTime;

    /// <summary>Returns the length of the part of the animation that can be cut short, in seconds.</summary>
    public readonly Fp CalculateAnimationTime()
    {
        Fp factor = Type.IsAttack ? AttackSpeedFactor : 1;
        return FpMath.Max(0, AnimationTime * factor - MinAnimationTime * factor);
    }

    /// <summary>Whether the animation is running and can't be cut short yet.</summary>
    public readonly bool IsLocked => AnimationPlayTime > 0 && AnimationPlayTime > CalculateAnimationTime();

    /// <summary>
    /// Whether the locked part of the animation is running. In a three-part animation, that is the start.
    /// </summary>
    public readonly bool IsAnimationPlay =>
        IsLocked && (!HasCompositeCooldown || CompositeAnimation.State == CompositeAnimationState.Start);

    public readonly bool IsMovementBlocked => BlockMovement && IsAnimationPlay;

    /// <summary>
    /// Whether the ability's immunity to control is active: in the locked part of the animation, and during the dash,
    /// which can outlast the cast. Without a strengthened form, also in the start and loop of a three-part animation.
    /// </summary>
    internal readonly bool IsControlImmunityActive => IsAnimationPlay || Drift.Timed > 0
        || !HasCompositeCooldown && CompositeAnimation.IsEnabled
            && CompositeAnimation.State is CompositeAnimationState.Start or CompositeAnimationState.Loop;

    /// <summary>Whether no control state can interrupt this cast.</summary>
    public readonly bool IsExemptionControl => IsMagicExemptionControl && IsControlImmunityActive;

    void UpdateAnimation(Frame frame, EntityRef owner, in CharacterData unit, bool isSkill)
    {
        if (AnimationPlayTime > 0) AnimationPlayTime -= frame.DeltaTime;
        if (AnimationPlayTime > 0 || !CompositeAnimation.IsEnabled) return;
        if (CompositeAnimation.State == CompositeAnimationState.Start)
        {
            AnimationPlayTime = CompositeAnimation.LoopAnimationTime;
            CompositeAnimation.State = CompositeAnimationState.Loop;
            frame.Events.PlayCompositeAnimation(owner, CompositeAnimationState.Loop, AnimationPlayTime, HealthBarHeight,
                Type, CompositeLength);
        }
        else if (CompositeAnimation.State == CompositeAnimationState.Loop)
        {
            AnimationPlayTime = CompositeAnimation.EndAnimationTime;
            CompositeAnimation.State = CompositeAnimationState.End;
            if (HasCompositeCooldown) RestartCooldown(frame, owner, unit, isSkill);
            State = AbilityState.Cooldown;
            frame.Events.PlayCompositeAnimation(owner, CompositeAnimationState.End, AnimationPlayTime, 0, Type,
                CompositeLength);
        }
    }

    /// <summary>Sets the remaining time of the running animation; 0 stops it.</summary>
    internal void SetAnimationTime(Frame frame, EntityRef owner, Fp time)
    {
        AnimationPlayTime = time;
        frame.Events.AbilityTriggered(owner, AbilityType.None, 0, time, AbilityDuration, FpVec2.Zero);
    }

    void StartAnimation(Frame frame, EntityRef owner, bool isSkill)
    {
        // Attack speed shortens basic attacks, but not a dash.
        bool isDashAttack = Type == AbilityType.Attack_Strengthen && Data.Field == AbilityData.SKILLSHOT
            && Data.SkillShot.IsAttackShift;
        if (CompositeAnimation.IsEnabled)
        {
            CompositeAnimation.State = CompositeAnimationState.Start;
            AnimationPlayTime = CompositeAnimation.StartAnimationTime;
            frame.Events.PlayCompositeAnimation(owner, CompositeAnimationState.Start, AnimationPlayTime,
                HealthBarHeight, Type, CompositeLength);
        }
        else if (isSkill || isDashAttack)
        {
            AnimationPlayTime = AnimationTime;
            frame.Events.AbilityTriggered(owner, Type, 0, AnimationTime, AbilityDuration, FireDirection);
        }
        else
        {
            DelayInstantiateProjectileTime = AttackSpeedFactor * DelayInstantiateProjectile;
            AnimationPlayTime = AttackSpeedFactor * AnimationTime;
            frame.Events.AbilityTriggered(owner, Type, ReductionFactor, AnimationPlayTime, AbilityDuration,
                FireDirection);
        }
    }
}
