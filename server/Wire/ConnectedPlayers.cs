using System.Collections.Concurrent;
using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>The players who are connected to this server. Also sends notifications to players on any server.</summary>
sealed class ConnectedPlayers
{
    sealed record PlayerNotification(string Account, Notification Notice) : IClusterEvent;
    sealed record PlayerRenamed(string Account, string Name) : IClusterEvent;

    /// <summary>The clients by account ID and connection ID.</summary>
    readonly ConcurrentDictionary<string, ConcurrentDictionary<string, ClientConnection>> connections = [];

    public ConnectedPlayers(ClusterEvents clusterEvents)
    {
        Events = clusterEvents;
        clusterEvents.Subscribe<PlayerNotification>(message => NotifyLocal(message.Account, message.Notice));
        clusterEvents.Subscribe<PlayerRenamed>(change =>
        {
            foreach (var client in connections.GetValueOrDefault(change.Account)?.Values ?? [])
                client.Nickname = change.Name;
        });
        // Closes all connections. When the clients reconnect, they request what they have missed.
        clusterEvents.Missed += () =>
        {
            foreach (var client in connections.Values.SelectMany(clients => clients.Values)) client.Close();
        };
    }

    /// <summary>Requests, from their first byte until their response.</summary>
    public CapacityLimiter PendingRequests { get; } = new(Limits.PendingRequestBytes);

    /// <summary>Responses and notifications that are on their way to clients.</summary>
    readonly CapacityLimiter deliveries = new(Limits.PendingDeliveryBytes);

    /// <summary>The clients' connections; null until the web host has been built.</summary>
    public IHubContext<PlayerHub>? Hub { get; set; }

    /// <summary>The connected players who haven't played a match yet.</summary>
    public NewPlayers NewPlayers { get; } = new();

    /// <summary>Messages between the servers.</summary>
    public ClusterEvents Events { get; }

    /// <summary>
    /// Raised when an account's last connection has closed. If the player reconnects at that moment, the new connection
    /// is added after the handlers have run.
    /// </summary>
    public event Action<string>? LastConnectionClosed;

    /// <summary>
    /// Returns a player's IP address. If they aren't connected to this server, returns their account ID, so that limits
    /// have a key.
    /// </summary>
    public string GetIpAddress(string account) =>
        connections.GetValueOrDefault(account)?.FirstOrDefault().Value?.IpAddress ?? account;

    /// <summary>The number of accounts that are connected to this server.</summary>
    public int Count => connections.Count;

    /// <summary>The IP address of each connected account.</summary>
    public IEnumerable<string> Addresses => connections.Keys.Select(GetIpAddress);

    public bool IsConnected(string account) => connections.ContainsKey(account);

    /// <summary>Returns how many of a player's devices are connected to this server.</summary>
    public int CountDevicesOf(string account) => connections.GetValueOrDefault(account)?.Count ?? 0;

    /// <summary>
    /// Returns to how many devices a notification to these players is sent. Players on other servers count as one
    /// device.
    /// </summary>
    public int CountDevices(IEnumerable<string> accounts) =>
        accounts.Sum(account => Math.Max(CountDevicesOf(account), 1));

    /// <summary>Returns a player's nickname.</summary>
    public string GetNickname(string account) =>
        connections.GetValueOrDefault(account)?.FirstOrDefault().Value?.Nickname ?? "";

    /// <summary>Updates a player's nickname on all servers.</summary>
    public void Rename(Transaction transaction, string account, string name) =>
        Events.Publish(transaction, new PlayerRenamed(account, name));

    /// <summary>Adds a client whose player has signed in.</summary>
    public void AddSignedInClient(ClientConnection client, User user, string session, bool hasPlayed = true)
    {
        lock (connections)
        {
            RemoveSignedInClient(client);
            if (client.IsClosed) return;
            string account = user.Id;
            client.Account = account;
            client.Nickname = user.Nickname;
            client.Session = session;
            connections.GetOrAdd(account, static _ => new(concurrencyLevel: 1, capacity: 1))[client.ConnectionId] =
                client;
            if (!hasPlayed) NewPlayers.Add(account, client.IpAddress);
        }
    }

    /// <summary>Removes a client whose player has signed out or disconnected.</summary>
    public void RemoveSignedInClient(ClientConnection client)
    {
        lock (connections)
        {
            if (client.Account is not { } account) return;
            (client.Account, client.Session) = (null, null);
            if (!connections.TryGetValue(account, out var clients)) return;
            if (!clients.TryRemove(client.ConnectionId, out _) || !clients.IsEmpty) return;
            connections.TryRemove(account, out _);
            NewPlayers.Remove(account);
            LastConnectionClosed?.Invoke(account);
        }
    }

    public void OnDisconnected(ClientConnection client)
    {
        lock (connections)
        {
            client.IsClosed = true;
            RemoveSignedInClient(client);
        }
    }

    /// <summary>Notifies a player when the transaction has been committed.</summary>
    public void Notify<T>(Transaction transaction, string account, T notice) where T : INotification =>
        Events.Publish(transaction, new PlayerNotification(account, new(typeof(T).Name, CloudJson.Write(notice))));

    /// <summary>Sends a notification to all devices of a player, at once.</summary>
    public void Send<T>(string account, T notice) where T : INotification
    {
        var notification = new Notification(typeof(T).Name, CloudJson.Write(notice));
        NotifyLocal(account, notification);
        Events.SendToOthers(new PlayerNotification(account, notification));
    }

    /// <summary>Sends a notification to players. Skips players who aren't connected to this server.</summary>
    public void NotifyLocal<T>(string[] accounts, T notice) where T : INotification
    {
        if (!accounts.Any(connections.ContainsKey)) return;
        NotifyLocal(accounts, new(typeof(T).Name, CloudJson.Write(notice)));
    }

    public void NotifyLocal(string[] accounts, Notification notification)
    {
        foreach (var account in accounts) NotifyLocal(account, notification);
    }

    void NotifyLocal(string account, Notification notification)
    {
        if (!connections.TryGetValue(account, out var clients)) return;
        foreach (var (connection, client) in clients)
        {
            var sendTask = Hub!.Clients.Client(connection).SendAsync("Tell", notification);
            _ = TrackDelivery(client, sendTask, Limits.GetJsonLength(notification.Body));
        }
    }

    /// <summary>
    /// Completes when the client has received the message, or has been disconnected. A client that doesn't read it in
    /// time is disconnected.
    /// </summary>
    public async Task TrackDelivery(ClientConnection client, Task sendTask, long size)
    {
        if (sendTask.IsCompletedSuccessfully) return;
        var usage = new CapacityLimiter.Usage(client);
        deliveries.SetSize(usage, size);
        try { await sendTask.WaitAsync(Limits.DeliveryTimeout); }
        catch (Exception) { client.Close(); }
        deliveries.SetSize(usage, 0);
    }
}
