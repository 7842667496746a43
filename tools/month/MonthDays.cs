using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>
/// The simulated times at which players are online. Most days begin at noon. Every third day begins so late that it
/// ends during a match. In the middle of the month, a season ends during a match, too. These matches last until the day
/// or the season is over.
/// </summary>
sealed class MonthDays
{
    static readonly TimeSpan reserve = TimeSpan.FromSeconds(10);

    /// <summary>Noon and midnight in Beijing, in UTC.</summary>
    static readonly TimeSpan noon = TimeSpan.FromHours(4), midnight = TimeSpan.FromHours(16);

    readonly DateTime first;
    readonly int middle;

    /// <summary>
    /// Time from the start of a day until the first match begins. Depends on the machine, so each day measures it for
    /// the next one.
    /// </summary>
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

    /// <returns>the difference between the simulated clock and the real one on that day</returns>
    public TimeSpan Begin(int day)
    {
        began = Stopwatch.GetTimestamp();
        hasPlayed = false;
        toMidnight = day == middle || day % 3 == 1 ? untilMatch * 1.5 + reserve : null;
        var date = first.AddDays(day);
        var start = date + noon;
        if (toMidnight is { } left)
        {
            var end = day == middle ? date.AddDays(1) : date + midnight;
            start = end - left;
        }
        return start - DateTime.UtcNow;
    }

    /// <summary>Called when a match begins.</summary>
    /// <returns>a task that ends when the match may end</returns>
    public Task Play()
    {
        var passed = Stopwatch.GetElapsedTime(began);
        if (!hasPlayed)
        {
            hasPlayed = true;
            untilMatch = passed;
        }
        return toMidnight > passed ? Task.Delay(toMidnight.Value - passed + TimeSpan.FromSeconds(1))
            : Task.CompletedTask;
    }
}
