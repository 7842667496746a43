namespace Velmora.Server;

/// <summary>
/// The queue for new accounts from IP addresses that have reached their quota. Clients repeat the request until it is their turn. Connections that
/// haven't created an account yet go first, then those that have waited longest.
/// </summary>
sealed class Newcomers(Ledger ledger, TimeProvider clock)
{
    /// <summary>Connections lose their place if they don't repeat the request for this long.</summary>
    static readonly TimeSpan patience = TimeSpan.FromSeconds(10);

    readonly record struct Place(int Made, TimeSpan Since, TimeSpan Asked)
    {
        public bool IsBehind(Place other) => (other.Made, other.Since).CompareTo((Made, Since)) < 0;
    }

    /// <summary>Places by IP address and connection ID.</summary>
    readonly Dictionary<string, Dictionary<string, Place>> waiting = [];
    TimeSpan lastCleanup;

    /// <exception cref="CloudException">It isn't this connection's turn yet.</exception>
    public void Enter(Visitor visitor)
    {
        lock (waiting)
        {
            var now = clock.GetElapsedTime(0);
            if (now - lastCleanup > patience) Forget(now);
            var others = waiting.GetValueOrDefault(visitor.From);
            var own = new Place(visitor.Made, others != null && others.Remove(visitor.Connection, out var before) ? before.Since : now, now);
            if (others?.Values.Any(other => now - other.Asked < patience && own.IsBehind(other)) != true && ledger.Admits(Limits.NewAccounts, visitor.From))
            {
                visitor.Made++;
                return;
            }
            (others ?? (waiting[visitor.From] = []))[visitor.Connection] = own;
        }
        throw new CloudException(Refused.TooOften, "other new accounts from this IP address come first");
    }

    void Forget(TimeSpan now)
    {
        lastCleanup = now;
        foreach (var (address, all) in waiting)
        {
            foreach (var (connection, place) in all)
                if (now - place.Asked > patience) all.Remove(connection);
            if (all.Count == 0) waiting.Remove(address);
        }
    }
}
