namespace Velmora.Tools;

/// <summary>
/// When players are there. Most days begin at noon. On every third they come so late that the day ends while they play, and in the middle so
/// does a season.
/// </summary>
sealed class MonthDays
{
    /// <summary>Most are in a match by then.</summary>
    static readonly TimeSpan toMidnight = TimeSpan.FromSeconds(40);

    /// <summary>Beijing's, by world time.</summary>
    static readonly TimeSpan noon = TimeSpan.FromHours(4), midnight = TimeSpan.FromHours(16);

    readonly DateTime first;
    readonly int middle;

    public MonthDays(int days)
    {
        middle = days / 2;
        var today = DateTime.UtcNow.Date;
        first = Season.At(today.AddDays(middle + 2)).End.AddDays(-1 - middle);
    }

    /// <returns>how far ahead the clocks are on that day</returns>
    public TimeSpan Begin(int day)
    {
        var date = first.AddDays(day);
        var begins = day == middle ? date.AddDays(1) - toMidnight : day % 3 == 1 ? date + midnight - toMidnight : date + noon;
        return begins - DateTime.UtcNow;
    }
}
