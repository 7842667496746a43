namespace Velmora.Server;

/// <summary>
/// Limits what the server keeps while it waits for clients: unfinished requests, unread responses, and connections
/// before sign-in. Matches need that memory, too. At a limit, the server disconnects the client that uses most,
/// beginning with its oldest connection.
/// </summary>
sealed class CapacityLimiter(CapacityQuota limit)
{
    /// <summary>
    /// Something that the server keeps for a client. It belongs to the account that was signed in when it began.
    /// </summary>
    public sealed class Usage(ClientConnection of)
    {
        public ClientConnection Client => of;
        public string? Account { get; } = of.Account;

        /// <summary>The client's IP address and quota key.</summary>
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

    /// <summary>All entries of an account or an IP address, oldest first.</summary>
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

    /// <param name="size">The bytes that the entry uses now; 0 when the server no longer keeps it.</param>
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
        // Connections are closed outside the lock, because closing takes long and would delay new clients.
        while (over?.TryDequeue(out var usage) == true) usage.Client.Close();

        void Disconnect(Usage usage)
        {
            (over ??= []).Enqueue(usage);
            Change(usage, 0);
        }
    }

    /// <param name="max">The limit; 0 means none.</param>
    static bool Exceeds(long size, long max) => max > 0 && size > max;

    /// <summary>
    /// Returns the oldest entry of the client that uses most at an IP address, so that the other clients there aren't
    /// affected.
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
