using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Texts about skills, with the numbers that currently apply to a hero.</summary>
static class SkillTexts
{
    /// <summary>
    /// Returns the description of a skill. The number that grows with the level is golden.
    /// </summary>
    /// <param name="level">the skill's level; 0 if the hero hasn't learned it</param>
    public static string Describe(SkillInfo skill, in CharacterStats stats, int level)
    {
        int number = skill.CalculateNumber(stats, level);
        string numberText = number == 0 ? "" : $"<color=#FFE27A>{number}</color>";
        return MenuManager.Localization(skill.Name + "描述").Replace("{0}", numberText);
    }

    /// <summary>Returns the name of a skill, followed by its level if the hero has learned it.</summary>
    public static string FormatName(SkillInfo skill, int level)
    {
        string name = MenuManager.Localization(skill.Name);
        return level > 0 ? $"{name} <size=24><color=#CFC6E8>{Numbers.FormatLevel(level)}</color></size>" : name;
    }

    /// <summary>Returns the attributes with which a hero begins a match, for texts outside matches.</summary>
    public static unsafe CharacterStats GetStartingStats(HeroInfo hero)
    {
        var prototype = GameData.Content.Assets.Find(hero.Prototype);
        return prototype != null ? prototype.Find<CharacterData>()->BaseStats : default;
    }

    public static int GetLevel(in CharacterData unit, int skill) => skill switch
    {
        0 => unit.InputInfo.Skill1Level,
        1 => unit.InputInfo.Skill2Level,
        2 => unit.InputInfo.Skill3Level,
        _ => 0,
    };
}
