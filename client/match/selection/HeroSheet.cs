using Velmora.Client.Heroes;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Information about a hero before it is chosen: its figure, starting attributes and skills.</summary>
sealed class HeroSheet
{
    const int Level = 1, Passive = 3;

    static readonly string[] attributeNames = ["最大生命", "物理攻击", "物理防御", "法术防御", "移动速度", "每秒回血"];

    [Id] readonly Widget model = null!, name = null!, skillText = null!;
    [Id] readonly ScrollList stats = null!, skills = null!;
    [Id] readonly Node nobody = null!, somebody = null!;

    readonly HeroStage stage;
    HeroInfo? hero;
    CharacterStats start;

    public HeroSheet(Node panel)
    {
        IdAttribute.Bind(this, panel);
        stage = new(model);
        stats.Bind = (row, i) => (row.Find<Widget>("what").Text, row.Find<Widget>("value").Text) =
            (MenuManager.Localization(attributeNames[i]), Numbers.Format((int)Math.Round(ValueOf(i).ToDouble())));
        skills.Bind = (row, i) => row.Find<Widget>("icon").Look = HeroLooks.OfSkill(hero!, i);
        skills.OnTap(ShowSkillText);
        (nobody.Visible, somebody.Visible) = (true, false);
    }

    public void Show(HeroInfo shown)
    {
        if (shown == hero) return;
        (hero, start) = (shown, SkillTexts.AtStart(shown));
        (nobody.Visible, somebody.Visible) = (false, true);
        name.Text = MenuManager.Localization(hero.HeroName);
        stage.Show(hero.Folder);
        (stats.Count, skills.Count) = (attributeNames.Length, hero.Skills.Length);
        stats.Refresh();
        skills.Refresh();
        ShowSkillText(0);
    }

    void ShowSkillText(int skill) =>
        skillText.Text = $"<color=#FFD79A>{SkillTexts.Name(hero!.Skills[skill], skill < Passive ? Level : 0)}</color>\n"
            + SkillTexts.Describe(hero.Skills[skill], start, Level);

    Fp ValueOf(int stat) => stat switch
    {
        0 => start.Health.Value,
        1 => -start.BaseDamage.Value - start.PhysicalDamage.Value,
        2 => start.PhysicalResistance.Value,
        3 => start.MagicResistance.Value,
        4 => start.Speed.Value * 100,
        _ => start.HealthRegen.Value
    };
}
