using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Explains a skill, recall or healing when its button is held for two seconds.</summary>
public sealed class AbilityInfo : Component
{
    const int Skills = 3;
    const float pressTime = 2;

    /// <summary>
    /// A drag hides the explanation if its distance is between these two values, in canvas units.
    /// </summary>
    const float Still = 50, Far = 200;

    /// <summary>Position of the explanation of each ability, relative to the middle of the screen.</summary>
    static readonly Vector2[] places = [new(117, 198), new(210, 34), new(373, -55), new(117, 198), new(520, -20)];

    /// <summary>The abilities that every hero has besides its skills.</summary>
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
        var info = Node.Add(App.Screens.Build("heropanel").Find("AbilityInfo"));
        popUp = info.Find("popUp");
        skillName = popUp.Find<Widget>("skillName");
        skillDesc = popUp.Find<Widget>("skillDesc");
        popUp.Anchor = popUp.Pivot = new(.5f);
        for (int i = 0; i < places.Length; i++)
        {
            int skill = i;
            string button = i < Skills ? "Skill" + i : others[i - Skills].Button;
            Node.Find<Widget>(button).Touched += touch =>
            {
                if (touch.Phase == TouchPhase.Down) OnPointerDown(skill);
                else if (touch.Phase == TouchPhase.Move) OnDrag2(touch.Position);
                else OnPointerUp();
            };
        }
    }

    void OnPointerDown(int skill)
    {
        abilityIndex = skill;
        isStart = true;
        held = 0;
        mousePosition = null;
    }

    void OnPointerUp() => isStart = popUp.Visible = false;

    void OnDrag2(Vector2 at)
    {
        mousePosition ??= at;
        if (Vector2.Distance(at, mousePosition.Value) is > Still and < Far) OnPointerUp();
    }

    protected override void OnUpdate(float time)
    {
        if (!isStart) return;
        held += time;
        if (held <= pressTime) return;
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
        if (MatchSimulation.Verified is not { } frame || !frame.Has<CharacterData>(localHero)) return;
        if (HeroLooks.InfoOf(localHero) is not { } hero) return;
        ref readonly var unit = ref frame.Get<CharacterData>(localHero);
        var skill = hero.Skills[abilityIndex];
        int level = SkillTexts.LevelOf(unit, abilityIndex);
        if (level > 0 && skill.InvisibleOnTouch) return;
        Show(SkillTexts.Name(skill, level), SkillTexts.Describe(skill, unit.BaseStats, level));
    }

    void Show(string name, string text)
    {
        skillName.Text = name;
        skillDesc.Text = text;
        popUp.Position = places[abilityIndex];
        popUp.Visible = true;
    }
}
