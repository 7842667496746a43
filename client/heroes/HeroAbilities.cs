using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Heroes;

/// <summary>
/// The abilities of a hero: the passive and three skills, and the values of the selected one for each level.
/// </summary>
sealed class HeroAbilities
{
    const int SkillCount = 3, Passive = SkillCount;

    static readonly int[] slots = [Passive, 0, 1, 2];

    /// <summary>Levels of the three skills; 0 for the passive.</summary>
    static readonly int[] levelCounts = [.. Enumerable.Range(1, SkillCount).Select(CharacterData.GetLevelCount), 0];

    [Id] readonly ScrollList abilitySlots = null!, levels = null!;
    [Id] readonly Widget skillName = null!, skillDesc = null!, cd = null!, passive = null!;
    [Id] readonly Node cdIcon = null!;

    /// <summary>The headings above the value and the cooldown for each level.</summary>
    [Id] readonly Node effectWhat = null!, pauseWhat = null!;

    HeroInfo hero = null!;
    CharacterStats startStats;
    int skill;

    /// <param name="onSelected">called when the player selects a skill</param>
    public HeroAbilities(Node box, Action<int> onSelected)
    {
        IdAttribute.Bind(this, box);
        abilitySlots.Bind = (row, i) =>
        {
            row.Find<Widget>("icon").Look = HeroLooks.GetSkillIcon(hero, slots[i]);
            row.Find("chosen").Visible = slots[i] == skill;
        };
        abilitySlots.OnTap(i =>
        {
            ShowSkillInfo(slots[i]);
            onSelected(slots[i]);
        });
        levels.Bind = (row, level) => ShowLevel(row, hero.Skills[skill], level + 1);
    }

    public void Show(HeroInfo newHero)
    {
        hero = newHero;
        startStats = SkillTexts.GetStartingStats(newHero);
        abilitySlots.Count = hero.Skills.Length;
        ShowSkillInfo(0);
    }

    /// <summary>Prepares the images and texts of a hero that the player may look at next.</summary>
    public void Preload(HeroInfo otherHero)
    {
        if (abilitySlots.Children is not [var slot, ..]) return;
        var prerenderer = slot.Scene!.App.Prerenderer;
        for (int i = 0; i < otherHero.Skills.Length; i++)
            prerenderer.PrepareLook(slot.Find<Widget>("icon"), HeroLooks.GetSkillIcon(otherHero, i));
        prerenderer.PrepareText(MenuManager.Localization(otherHero.Skills[0].Name), skillName.Style);
        // The digits replace the placeholders in the description.
        prerenderer.PrepareText(MenuManager.Localization(otherHero.Skills[0].Name + "描述") + "0123456789.",
            skillDesc.Style);
    }

    void ShowSkillInfo(int newSkill)
    {
        skill = newSkill;
        var info = hero.Skills[skill];
        skillName.Text = MenuManager.Localization(info.Name);
        skillDesc.Text = SkillTexts.Describe(info, startStats, level: 1);
        passive.Visible = skill == Passive;
        cd.Visible = info.Cd != 0;
        cdIcon.Visible = info.Cd != 0;
        cd.Text = FormatSeconds(info.Cd);
        levels.Count = levelCounts[skill];
        (effectWhat.Visible, pauseWhat.Visible) = (levels.Count > 0 && info.Value != 0, levels.Count > 0);
        abilitySlots.Refresh();
        levels.Refresh();
    }

    /// <summary>Shows the value and the cooldown of a skill at one level.</summary>
    void ShowLevel(Node row, SkillInfo info, int level)
    {
        row.Find<Widget>("lv").Text = Numbers.FormatLevel(level);
        row.Find<Widget>("effect").Text = info.Value == 0 ? ""
            : Numbers.Format(info.CalculateNumber(startStats, level));
        row.Find<Widget>("pause").Text = FormatSeconds(info.Cd + info.CdAddPerLevel * (level - 1));
    }

    static string FormatSeconds(Fp time) => Numbers.FormatDecimal(time.ToDouble(), "0.##");
}
