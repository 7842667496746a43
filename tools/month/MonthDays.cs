using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>
/// When players are there. Most days begin at noon. On every third they come so late that the day ends while they play, and in the middle so
/// does a season: what they play then lasts until it is over.
/// </summary>
sealed class MonthDays
{
    static readonly TimeSpan spare = TimeSpan.FromSeconds(10);

    /// <summary>Beijing's, by world time.</summary>
    static readonly TimeSpan noon = TimeSpan.FromHours(4), midnight = TimeSpan.FromHours(16);

    readonly DateTime first;
    readonly int middle;

    /// <summary>So long after its beginning they are in their first match, on this machine: each day tells it for the next one.</summary>
    TimeSpan untilMatch = TimeSpan.FromSeconds(20);
    TimeSpan? toMidnight;
    long began;
    bool hasPlayed;

    public MonthDays(int days)
    {
        middle = days / 2;
        var today = DateTime.UtcNow.Date;
        first = Season.At(today.AddDays(middle + 2)).End.AddDays(-1 - middle);
    }

    /// <returns>how far ahead the clocks are on that day</returns>
    public TimeSpan Begin(int day)
    {
        (began, hasPlayed) = (Stopwatch.GetTimestamp(), false);
        toMidnight = day == middle || day % 3 == 1 ? untilMatch * 1.5 + spare : null;
        var date = first.AddDays(day);
        return (toMidnight is { } left ? (day == middle ? date.AddDays(1) : date + midnight) - left : date + noon) - DateTime.UtcNow;
    }

    /// <summary>A match has begun.</summary>
    /// <returns>until when it lasts at least</returns>
    public Task Play()
    {
        var passed = Stopwatch.GetElapsedTime(began);
        if (!hasPlayed) (hasPlayed, untilMatch) = (true, passed);
        return toMidnight > passed ? Task.Delay(toMidnight.Value - passed + TimeSpan.FromSeconds(1)) : Task.CompletedTask;
    }
}
