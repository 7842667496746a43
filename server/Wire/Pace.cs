namespace Velmora.Server;

/// <summary>
/// How often each may do something. Whoever has been quiet for a while is forgotten. It goes by time that passes, whatever the
/// machine's clock is set to.
/// </summary>
sealed class Pace(Rate rate, TimeProvider clock)
{
    readonly long each = (long)(TimeSpan.TicksPerSecond / rate.PerSecond), longest = (long)(TimeSpan.TicksPerSecond * rate.LongestWait);
    readonly Dictionary<string, long> turns = [];
    long forgotten;

    /// <summary>How long he has to wait for his turn, because he came so often before. Refused, he hasn't come.</summary>
    public TimeSpan Wait(string who)
    {
        long now = clock.GetElapsedTime(0).Ticks, quiet = now - each * rate.AtOnce;
        lock (turns)
        {
            if (forgotten < quiet) Forget(now, quiet);
            long turn = (turns.TryGetValue(who, out long last) && last > quiet ? last : quiet) + each;
            if (turn - now > longest) throw new CloudException(Refused.TooOften, "this comes too often");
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
