using System.Globalization;
using System.Text.RegularExpressions;

namespace Velmora.Running;

/// <summary>
/// All texts of the game in five languages, read from the tab-separated files of some folders. The key is the
/// simplified Chinese source text. If Chinese players see a different text, the last column contains it after " = ".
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
                int separator = cells.Length > 5 ? cells[5].IndexOf(" = ", StringComparison.Ordinal) : -1;
                string chinese = separator >= 0 ? cells[5][(separator + 3)..] : cells[0];
                texts.TryAdd(cells[0], [chinese, cells[1], cells[2], cells[3], cells[4]]);
            }
    }

    public string Language
    {
        get => Languages[column];
        set => column = Math.Max(0, Array.IndexOf(Languages, value));
    }

    /// <summary>Whether the language uses the Latin alphabet, which needs longer lines and smaller type.</summary>
    public bool IsLatin => column > 1;

    internal IReadOnlyCollection<string> Keys => texts.Keys;

    /// <summary>
    /// Returns the value of a named placeholder, such as "{cardDays}", or null if there is no such placeholder.
    /// </summary>
    public Func<string, string?> GetPlaceholder { get; set; } = static _ => null;

    /// <summary>The number format of the current language: 5,5 in Portuguese.</summary>
    public NumberFormatInfo NumberFormat => Language == "pt" ? withComma : NumberFormatInfo.InvariantInfo;

    static readonly NumberFormatInfo withComma = new() { NumberDecimalSeparator = "," };

    /// <summary>Returns the text in the current language, or an empty text if there is none.</summary>
    public string Find(string term)
    {
        if (!texts.TryGetValue(term, out var translations)) return "";
        string text = translations[column];
        if (!text.Contains('{')) return text;
        return PlaceholderPattern.Replace(text, name => GetPlaceholder(name.Groups[1].Value) ?? name.Value);
    }

    /// <summary>Matches named placeholders, but not {0}, {1} and so on.</summary>
    [GeneratedRegex(@"\{([a-z]\w*)\}")] public static partial Regex PlaceholderPattern { get; }

    /// <summary>Returns the text in all languages.</summary>
    public IReadOnlyList<string> FindAll(string term) => texts.GetValueOrDefault(term) ?? [];

    /// <summary>Makes each text available under a second key, too.</summary>
    /// <param name="key">returns the second key for the first one</param>
    public void AddKeys(Func<string, string> key)
    {
        foreach (var (term, text) in texts.ToArray()) texts.TryAdd(key(term), text);
    }

    /// <summary>
    /// Builds a text from the notation of the data tables: "|" joins keys. 'Quotes' and [brackets] enclose text that
    /// isn't translated. {0} becomes the first of the values.
    /// </summary>
    public string Format(string text, params ReadOnlySpan<string> values)
    {
        string result = string.Concat(text.Split('|').Select(FormatPart));
        for (int i = 0; i < values.Length; i++) result = result.Replace($"{{{i}}}", FindOrKeep(values[i]));
        return result;
    }

    string FormatPart(string part) => part is ['[', .., ']'] or ['\'', .., '\''] ? part[1..^1] : FindOrKeep(part);

    /// <summary>Returns the text in the current language, or the term itself if it is missing.</summary>
    string FindOrKeep(string term) => Find(term) is { Length: > 0 } found ? found : term;
}
