namespace Velmora.Rules;

/// <summary>The time for which a monthly card is valid.</summary>
public readonly record struct CardPeriod(DateTime Start, DateTime End)
{
    public const int Days = 30;

    /// <summary>Adds 30 days. If the card has expired, a new period begins today.</summary>
    /// <param name="currentPeriod">the current period, which may have expired; null if there is none</param>
    /// <param name="beijingTime">the current time in Beijing</param>
    public static CardPeriod Extend(CardPeriod? currentPeriod, DateTime beijingTime) =>
        currentPeriod is { } card && card.End.Date > beijingTime.Date ? card with { End = card.End.AddDays(Days) }
            : new(beijingTime.Date, beijingTime.Date.AddDays(Days));
}
