using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Explains a skill, recall or healing when its button is held for two seconds.</summary>
public sealed class AbilityInfo : Component
{
    const int SkillCount = 3;
    const float pressTime = 2;                          // seconds for which a button must be held

    /// <summary>
    /// If the player drags the button by a distance between these two values, in canvas units, the explanation is
    /// hidden.
    /// </summary>
    const float MinDragDistance = 50, MaxDragDistance = 200;

    /// <summary>Position of the explanation of each ability, relative to the middle of the screen.</summary>
    static readonly Vector2[] popUpPositions = [new(117, 198), new(210, 34), new(373, -55), new(117, 198),
        new(520, -20)];

    /// <summary>The abilities that every hero has besides its skills.</summary>
    static readonly (string Button, string Name, string Text)[] commonAbilities =
    [
        ("Optional0", "回城", "站着别动也别挨打，{recallSeconds}秒后回到基地"),
        ("Optional1", "恢复生命", "恢复生命数秒，挨打就停，每{healSeconds}秒一次"),
    ];

    Node popUp = null!;
    Widget skillName = null!, skillDesc = null!;
    int abilityIndex;
    float heldTime;
    bool isStart;                                       // whether a button is held, and the explanation isn't shown yet
    Vector2? mousePosition;                             // where the drag began

    protected override void OnCreate()
    {
        var info = Node.Add(App.Screens.Build("heropanel").Find("AbilityInfo"));
        popUp = info.Find("popUp");
        skillName = popUp.Find<Widget>("skillName");
        skillDesc = popUp.Find<Widget>("skillDesc");
        popUp.Anchor = popUp.Pivot = new(.5f);
        for (int i = 0; i < popUpPositions.Length; i++)
        {
            int skill = i;
            string button = i < SkillCount ? "Skill" + i : commonAbilities[i - SkillCount].Button;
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
        heldTime = 0;
        mousePosition = null;
    }

    void OnPointerUp() => isStart = popUp.Visible = false;

    /// <summary>Hides the explanation if the player aims the skill.</summary>
    void OnDrag2(Vector2 touchPosition)
    {
        mousePosition ??= touchPosition;
        if (Vector2.Distance(touchPosition, mousePosition.Value) is > MinDragDistance and < MaxDragDistance)
            OnPointerUp();
    }

    protected override void OnUpdate(float time)
    {
        if (!isStart) return;
        heldTime += time;
        if (heldTime <= pressTime) return;
        isStart = false;
        ShowAbilityInfo();
    }

    void ShowAbilityInfo()
    {
        if (abilityIndex < SkillCount) ShowSkill();
        else
        {
            var (_, name, text) = commonAbilities[abilityIndex - SkillCount];
            Show(MenuManager.Localization(name), MenuManager.Localization(text));
        }
    }

    void ShowSkill()
    {
        var localHero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Verified is not { } frame || !frame.Has<CharacterData>(localHero)) return;
        if (HeroLooks.FindInfo(localHero) is not { } hero) return;
        ref readonly var unit = ref frame.Get<CharacterData>(localHero);
        var skill = hero.Skills[abilityIndex];
        int level = SkillTexts.GetLevel(unit, abilityIndex);
        if (level > 0 && skill.InvisibleOnTouch) return;
        Show(SkillTexts.FormatName(skill, level), SkillTexts.Describe(skill, unit.BaseStats, level));
    }

    void Show(string name, string text)
    {
        skillName.Text = name;
        skillDesc.Text = text;
        popUp.Position = popUpPositions[abilityIndex];
        popUp.Visible = true;
    }
}
