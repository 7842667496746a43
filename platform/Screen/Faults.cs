using Velmora.Running;

namespace Velmora.Screen;

/// <summary>
/// A fault stays in the part of the game that has it: whoever runs parts catches what they throw, as in
/// <c>catch (Exception fault) when (Faults.Bear(part, fault))</c>, and goes on without that part.
/// </summary>
public static class Faults
{
    static readonly PerGame<HashSet<string>> told = new(static () => []);
    static readonly PerGame<Action<string>?> heard = new();

    /// <summary>Writes them down. Where nobody does, as in tests, a fault is thrown on.</summary>
    public static Action<string>? Heard { get => heard.Value; set => heard.Value = value; }

    /// <summary>What goes wrong in every picture is told once.</summary>
    public static bool Bear(object part, Exception fault)
    {
        if (Heard == null) return false;
        string name = part as string ?? part.GetType().Name;
        if (told.Value.Add($"{name} {fault.GetType()} {fault.Message}")) Heard($"{name}: {fault}");
        return true;
    }

    /// <summary>Does something without which the rest can do.</summary>
    public static void Spare(object part, Action act)
    {
        try { act(); }
        catch (Exception fault) when (Bear(part, fault)) { }
    }
}
