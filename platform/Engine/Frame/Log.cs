using Velmora.Running;

namespace Velmora.Engine;

/// <summary>
/// Errors and warnings for operators. Each text is written to the console once, however often it occurs.
/// </summary>
public static class Log
{
    sealed class State
    {
        public readonly HashSet<string> Written = [];
        public bool IsForErrors;
        public Action<LogKind, string>? Heard;
        public int Errors;
    }

    static readonly PerGame<State> current = new(static () => new());

    /// <summary>Keeps warnings off the console, for processes that run many players.</summary>
    public static ref bool IsForErrors => ref current.Value.IsForErrors;

    /// <summary>Raised for every line, repeated ones included, on the thread that logs it.</summary>
    public static event Action<LogKind, string>? LineLogged
    {
        add => current.Value.Heard += value;
        remove => current.Value.Heard -= value;
    }

    /// <summary>
    /// Number of errors since the start, repeated ones included. Tests and tools fail a match if it has any.
    /// </summary>
    public static int Errors => current.Value.Errors;

    public static void Error(string text) => Error(text, same: text);

    /// <param name="same">identifies similar errors: only the first of them is written to the console</param>
    public static void Error(string text, string same)
    {
        Interlocked.Increment(ref current.Value.Errors);
        Notify(LogKind.Error, text);
        WriteOnce("error: " + text, same);
    }

    public static void Warning(string text)
    {
        Notify(LogKind.Warning, text);
        if (!IsForErrors) WriteOnce("warning: " + text, text);
    }

    /// <summary>Sends a line to the subscribers, but not to the console.</summary>
    public static void Message(string text) => Notify(LogKind.Message, text);

    /// <summary>
    /// Calls the subscribers. Their exceptions must not reach the caller, who may be in the middle of a tick or
    /// handling another exception.
    /// </summary>
    static void Notify(LogKind kind, string text)
    {
        try { current.Value.Heard?.Invoke(kind, text); }
        catch (Exception exception) { WriteOnce("error: " + exception, exception.Message); }
    }

    static void WriteOnce(string line, string same)
    {
        var written = current.Value.Written;
        lock (written)
            if (written.Count < 1000 && written.Add(same)) Console.Error.WriteLine(line);
    }
}

public enum LogKind { Message, Warning, Error }
