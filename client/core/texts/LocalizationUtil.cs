using System.Text.RegularExpressions;

namespace Velmora.Client.Core;

/// <summary>Translates the Chinese source texts into the current language. Unknown texts stay as they are.</summary>
public static partial class LocalizationUtil
{
    static readonly PerGame<TextTable?> current = new();
    static readonly PerGame<HashSet<string>> missingTerms = new(static () => []);

    internal const string Untranslated = "Nobody has translated this text";

    /// <summary>All texts of the client. Set once at the start.</summary>
    public static TextTable? Table { get => current.Value; private set => current.Value = value; }

    public static void Use(TextTable table)
    {
        Table = table;
        table.GetPlaceholder = RuleNumbers.Find;
        // The table must normalise its keys in the same way as lookups normalise terms.
        table.AddKeys(GetLookupKey);
        table.AddKeys(MenuManager.GetLookupKey);
    }

    /// <summary>The separator between a name and a description.</summary>
    public static string Colon => Table is { IsLatin: true } ? ": " : "：";

    /// <summary>Adds a remark in brackets: "Mia (Team)", but "小鱼干(我方)".</summary>
    public static string AddRemark(string text, string remark) =>
        $"{text}{(Table is { IsLatin: true } ? " " : "")}({remark})";

    /// <summary>Returns a text in the current language.</summary>
    public static string Localization(string term) => Find(term, GetLookupKey(term));

    /// <summary>
    /// Returns the translation; null if the table doesn't contain the text. Use this for texts that may come from
    /// players or contain names, because it logs no error.
    /// </summary>
    public static string? FindTranslation(string text) => FindText(MenuManager.GetLookupKey(text));

    static string? FindText(string key) => Table?.Find(key) is { Length: > 0 } text ? text : null;

    /// <summary>
    /// Returns the translation; without one, the Chinese term. Logs missing translations, because players would see
    /// Chinese. The usual cause is a value that was inserted before the lookup.
    /// </summary>
    internal static string Find(string term, string key)
    {
        if (FindText(key) is { } text) return text;
        if (Table != null && term.Any(static letter => letter is >= '\u4e00' and <= '\u9fff')
            && missingTerms.Value.Add(term))
            Engine.Log.Error($"{Untranslated}: \"{term}\"");
        return term;
    }

    static string GetLookupKey(string term)
    {
        if (string.IsNullOrEmpty(term)) return "";
        if (term.Contains('《') || term.Contains('》')) return term.Replace("《", "").Replace("》", "");
        if (term.Contains('+') || term.Contains('{') || term.Contains('%')) return term;
        return PunctuationPattern().Replace(term, " ");
    }

    [GeneratedRegex(@"[^\w\s]")] internal static partial Regex PunctuationPattern();
}
