namespace Velmora.Server;

/// <summary>
/// A rate limit for each caller. Callers who have been quiet for a while are forgotten. Changes of the machine's
/// clock have no effect.
/// </summary>
sealed class RateLimit(Rate rate, TimeProvider clock)
{
    readonly long ticksPerRequest = (long)(TimeSpan.TicksPerSecond / rate.PerSecond),
        maxWait = (long)(TimeSpan.TicksPerSecond * rate.MaxWait);
    readonly Dictionary<string, long> lastTurns = [];           // of each caller, in clock ticks
    long lastCleanup;

    /// <summary>
    /// Returns how long the caller must wait, because they have sent too many requests. A rejected request doesn't
    /// count.
    /// </summary>
    /// <param name="weight">How many requests this one counts for.</param>
    public TimeSpan Reserve(string key, double weight = 1) =>
        ReserveTurn(key, weight, maxWait) ?? throw new CloudException(CloudError.RateLimited, "too many requests");

    /// <summary>Returns whether the caller may continue without waiting. If not, the request doesn't count.</summary>
    public bool TryAcquire(string key, double weight = 1) => ReserveTurn(key, weight, 0) != null;

    /// <summary>Returns how long the caller would have to wait now.</summary>
    public TimeSpan GetDelay(string key) => ReserveTurn(key, 0, long.MaxValue)!.Value;

    /// <summary>Adds usage that is only known after the request. A negative weight gives usage back.</summary>
    public void AddUsage(string key, double weight) => ReserveTurn(key, weight, long.MaxValue);

    TimeSpan? ReserveTurn(string key, double weight, long maxDelay)
    {
        long now = clock.GetElapsedTime(startingTimestamp: 0).Ticks;
        // Callers who have been quiet can send as many requests at once as the burst allows.
        long earliestTurn = now - ticksPerRequest * rate.Burst;
        lock (lastTurns)
        {
            if (lastCleanup < earliestTurn) RemoveIdle(now, earliestTurn);
            long lastTurn = Math.Max(lastTurns.GetValueOrDefault(key, earliestTurn), earliestTurn);
            long turn = lastTurn + (long)(ticksPerRequest * weight);
            if (turn - now > maxDelay) return null;
            lastTurns[key] = turn;
            return TimeSpan.FromTicks(Math.Max(turn - now, 0));
        }
    }

    void RemoveIdle(long now, long earliestTurn)
    {
        foreach (var (key, turn) in lastTurns)
            if (turn <= earliestTurn) lastTurns.Remove(key);
        lastCleanup = now;
    }
}
