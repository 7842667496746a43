using System.Diagnostics;

namespace Velmora.Server;

/// <summary>
/// Something that a server needs and hasn't in its own hands: its database, a disk, the other servers, the right time. However often it is missed, the
/// log has one line when it goes, with what helps, and one when it is back.
/// </summary>
/// <param name="what">it is, with its address</param>
sealed class Need(string what, ILogger log)
{
    /// <summary>A full disk still takes a little now and then: what comes and goes all the time is told less often.</summary>
    readonly RateLimit news = new(Limits.LogNeeds, TimeProvider.System);

    readonly Lock turn = new();
    long goneAt;
    bool isTold;

    /// <param name="why">and what helps</param>
    /// <param name="fault">for who mends the code; null: it is plain</param>
    /// <returns>whether it was there until now</returns>
    public bool Misses(string why, Exception? fault = null)
    {
        bool wasThere;
        lock (turn)
        {
            wasThere = goneAt == 0;
            if (wasThere) (goneAt, isTold) = (Stopwatch.GetTimestamp(), false);
            if (isTold || !news.IsOn("")) return wasThere;
            isTold = true;
        }
        log.LogWarning(ServerLog.OfNeeds, fault, "{What} is missing: {Why}", what, why);
        return wasThere;
    }

    public void Has()
    {
        if (Volatile.Read(ref goneAt) == 0) return;
        long since;
        lock (turn) (since, goneAt) = (isTold ? goneAt : 0, 0);
        if (since != 0) log.LogWarning(ServerLog.OfNeeds, "{What} is back after {Time:0} s", what, Stopwatch.GetElapsedTime(since).TotalSeconds);
    }
}
