using System.Runtime.CompilerServices;
using Velmora.Engine;

namespace Velmora.Sim;

// Updates all abilities of a unit, and finds the enemies that its player can choose as the target.
public unsafe partial struct Abilities
{
    /// <summary>Ticks for which a skill stays queued while the hero moves.</summary>
    const int QueueTicks = 30;

    public void Update(Frame frame, EntityRef owner)
    {
        ref var unit = ref frame.Get<CharacterData>(owner);
        if (unit.Type == UnitType.Hero)
        {
            ReleaseQueued(frame, owner);
            UpdateReduction(frame, unit);
            UpdateStrengthening(frame, unit.BaseStats);
        }
        var list = frame.Open(Abilitys);
        for (int i = 0; i < list.Count; i++)
        {
            ref var ability = ref list[i];
            // The strengthened form may be updated here in place of the attack, and again at its own place.
            if (IsAutoAttack && ability.Type == AbilityType.Attack && ability.Data.Field == AbilityData.SKILLSHOT)
                ability = ref UpdateAutoAttack(frame, owner, unit, ref ability);
            if (ability is { Type: AbilityType.Attack_Strengthen, IsStrengthen: false })
                ability.PathFindingTarget = EntityRef.None;
            ability.Update(frame, owner, ref this, !ability.Type.IsAttack, false);
        }
        Recovery.Update(frame, owner, ref this, false, true);
        if (unit.Type == UnitType.Hero) UpdateHeroesInView(frame, owner);
    }

    /// <summary>Returns the ability of a type, or null.</summary>
    public readonly Ability* GetAbility(Frame frame, AbilityType type)
    {
        foreach (ref var ability in frame.Open(Abilitys))
            if (ability.Type == type) return (Ability*)Unsafe.AsPointer(ref ability);
        return null;
    }

    /// <summary>
    /// Sets the target of the basic attack and its strengthened form. None: each attack finds a target itself.
    /// </summary>
    /// <param name="place">the hero's position; the hero doesn't chase its target far away from this place</param>
    public readonly void ChooseTarget(Frame frame, EntityRef target, in FpVec2 place)
    {
        foreach (ref var ability in frame.Open(Abilitys))
        {
            if (!ability.Type.IsAttack || ability.Data.Field != AbilityData.SKILLSHOT) continue;
            ability.Data.SkillShot.Target = target;
            ability.Data.SkillShot.StartPosition = place;
        }
    }

    /// <summary>
    /// Requests the next basic attack if there is a target. Returns the ability that attacks: the basic attack or its
    /// strengthened form.
    /// </summary>
    ref Ability UpdateAutoAttack(Frame frame, EntityRef owner, in CharacterData unit, ref Ability attack)
    {
        var strengthenedForm = GetAbility(frame, attack.StrengthenAbilityType);
        bool isReplaced = attack.IsStrengthen || unit.IsSecondForm;
        bool isHelpless = unit.IsDead || unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned;
        bool hasTarget = false;
        if (!isHelpless && !isReplaced)
            hasTarget = attack.Data.SkillShot.HasAttackTarget(frame, owner, AutoAttackMode);
        else if (!isHelpless && strengthenedForm != null && strengthenedForm->Data.Field == AbilityData.SKILLSHOT)
            hasTarget = strengthenedForm->Data.SkillShot.HasAttackTarget(frame, owner, AutoAttackMode);
        IsAutoAttack = hasTarget;
        if (!IsAutoAttack || !attack.TimeControl.Enabled) return ref attack;

        if (isReplaced && strengthenedForm != null && attack.State == AbilityState.Ready
            && strengthenedForm->State == AbilityState.Ready)
        {
            strengthenedForm->OriginalType = AbilityType.Attack;
            attack = ref *strengthenedForm;
        }
        attack.SetEnabled(true);
        return ref attack;
    }

