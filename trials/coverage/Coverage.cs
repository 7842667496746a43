using Velmora.Sim;

namespace Velmora.Trials;

/// <summary>
/// Checks that every part of the content has an effect. For each part, it plays a short scene with and without the
/// part.
/// </summary>
static class Coverage
{
    public static int Run()
    {
        var content = Content.Load();
        string[] errors =
        [
            .. SkillParts.FindIneffective(content).Select(part =>
                $"{part} changes nothing; use it in the hero.json of a hero in data/heroes, or remove it"),
            .. EquipmentCases.FindIneffective(content), .. EquipmentCases.FindConflicts(content),
            .. EquipmentStatTexts.FindWrongTexts(content),
            .. PassiveCases.FindIneffective(content), .. SkillTextCheck.FindWrongTexts(content),
        ];
        foreach (string error in errors) Console.Error.WriteLine(error);
        if (errors.Length == 0) Console.WriteLine("every part of the content has an effect");
        return errors.Length == 0 ? 0 : 1;
    }
}
