namespace Velmora.Server;

/// <summary>
/// The data that the server keeps until clients continue: unfinished requests, responses that they haven't read,
/// connections before sign-in. Matches need that memory, too. At a limit, the client that uses most of it is
/// disconnected, beginning with what has waited longest.
/// </summary>
sealed class CapacityLimiter(CapacityQuota limit)
{
    /// <summary>
    /// Something that waits for a client. It belongs to the account that was signed in when it began.
    /// </summary>
    public sealed class Usage(ClientConnection of)
    {
        public ClientConnection Client => of;
        public string? Account { get; } = of.Account;
        public (string House, string Who) ClientKey { get; } = (of.IpAddress, of.QuotaKey);
        public long Size { get; set; }
        public ClientTotal? ClientTotal { get; set; }
        public LinkedListNode<Usage>? AccountNode, AddressNode;
    }

    /// <summary>The total that a client uses at the moment.</summary>
    public sealed class ClientTotal
    {
        public long Size { get; set; }
    }

    /// <summary>All loads of an account or an IP address, oldest first.</summary>
    sealed class UsageGroup
    {
        public long Size { get; private set; }
        public LinkedList<Usage> Entries { get; } = [];

        public static void Change(Dictionary<string, UsageGroup> groups, string key, Usage load,
            ref LinkedListNode<Usage>? node, long size)
        {
            if (!groups.TryGetValue(key, out var usages))
            {
                usages = new();
                groups[key] = usages;
            }
            usages.Size += size - load.Size;
            if (size > 0) node ??= usages.Entries.AddLast(load);
            else if (node != null)
            {
                usages.Entries.Remove(node);
                node = null;
            }
            if (usages.Entries.Count == 0) groups.Remove(key);
        }
    }

    readonly Lock changing = new();
    readonly Dictionary<string, UsageGroup> accounts = [], addresses = [];
    readonly Dictionary<(string House, string Who), ClientTotal> clientTotals = [];
    long all;

    /// <param name="size">The bytes that it uses now; 0 when it is done.</param>
    public void SetSize(Usage load, long size)
    {
        Queue<Usage>? over = null;
        lock (changing)
        {
            Change(load, size);
            while (load.Account is { } account && accounts.GetValueOrDefault(account) is { } usages
                && Exceeds(usages.Size, limit.PerAccount))
                Disconnect(usages.Entries.First!.Value);
            while (addresses.GetValueOrDefault(load.Client.IpAddress) is { } usages
                && Exceeds(usages.Size, limit.PerAddress))
                Disconnect(FindLargestUse(usages));
            while (all > limit.All) Disconnect(FindLargestUse(addresses.Values.MaxBy(static usages => usages.Size)!));
        }
        // Closing a connection takes long. New clients don't wait for it: a thousand of them would have held up the
        // whole server.
        while (over?.TryDequeue(out var usage) == true) usage.Client.Close();

        void Disconnect(Usage usage)
        {
            (over ??= []).Enqueue(usage);
            Change(usage, 0);
        }
    }

    /// <param name="max">0: no limit.</param>
    static bool Exceeds(long size, long max) => max > 0 && size > max;

    /// <summary>
    /// Returns the oldest load of the client that uses most at an IP address, because its neighbours have done nothing
    /// wrong.
    /// </summary>
    Usage FindLargestUse(UsageGroup usages)
    {
        Usage? oldest = null;
        long size = 0;
        foreach (var load in usages.Entries)
            if (load.ClientTotal!.Size > size) (oldest, size) = (load, load.ClientTotal.Size);
        return oldest!;
    }

    void Change(Usage load, long size)
    {
        if (load.Account is { } account) UsageGroup.Change(accounts, account, load, ref load.AccountNode, size);
        UsageGroup.Change(addresses, load.Client.IpAddress, load, ref load.AddressNode, size);
        if (load.Size == 0)
        {
            if (!clientTotals.TryGetValue(load.ClientKey, out var total))
            {
                total = new();
                clientTotals[load.ClientKey] = total;
            }
            load.ClientTotal = total;
        }
        load.ClientTotal!.Size += size - load.Size;
        if (load.ClientTotal.Size == 0) clientTotals.Remove(load.ClientKey);
        all += size - load.Size;
        load.Size = size;
    }
}
