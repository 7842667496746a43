using Velmora.Engine;

namespace Velmora.Sim;

// Rules for a unit whose animations are running: which actions they block, and which attacks can't hurt the unit. The
// animation of the recovery ability has no such effects.
public unsafe partial struct Abilities
{
    /// <summary>Whether an animation keeps the unit from using abilities.</summary>
    public readonly bool IsPlayAbilityAnim(Frame frame, EntityRef owner)
    {
        bool isSecondForm = frame.Get<CharacterData>(owner).IsSecondForm;
        foreach (ref var ability in frame.Open(Abilitys))
            if (BlocksAbilities(ability, isSecondForm) && (ability.IsLocked || ability.CompositeAnimation.IsEnabled))
                return true;
        return false;
    }

    /// <summary>
    /// Whether another ability's animation blocks abilities of this type. A skill waits for the locked part, a basic
    /// attack for the whole animation.
    /// </summary>
    /// <param name="isResetAnimationTime">whether to cut all animations short if none of them blocks abilities</param>
    public readonly bool IsPlayAbilityAnim(Frame frame, EntityRef owner, AbilityType type, bool isResetAnimationTime)
    {
        bool isSecondForm = frame.Get<CharacterData>(owner).IsSecondForm;
        foreach (ref var ability in frame.Open(Abilitys))
            if (ability.Type != type && BlocksAbilities(ability, isSecondForm)
                && (type.IsAttack || ability.IsLocked || ability.CompositeAnimation.IsEnabled)) return true;
        if (isResetAnimationTime && !type.IsAttack) CutAnimationsShort(frame, owner);
        return false;
    }

    // The skill that starts the second form plays its animation for as long as the form lasts.
    static bool BlocksAbilities(in Ability ability, bool isSecondForm) =>
        ability.AnimationPlayTime > 0 && !ability.NotCalculateAnimationTime
            && !(isSecondForm && ability.Type == AbilityType.Skill_3);

    /// <summary>
    /// Whether an ability blocks movement. If no ability does, this method cuts the unit's animations short, because
    /// the unit is about to move.
    /// </summary>
    public readonly bool IsMovementBlocked(Frame frame, EntityRef owner)
    {
        foreach (ref var ability in frame.Open(Abilitys))
            if (ability.IsMovementBlocked) return true;
        CutAnimationsShort(frame, owner);
        return false;
    }

    readonly void CutAnimationsShort(Frame frame, EntityRef owner)
    {
        foreach (ref var ability in frame.Open(Abilitys))
            if (ability.AnimationPlayTime > 0 && !ability.CompositeAnimation.IsEnabled
                && ability.AnimationTime != ability.MinAnimationTime)
                ability.SetAnimationTime(frame, owner, 0);
    }

    /// <summary>Sets the remaining time of all running animations.</summary>
    public readonly void SetPlayAbilityAnim(Frame frame, EntityRef owner, Fp time)
    {
        foreach (ref var ability in frame.Open(Abilitys))
            if (ability.AnimationPlayTime > 0) ability.SetAnimationTime(frame, owner, time);
    }

    /// <summary>Whether the unit is walking to a target on its own.</summary>
    public readonly bool IsPathFinding(Frame frame, EntityRef owner)
    {
        var pathfinder = frame.Find<NavMeshPathfinder>(owner);
        return pathfinder != null && pathfinder->IsActive;
    }

    /// <summary>Ends the unit's walk to its target.</summary>
    public readonly void EndOfPathFinding(Frame frame, EntityRef owner)
    {
        var pathfinder = frame.Find<NavMeshPathfinder>(owner);
        if (pathfinder != null) pathfinder->Stop();
        foreach (ref var ability in frame.Open(Abilitys)) ability.PathFindingTarget = EntityRef.None;
    }

    // Function pointers instead of lambdas, which would allocate a delegate when first used.
    readonly bool Any(Frame frame, delegate*<in Ability, bool> test)
    {
        foreach (ref var ability in frame.Open(Abilitys))
            if (test(ability)) return true;
        return false;
    }

    /// <summary>Whether the unit is dashing or jumping.</summary>
    public readonly bool IsDrift(Frame frame) => Any(frame, &Drifts);
    static bool Drifts(in Ability a) => a.Drift.Timed > 0;

    /// <summary>Whether a stun or knock-up would end the skill object of the running cast.</summary>
    public readonly bool IsInterruptEntity(Frame frame) => Any(frame, &Interrupts);
    static bool Interrupts(in Ability a) => a.IsInterruptEntity && a.AnimationPlayTime > 0;

    /// <summary>Whether the running cast keeps the unit from using other abilities.</summary>
    public readonly bool IsDisableOtherAbility(Frame frame) => Any(frame, &DisablesOthers);
    static bool DisablesOthers(in Ability a) => a.DisableOtherAbility && a.AnimationPlayTime > 0;

    /// <summary>Whether the running cast makes the unit immune to physical control.</summary>
    public readonly bool IsPhysicsExemptionControl(Frame frame) => Any(frame, &GivesPhysicsExemptionControl);
    static bool GivesPhysicsExemptionControl(in Ability a) => a.IsPhysicsExemptionControl && a.IsControlImmunityActive;

    /// <summary>Whether the running cast makes the unit immune to magic control.</summary>
    public readonly bool IsMagicExemptionControl(Frame frame) => Any(frame, &GivesMagicExemptionControl);
    static bool GivesMagicExemptionControl(in Ability a) => a.IsMagicExemptionControl && a.IsControlImmunityActive;

    /// <summary>Whether the running cast makes the unit immune to physical damage.</summary>
    public readonly bool IsPhysicsImmunity(Frame frame) => Any(frame, &GivesPhysicsImmunity);
    static bool GivesPhysicsImmunity(in Ability a) => a.IsPhysicsImmunity && a.IsLocked;

    /// <summary>Whether the running cast makes the unit immune to magic damage.</summary>
    public readonly bool IsMagicImmunity(Frame frame) => Any(frame, &GivesMagicImmunity);
    static bool GivesMagicImmunity(in Ability a) => a.IsMagicImmunity && a.IsLocked;

    /// <summary>Whether the running cast makes the unit immune to damage that is neither physical nor magic.</summary>
    public readonly bool IsTrueDamageImmunity(Frame frame) => Any(frame, &GivesTrueDamageImmunity);
    static bool GivesTrueDamageImmunity(in Ability a) => a.IsTrueDamageImmunity && a.IsLocked;
}
