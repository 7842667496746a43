using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>What a skill does, with the number that it has for this hero now.</summary>
static class SkillTexts
{
    /// <summary>The number in it is gold: it grows with the level.</summary>
    /// <param name="level">learned so far, 0 for none</param>
    public static string Describe(SkillInfo skill, in CharacterStats stats, int level)
    {
        int number = skill.NumberFor(stats, level);
        return MenuManager.Localization(skill.Name + "描述").Replace("{0}", number == 0 ? "" : $"<color=#FFE27A>{number}</color>");
    }

    /// <summary>Its name, and the level for which its number holds.</summary>
    public static string Name(SkillInfo skill, int level) =>
        MenuManager.Localization(skill.Name) + (level > 0 ? $" <size=24><color=#CFC6E8>{Numbers.Level(level)}</color></size>" : "");

    /// <summary>How strong a hero begins: what is promised before a match is what he has at its start.</summary>
    public static unsafe CharacterStats AtStart(HeroInfo hero) =>
        GameData.Content.Assets.Find(hero.Prototype) is { } prototype ? prototype.Find<CharacterData>()->BaseStats : default;

    public static int LevelOf(in CharacterData unit, int skill) => skill switch
    {
        0 => unit.InputInfo.Skill1Level, 1 => unit.InputInfo.Skill2Level, 2 => unit.InputInfo.Skill3Level, _ => 0,
    };
}
