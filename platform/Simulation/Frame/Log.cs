namespace Velmora.Simulation;

/// <summary>Lines for the people who look after the game. Each text is written once, however often it happens.</summary>
public static class Log
{
    static readonly HashSet<string> written = [];

    public static Action<string> Write { get; set; } = Console.Error.WriteLine;

    /// <summary>Errors since the start, repeated ones too: tests and tools hold them against a match.</summary>
    public static int Errors;

    public static void Error(string text)
    {
        Interlocked.Increment(ref Errors);
        Once("error: " + text);
    }

    public static void Warning(string text) => Once("warning: " + text);

    static void Once(string line)
    {
        lock (written)
            if (written.Count < 1000 && written.Add(line)) Write(line);
    }
}
