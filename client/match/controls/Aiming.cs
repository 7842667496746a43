using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Shows what a held button will do. The simulation sends the skill's data once per tick, but the marks follow the
/// finger in every rendered frame.
/// </summary>
public sealed partial class InputManager
{
    /// <summary>Range in ground units from which a skill is shown as unlimited.</summary>
    const float MinUnlimitedRange = 20;

    AbilityData aimedAbility;
    int aimedSkillId = None;
    bool hasTargetTrigger;                              // whether the fields here contain the data of a held skill
    Vector2 targetPos;                                  // position of the unit that the skill would hit; zero for none
    Vector2 moveDirection;
    bool isMoveDirectionDrift;                          // whether the skill moves the hero forwards if it isn't aimed

    void SubscribeToSkillData() =>
        MatchSimulation.Session?.Events.Subscribe<EventSkillData>(this, e => UpdateSkillMarkerData(e));

    static Vector2 ToVector(FpVec2 position) => new(position.X.ToFloat(), position.Y.ToFloat());

    void UpdateSkillMarkerData(in EventSkillData e)
    {
        if (e.Owner != entity) return;
        aimedAbility = e.AbilityData;
        aimedSkillId = curPressedSkillId;
        targetPos = ToVector(e.TargetPos);
        hasTargetTrigger = true;
        moveDirection = ToVector(e.MoveDirection);
        isMoveDirectionDrift = e.IsMoveDirectionDrift;
    }

    void UpdateIndicator()
    {
        if (Indicator.Instance is not { } indicator || GameManager.GetEntityTransform(entity) is not { } hero) return;
        indicator.Hide();
        indicator.SetPosition(hero.Ground);
        if (curPressedSkillId == None || !hasTargetTrigger || aimedSkillId != curPressedSkillId) return;
        var aim = curSkillMakerPos;
        if (GameManager.Instance?.isMirrorFlip == true) aim.X = -aim.X;
        bool isUnaimed = aim == Vector2.Zero;
        if (isUnaimed && targetPos != Vector2.Zero) aim = targetPos - hero.Ground;
        if (aimedAbility.Field == AbilityData.RANGESKILL)
        {
            ref var area = ref aimedAbility.RangeSkill;
            indicator.ShowTriggerAndLightColorRange(area.AttackRange.ToFloat(), area.SkillRange.ToFloat(),
                hero.Ground + aim);
        }
        else if (aimedAbility.Field == AbilityData.SKILLSHOT && (curPressedSkillId != Attack || isShowAttackIndicator))
        {
            ref var shot = ref aimedAbility.SkillShot;
            indicator.SetPosition(hero.Ground, shot.IsSetHeight ? 1 : 0);
            indicator.SetArrowAndUnlimitIndicatorRotation(isUnaimed && isMoveDirectionDrift ? moveDirection : aim);
            if (shot.AttackRange > (Fp)MinUnlimitedRange) indicator.ShowUnlimitIndicator();
            else if (shot.Directional) indicator.ShowArrowAndLightColorRange(shot.AttackRange.ToFloat());
            else indicator.ShowLightColorRange(shot.AttackRange.ToFloat());
        }
    }

    /// <summary>If an attack or skill finds no target, shows its range around the hero.</summary>
    unsafe void ShowMissedRange(int button)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        if (!frame.Has<CharacterData>(entity) || !frame.Has<Abilities>(entity)) return;
        ref readonly var abilities = ref frame.Get<Abilities>(entity);
        ref readonly var unit = ref frame.Get<CharacterData>(entity);
        bool isAttack = button == Attack;
        var ability = abilities.GetAbility(frame, isAttack ? AbilityType.Attack : AbilityType.Skill_1 + button);
        if (ability == null || unit.IsDead) return;
        if (ability->IsStrengthen || unit.IsSecondForm)
        {
            var strengthened = abilities.GetAbility(frame, ability->StrengthenAbilityType);
            if (strengthened != null) ability = strengthened;
        }
        var aim = isAttack ? Vector2.Zero : curSkillMakerPos;
        if (GameManager.Instance?.isMirrorFlip == true) aim.X = -aim.X;
        var target = new FpVec2((Fp)(double)aim.X, (Fp)(double)aim.Y);
        bool lacksTower = isAttack && isAttackTowerBase
            && !Reaches(frame, ability->Data, UnitType.Tower, UnitType.Base);
        bool lacksMinion = isAttack && isAttackMinion && !Reaches(frame, ability->Data, UnitType.Minion);
        if (lacksTower || lacksMinion || ability->HasNoTarget(frame, entity, target))
            Indicator.Instance?.ShowMiss(RangeOf(ability->Data));
        if (lacksTower) ShowMessageOnce("附近没有可以攻击的防御塔");
        else if (lacksMinion) ShowMessageOnce("附近没有可以攻击的小兵");
    }

    /// <summary>
    /// Returns whether the attack reaches an opponent of one of these types. Each small attack button only attacks some
    /// types.
    /// </summary>
    bool Reaches(Frame frame, in AbilityData data, params ReadOnlySpan<UnitType> unitTypes)
    {
        if (data.Field != AbilityData.SKILLSHOT) return true;
        int team = frame.Get<CharacterData>(entity).TeamID;
        foreach (var unit in frame.With<CharacterData, Transform2D>())
        {
            ref readonly var character = ref frame.Get<CharacterData>(unit);
            if (character.TeamID == team || !unitTypes.Contains(character.Type)) continue;
            if (data.SkillShot.CanTarget(frame, entity, frame.Get<Abilities>(entity), unit)) return true;
        }
        return false;
    }

    /// <summary>Shows a message, unless another one is visible. The player may press the button many times.</summary>
    void ShowMessageOnce(string text)
    {
        if (MessagesUI.AddTo(Scene) is { LastMessageCount: 0 } messages)
            messages.AddMessage(text, "", MessageLevel.None);
    }
}
