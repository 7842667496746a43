using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Explains a skill, recall or healing when its button is held for two seconds.</summary>
public sealed class AbilityInfo : Component
{
    const int Skills = 3;
    const float pressTime = 2, Still = 50, Far = 200;

    /// <summary>Where the explanation of each ability is shown, from the middle of the screen.</summary>
    static readonly Vector2[] places = [new(117, 198), new(210, 34), new(373, -55), new(117, 198), new(520, -20)];

    /// <summary>What every hero can do besides its skills.</summary>
    static readonly (string Button, string Name, string Text)[] others =
        [("Optional0", "回城", "站着别动，{recallSeconds}秒后回到基地"), ("Optional1", "恢复生命", "恢复一部分生命，每{healSeconds}秒一次")];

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
            Node.Find<Widget>(i < Skills ? "Skill" + i : others[i - Skills].Button).Touched += touch =>
            {
                if (touch.Phase == TouchPhase.Down) OnPointerDown(skill);
                else if (touch.Phase == TouchPhase.Move) OnDrag2(touch.Position);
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
        if (abilityIndex < Skills) ShowSkill();
        else
        {
            var (_, name, text) = others[abilityIndex - Skills];
            Show(MenuManager.Localization(name), MenuManager.Localization(text));
        }
    }

    void ShowSkill()
    {
        var localHero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Verified is not { } frame || !frame.Has<CharacterData>(localHero)
            || HeroLooks.InfoOf(localHero) is not { } hero) return;
        ref readonly var unit = ref frame.Get<CharacterData>(localHero);
        var skill = hero.Skills[abilityIndex];
        int level = SkillTexts.LevelOf(unit, abilityIndex);
        if (level > 0 && skill.InvisibleOnTouch) return;
        Show(SkillTexts.Name(skill, level), SkillTexts.Describe(skill, unit.BaseStats, level));
    }

    void Show(string name, string text)
    {
        (skillName.Text, skillDesc.Text) = (name, text);
        (popUp.Position, popUp.Visible) = (places[abilityIndex], true);
    }
}
