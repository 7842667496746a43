using System.Diagnostics;

namespace Velmora.Server;

/// <summary>
/// Something that the server depends on, such as its database, a disk, the other servers or the right time. The log has
/// one entry when it stops working, with advice, and one when it works again, however often it fails in between.
/// </summary>
/// <param name="name">The name in log entries, with the address if there is one.</param>
sealed class DependencyMonitor(string name, ILogger log)
{
    /// <summary>
    /// A limit on the entries about something that fails and works again all the time, such as a disk that is almost
    /// full.
    /// </summary>
    readonly RateLimit logLimit = new(Limits.OutageLogEntries, TimeProvider.System);

    readonly Lock stateLock = new();
    long failedAt;
    bool isLogged;

    /// <param name="reason">The cause, and advice for the operator.</param>
    /// <param name="exception">The exception, if engineers need it; null if the cause is plain.</param>
    /// <returns>True if the dependency has worked until now, so this is a new failure.</returns>
    public bool ReportFailure(string reason, Exception? exception = null)
    {
        bool wasAvailable;
        lock (stateLock)
        {
            wasAvailable = failedAt == 0;
            if (wasAvailable)
            {
                failedAt = Stopwatch.GetTimestamp();
                isLogged = false;
            }
            if (isLogged || !logLimit.TryAcquire("")) return wasAvailable;
            isLogged = true;
        }
        log.LogWarning(ServerLog.Outages, exception, "{What} failed: {Why}", name, reason);
        return wasAvailable;
    }

    public void ReportAvailable()
    {
        if (Volatile.Read(ref failedAt) == 0) return;
        long failureStart;
        lock (stateLock)
        {
            failureStart = isLogged ? failedAt : 0;
            failedAt = 0;
        }
        if (failureStart == 0) return;
        double seconds = Stopwatch.GetElapsedTime(failureStart).TotalSeconds;
        log.LogWarning(ServerLog.Outages, "{What} works again after {Time:0} s", name, seconds);
    }
}
