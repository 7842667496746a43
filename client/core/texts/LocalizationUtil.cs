using System.Text.RegularExpressions;

namespace Velmora.Client.Core;

/// <summary>Turns the Chinese source of a text into the current language. Unknown texts stay as they are.</summary>
public static partial class LocalizationUtil
{
    static readonly PerGame<TextTable?> own = new();
    static readonly PerGame<HashSet<string>> missing = new(static () => []);

    internal const string Untranslated = "Nobody has translated this text";

    /// <summary>The game's texts; set when the program starts.</summary>
    public static TextTable? Table { get => own.Value; private set => own.Value = value; }

    public static void Use(TextTable table)
    {
        Table = table;
        table.Number = RuleNumbers.Find;
        table.AddKeys(Key);                                // both sides of a lookup agree on how a term is written
        table.AddKeys(MenuManager.Key);
    }

    /// <summary>Between a name and what is said of it.</summary>
    public static string Colon => Table is { IsLatin: true } ? ": " : "：";

    public static string Localization(string term) => Find(term, Key(term));

    /// <summary>What others have written, or what is put together from names: perhaps it is one of the game's texts.</summary>
    public static string? Known(string text) => Row(MenuManager.Key(text));

    static string? Row(string key) => Table?.Find(key) is { Length: > 0 } text ? text : null;

    /// <summary>Players of other languages would read a missing one in Chinese: whoever has put a value into it finds that in the log.</summary>
    internal static string Find(string term, string key)
    {
        if (Row(key) is { } text) return text;
        if (Table != null && term.Any(static letter => letter is >= '\u4e00' and <= '\u9fff') && missing.Value.Add(term))
            Engine.Log.Error($"{Untranslated}: \"{term}\"");
        return term;
    }

    static string Key(string term) => string.IsNullOrEmpty(term) ? ""
        : term.Contains('《') || term.Contains('》') ? term.Replace("《", "").Replace("》", "")
        : term.Contains('+') || term.Contains('{') || term.Contains('%') ? term
        : Marks().Replace(term, " ");

    [GeneratedRegex(@"[^\w\s]")] internal static partial Regex Marks();
}
