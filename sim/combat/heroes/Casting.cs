using Velmora.Engine;

namespace Velmora.Sim;

// Aiming and casting: the hero aims an ability while the player holds its button, and casts it when the player releases
// the button.
readonly unsafe ref partial struct Hero
{
    // Numbers of the buttons. 1 and 2 are the first two skills.
    const int Skill3 = 3, Attack = 4;

    /// <summary>
    /// Length of the aiming animation in ticks. The animation starts again in every tick in which the player aims.
    /// </summary>
    const int AimingTicks = 4;

    /// <summary>Returns the ability of a button, or null if the skill isn't learnt yet.</summary>
    Ability* FindAbility(int button) => button switch
    {
        Attack => Abilities.GetAbility(frame, AbilityType.Attack),
        >= 1 and <= Skill3 when Unit.InputInfo.LevelOf(AbilityType.Attack + button) >= 1 =>
            Abilities.GetAbility(frame, AbilityType.Attack + button),
        _ => null,
    };

    /// <summary>Returns the strengthened form that currently replaces an ability, or null.</summary>
    Ability* FindStrengthenedForm(Ability* ability) =>
        ability->IsStrengthen || Unit.IsSecondForm ? Abilities.GetAbility(frame, ability->StrengthenAbilityType) : null;

    /// <summary>Shows the player where the ability would act.</summary>
    public void Aim(in Input input)
    {
        int button = input.curPressedSkillId;
        var ability = FindAbility(button);
        if (ability == null) return;
        var form = FindStrengthenedForm(ability);
        if (form != null && form->State == AbilityState.Ready)
        {
            ability = form;
            if (button == Attack) frame.Open(Abilities.ReleaseAbilityList).Clear();
        }
        ability->GetTargetPos(frame, Entity, out var position);
        bool isDash = ability->Drift.Distance > 0 && !ability->Drift.HasEffect;
        var direction = input.Direction != 0 ? input.direction : new(Abilities.MoveDirection, 0);
        frame.Events.SkillData(Entity, ability->Data, position, isDash, direction);
        if (button != Attack && !Abilities.IsPlayAbilityAnim(frame, Entity))
            frame.Events.AbilityTriggeredPre(Entity, ability->Type, AimingTicks * frame.DeltaTime);
    }

    public void Cast(in Input input)
    {
        var target = FindLockTarget(input.LockHeroId - 1);
        if (!target.IsNone) Abilities.LockTarget = target;

        int button = input.skillId;
        if (button is < 1 or > Attack) return;
        Abilities.IsAutoAttack = button == Attack;
        var ability = FindAbility(button);
        if (ability == null) return;
        Unit.IsBackToCity = false;

        var form = FindStrengthenedForm(ability);
        if (form != null && CastsForm(button, ability, form))
        {
            form->OriginalType = ability->Type;
            ability = form;
        }
        if (button != Attack && !(ability->Data.Field == AbilityData.SKILLSHOT && ability->Data.SkillShot.IsAutoFind))
            Abilities.EndOfPathFinding(frame, Entity);

        var aim = input.abilityDirection;
        var direction = aim.SqrLength > 1 ? aim.Normalized : aim;
        // Modified clients can send any distance.
        Fp distance = FpMath.Max(0, FpMath.Min(input.AbilityDistance, ability->Reach));
        ability->SetInputData(frame, direction, Entity, target, Unit.TeamID, aim * distance);
        if (button == Attack) Abilities.ChooseTarget(frame, target, frame.Get<Transform2D>(Entity).Position);
    }

    /// <summary>Whether the button casts the strengthened form instead of the ability itself.</summary>
    bool CastsForm(int button, Ability* ability, Ability* form) => button switch
    {
        Attack => ability->State == AbilityState.Ready && form->State == AbilityState.Ready,
        Skill3 => form->State == AbilityState.Ready,
        _ => form->State == AbilityState.Ready || Unit.IsSecondForm,
    };

    /// <summary>Returns the hero in a player's slot if that hero is a visible enemy, otherwise none.</summary>
    EntityRef FindLockTarget(int slot)
    {
        var hero = HeroMovementSystem.GetHeroEntity(frame, slot);
        return Ability.ValidateTarget(frame, Unit.TeamID, BehaviorConditions.EnemyTeam, hero) ? hero : EntityRef.None;
    }
}
