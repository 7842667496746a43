namespace Velmora.Server;

/// <summary>
/// Where an address has had its new accounts for now, the next ones come in one after the other: their games ask again until it is their turn.
/// Who has made none is before who has made some, and of them the one who has waited longest.
/// </summary>
sealed class Newcomers(Ledger ledger, TimeProvider clock)
{
    /// <summary>Who hasn't asked for so long waits no more.</summary>
    static readonly TimeSpan patience = TimeSpan.FromSeconds(10);

    readonly record struct Place(int Made, TimeSpan Since, TimeSpan Asked)
    {
        public bool IsBehind(Place other) => (other.Made, other.Since).CompareTo((Made, Since)) < 0;
    }

    /// <summary>By their addresses and their lines.</summary>
    readonly Dictionary<string, Dictionary<string, Place>> waiting = [];
    TimeSpan looked;

    /// <exception cref="CloudException">It isn't his turn yet.</exception>
    public void Enter(Visitor visitor)
    {
        lock (waiting)
        {
            var now = clock.GetElapsedTime(0);
            if (now - looked > patience) Forget(now);
            var others = waiting.GetValueOrDefault(visitor.From);
            var own = new Place(visitor.Made, others != null && others.Remove(visitor.Connection, out var before) ? before.Since : now, now);
            if (others?.Values.Any(other => now - other.Asked < patience && own.IsBehind(other)) != true && ledger.Admits(Limits.NewAccounts, visitor.From))
            {
                visitor.Made++;
                return;
            }
            (others ?? (waiting[visitor.From] = []))[visitor.Connection] = own;
        }
        throw new CloudException(Refused.TooOften, "others from there come first");
    }

    void Forget(TimeSpan now)
    {
        looked = now;
        foreach (var (house, all) in waiting)
        {
            foreach (var (line, place) in all)
                if (now - place.Asked > patience) all.Remove(line);
            if (all.Count == 0) waiting.Remove(house);
        }
    }
}
