using System.Collections.Concurrent;
using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>Who is connected to this machine, and the way to tell players something wherever they are.</summary>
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
        // Who comes back asks for what he has missed.
        news.Missed += () =>
        {
            foreach (var visitor in connections.Values.SelectMany(all => all.Values)) visitor.Close();
        };
    }

    /// <summary>Calls that have begun to come, until they are answered.</summary>
    public Backlog Calls { get; } = new(Limits.Unanswered);

    /// <summary>What is on its way to players.</summary>
    readonly Backlog deliveries = new(Limits.Undelivered);

    /// <summary>The players' connections, once there are any.</summary>
    public IHubContext<PlayerHub>? Hub { get; set; }

    /// <summary>What the machines tell each other.</summary>
    public News News { get; }

    /// <summary>An account's last connection has gone. Whoever comes back at that moment enters after it.</summary>
    public event Action<string>? Gone;

    /// <summary>The address from which a player comes.</summary>
    public string AddressOf(string account) => connections.GetValueOrDefault(account)?.FirstOrDefault().Value?.From ?? account;

    /// <summary>Accounts that are connected to this machine.</summary>
    public int Count => connections.Count;

    public bool IsHere(string account) => connections.ContainsKey(account);

    /// <summary>How many of his are connected to this machine.</summary>
    public int DevicesOf(string account) => connections.GetValueOrDefault(account)?.Count ?? 0;

    /// <summary>A notice to them goes out so often, as far as this machine knows.</summary>
    public int CountDevices(IEnumerable<string> accounts) => accounts.Sum(account => Math.Max(DevicesOf(account), 1));

    /// <summary>What others call a player.</summary>
    public string NameOf(string account) => connections.GetValueOrDefault(account)?.FirstOrDefault().Value?.Name ?? "";

    /// <summary>He is called something else from now on.</summary>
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

    /// <summary>Tells a player when the work is through.</summary>
    public Task Tell<T>(Work work, string account, T what) => News.Say(work, new ToPlayer(account, new(typeof(T).Name, CloudJson.Write(what))));

    /// <summary>Tells him if he is connected to this machine.</summary>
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

    /// <summary>Ends when the player's device has it, or never will: of what nobody takes there is never much.</summary>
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
