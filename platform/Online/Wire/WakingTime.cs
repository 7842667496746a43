using System.Diagnostics;

namespace Velmora.Online;

/// <summary>
/// Time in which the program runs. While the machine sleeps nobody can answer it, so whoever waits and wakes up with it has
/// not waited in vain.
/// </summary>
static class WakingTime
{
    /// <summary>Whoever waits looks at least this often.</summary>
    static readonly TimeSpan longest = TimeSpan.FromSeconds(3);

    static readonly Lock turn = new();
    static long seen = Stopwatch.GetTimestamp();
    static TimeSpan now;

    public static TimeSpan Now
    {
        get
        {
            lock (turn)
            {
                long at = Stopwatch.GetTimestamp();
                var passed = Stopwatch.GetElapsedTime(seen, at);
                seen = at;
                return now += passed < longest ? passed : longest;
            }
        }
    }
}
