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

    static readonly Lock clockLock = new();
    static long lastTimestamp = Stopwatch.GetTimestamp();
    static TimeSpan awakeTime;

    public static TimeSpan Now
    {
        get
        {
            lock (clockLock)
            {
                long timestamp = Stopwatch.GetTimestamp();
                var elapsed = Stopwatch.GetElapsedTime(lastTimestamp, timestamp);
                lastTimestamp = timestamp;
                awakeTime += elapsed < maxGap ? elapsed : maxGap;
                return awakeTime;
            }
        }
    }
}
