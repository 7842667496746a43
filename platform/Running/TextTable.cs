using System.Globalization;
using System.Text.RegularExpressions;

namespace Velmora.Running;

/// <summary>
/// Every text of the game in its five languages, from the tab-separated files of some folders. The simplified Chinese source
/// is the key; where its readers see something else, that stands in the last column behind " = ".
/// </summary>
public sealed partial class TextTable
{
    public static readonly string[] Languages = ["zh-CN", "zh-TW", "en", "es", "pt"];

    readonly Dictionary<string, string[]> texts = [];
    int column;

    public TextTable(params string[] folders)
    {
        foreach (var file in folders.Where(Directory.Exists)
            .SelectMany(f => Directory.GetFiles(f, "*.tsv", SearchOption.AllDirectories).Order(StringComparer.Ordinal)))
            foreach (var line in File.ReadLines(file).Skip(1))
            {
                var cells = line.Split('\t');
                if (cells.Length < 5 || cells[0] == "") continue;
                int own = cells.Length > 5 ? cells[5].IndexOf(" = ", StringComparison.Ordinal) : -1;
                texts.TryAdd(cells[0], [own >= 0 ? cells[5][(own + 3)..] : cells[0], cells[1], cells[2], cells[3], cells[4]]);
            }
    }

    public string Language
    {
        get => Languages[column];
        set => column = Math.Max(0, Array.IndexOf(Languages, value));
    }

    /// <summary>The language has letters, not characters: longer lines, smaller type.</summary>
    public bool IsLatin => column > 1;

    internal IReadOnlyCollection<string> Terms => texts.Keys;

    /// <summary>Numbers that texts have by their names, as "{cardDays}". Null: there is no such.</summary>
    public Func<string, string?> Number { get; set; } = static _ => null;

    /// <summary>How its readers write numbers: 5,5 in Portuguese.</summary>
    public NumberFormatInfo Digits => Language == "pt" ? withComma : NumberFormatInfo.InvariantInfo;

    static readonly NumberFormatInfo withComma = new() { NumberDecimalSeparator = "," };

    /// <summary>The text of the current language, empty when there is none.</summary>
    public string Find(string term) => !texts.TryGetValue(term, out var text) ? "" : !text[column].Contains('{') ? text[column]
        : Named.Replace(text[column], name => Number(name.Groups[1].Value) ?? name.Value);

    /// <summary>What isn't {0}, {1} and so on.</summary>
    [GeneratedRegex(@"\{([a-z]\w*)\}")] public static partial Regex Named { get; }

    /// <summary>The same in each language.</summary>
    public IReadOnlyList<string> FindAll(string term) => texts.GetValueOrDefault(term) ?? [];

    /// <summary>Finds every text also under what this makes of its term.</summary>
    public void AddKeys(Func<string, string> key)
    {
        foreach (var (term, text) in texts.ToArray()) texts.TryAdd(key(term), text);
    }

    /// <summary>
    /// A text as the tables write it: terms joined by "|"; 'quoted' what is no term, and [in brackets] a sample; {0} takes the
    /// first of the values.
    /// </summary>
    public string Say(string text, params ReadOnlySpan<string> values)
    {
        var said = string.Concat(
            text.Split('|').Select(t => t is ['[', .., ']'] or ['\'', .., '\''] ? t[1..^1] : Find(t) is { Length: > 0 } found ? found : t));
        for (int i = 0; i < values.Length; i++) said = said.Replace($"{{{i}}}", Find(values[i]) is { Length: > 0 } found ? found : values[i]);
        return said;
    }
}
