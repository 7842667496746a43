using Velmora.Running;

namespace Velmora.Engine;

/// <summary>Lines for the people who look after the game. Each text is written once, however often it happens.</summary>
public static class Log
{
    sealed class Diary
    {
        public readonly HashSet<string> Written = [];
        public bool IsForErrors;
        public Action<LogKind, string>? Heard;
        public int Errors;
    }

    static readonly PerGame<Diary> own = new(static () => new());

    /// <summary>Warnings stay away from the console: many players write into one.</summary>
    public static ref bool IsForErrors => ref own.Value.IsForErrors;

    /// <summary>Hears every line, as often as it is said, on the thread that says it.</summary>
    public static event Action<LogKind, string>? Heard { add => own.Value.Heard += value; remove => own.Value.Heard -= value; }

    /// <summary>Errors since the start, repeated ones too: tests and tools hold them against a match.</summary>
    public static int Errors => own.Value.Errors;

    public static void Error(string text) => Error(text, same: text);

    /// <param name="same">what it has in common with others: only the first of them is written</param>
    public static void Error(string text, string same)
    {
        Interlocked.Increment(ref own.Value.Errors);
        Tell(LogKind.Error, text);
        Once("error: " + text, same);
    }

    public static void Warning(string text)
    {
        Tell(LogKind.Warning, text);
        if (!IsForErrors) Once("warning: " + text, text);
    }

    /// <summary>Something worth knowing later: it goes to whoever hears, not to the console.</summary>
    public static void Message(string text) => Tell(LogKind.Message, text);

    /// <summary>What goes wrong for who hears is no affair of who speaks: he may be in the middle of a step, or have another fault in hand.</summary>
    static void Tell(LogKind kind, string text)
    {
        try { own.Value.Heard?.Invoke(kind, text); }
        catch (Exception fault) { Once("error: " + fault, fault.Message); }
    }

    static void Once(string line, string same)
    {
        var written = own.Value.Written;
        lock (written)
            if (written.Count < 1000 && written.Add(same)) Console.Error.WriteLine(line);
    }
}

public enum LogKind { Message, Warning, Error }
