namespace Velmora.Rules;

/// <summary>From when to when a monthly card runs.</summary>
public readonly record struct CardPeriod(DateTime Start, DateTime End)
{
    public const int Days = 30;

    /// <summary>A month more. A card that has run out begins anew.</summary>
    /// <param name="known">the one that there is, perhaps an old one</param>
    /// <param name="today">in Beijing</param>
    public static CardPeriod Extend(CardPeriod? known, DateTime today) =>
        known is { } card && card.End.Date > today.Date ? card with { End = card.End.AddDays(Days) } : new(today.Date, today.Date.AddDays(Days));
}
