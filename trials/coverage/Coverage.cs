using Velmora.Sim;

namespace Velmora.Trials;

/// <summary>Plays a short case for everything that the content can do, with it and without it.</summary>
static class Coverage
{
    public static int Run()
    {
        var content = Content.Load();
        string[] faults =
        [
            .. SkillParts.FindDead(content).Select(part => $"{part} changes nothing"),
            .. EquipmentCases.FindIdle(content), .. EquipmentCases.FindSilenced(content), .. EquipmentLines.FindLies(content),
            .. PassiveCases.FindIdle(content), .. Cards.FindLies(content),
        ];
        foreach (string fault in faults) Console.Error.WriteLine(fault);
        if (faults.Length == 0) Console.WriteLine("every part of the content shows");
        return faults.Length == 0 ? 0 : 1;
    }
}
