using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>Somebody at the other end of a connection: a player, once he has signed in.</summary>
sealed class Visitor(string connection, string address, Action close)
{
    const int CallsPerSecond = 30;

    static readonly TimeSpan each = TimeSpan.FromSeconds(1.0 / CallsPerSecond), atOnce = each * CallsPerSecond;
    readonly Lock pace = new();
    DateTimeOffset next;

    public string Connection => connection;

    /// <summary>The server's name as this device calls it.</summary>
    public string Address => address;

    /// <summary>Breaks the connection. A player's program makes it anew.</summary>
    public void Close() => close();

    public string? Account { get; set; }
    public string? Session { get; set; }
    public string? Challenge { get; set; }

    readonly ConcurrentDictionary<Guid, Lazy<Task<Answer>>> answers = [], underWay = [];

    public Task<Answer> Once(Guid number, Func<Task<Answer>> answer) => answers.GetOrAdd(number, _ => new(answer)).Value;

    /// <summary>A call that is repeated before its answer has come waits for that one: it costs nothing and isn't counted.</summary>
    public async Task<Answer> Join(Guid number, Func<Task<Answer>> call)
    {
        var first = underWay.GetOrAdd(number, _ => new(call));
        try { return await first.Value; }
        finally { underWay.TryRemove(new(number, first)); }
    }

    /// <summary>How long his call has to wait, because he called so often before.</summary>
    public TimeSpan Wait(DateTimeOffset now)
    {
        lock (pace)
        {
            next = (next < now - atOnce ? now - atOnce : next) + each;
            return next > now ? next - now : TimeSpan.Zero;
        }
    }
}
