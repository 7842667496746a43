using Velmora.Running;

namespace Velmora.Screen;

/// <summary>What happens in the game, line by line, for scripted runs: <c>Trace.Line($"clip {name}")</c>. Silent otherwise.</summary>
public static class Trace
{
    static readonly PerGame<TextWriter?> own = new();

    public static TextWriter? Out { get => own.Value; set => own.Value = value; }
    public static bool IsOn => Out != null;
    public static void Line(string text) => Out?.WriteLine(text);

    /// <summary>The fields of a record that say something: "input Direction=23 skillId=1"; "input -" when none does.</summary>
    public static void Record(string word, object record)
    {
        var said = record.GetType().GetFields().Select(f => (f.Name, Value: f.GetValue(record)))
            .Where(f => f.Value switch { null or false or 0 or (byte)0 or "" => false, _ => f.Value.ToString() != "0" });
        Line($"{word} {string.Join(' ', said.Select(f => $"{f.Name}={f.Value}").DefaultIfEmpty("-"))}");
    }
}
