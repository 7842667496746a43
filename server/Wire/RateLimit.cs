namespace Velmora.Server;

/// <summary>
/// How often each may do something. Whoever has been quiet for a while is forgotten. It goes by time that passes, whatever the
/// machine's clock is set to.
/// </summary>
sealed class RateLimit(Rate rate, TimeProvider clock)
{
    readonly long each = (long)(TimeSpan.TicksPerSecond / rate.PerSecond), longest = (long)(TimeSpan.TicksPerSecond * rate.LongestWait);
    readonly Dictionary<string, long> turns = [];
    long forgotten;

    /// <summary>How long he has to wait for his turn, because he came so often before. Refused, he hasn't come.</summary>
    /// <param name="weight">for how many it counts</param>
    public TimeSpan Wait(string who, double weight = 1) => Take(who, weight, longest) ?? throw new CloudException(Refused.TooOften, "this comes too often");

    /// <summary>Whether it is his turn. If it isn't, he hasn't come.</summary>
    public bool IsOn(string who, double weight = 1) => Take(who, weight, 0) != null;

    /// <summary>How long his next turn is away.</summary>
    public TimeSpan Debt(string who) => Take(who, 0, long.MaxValue)!.Value;

    /// <summary>What he has got was more than usual: his next turn comes later.</summary>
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
