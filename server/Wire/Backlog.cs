namespace Velmora.Server;

/// <summary>
/// What the server keeps until clients continue: unfinished requests, responses that they haven't read, connections before sign-in. Matches need that
/// memory, too. At a limit, the client that uses most of it is disconnected, beginning with what has waited longest.
/// </summary>
sealed class Backlog(Share most)
{
    /// <summary>Something that waits for a client. It belongs to the account that was signed in when it began.</summary>
    public sealed class Load(Visitor of)
    {
        public Visitor Of => of;
        public string? Account { get; } = of.Account;
        public (string House, string Who) Whose { get; } = (of.From, of.Who);
        public long Size { get; set; }
        public Sum? Owner { get; set; }
        public LinkedListNode<Load>? OfAccount, OfHouse;
    }

    /// <summary>The total that a client uses at the moment.</summary>
    public sealed class Sum
    {
        public long Size { get; set; }
    }

    /// <summary>All loads of an account or an IP address, oldest first.</summary>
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

    /// <param name="size">The bytes that it uses now; 0: it is done.</param>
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
        // Closing a connection takes long. New clients don't wait for it: a thousand of them would have held up the whole server.
        while (over?.TryDequeue(out var one) == true) one.Of.Close();

        void Cut(Load one)
        {
            (over ??= []).Enqueue(one);
            Change(one, 0);
        }
    }

    /// <param name="most">0: no limit.</param>
    static bool Exceeds(long size, long most) => most > 0 && size > most;

    /// <summary>Returns the oldest load of the client that uses most at an IP address, because its neighbours have done nothing wrong.</summary>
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
