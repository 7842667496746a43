namespace Velmora.Client.Core;

/// <summary>
/// A text for players: a term of the text table, and the values to put into its translation:
/// <c>ShowToast(new("获得{0}金币", coins))</c>. The term is translated before the values are inserted, because the table
/// only contains the term. A plain string is a term without values.
/// </summary>
public readonly record struct LocalizedText(string Term, params object?[] Values)
{
    public static implicit operator LocalizedText(string term) => new(term);

    public override string ToString()
    {
        string text = MenuManager.Localization(Term);
        return Values is { Length: > 0 } ? string.Format(text, Values) : text;
    }
}
