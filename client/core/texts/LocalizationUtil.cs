using System.Text.RegularExpressions;

namespace Velmora.Client.Core;

/// <summary>Turns the Chinese source of a text into the current language. Unknown texts stay as they are.</summary>
public static partial class LocalizationUtil
{
    static readonly PerGame<TextTable?> own = new();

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

    internal static string Find(string term, string key) => Table?.Find(key) is { Length: > 0 } text ? text : term;

    static string Key(string term) => string.IsNullOrEmpty(term) ? ""
        : term.Contains('《') || term.Contains('》') ? term.Replace("《", "").Replace("》", "")
        : term.Contains('+') || term.Contains('{') || term.Contains('%') ? term
        : Marks().Replace(term, " ");

    [GeneratedRegex(@"[^\w\s]")] internal static partial Regex Marks();
}
