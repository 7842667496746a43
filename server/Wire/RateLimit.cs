namespace Velmora.Server;

/// <summary>
/// A rate limit for each caller. Callers who have been quiet for a while are forgotten. It measures elapsed time, whatever the machine's clock is set
/// to.
/// </summary>
sealed class RateLimit(Rate rate, TimeProvider clock)
{
    readonly long each = (long)(TimeSpan.TicksPerSecond / rate.PerSecond), longest = (long)(TimeSpan.TicksPerSecond * rate.LongestWait);
    readonly Dictionary<string, long> turns = [];
    long forgotten;

    /// <summary>Returns how long the caller must wait, because they came too often before. A refused request doesn't count.</summary>
    /// <param name="weight">How many requests this one counts for.</param>
    public TimeSpan Wait(string who, double weight = 1) => Take(who, weight, longest) ?? throw new CloudException(Refused.TooOften, "too many requests");

    /// <summary>Returns whether the caller may continue without waiting. If not, the request doesn't count.</summary>
    public bool IsOn(string who, double weight = 1) => Take(who, weight, 0) != null;

    /// <summary>Returns how long the caller's next turn is away.</summary>
    public TimeSpan Debt(string who) => Take(who, 0, long.MaxValue)!.Value;

    /// <summary>Counts a request for more than usual, so the caller's next turn comes later.</summary>
    public void Add(string who, double weight) => Take(who, weight, long.MaxValue);

    TimeSpan? Take(string who, double weight, long longest)
    {
        long now = clock.GetElapsedTime(0).Ticks, quiet = now - each * rate.AtOnce;
        lock (turns)
        {
            if (forgotten < quiet) Forget(now, quiet);
            long turn = (turns.TryGetValue(who, out long last) && last > quiet ? last : quiet) + (long)(each * weight);
            if (turn - now > longest) return null;
            turns[who] = turn;
            return TimeSpan.FromTicks(Math.Max(turn - now, 0));
        }
    }

    void Forget(long now, long quiet)
    {
        foreach (var (who, turn) in turns)
            if (turn <= quiet) turns.Remove(who);
        forgotten = now;
    }
}
