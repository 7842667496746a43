using System.Diagnostics;

namespace Velmora.Server;

/// <summary>
/// Something that the server depends on, such as its database, a disk, the other servers or the right time. However often it fails, the log has one
/// entry when it stops working, with what helps, and one when it works again.
/// </summary>
/// <param name="what">Its name in the log, with its address.</param>
sealed class Need(string what, ILogger log)
{
    /// <summary>A limit on the entries about something that fails and works again all the time, such as a disk that is almost full.</summary>
    readonly RateLimit news = new(Limits.LogNeeds, TimeProvider.System);

    readonly Lock turn = new();
    long goneAt;
    bool isTold;

    /// <param name="why">The cause, and what helps.</param>
    /// <param name="fault">The exception, if engineers need it; null if the cause is plain.</param>
    /// <returns>Whether it has worked until now.</returns>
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
        log.LogWarning(ServerLog.OfNeeds, fault, "{What} failed: {Why}", what, why);
        return wasThere;
    }

    public void Has()
    {
        if (Volatile.Read(ref goneAt) == 0) return;
        long since;
        lock (turn) (since, goneAt) = (isTold ? goneAt : 0, 0);
        if (since != 0) log.LogWarning(ServerLog.OfNeeds, "{What} works again after {Time:0} s", what, Stopwatch.GetElapsedTime(since).TotalSeconds);
    }
}
