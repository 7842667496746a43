namespace Velmora.Rules;

/// <summary>A player's monthly card. Times are Beijing's.</summary>
public sealed class MonthlyCard : IRow
{
    public static string Class => "MonthlyCardForm";

    /// <summary>Null: he has never had one.</summary>
    public DateTime? startTime, endTime;

    /// <summary>When the one before it ran out: what that gave can still be taken. Null: there was none.</summary>
    public DateTime? formerEnd;

    /// <summary>The day on which he last took what it gives each day.</summary>
    public string recentCollectionDate = "";
}
