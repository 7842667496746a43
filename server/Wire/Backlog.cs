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
        public long Size { get; set; }
        public LinkedListNode<Load>? Place { get; set; }
    }

    readonly LinkedList<Load> loads = [];
    readonly Dictionary<string, long> accounts = [], houses = [];
    long all;

    /// <param name="size">so many bytes of it lie here now; 0: it is done</param>
    public void Set(Load load, long size)
    {
        lock (loads)
        {
            Change(load, size);
            while (load.Account is { } account && Exceeds(accounts.GetValueOrDefault(account), most.Account))
                Cut(loads.First(other => other.Account == account));
            while (Exceeds(houses.GetValueOrDefault(load.Of.From), most.House)) Cut(MostOf(load.Of.From));
            while (all > most.All) Cut(MostOf(houses.MaxBy(static house => house.Value).Key));
        }
    }

    /// <param name="most">0: that isn't counted</param>
    static bool Exceeds(long size, long most) => most > 0 && size > most;

    /// <summary>The oldest of whoever has most there: his neighbours have done nothing.</summary>
    Load MostOf(string house) => loads.Where(load => load.Of.From == house).GroupBy(static load => load.Account ?? load.Of.Connection)
        .MaxBy(static his => his.Sum(static load => load.Size))!.First();

    void Cut(Load load)
    {
        load.Of.Close();
        Change(load, 0);
    }

    void Change(Load load, long size)
    {
        if (load.Account is { } account) Add(accounts, account, size - load.Size);
        Add(houses, load.Of.From, size - load.Size);
        all += size - load.Size;
        load.Size = size;
        if (size > 0) load.Place ??= loads.AddLast(load);
        else if (load.Place is { } place)
        {
            loads.Remove(place);
            load.Place = null;
        }
    }

    static void Add(Dictionary<string, long> sizes, string whose, long size)
    {
        if ((size += sizes.GetValueOrDefault(whose)) > 0) sizes[whose] = size;
        else sizes.Remove(whose);
    }
}
