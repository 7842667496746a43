/*
 * Fills a panel with the details of one hero at a time. The constructor registers row callbacks
 * that read the hero and startingStats fields, so Show sets both before it sizes and refreshes the
 * lists. Tapping a skill only replaces the description, which is worked out from the same starting
 * stats.
 */
using Velmora.Client.Heroes;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Information about a hero before it is chosen: its figure, starting attributes and skills.</summary>
sealed class HeroSheet
{
    const int ShownLevel = 1, PassiveSkill = 3;

    /// <summary>
    /// The order must match the cases in ValueOf, which gets the row index.
    /// </summary>
    static readonly string[] attributeNames = ["最大生命", "物理攻击", "物理防御", "法术防御", "移动速度", "每秒回血"];

    [Id] readonly Widget model = null!, name = null!, skillText = null!;
    [Id] readonly ScrollList stats = null!, skills = null!;
    [Id] readonly Node nobody = null!;                      // shown until the player has tapped a hero
    [Id] readonly Node somebody = null!;                    // contains the information about the hero

    readonly HeroStage stage;
    HeroInfo? hero;
    CharacterStats startingStats;

    public HeroSheet(Node panel)
    {
        IdAttribute.Bind(this, panel);
        stage = new(model);
        stats.Bind = (row, i) =>
        {
            row.Find<Widget>("what").Text = MenuManager.Localization(attributeNames[i]);
            // Math.Round takes halves to the even number, so 2.5 appears as 2.
            row.Find<Widget>("value").Text = Numbers.Format((int)Math.Round(ValueOf(i).ToDouble()));
        };
        skills.Bind = (row, i) => row.Find<Widget>("icon").Look = HeroLooks.GetSkillIcon(hero!, i);
        skills.OnTap(ShowSkillText);
        (nobody.Visible, somebody.Visible) = (true, false);
    }

    public void Show(HeroInfo newHero)
    {
        // Tapping the same hero again keeps the skill text that the player has opened.
        if (newHero == hero) return;
        hero = newHero;
        startingStats = SkillTexts.GetStartingStats(newHero);
        (nobody.Visible, somebody.Visible) = (false, true);
        name.Text = MenuManager.Localization(hero.HeroName);
        stage.Show(hero.Folder);
        stats.Count = attributeNames.Length;
        skills.Count = hero.Skills.Length;
        stats.Refresh();
        skills.Refresh();
        ShowSkillText(0);
    }

    void ShowSkillText(int skill)
    {
        var info = hero!.Skills[skill];
        // Skills 0 to 2 pass level 1 for the title, later ones pass 0; the description uses level
        // 1 for all.
        string title = SkillTexts.FormatName(info, skill < PassiveSkill ? ShownLevel : 0);
        skillText.Text = $"<color=#FFD79A>{title}</color>\n{SkillTexts.Describe(info, startingStats, ShownLevel)}";
    }

    /// <summary>
    /// Damage is negated for display: -50 and -10 give 60. Speed is scaled, so 3.5 gives 350.
    /// </summary>
    Fp ValueOf(int stat) => stat switch
    {
        0 => startingStats.Health.Value,
        1 => -startingStats.BaseDamage.Value - startingStats.PhysicalDamage.Value,
        2 => startingStats.PhysicalResistance.Value,
        3 => startingStats.MagicResistance.Value,
        4 => startingStats.Speed.Value * 100,
        _ => startingStats.HealthRegen.Value
    };
}
