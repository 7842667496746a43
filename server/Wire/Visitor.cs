using System.Collections.Concurrent;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Http;

namespace Velmora.Server;

/// <summary>Somebody at the other end of a connection: a player, once he has signed in.</summary>
/// <param name="from">his own address</param>
sealed class Visitor(string connection, string address, string from, Action close)
{
    const int Remembered = 50;
    const string Key = "visitor";

    /// <summary>He has just come, and whatever he says over this line is his.</summary>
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

    /// <summary>The server's name as this device calls it.</summary>
    public string Address => address;

    public string From => from;

    /// <summary>Breaks the connection. A player's program makes it anew.</summary>
    public void Close() => close();

    /// <summary>The connection has ended, though somebody may still be answering him.</summary>
    public bool HasGone { get; set; }

    /// <summary>Long lists take much memory while they are made: whoever asks for many gets one after the other.</summary>
    public SemaphoreSlim Search { get; } = new(1);

    /// <summary>Hears as whom he has signed in.</summary>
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

    /// <summary>Whom limits count for: before he has signed in, that is his line.</summary>
    public string Who => Account ?? connection;

    /// <summary>Accounts that were made over this line.</summary>
    public int Made { get; set; }

    public string Name { get; set; } = "";
    public string? Session { get; set; }
    public string? Challenge { get; set; }

    /// <summary>Small at first: there are thousands of lines over which nobody asks anything.</summary>
    readonly ConcurrentDictionary<Guid, Lazy<Task<Answer>>> answers = new(concurrencyLevel: 1, capacity: 1), underWay = new(concurrencyLevel: 1, capacity: 1);

    public async Task<Answer> Once(Guid number, Func<Task<Answer>> answer)
    {
        if (answers.Count > Remembered) answers.Clear();
        var first = answers.GetOrAdd(number, _ => new(answer));
        try { return await first.Value; }
        catch (Exception fault) when (fault is not CloudException { MayPass: false })          // the next time it may go well
        {
            answers.TryRemove(new(number, first));
            throw;
        }
    }

    /// <summary>A call that is repeated before its answer has come waits for that one: it costs nothing and isn't counted.</summary>
    public async Task<Answer> Join(Guid number, Func<Task<Answer>> call)
    {
        var first = underWay.GetOrAdd(number, _ => new(call));
        try { return await first.Value; }
        finally { underWay.TryRemove(new(number, first)); }
    }
}
