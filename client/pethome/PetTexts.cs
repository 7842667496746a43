namespace Velmora.Client.PetHome;

static class PetTexts
{
    /// <summary>A label and its value. Where words have letters there is a blank between them.</summary>
    public static string Labelled(string label, string value)
    {
        string said = MenuManager.Localization(label);
        return said.EndsWith(':') ? $"{said} {value}" : said + value;
    }

    public static string Filled(string term, params ReadOnlySpan<object?> values) => string.Format(MenuManager.Localization(term), values);

    /// <summary>How she is, as one would say it; what she would like follows, or is a sentence of its own.</summary>
    public static string Of(CatState state, bool isLatin) => string.Concat(
        [MenuManager.Localization(state.Mood), .. state.Lacks.Select(MenuManager.Localization),
            .. state.Wish == null ? (string[])[] : [isLatin ? ". " : "，", MenuManager.Localization(state.Wish)]]);
}
