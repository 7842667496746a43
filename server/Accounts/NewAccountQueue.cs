namespace Velmora.Server;

/// <summary>
/// The queue for new accounts from IP addresses that have reached their quota. Clients repeat the request until it is
/// their turn. Connections that haven't created an account yet go first, then those that have waited longest.
/// </summary>
sealed class NewAccountQueue(QuotaTracker quotas, TimeProvider clock)
{
    /// <summary>Connections lose their place if they don't repeat the request for this long.</summary>
    static readonly TimeSpan maxSilence = TimeSpan.FromSeconds(10);

    readonly record struct QueueEntry(int Made, TimeSpan Since, TimeSpan Asked)
    {
        public bool IsBehind(QueueEntry other) => (other.Made, other.Since).CompareTo((Made, Since)) < 0;
    }

    /// <summary>Waiting connections by IP address and connection ID.</summary>
    readonly Dictionary<string, Dictionary<string, QueueEntry>> waiting = [];
    TimeSpan lastCleanup;

    /// <exception cref="CloudException">It isn't this connection's turn yet.</exception>
    public void RequireTurn(ClientConnection client)
    {
        lock (waiting)
        {
            var now = clock.GetElapsedTime(0);
            if (now - lastCleanup > maxSilence) RemoveIdle(now);
            var others = waiting.GetValueOrDefault(client.IpAddress);
            var since = now;
            if (others != null && others.Remove(client.ConnectionId, out var before)) since = before.Since;
            var entry = new QueueEntry(client.CreatedAccounts, since, now);
            bool isNext = others?.Values.Any(other => now - other.Asked < maxSilence && entry.IsBehind(other)) != true;
            if (isNext && quotas.TryAcquire(Limits.NewAccounts, client.IpAddress))
            {
                client.CreatedAccounts++;
                return;
            }
            if (others == null)
            {
                others = [];
                waiting.Add(client.IpAddress, others);
            }
            others[client.ConnectionId] = entry;
        }
        throw new CloudException(CloudError.RateLimited, "other new accounts from this IP address come first");
    }

    void RemoveIdle(TimeSpan now)
    {
        lastCleanup = now;
        foreach (var (address, all) in waiting)
        {
            foreach (var (connection, place) in all)
                if (now - place.Asked > maxSilence) all.Remove(connection);
            if (all.Count == 0) waiting.Remove(address);
        }
    }
}
