using System.Diagnostics;

namespace Velmora.Online;

/// <summary>
/// The time for which the program has run. Sleep doesn't count, so a request doesn't time out while the machine sleeps.
/// </summary>
static class AwakeClock
{
    /// <summary>
    /// All code that waits reads the clock more often than this. If more time has passed, the machine was asleep.
    /// </summary>
    static readonly TimeSpan maxGap = TimeSpan.FromSeconds(3);

    static readonly Lock turn = new();
    static long seen = Stopwatch.GetTimestamp();
    static TimeSpan now;

    public static TimeSpan Now
    {
        get
        {
            lock (turn)
            {
                long timestamp = Stopwatch.GetTimestamp();
                var passed = Stopwatch.GetElapsedTime(seen, timestamp);
                seen = timestamp;
                now += passed < maxGap ? passed : maxGap;
                return now;
            }
        }
    }
}
