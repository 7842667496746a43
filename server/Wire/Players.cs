using System.Collections.Concurrent;
using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>The players who are connected to this server, and notifications to players wherever they are.</summary>
sealed class Players
{
    sealed record ToPlayer(string Account, Notice Notice);
    sealed record Renamed(string Account, string Name);

    readonly ConcurrentDictionary<string, ConcurrentDictionary<string, Visitor>> connections = [];

    public Players(News news)
    {
        News = news;
        news.Hear<ToPlayer>(to => Tell(to.Account, to.Notice));
        news.Hear<Renamed>(now =>
        {
            foreach (var visitor in connections.GetValueOrDefault(now.Account)?.Values ?? []) visitor.Name = now.Name;
        });
        // A client that reconnects requests what it has missed.
        news.Missed += () =>
        {
            foreach (var visitor in connections.Values.SelectMany(all => all.Values)) visitor.Close();
        };
    }

    /// <summary>Requests, from their first byte until their response.</summary>
    public Backlog Calls { get; } = new(Limits.Unanswered);

    /// <summary>Responses and notifications that are on their way to clients.</summary>
    readonly Backlog deliveries = new(Limits.Undelivered);

    /// <summary>The clients' connections; null until the web host has been built.</summary>
    public IHubContext<PlayerHub>? Hub { get; set; }

    /// <summary>News between the servers.</summary>
    public News News { get; }

    /// <summary>Raised when an account's last connection is gone. A player who returns at that moment enters afterwards.</summary>
    public event Action<string>? Gone;

    /// <summary>Returns a player's IP address.</summary>
    public string AddressOf(string account) => connections.GetValueOrDefault(account)?.FirstOrDefault().Value?.From ?? account;

    /// <summary>The number of accounts that are connected to this server.</summary>
    public int Count => connections.Count;

    /// <summary>The address of each of them.</summary>
    public IEnumerable<string> Addresses => connections.Keys.Select(AddressOf);

    public bool IsHere(string account) => connections.ContainsKey(account);

    /// <summary>Returns how many of a player's devices are connected to this server.</summary>
    public int DevicesOf(string account) => connections.GetValueOrDefault(account)?.Count ?? 0;

    /// <summary>Returns how often a notification to these players is sent, as far as this server knows.</summary>
    public int CountDevices(IEnumerable<string> accounts) => accounts.Sum(account => Math.Max(DevicesOf(account), 1));

    /// <summary>Returns a player's nickname.</summary>
    public string NameOf(string account) => connections.GetValueOrDefault(account)?.FirstOrDefault().Value?.Name ?? "";

    /// <summary>Tells all servers a player's new nickname.</summary>
    public Task Rename(Work work, string account, string name) => News.Say(work, new Renamed(account, name));

    public void Entered(Visitor visitor, User user, string session)
    {
        lock (connections)
        {
            Left(visitor);
            if (visitor.HasGone) return;
            string account = user.Id;
            (visitor.Account, visitor.Name, visitor.Session) = (account, user.Nickname, session);
            connections.GetOrAdd(account, static _ => new(concurrencyLevel: 1, capacity: 1))[visitor.Connection] = visitor;
        }
    }

    public void Left(Visitor visitor)
    {
        lock (connections)
        {
            if (visitor.Account is not { } account) return;
            (visitor.Account, visitor.Session) = (null, null);
            if (!connections.TryGetValue(account, out var all) || !all.TryRemove(visitor.Connection, out _) || !all.IsEmpty) return;
            connections.TryRemove(account, out _);
            Gone?.Invoke(account);
        }
    }

    public void HungUp(Visitor visitor)
    {
        lock (connections)
        {
            visitor.HasGone = true;
            Left(visitor);
        }
    }

    /// <summary>Notifies a player when the change has been committed.</summary>
    public Task Tell<T>(Work work, string account, T what) => News.Say(work, new ToPlayer(account, new(typeof(T).Name, CloudJson.Write(what))));

    /// <summary>Sends a notification to all devices of a player, at once.</summary>
    public void Send<T>(string account, T what)
    {
        var notice = new Notice(typeof(T).Name, CloudJson.Write(what));
        Tell(account, notice);
        News.SayElsewhere(new ToPlayer(account, notice));
    }

    /// <summary>Sends a notification to those of these players who are connected to this machine.</summary>
    public void TellHere<T>(string[] accounts, T what)
    {
        if (!accounts.Any(connections.ContainsKey)) return;
        Tell(accounts, new(typeof(T).Name, CloudJson.Write(what)));
    }

    public void Tell(string[] accounts, Notice notice)
    {
        foreach (var account in accounts) Tell(account, notice);
    }

    void Tell(string account, Notice notice)
    {
        if (!connections.TryGetValue(account, out var all)) return;
        foreach (var (connection, visitor) in all)
            _ = Deliver(visitor, Hub!.Clients.Client(connection).SendAsync("Tell", notice), Limits.SizeOf(notice.Body));
    }

    /// <summary>Completes when the client has the message, or never will. A client that doesn't read it in time is disconnected.</summary>
    public async Task Deliver(Visitor to, Task sent, long size)
    {
        if (sent.IsCompletedSuccessfully) return;
        var parcel = new Backlog.Load(to);
        deliveries.Set(parcel, size);
        try { await sent.WaitAsync(Limits.LongestDelivery); }
        catch (Exception) { to.Close(); }
        deliveries.Set(parcel, 0);
    }
}
