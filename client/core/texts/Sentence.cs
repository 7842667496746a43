namespace Velmora.Client.Core;

/// <summary>
/// What a player reads: a row of the table of texts, and the values that stand in it. A plain string is such a row. Values are put in
/// afterwards, as no row is found by them: <c>Say(new("获得{0}金币", coins))</c>.
/// </summary>
public readonly record struct Sentence(string Term, params object?[] Values)
{
    public static implicit operator Sentence(string term) => new(term);

    public override string ToString() => MenuManager.Localization(Term) is var text && Values is { Length: > 0 } ? string.Format(text, Values) : text;
}
