namespace Velmora.Screen;

/// <summary>What happens in the game, line by line, for scripted runs: <c>Trace.Line($"clip {name}")</c>. Silent otherwise.</summary>
public static class Trace
{
    public static TextWriter? Out { get; set; }
    public static bool IsOn => Out != null;
    public static void Line(string text) => Out?.WriteLine(text);
}
