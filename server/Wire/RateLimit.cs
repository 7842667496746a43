namespace Velmora.Server;

/// <summary>
/// A rate limit for each caller. Callers who have been quiet for a while are forgotten. Changes of the machine's
/// clock have no effect.
/// </summary>
sealed class RateLimit(Rate rate, TimeProvider clock)
{
    readonly long ticksPerRequest = (long)(TimeSpan.TicksPerSecond / rate.PerSecond),
        maxWait = (long)(TimeSpan.TicksPerSecond * rate.MaxWait);
    readonly Dictionary<string, long> nextTurns = [];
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

    /// <summary>Counts a request for more than usual, so the caller's next turn comes later.</summary>
    public void AddUsage(string key, double weight) => ReserveTurn(key, weight, long.MaxValue);

    TimeSpan? ReserveTurn(string key, double weight, long maxDelay)
    {
        long now = clock.GetElapsedTime(0).Ticks, earliestTurn = now - ticksPerRequest * rate.Burst;
        lock (nextTurns)
        {
            if (lastCleanup < earliestTurn) RemoveIdle(now, earliestTurn);
            long lastTurn = Math.Max(nextTurns.GetValueOrDefault(key, earliestTurn), earliestTurn);
            long turn = lastTurn + (long)(ticksPerRequest * weight);
            if (turn - now > maxDelay) return null;
            nextTurns[key] = turn;
            return TimeSpan.FromTicks(Math.Max(turn - now, 0));
        }
    }

    void RemoveIdle(long now, long earliestTurn)
    {
        foreach (var (accountId, turn) in nextTurns)
            if (turn <= earliestTurn) nextTurns.Remove(accountId);
        lastCleanup = now;
    }
}
