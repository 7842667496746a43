using System.Collections.Concurrent;
using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>Who is connected, and the way to tell him something.</summary>
sealed class Players(IHubContext<PlayerHub> hub)
{
    readonly ConcurrentDictionary<string, ConcurrentDictionary<string, Visitor>> connections = [];

    /// <summary>An account's last connection has gone.</summary>
    public event Action<string>? Gone;

    public void Entered(Visitor visitor, string account, string session)
    {
        Left(visitor);
        (visitor.Account, visitor.Session) = (account, session);
        connections.GetOrAdd(account, _ => [])[visitor.Connection] = visitor;
    }

    public void Left(Visitor visitor)
    {
        if (visitor.Account is not { } account) return;
        (visitor.Account, visitor.Session) = (null, null);
        if (!connections.TryGetValue(account, out var all) || !all.TryRemove(visitor.Connection, out _) || !all.IsEmpty) return;
        Gone?.Invoke(account);
    }

    public void Tell<T>(string account, T what)
    {
        if (!connections.TryGetValue(account, out var all)) return;
        var notice = new Notice(typeof(T).Name, CloudJson.Write(what));
        foreach (var connection in all.Keys) _ = hub.Clients.Client(connection).SendAsync("Tell", notice);
    }
}
