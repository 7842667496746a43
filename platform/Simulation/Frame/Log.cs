namespace Velmora.Simulation;

/// <summary>Lines for the people who look after the game. Each text is written once, however often it happens.</summary>
public static class Log
{
    static readonly HashSet<string> written = [];

    /// <summary>Warnings stay away from the console: many players write into one.</summary>
    public static bool IsForErrors { get; set; }

    /// <summary>Hears every line, as often as it is said, on the thread that says it.</summary>
    public static event Action<LogKind, string>? Heard;

    /// <summary>Errors since the start, repeated ones too: tests and tools hold them against a match.</summary>
    public static int Errors;

    public static void Error(string text)
    {
        Interlocked.Increment(ref Errors);
        Heard?.Invoke(LogKind.Error, text);
        Once("error: " + text);
    }

    public static void Warning(string text)
    {
        Heard?.Invoke(LogKind.Warning, text);
        if (!IsForErrors) Once("warning: " + text);
    }

    /// <summary>Something worth knowing later: it goes to whoever hears, not to the console.</summary>
    public static void Message(string text) => Heard?.Invoke(LogKind.Message, text);

    static void Once(string line)
    {
        lock (written)
            if (written.Count < 1000 && written.Add(line)) Console.Error.WriteLine(line);
    }
}

public enum LogKind { Message, Warning, Error }
