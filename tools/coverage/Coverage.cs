using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Plays a short case for everything that the content can do, with it and without it.</summary>
static class Coverage
{
    public static int Run()
    {
        var dead = SkillParts.FindDead(Content.Load());
        foreach (string part in dead) Console.Error.WriteLine($"{part} changes nothing");
        if (dead.Count == 0) Console.WriteLine("every part of the content shows");
        return dead.Count == 0 ? 0 : 1;
    }
}
