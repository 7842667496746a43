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
    const float Unlimited = 20;

    AbilityData aimed;
    Vector2 targetPos, moveDirection;
    bool hasTargetTrigger, isMoveDirectionDrift;
    int aimedSkillId = None;

    void SubscribeToSkillData() => MatchSimulation.Session?.Events.Subscribe<EventSkillData>(this,
        e => UpdateSkillMarkerData(e));

    static Vector2 ToVector(FpVec2 at) => new(at.X.ToFloat(), at.Y.ToFloat());

    void UpdateSkillMarkerData(in EventSkillData e)
    {
        if (e.Owner != entity) return;
        (aimed, targetPos) = (e.AbilityData, ToVector(e.TargetPos));
        (moveDirection, isMoveDirectionDrift) = (ToVector(e.MoveDirection), e.IsMoveDirectionDrift);
        (hasTargetTrigger, aimedSkillId) = (true, curPressedSkillId);
    }

    void UpdateIndicator()
    {
        if (Indicator.Instance is not { } indicator || GameManager.GetEntityTransform(entity) is not { } hero) return;
        indicator.Hide();
        indicator.SetPosition(hero.Ground);
        if (curPressedSkillId == None || !hasTargetTrigger || aimedSkillId != curPressedSkillId) return;
        var aim = GameManager.Instance?.isMirrorFlip == true ? curSkillMakerPos with { X = -curSkillMakerPos.X }
            : curSkillMakerPos;
        bool isFree = aim == Vector2.Zero;
        if (isFree && targetPos != Vector2.Zero) aim = targetPos - hero.Ground;
        if (aimed.Field == AbilityData.RANGESKILL)
            indicator.ShowTriggerAndLightColorRange(aimed.RangeSkill.AttackRange.ToFloat(),
                aimed.RangeSkill.SkillRange.ToFloat(), hero.Ground + aim);
        else if (aimed.Field == AbilityData.SKILLSHOT && (curPressedSkillId != Attack || isShowAttackIndicator))
        {
            ref var shot = ref aimed.SkillShot;
            indicator.SetPosition(hero.Ground, shot.IsSetHeight ? 1 : 0);
            indicator.SetArrowAndUnlimitIndicatorRotation(isFree && isMoveDirectionDrift ? moveDirection : aim);
            if (shot.AttackRange > (Fp)Unlimited) indicator.ShowUnlimitIndicator();
            else if (shot.Directional) indicator.ShowArrowAndLightColorRange(shot.AttackRange.ToFloat());
            else indicator.ShowLightColorRange(shot.AttackRange.ToFloat());
        }
    }

    /// <summary>If an attack or skill finds no target, shows how near the hero has to come.</summary>
    unsafe void ShowMissedRange(int button)
    {
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<CharacterData>(entity)
            || !frame.Has<Abilities>(entity)) return;
        ref readonly var abilities = ref frame.Get<Abilities>(entity);
        ref readonly var unit = ref frame.Get<CharacterData>(entity);
        var ability = abilities.GetAbility(frame, button == Attack ? AbilityType.Attack : AbilityType.Skill_1 + button);
        if (ability == null || unit.IsDead) return;
        if (ability->IsStrengthen || unit.IsSecondForm)
            ability = abilities.GetAbility(frame, ability->StrengthenAbilityType) is var form && form != null
                ? form : ability;
        var aim = button == Attack ? Vector2.Zero : curSkillMakerPos;
        if (GameManager.Instance?.isMirrorFlip == true) aim.X = -aim.X;
        bool lacksTower = button == Attack && isAttackTowerBase
            && !Reaches(frame, ability->Data, UnitType.Tower, UnitType.Base);
        bool lacksMinion = button == Attack && isAttackMinion && !Reaches(frame, ability->Data, UnitType.Minion);
        if (lacksTower || lacksMinion || ability->HasNoTarget(frame, entity, new((Fp)(double)aim.X, (Fp)(double)aim.Y)))
            Indicator.Instance?.ShowMiss(RangeOf(ability->Data));
        if (lacksTower || lacksMinion) ShowMessageOnce(lacksTower ? "附近没有可以攻击的防御塔" : "附近没有可以攻击的小兵");
    }

    /// <summary>
    /// Returns whether the attack reaches a unit of the wanted types. Each of the small attack buttons is for some
    /// types only.
    /// </summary>
    bool Reaches(Frame frame, in AbilityData data, params ReadOnlySpan<UnitType> wanted)
    {
        if (data.Field != AbilityData.SKILLSHOT) return true;
        int team = frame.Get<CharacterData>(entity).TeamID;
        foreach (var unit in frame.With<CharacterData, Transform2D>())
            if (frame.Get<CharacterData>(unit) is var opponent && opponent.TeamID != team
                && wanted.Contains(opponent.Type)
                && data.SkillShot.Reaches(frame, entity, frame.Get<Abilities>(entity), unit))
                return true;
        return false;
    }

    /// <summary>Shows a message only once, even if the player presses a button many times.</summary>
    void ShowMessageOnce(string text)
    {
        if (MessagesUI.AddTo(Scene) is { LastMessageCount: 0 } messages)
            messages.AddMessage(text, "", MessageLevel.None);
    }
}
