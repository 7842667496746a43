namespace Velmora.Server;

/// <summary>
/// What lies here until players go on: calls that they haven't ended, answers that they haven't taken, lines over which nobody has signed
/// in. Matches need that memory, too: where it gets too much, whoever has most of it is cut off, and first what has lain for longest.
/// </summary>
sealed class Backlog(Share most)
{
    /// <summary>Something that waits for a player. It stays with whoever he was when it began.</summary>
    public sealed class Load(Visitor of)
    {
        public Visitor Of => of;
        public string? Account { get; } = of.Account;
        public (string House, string Who) Whose { get; } = (of.From, of.Who);
        public long Size { get; set; }
        public LinkedListNode<Load>? Place { get; set; }
    }

    readonly LinkedList<Load> loads = [];
    readonly Dictionary<string, long> accounts = [], houses = [];
    readonly Dictionary<(string House, string Who), long> each = [];
    long all;

    /// <param name="size">so many bytes of it lie here now; 0: it is done</param>
    public void Set(Load load, long size)
    {
        Queue<Load>? over = null;
        lock (loads)
        {
            Change(load, size);
            while (load.Account is { } account && Exceeds(accounts.GetValueOrDefault(account), most.Account))
                Cut(loads.First(other => other.Account == account));
            while (Exceeds(houses.GetValueOrDefault(load.Of.From), most.House)) Cut(MostOf(load.Of.From));
            while (all > most.All) Cut(MostOf(houses.MaxBy(static house => house.Value).Key));
        }
        // Much ends with a line. Those who come meanwhile don't wait for it: a thousand of them would have held up the whole server.
        while (over?.TryDequeue(out var one) == true) one.Of.Close();

        void Cut(Load one)
        {
            (over ??= []).Enqueue(one);
            Change(one, 0);
        }
    }

    /// <param name="most">0: that isn't counted</param>
    static bool Exceeds(long size, long most) => most > 0 && size > most;

    /// <summary>The oldest of whoever has most there: his neighbours have done nothing.</summary>
    Load MostOf(string house)
    {
        var (oldest, size) = (default(Load), 0L);
        foreach (var load in loads)
            if (load.Whose.House == house && each[load.Whose] > size) (oldest, size) = (load, each[load.Whose]);
        return oldest!;
    }

    void Change(Load load, long size)
    {
        if (load.Account is { } account) Add(accounts, account, size - load.Size);
        Add(houses, load.Of.From, size - load.Size);
        Add(each, load.Whose, size - load.Size);
        all += size - load.Size;
        load.Size = size;
        if (size > 0) load.Place ??= loads.AddLast(load);
        else if (load.Place is { } place)
        {
            loads.Remove(place);
            load.Place = null;
        }
    }

    static void Add<T>(Dictionary<T, long> sizes, T whose, long size) where T : notnull
    {
        if ((size += sizes.GetValueOrDefault(whose)) > 0) sizes[whose] = size;
        else sizes.Remove(whose);
    }
}
