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

    readonly DateTime firstDay;
    readonly int middleDay;

    /// <summary>
    /// Time from the start of a day until the first match begins. Depends on the machine, so each day measures it for
    /// the next one.
    /// </summary>
    TimeSpan timeUntilMatch = TimeSpan.FromSeconds(20);
    TimeSpan? timeToMidnight;
    long dayStart;
    bool hasPlayed;

    public MonthDays(int days)
    {
        middleDay = days / 2;
        var today = DateTime.UtcNow.Date;
        // A season ends together with the middle day.
        firstDay = Season.At(today.AddDays(middleDay + 2)).End.AddDays(-1 - middleDay);
    }

    /// <returns>the difference between the simulated clock and the real one on that day</returns>
    public TimeSpan Begin(int day)
    {
        dayStart = Stopwatch.GetTimestamp();
        hasPlayed = false;
        timeToMidnight = day == middleDay || day % 3 == 1 ? timeUntilMatch * 1.5 + reserve : null;
        var date = firstDay.AddDays(day);
        var start = date + noon;
        if (timeToMidnight is { } remainingTime)
        {
            var end = day == middleDay ? date.AddDays(1) : date + midnight;
            start = end - remainingTime;
        }
        return start - DateTime.UtcNow;
    }

    /// <summary>Called when a match begins.</summary>
    /// <returns>a task that ends when the match may end</returns>
    public Task WaitUntilMatchMayEnd()
    {
        var elapsedTime = Stopwatch.GetElapsedTime(dayStart);
        if (!hasPlayed)
        {
            hasPlayed = true;
            timeUntilMatch = elapsedTime;
        }
        return timeToMidnight > elapsedTime ? Task.Delay(timeToMidnight.Value - elapsedTime + TimeSpan.FromSeconds(1))
            : Task.CompletedTask;
    }
}
