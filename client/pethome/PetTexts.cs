namespace Velmora.Client.PetHome;

/// <summary>Builds the texts of the pet home.</summary>
static class PetTexts
{
    /// <summary>Joins a label and its value, with a space between them in languages with Latin letters.</summary>
    public static string JoinLabel(string label, string value)
    {
        string translated = MenuManager.Localization(label);
        return translated.EndsWith(':') ? $"{translated} {value}" : translated + value;
    }

    public static string Format(string term, params ReadOnlySpan<object?> values) =>
        string.Format(MenuManager.Localization(term), values);

    /// <summary>
    /// Returns a text about a cat's mood, needs and wish. In languages with Latin letters, the wish is a sentence of
    /// its own.
    /// </summary>
    public static string DescribeCat(CatState state, bool isLatin)
    {
        string text =
            string.Concat([MenuManager.Localization(state.Mood), .. state.Needs.Select(MenuManager.Localization)]);
        if (state.Wish == null) return text;
        return text + (isLatin ? ". " : "，") + MenuManager.Localization(state.Wish);
    }
}
