namespace Velmora.Server;

/// <summary>
/// What lies in memory until players go on: calls that they haven't ended, answers that they haven't taken. Matches need that memory,
/// too: where it gets too much, whoever has let it lie for longest is cut off.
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
            while (load.Account is { } account && accounts.GetValueOrDefault(account) > most.Account) Cut(other => other.Account == account);
            while (houses.GetValueOrDefault(load.Of.From) > most.House) Cut(other => other.Of.From == load.Of.From);
            while (all > most.All)
            {
                string largest = houses.MaxBy(static house => house.Value).Key;
                Cut(other => other.Of.From == largest);
            }
        }
    }

    void Cut(Func<Load, bool> isHis)
    {
        var oldest = loads.First(isHis);
        oldest.Of.Close();
        Change(oldest, 0);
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
