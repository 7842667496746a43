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
        public Sum? Owner { get; set; }
        public LinkedListNode<Load>? OfAccount, OfHouse;
    }

    /// <summary>What somebody has here, as long as he has anything.</summary>
    public sealed class Sum
    {
        public long Size { get; set; }
    }

    /// <summary>All of an account, or of an address, the oldest first.</summary>
    sealed class Pile
    {
        public long Size { get; private set; }
        public LinkedList<Load> Loads { get; } = [];

        public static void Change(Dictionary<string, Pile> piles, string whose, Load load, ref LinkedListNode<Load>? place, long size)
        {
            if (!piles.TryGetValue(whose, out var pile)) piles[whose] = pile = new();
            pile.Size += size - load.Size;
            if (size > 0) place ??= pile.Loads.AddLast(load);
            else if (place != null)
            {
                pile.Loads.Remove(place);
                place = null;
            }
            if (pile.Loads.Count == 0) piles.Remove(whose);
        }
    }

    readonly Lock changing = new();
    readonly Dictionary<string, Pile> accounts = [], houses = [];
    readonly Dictionary<(string House, string Who), Sum> each = [];
    long all;

    /// <param name="size">so many bytes of it lie here now; 0: it is done</param>
    public void Set(Load load, long size)
    {
        Queue<Load>? over = null;
        lock (changing)
        {
            Change(load, size);
            while (load.Account is { } account && accounts.GetValueOrDefault(account) is { } his && Exceeds(his.Size, most.Account))
                Cut(his.Loads.First!.Value);
            while (houses.GetValueOrDefault(load.Of.From) is { } house && Exceeds(house.Size, most.House)) Cut(MostOf(house));
            while (all > most.All) Cut(MostOf(houses.Values.MaxBy(static house => house.Size)!));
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
    Load MostOf(Pile house)
    {
        var (oldest, size) = (default(Load), 0L);
        foreach (var load in house.Loads)
            if (load.Owner!.Size > size) (oldest, size) = (load, load.Owner.Size);
        return oldest!;
    }

    void Change(Load load, long size)
    {
        if (load.Account is { } account) Pile.Change(accounts, account, load, ref load.OfAccount, size);
        Pile.Change(houses, load.Of.From, load, ref load.OfHouse, size);
        if (load.Size == 0) load.Owner = each.TryGetValue(load.Whose, out var known) ? known : each[load.Whose] = new();
        if ((load.Owner!.Size += size - load.Size) == 0) each.Remove(load.Whose);
        all += size - load.Size;
        load.Size = size;
    }
}
