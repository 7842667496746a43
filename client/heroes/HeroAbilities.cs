using System.Globalization;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Heroes;

/// <summary>What a cat can do: its passive and three skills, and what each level of the chosen one is worth.</summary>
sealed class HeroAbilities
{
    const int Passive = 3;

    static readonly int[] slots = [Passive, 0, 1, 2], levelsOf = [6, 6, 3, 0];

    [Id] readonly Rows abilitySlots = null!, levels = null!;
    [Id] readonly Widget skillName = null!, skillDesc = null!, cd = null!, passive = null!;
    [Id] readonly Node cdIcon = null!;

    HeroInfo hero = null!;
    int skill;

    /// <param name="told">the player reads about this one now</param>
    public HeroAbilities(Node box, Action<int> told)
    {
        IdAttribute.Bind(this, box);
        abilitySlots.Bind = (row, i) =>
        {
            row.Find<Widget>("icon").Look = IconOf(hero, slots[i]);
            row.Find("chosen").Visible = slots[i] == skill;
        };
        abilitySlots.OnTap(i =>
        {
            GUISoundManager.Instance?.PlayCommonButtonClick();
            ShowSkillInfo(slots[i]);
            told(slots[i]);
        });
        levels.Bind = (row, level) => (row.Find<Widget>("lv").Text, row.Find<Widget>("lvTexts").Text) = (Numbers.Level(level + 1), Told(hero.Skills[skill], level));
    }

    public void Show(HeroInfo shown)
    {
        hero = shown;
        abilitySlots.Count = hero.Skills.Length;
        ShowSkillInfo(0);
    }

    /// <summary>He may be looked at next.</summary>
    public void Expect(HeroInfo next)
    {
        if (abilitySlots.Kids is not [var slot, ..]) return;
        var soon = slot.Scene!.App.Soon;
        for (int i = 0; i < next.Skills.Length; i++) soon.Look(slot.Find<Widget>("icon"), IconOf(next, i));
        soon.Text(MenuManager.Localization(next.Skills[0].Name), skillName.Style);
        soon.Text(MenuManager.Localization(next.Skills[0].Name + "描述") + "0123456789.", skillDesc.Style);
    }

    static string IconOf(HeroInfo hero, int skill) => $"skill/{hero.Folder}_{(skill == Passive ? "p" : skill + 1)}";

    void ShowSkillInfo(int chosen)
    {
        skill = chosen;
        var info = hero.Skills[skill];
        skillName.Text = MenuManager.Localization(info.Name);
        skillDesc.Text = MenuManager.Localization(info.Name + "描述").Replace("{0}", info.Value == 0 ? "" : Number(info.Value));
        (passive.Visible, cd.Visible, cdIcon.Visible) = (skill == Passive, info.Cd != 0, info.Cd != 0);
        cd.Text = Number(info.Cd);
        levels.Count = levelsOf[skill];
        abilitySlots.Refresh();
        levels.Refresh();
    }

    /// <summary>The number of the text, and below it how long it takes until he can do it again.</summary>
    static string Told(SkillInfo info, int level)
    {
        string pause = Number(info.Cd + info.CdAddPerLevel * level);
        return info.Value == 0 ? pause : $"{Number(info.Value + info.AddPerLevel * level)}\n{pause}";
    }

    static string Number(Fp value) => Math.Round(value.ToDouble(), value < 100 ? 2 : 0).ToString(CultureInfo.InvariantCulture);
}
