namespace Velmora.Server;

/// <summary>
/// The queue for new accounts from IP addresses that have reached their quota. Clients repeat the request until it is
/// their turn. Connections that haven't created an account yet go first, then those that have waited longest.
/// </summary>
sealed class NewAccountQueue(QuotaTracker quotas, TimeProvider clock)
{
    /// <summary>Connections lose their place if they don't repeat the request for this long.</summary>
    static readonly TimeSpan maxSilence = TimeSpan.FromSeconds(10);

    readonly record struct QueueEntry(int CreatedAccounts, TimeSpan QueuedAt, TimeSpan LastRequest)
    {
        public bool IsBehind(QueueEntry other) =>
            (other.CreatedAccounts, other.QueuedAt).CompareTo((CreatedAccounts, QueuedAt)) < 0;
    }

    /// <summary>Waiting connections by IP address and connection ID.</summary>
    readonly Dictionary<string, Dictionary<string, QueueEntry>> queues = [];
    TimeSpan lastCleanup;

    /// <summary>Allows the connection to create an account now, and counts this account.</summary>
    /// <exception cref="CloudException">It isn't this connection's turn yet.</exception>
    public void RequireTurn(ClientConnection client)
    {
        lock (queues)
        {
            var now = clock.GetElapsedTime(0);
            if (now - lastCleanup > maxSilence) RemoveIdle(now);
            var others = queues.GetValueOrDefault(client.IpAddress);
            var queuedAt = now;
            if (others != null && others.Remove(client.ConnectionId, out var lastEntry)) queuedAt = lastEntry.QueuedAt;
            var entry = new QueueEntry(client.CreatedAccounts, queuedAt, now);
            bool isNext =
                others?.Values.Any(other => now - other.LastRequest < maxSilence && entry.IsBehind(other)) != true;
            if (isNext && quotas.TryAcquire(Limits.NewAccounts, client.IpAddress))
            {
                client.CreatedAccounts++;
                return;
            }
            if (others == null)
            {
                others = [];
                queues.Add(client.IpAddress, others);
            }
            others[client.ConnectionId] = entry;
        }
        throw new CloudException(CloudError.RateLimited, "other new accounts from this IP address come first");
    }

    void RemoveIdle(TimeSpan now)
    {
        lastCleanup = now;
        foreach (var (address, entries) in queues)
        {
            foreach (var (connection, entry) in entries)
                if (now - entry.LastRequest > maxSilence) entries.Remove(connection);
            if (entries.Count == 0) queues.Remove(address);
        }
    }
}
