namespace Velmora.Rules;

/// <summary>A player's monthly card. Times are in Beijing time.</summary>
public sealed class MonthlyCard : IRow
{
    public static string Class => "MonthlyCardForm";

    /// <summary>Null if the player has never had a card.</summary>
    public DateTime? startTime, endTime;

    /// <summary>
    /// End of the previous card, whose rewards can still be claimed. Null if there was no previous card.
    /// </summary>
    public DateTime? formerEnd;

    /// <summary>The last day whose daily reward the player has claimed.</summary>
    public LastDay recentCollectionDate;
}
