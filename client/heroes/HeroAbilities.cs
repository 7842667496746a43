using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Heroes;

/// <summary>
/// The abilities of a hero: the passive and three skills, and the values of the selected one for each level.
/// </summary>
sealed class HeroAbilities
{
    const int Passive = 3;

    static readonly int[] slots = [Passive, 0, 1, 2],
        levelsOf = [.. Enumerable.Range(1, Passive).Select(CharacterData.GetLevelCount), 0];

    [Id] readonly ScrollList abilitySlots = null!, levels = null!;
    [Id] readonly Widget skillName = null!, skillDesc = null!, cd = null!, passive = null!;
    [Id] readonly Node cdIcon = null!, effectWhat = null!, pauseWhat = null!;

    HeroInfo hero = null!;
    CharacterStats startStats;
    int skill;

    /// <param name="selected">called when the player selects a skill</param>
    public HeroAbilities(Node box, Action<int> selected)
    {
        IdAttribute.Bind(this, box);
        abilitySlots.Bind = (row, i) =>
        {
            row.Find<Widget>("icon").Look = HeroLooks.OfSkill(hero, slots[i]);
            row.Find("chosen").Visible = slots[i] == skill;
        };
        abilitySlots.OnTap(i =>
        {
            ShowSkillInfo(slots[i]);
            selected(slots[i]);
        });
        levels.Bind = (row, level) => ShowLevel(row, hero.Skills[skill], level + 1);
    }

    public void Show(HeroInfo shown)
    {
        (hero, startStats) = (shown, SkillTexts.AtStart(shown));
        abilitySlots.Count = hero.Skills.Length;
        ShowSkillInfo(0);
    }

    /// <summary>Prepares the images and texts of a hero that the player may look at next.</summary>
    public void Preload(HeroInfo next)
    {
        if (abilitySlots.Children is not [var slot, ..]) return;
        var soon = slot.Scene!.App.Prerenderer;
        for (int i = 0; i < next.Skills.Length; i++)
            soon.PrepareLook(slot.Find<Widget>("icon"), HeroLooks.OfSkill(next, i));
        soon.Text(MenuManager.Localization(next.Skills[0].Name), skillName.Style);
        soon.Text(MenuManager.Localization(next.Skills[0].Name + "描述") + "0123456789.", skillDesc.Style);
    }

    void ShowSkillInfo(int chosen)
    {
        skill = chosen;
        var info = hero.Skills[skill];
        skillName.Text = MenuManager.Localization(info.Name);
        skillDesc.Text = SkillTexts.Describe(info, startStats, level: 1);
        passive.Visible = skill == Passive;
        cd.Visible = info.Cd != 0;
        cdIcon.Visible = info.Cd != 0;
        cd.Text = Seconds(info.Cd);
        levels.Count = levelsOf[skill];
        (effectWhat.Visible, pauseWhat.Visible) = (levels.Count > 0 && info.Value != 0, levels.Count > 0);
        abilitySlots.Refresh();
        levels.Refresh();
    }

    /// <summary>Shows the skill's number and its cooldown at this level.</summary>
    void ShowLevel(Node row, SkillInfo info, int level)
    {
        row.Find<Widget>("lv").Text = Numbers.Level(level);
        row.Find<Widget>("effect").Text = info.Value == 0 ? "" : Numbers.Format(info.NumberFor(startStats, level));
        row.Find<Widget>("pause").Text = Seconds(info.Cd + info.CdAddPerLevel * (level - 1));
    }

    static string Seconds(Fp time) => Numbers.FormatDecimal(time.ToDouble(), "0.##");
}
