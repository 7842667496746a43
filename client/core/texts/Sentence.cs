namespace Velmora.Client.Core;

/// <summary>
/// A text for players: a term from the text table, and the values to insert after translation, because the table has no text with values in it:
/// <c>Say(new("获得{0}金币", coins))</c>. A plain string is a term without values.
/// </summary>
public readonly record struct Sentence(string Term, params object?[] Values)
{
    public static implicit operator Sentence(string term) => new(term);

    public override string ToString() => MenuManager.Localization(Term) is var text && Values is { Length: > 0 } ? string.Format(text, Values) : text;
}
