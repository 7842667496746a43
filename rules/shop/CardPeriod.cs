namespace Velmora.Rules;

/// <summary>The time for which a monthly card is valid.</summary>
public readonly record struct CardPeriod(DateTime Start, DateTime End)
{
    public const int Days = 30;

    /// <summary>Adds 30 days. If the card has expired, a new period begins today.</summary>
    /// <param name="current">the current period, which may have expired; null if there is none</param>
    /// <param name="today">the current time in Beijing</param>
    public static CardPeriod Extend(CardPeriod? current, DateTime today) =>
        current is { } card && card.End.Date > today.Date ? card with { End = card.End.AddDays(Days) }
            : new(today.Date, today.Date.AddDays(Days));
}
