using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The page of the scoreboard about a single hero, with its figure, attributes and skills.</summary>
public sealed unsafe class CharacterInfoUI()
    : Panel("heropanel", "heroContent", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    static readonly string[] stats = ["最大生命", "物理攻击", "物理防御", "法术防御", "移动速度"];

    /// <summary>The attributes, and the sum of the reductions of all cooldowns in thousandths.</summary>
    readonly int[] values = new int[stats.Length + 1];
    [Id] readonly ScrollList numbers = null!, skills = null!;
    [Id] readonly Widget HeroName = null!, heroImg = null!;
    [Id] readonly Node AbilityInfo = null!;
    PuppetNode? figure;
    HeroInfo? hero;
    EntityRef entity;

    protected override void OnCreate()
    {
        AbilityInfo.Destroy();                              // only the battle screen uses this part of the table
        numbers.Count = stats.Length;
        numbers.Bind = FillNumber;
        skills.Bind = SetAbilityInfo;
    }

    /// <summary>Shows another hero.</summary>
    public void SetCharacterInfos(EntityRef heroEntity)
    {
        entity = heroEntity;
        hero = HeroLooks.FindInfo(heroEntity);
        if (hero == null) return;
        HeroName.Text = MenuManager.Localization(hero.HeroName);
        var puppet = App.PuppetFiles.Get("puppets/" + HeroLooks.GetDrawing(heroEntity));
        if (figure == null) figure = PuppetNode.Replace(heroImg, puppet);
        else figure.ClipPlayer.Puppet = puppet;
        skills.Count = hero.Skills.Length;
        Update();
        numbers.Refresh();
        skills.Refresh();
    }

    protected override void OnUpdate(float time)
    {
        if (!Update()) return;
        numbers.Refresh();
        skills.Refresh();
    }

    /// <summary>Reads the attributes. Returns whether any has changed.</summary>
    bool Update()
    {
        if (MatchSimulation.Verified is not { } frame || !frame.Has<CharacterData>(entity)) return false;
        ref readonly var currentStats = ref frame.Get<CharacterData>(entity).BaseStats;
        // Whole numbers, as on the page that compares all heroes, in the order of stats. Damage is stored as a negative
        // number.
        bool hasChanged = UpdateValue(0, (int)currentStats.Health.MaxValue);
        hasChanged |= UpdateValue(1,
            -(int)(currentStats.BaseDamage.ModifiedViewValue + currentStats.PhysicalDamage.ModifiedViewValue));
        hasChanged |= UpdateValue(2, (int)currentStats.PhysicalResistance.ModifiedViewValue);
        hasChanged |= UpdateValue(3, (int)currentStats.MagicResistance.ModifiedViewValue);
        hasChanged |= UpdateValue(4, (int)Math.Round((currentStats.Speed.ModifiedViewValue * 100).ToDouble()));
        Fp reductions = GetReduction(frame, 0) + GetReduction(frame, 1) + GetReduction(frame, 2);
        hasChanged |= UpdateValue(5, (int)(reductions * 1000));
        return hasChanged;
    }

    /// <summary>Returns the share by which equipment and heirlooms shorten a skill's cooldown.</summary>
    Fp GetReduction(Frame frame, int skill)
    {
        var ability = frame.Get<Abilities>(entity).GetAbility(frame, AbilityType.Skill_1 + skill);
        return ability == null ? 0 : ability->ReductionFactor;
    }

    bool UpdateValue(int index, int value)
    {
        if (value == values[index]) return false;
        values[index] = value;
        return true;
    }

    void FillNumber(Node row, int index)
    {
        row.Find<Widget>("statTxt").Text = MenuManager.Localization(stats[index]);
        row.Find<Widget>("statValue").Text = Numbers.Format(values[index]);
    }

    void SetAbilityInfo(Node row, int index)
    {
        if (hero == null || MatchSimulation.Verified is not { } frame || !frame.Has<CharacterData>(entity)) return;
        var skill = hero.Skills[index];
        ref readonly var unit = ref frame.Get<CharacterData>(entity);
        int level = SkillTexts.GetLevel(unit, index);
        row.Find<Widget>("icon").Look = HeroLooks.GetSkillIcon(hero, index);
        row.Find<Widget>("skillName").Text = SkillTexts.FormatName(skill, level);
        row.Find<Widget>("skillDesc").Text = SkillTexts.Describe(skill, unit.BaseStats, level);
        Fp cooldown = skill.Cd + skill.CdAddPerLevel * Math.Max(level - 1, 0);
        cooldown *= 1 - GetReduction(frame, index);
        row.Find("cd").Visible = cooldown > 0;
        row.Find<Widget>("cdTxt").Text = Numbers.FormatDecimal(cooldown.ToDouble()) + " s";
    }
}