    /// <summary>Updates how much attack speed and cooldown reduction shorten the cooldowns.</summary>
    void UpdateReduction(Frame frame, in CharacterData unit)
    {
        ref readonly var stats = ref unit.BaseStats;
        foreach (ref var ability in frame.Open(Abilitys))
        {
            if (ability.Type.IsAttack)
            {
                ability.ReductionFactor = stats.AttackSpeedAddition.ModifiedValue;
            }
            else if (ability.Type is AbilityType.Skill_1 or AbilityType.Skill_2 or AbilityType.Skill_3)
            {
                Fp reduction = stats.CDReduction.ModifiedValue;
                if (ability.TimeControl.GetCd(unit.InputInfo.LevelOf(ability.Type)) > 5)
                    reduction += stats.CalmBoots.ModifiedValue;
                ability.ReductionFactor = FpMath.Min(reduction, RuntimeConfig.MaxCooldownReduction);
            }
        }
        foreach (ref var ability in frame.Open(Abilitys))
        {
            if (!ability.Type.IsStrengthened || ability.Type.IsAttack) continue;
            var skill = GetAbility(frame, ability.Type.NormalForm);
            if (skill != null) ability.ReductionFactor = skill->ReductionFactor;
        }
    }

    /// <summary>Updates which abilities are currently replaced by their strengthened form.</summary>
    readonly void UpdateStrengthening(Frame frame, in CharacterStats stats)
    {
        Strengthen(frame, AbilityType.Attack, AbilityType.Attack_Strengthen, stats.StrengthenAttack.Modifier);
        Strengthen(frame, AbilityType.Skill_1, AbilityType.Skill_1_Strengthen, stats.StrengthenSkill1.Modifier);
        Strengthen(frame, AbilityType.Skill_2, AbilityType.Skill_2_Strengthen, stats.StrengthenSkill2.Modifier);
        Strengthen(frame, AbilityType.Skill_3, AbilityType.Skill_3_Strengthen, stats.StrengthenSkill3.Modifier);
    }

    readonly void Strengthen(Frame frame, AbilityType type, AbilityType strengthenedType, Fp modifier)
    {
        var strengthenedForm = GetAbility(frame, strengthenedType);
        var ability = GetAbility(frame, type);
        if (strengthenedForm == null || ability == null) return;
        ability->IsStrengthen = modifier != 0
            && (!strengthenedForm->IsApplyStrengtheningAbility || strengthenedForm->IsManyTimesStrengtheningAbility);
    }

    void UpdateHeroesInView(Frame frame, EntityRef owner)
    {
        if (TargetInView.IsNone) return;
        var view = frame.Open(TargetInView);
        view.Clear();
        if (GetAbility(frame, AbilityType.Attack) == null) return;
        Ability.SearchInRange(frame, owner, GetHeroSightRange(frame), false, BehaviorConditions.EnemyTeam);
        foreach (var hero in frame.Scratch.HeroRefs) view.Add(hero);
        if (!view.Contains(LockTarget)) LockTarget = EntityRef.None;
    }

    /// <summary>Returns the distance within which the player can choose an enemy hero as the target.</summary>
    public readonly Fp GetHeroSightRange(Frame frame)
    {
        var attack = GetAbility(frame, AbilityType.Attack);
        if (attack != null && attack->IsStrengthen)
            return ViewRange(GetAbility(frame, AbilityType.Attack_Strengthen));
        return ViewRange(attack) + Fp.Half;
    }

    static Fp ViewRange(Ability* ability) =>
        ability != null && ability->Data.Field == AbilityData.SKILLSHOT ? ability->Data.SkillShot.ViewRange : 0;

    /// <summary>Adjusts the running cooldown of the basic attack to a change of attack speed.</summary>
    public readonly void RefreshCD(Frame frame, EntityRef owner, Fp lastAttackSpeedAddition)
    {
        var attack = GetAbility(frame, AbilityType.Attack);
        if (attack == null) return;
        ref var timer = ref attack->TimeControl;
        ref var unit = ref frame.Get<CharacterData>(owner);
        Fp remainingTime = timer.Time;
        // Measure the whole cooldown, with the previous attack speed and with the new one.
        timer.Reset(false, lastAttackSpeedAddition, AbilityType.Attack, unit);
        Fp previousCooldown = timer.Time;
        timer.Reset(false, unit.BaseStats.AttackSpeedAddition.ModifiedValue, AbilityType.Attack, unit);
        timer.Time = FpMath.Max(0, remainingTime + timer.Time - previousCooldown);
    }
}
