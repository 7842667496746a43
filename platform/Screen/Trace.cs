using Velmora.Running;

namespace Velmora.Screen;

/// <summary>
/// Prints what happens in the game while a script plays it. Without a script, it does nothing.
/// </summary>
public static class Trace
{
    static readonly PerGame<TextWriter?> current = new();

    public static TextWriter? Out { get => current.Value; set => current.Value = value; }
    public static bool IsOn => Out != null;
    public static void WriteLine(string text) => Out?.WriteLine(text);

    /// <summary>
    /// Prints the fields of a record that aren't empty, such as "input Direction=23 skillId=1". If all fields are
    /// empty, prints "input -".
    /// </summary>
    public static void WriteRecord(string label, object record)
    {
        var fields = record.GetType().GetFields().Select(f => (f.Name, Value: f.GetValue(record)))
            .Where(f => f.Value is not (null or false or 0 or (byte)0 or "") && f.Value.ToString() != "0");
        WriteLine($"{label} {string.Join(' ', fields.Select(f => $"{f.Name}={f.Value}").DefaultIfEmpty("-"))}");
    }
}
