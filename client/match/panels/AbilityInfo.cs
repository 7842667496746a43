using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Tells what a skill does to whoever holds its button for two seconds.</summary>
public sealed class AbilityInfo : Component
{
    const float pressTime = 2, Still = 50, Far = 200;

    /// <summary>From the middle of the picture, for each skill.</summary>
    static readonly Vector2[] places = [new(117, 198), new(210, 34), new(373, -55)];

    Node popUp = null!;
    Widget skillName = null!, skillDesc = null!;
    int abilityIndex;
    float held;
    bool isStart;
    Vector2? mousePosition;

    protected override void OnCreate()
    {
        popUp = Node.Add(App.Screens.Build("heropanel").Find("AbilityInfo")).Find("popUp");
        (skillName, skillDesc) = (popUp.Find<Widget>("skillName"), popUp.Find<Widget>("skillDesc"));
        popUp.Anchor = popUp.Pivot = new(.5f);
        for (int i = 0; i < places.Length; i++)
        {
            int skill = i;
            Node.Find<Widget>("Skill" + i).Touched += touch =>
            {
                if (touch.Phase == Phase.Down) OnPointerDown(skill);
                else if (touch.Phase == Phase.Move) OnDrag2(touch.At);
                else OnPointerUp();
            };
        }
    }

    void OnPointerDown(int skill)
    {
        (abilityIndex, isStart) = (skill, true);
        (held, mousePosition) = (0, null);
    }

    void OnPointerUp() => isStart = popUp.Visible = false;

    void OnDrag2(Vector2 at)
    {
        mousePosition ??= at;
        if (Vector2.Distance(at, mousePosition.Value) is > Still and < Far) OnPointerUp();
    }

    protected override void OnUpdate(float time)
    {
        if (!isStart || (held += time) <= pressTime) return;
        isStart = false;
        ShowAbilityInfo();
    }

    void ShowAbilityInfo()
    {
        var me = GameManager.GetLocalPlayer();
        if (MatchSimulation.Verified is not { } frame || !frame.Has<CharacterData>(me) || HeroLooks.InfoOf(me) is not { } hero) return;
        ref readonly var unit = ref frame.Get<CharacterData>(me);
        var skill = hero.Skills[abilityIndex];
        int level = SkillTexts.LevelOf(unit, abilityIndex);
        if (level > 0 && skill.InvisibleOnTouch) return;
        skillName.Text = SkillTexts.Name(skill, level);
        skillDesc.Text = SkillTexts.Describe(skill, unit.BaseStats, level);
        (popUp.At, popUp.Visible) = (places[abilityIndex], true);
    }
}
