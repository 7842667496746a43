namespace Velmora.Server;

/// <summary>
/// Limits what the server keeps while it waits for clients: unfinished requests, unread responses, and connections
/// before sign-in. Matches need that memory, too. At a limit, the server disconnects the client that uses most,
/// beginning with its oldest connection.
/// </summary>
sealed class CapacityLimiter(CapacityQuota limit)
{
    /// <summary>
    /// Something that the server keeps for a client, such as an unfinished request. It counts for the account that was
    /// signed in at the beginning.
    /// </summary>
    public sealed class Usage(ClientConnection client)
    {
        public ClientConnection Client => client;
        public string? Account { get; } = client.Account;

        public (string IpAddress, string QuotaKey) ClientKey { get; } = (client.IpAddress, client.QuotaKey);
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

        public static void Change(Dictionary<string, UsageGroup> groups, string key, Usage entry,
            ref LinkedListNode<Usage>? node, long size)
        {
            if (!groups.TryGetValue(key, out var usages))
            {
                usages = new();
                groups[key] = usages;
            }
            usages.Size += size - entry.Size;
            if (size > 0) node ??= usages.Entries.AddLast(entry);
            else if (node != null)
            {
                usages.Entries.Remove(node);
                node = null;
            }
            if (usages.Entries.Count == 0) groups.Remove(key);
        }
    }

    readonly Lock stateLock = new();
    readonly Dictionary<string, UsageGroup> accounts = [], addresses = [];
    readonly Dictionary<(string IpAddress, string QuotaKey), ClientTotal> clientTotals = [];
    long totalSize;

    /// <param name="size">The bytes that the entry uses now; 0 when the server no longer keeps it.</param>
    public void SetSize(Usage entry, long size)
    {
        List<Usage>? disconnected = null;                   // rarely needed
        lock (stateLock)
        {
            Change(entry, size);
            while (entry.Account is { } account && accounts.GetValueOrDefault(account) is { } usages
                && Exceeds(usages.Size, limit.PerAccount))
                Disconnect(usages.Entries.First!.Value);
            while (addresses.GetValueOrDefault(entry.Client.IpAddress) is { } usages
                && Exceeds(usages.Size, limit.PerAddress))
                Disconnect(FindEntryToClose(usages));
            while (totalSize > limit.PerServer)
                Disconnect(FindEntryToClose(addresses.Values.MaxBy(static usages => usages.Size)!));
        }
        if (disconnected == null) return;
        // Connections are closed outside the lock, because closing takes long and would delay new clients.
        foreach (var usage in disconnected) usage.Client.Close();

        void Disconnect(Usage usage)
        {
            disconnected ??= [];
            disconnected.Add(usage);
            Change(usage, 0);
        }
    }

    /// <param name="max">The limit; 0 means none.</param>
    static bool Exceeds(long size, long max) => max > 0 && size > max;

    /// <summary>
    /// Returns the oldest entry of the client that uses most at an IP address, so that the other clients there aren't
    /// affected.
    /// </summary>
    Usage FindEntryToClose(UsageGroup usages)
    {
        Usage? oldest = null;
        long size = 0;
        foreach (var entry in usages.Entries)
            if (entry.ClientTotal!.Size > size) (oldest, size) = (entry, entry.ClientTotal.Size);
        return oldest!;
    }

    void Change(Usage entry, long size)
    {
        if (entry.Account is { } account) UsageGroup.Change(accounts, account, entry, ref entry.AccountNode, size);
        UsageGroup.Change(addresses, entry.Client.IpAddress, entry, ref entry.AddressNode, size);
        if (entry.Size == 0)
        {
            if (!clientTotals.TryGetValue(entry.ClientKey, out var total))
            {
                total = new();
                clientTotals[entry.ClientKey] = total;
            }
            entry.ClientTotal = total;
        }
        entry.ClientTotal!.Size += size - entry.Size;
        if (entry.ClientTotal.Size == 0) clientTotals.Remove(entry.ClientKey);
        totalSize += size - entry.Size;
        entry.Size = size;
    }
}
