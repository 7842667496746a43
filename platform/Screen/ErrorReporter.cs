using Velmora.Running;

namespace Velmora.Screen;

/// <summary>
/// Keeps an exception inside the part of the game that caused it. Code that runs several parts catches
/// their exceptions with <see cref="TryReport"/> as the filter, and continues without the failed part.
/// </summary>
public static class ErrorReporter
{
    static readonly PerGame<HashSet<string>> reported = new(static () => []);
    static readonly PerGame<Action<string>?> report = new();

    /// <summary>Logs an exception. If this isn't set, as in tests, exceptions aren't caught.</summary>
    public static Action<string>? Report { get => report.Value; set => report.Value = value; }

    /// <summary>
    /// Reports an exception and returns whether to catch it. If the same exception occurs again, for example in every
    /// rendered frame, it isn't reported again.
    /// </summary>
    public static bool TryReport(object part, Exception exception)
    {
        if (Report == null) return false;
        string name = part as string ?? part.GetType().Name;
        if (reported.Value.Add($"{name} {exception.GetType()} {exception.Message}")) Report($"{name}: {exception}");
        return true;
    }

    /// <summary>Runs an action that the rest of the game can do without. Its exceptions are reported.</summary>
    public static void RunGuarded(object part, Action action)
    {
        try { action(); }
        catch (Exception exception) when (TryReport(part, exception)) { }
    }
}
