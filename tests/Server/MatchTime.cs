using System.Diagnostics;

namespace Velmora.Server.Tests;

/// <summary>
/// The time of matches that run faster than life. It passes only as their players live: whom a busy machine keeps waiting for a
/// second would be away for ten or twenty.
/// </summary>
/// <param name="haste">how many seconds of a match pass in one</param>
sealed class MatchTime(double haste) : TimeProvider
{
    /// <summary>A second of the match: so much passes at once, and after each sign of life. Nobody is away who says nothing for longer than that.</summary>
    readonly long moment = (long)(Stopwatch.Frequency / haste);

    readonly Lock turn = new();
    long last, passed, until;
    int players, coming;

    public override long GetTimestamp()
    {
        lock (turn)
        {
            long now = base.GetTimestamp(), end = coming > 0 ? 0 : players > 0 ? Math.Min(now, until) : now;
            passed += Math.Clamp(end - last, 0, moment);
            last = now;
            return passed;
        }
    }

    /// <summary>Nobody misses anything because his way into the match is long.</summary>
    public async Task<T> WaitFor<T>(Func<Task<T>> player)
    {
        Change(() => coming++);
        try { return await player(); }
        finally { Change(() => (coming, players) = (coming - 1, players + 1)); }
    }

    public void Come() => Change(() => players++);

    public void Live() => Change(() => until = last + moment);

    /// <summary>Once all have gone it passes by itself.</summary>
    public void Leave() => Change(() => players--);

    /// <summary>For those who play in this thread's loop: as long as that stands still, so do their matches.</summary>
    public async Task<T> Follow<T>(Task<T> players)
    {
        Come();
        for (; !players.IsCompleted; await Task.Delay(4)) Live();           // clock: it is time itself
        Leave();
        return await players;
    }

    void Change(Action change)
    {
        lock (turn)
        {
            GetTimestamp();
            change();
        }
    }
}
