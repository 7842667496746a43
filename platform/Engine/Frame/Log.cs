using Velmora.Running;

namespace Velmora.Engine;

/// <summary>
/// Errors and warnings for operators. Each text is written to the console once, however often it occurs.
/// </summary>
public static class Log
{
    sealed class State
    {
        public readonly HashSet<string> WrittenKeys = [];
        public bool HidesWarnings;
        public Action<LogKind, string>? LineLogged;
        public int ErrorCount;
    }

    static readonly PerGame<State> current = new(static () => new());

    /// <summary>Keeps warnings off the console, for processes that run many players.</summary>
    public static ref bool HidesWarnings => ref current.Value.HidesWarnings;

    /// <summary>Raised for every line, repeated ones included, on the thread that logs it.</summary>
    public static event Action<LogKind, string>? LineLogged
    {
        add => current.Value.LineLogged += value;
        remove => current.Value.LineLogged -= value;
    }

    /// <summary>
    /// Number of errors since the start, repeated ones included. Tests and tools fail a match if it has any.
    /// </summary>
    public static int ErrorCount => current.Value.ErrorCount;

    public static void Error(string text) => Error(text, key: text);

    /// <param name="key">identifies similar errors: only the first of them is written to the console</param>
    public static void Error(string text, string key)
    {
        Interlocked.Increment(ref current.Value.ErrorCount);
        Notify(LogKind.Error, text);
        WriteOnce("error: " + text, key);
    }

    public static void Warning(string text)
    {
        Notify(LogKind.Warning, text);
        if (!HidesWarnings) WriteOnce("warning: " + text, text);
    }

    /// <summary>Sends a line to the subscribers, but not to the console.</summary>
    public static void Message(string text) => Notify(LogKind.Message, text);

    /// <summary>
    /// Calls the subscribers. Their exceptions must not reach the caller, who may be in the middle of a tick or
    /// handling another exception.
    /// </summary>
    static void Notify(LogKind kind, string text)
    {
        try { current.Value.LineLogged?.Invoke(kind, text); }
        catch (Exception exception) { WriteOnce("error: " + exception, exception.Message); }
    }

    static void WriteOnce(string line, string key)
    {
        var writtenKeys = current.Value.WrittenKeys;
        lock (writtenKeys)
            if (writtenKeys.Count < 1000 && writtenKeys.Add(key)) Console.Error.WriteLine(line);
    }
}

public enum LogKind { Message, Warning, Error }
