using System.Diagnostics;

namespace Velmora.Server;

/// <summary>
/// Something that a server needs and hasn't in its own hands: its database, a disk, the other servers, the right time. However often it is missed, the
/// log has one line when it goes, with what helps, and one when it is back.
/// </summary>
/// <param name="what">it is, with its address</param>
sealed class Need(string what, ILogger log)
{
    long goneAt;

    /// <param name="why">and what helps</param>
    /// <param name="fault">for who mends the code; null: it is plain</param>
    /// <returns>whether it was there until now</returns>
    public bool Misses(string why, Exception? fault = null)
    {
        if (Interlocked.CompareExchange(ref goneAt, Stopwatch.GetTimestamp(), 0) != 0) return false;
        log.LogWarning(ServerLog.OfNeeds, fault, "{What} is missing: {Why}", what, why);
        return true;
    }

    public void Has()
    {
        if (Volatile.Read(ref goneAt) != 0 && Interlocked.Exchange(ref goneAt, 0) is not 0 and var since)
            log.LogWarning(ServerLog.OfNeeds, "{What} is back after {Time:0} s", what, Stopwatch.GetElapsedTime(since).TotalSeconds);
    }
}
