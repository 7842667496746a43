using System.Collections.Concurrent;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Http;

namespace Velmora.Server;

/// <summary>The client at the other end of a connection, and its player after sign-in.</summary>
/// <param name="from">The client's own IP address.</param>
sealed class Visitor(string connection, string address, string from, Action close)
{
    const int Remembered = 50;
    const string Key = "visitor";

    /// <summary>Creates the visitor of a new connection.</summary>
    public static Visitor Meet(ConnectionContext line, HttpContext http)
    {
        var visitor = new Visitor(line.ConnectionId, http.Request.Host.Value ?? "", Lines.HouseOf(http.Connection.RemoteIpAddress), line.Abort)
        {
            Known = Lines.Of(http)
        };
        line.Items[Key] = visitor;
        return visitor;
    }

    public static Visitor Of(IDictionary<object, object?> line) => (Visitor)line[Key]!;

    public string Connection => connection;

    /// <summary>The server's host name as the client calls it.</summary>
    public string Address => address;

    public string From => from;

    /// <summary>Closes the connection. The client then opens a new one.</summary>
    public void Close() => close();

    /// <summary>Whether the connection has ended. A request may still be running.</summary>
    public bool HasGone { get; set; }

    /// <summary>Allows one search at a time, because long lists use much memory while they are built.</summary>
    public SemaphoreSlim Search { get; } = new(1);

    /// <summary>Called with the account that has signed in.</summary>
    public Action<string?>? Known { private get; init; }

    public string? Account
    {
        get;
        set
        {
            field = value;
            if (!HasGone) Known?.Invoke(value);
        }
    }

    /// <summary>The name that limits count for: the account, or the connection before sign-in.</summary>
    public string Who => Account ?? connection;

    /// <summary>How many accounts were created over this connection.</summary>
    public int Made { get; set; }

    public string Name { get; set; } = "";
    public string? Session { get; set; }
    public string? Challenge { get; set; }

    /// <summary>Small at first, because thousands of connections never send a request.</summary>
    readonly ConcurrentDictionary<Guid, Lazy<Task<Answer>>> answers = new(concurrencyLevel: 1, capacity: 1), underWay = new(concurrencyLevel: 1, capacity: 1);

    public async Task<Answer> Once(Guid number, Func<Task<Answer>> answer)
    {
        if (answers.Count > Remembered) answers.Clear();
        var first = answers.GetOrAdd(number, _ => new(answer));
        try { return await first.Value; }
        catch (Exception fault) when (fault is not CloudException { MayPass: false })          // a repeat may succeed
        {
            answers.TryRemove(new(number, first));
            throw;
        }
    }

    /// <summary>Handles a request once. A repeat that comes before the response waits for that response, costs nothing and isn't counted.</summary>
    public async Task<Answer> Join(Guid number, Func<Task<Answer>> call)
    {
        var first = underWay.GetOrAdd(number, _ => new(call));
        try { return await first.Value; }
        finally { underWay.TryRemove(new(number, first)); }
    }
}
