using System.Net;
using System.Net.Sockets;

namespace Velmora.Server;

/// <summary>
/// The relays of all matches on this server. Up to 50 matches share a port and the core behind it. For more matches, more cores help, each with a
/// port of its own: the next one after the server's.
/// </summary>
sealed class Relays : IDisposable
{
    /// <summary>How many matches share a port before the next one is opened.</summary>
    public const int Few = 50;

    readonly int port;
    readonly Func<int, RelayPort?> open;
    readonly List<RelayPort> all = [];

    /// <summary>Raised when a match is over, on a thread of its own.</summary>
    public event Action<NetworkMatch>? Ended;

    public Relays(int port, TimeProvider clock, double speed, Gauges gauges, ILogger log)
    {
        this.port = port;
        open = next => RelayPort.Open(next, clock, speed, gauges, log);
        all.Add(Add(port) ?? throw new IOException(Why(port)));
    }

    static string Why(int port)
    {
        try
        {
            using var line = new Socket(AddressFamily.InterNetwork, SocketType.Dgram, ProtocolType.Udp);
            line.Bind(new IPEndPoint(IPAddress.Any, port));
        }
        catch (SocketException fault) when (fault.SocketErrorCode == SocketError.AccessDenied)
        {
            return $"user {Environment.UserName} may not open port {port}. Use one above 1023; a proxy can forward to it";
        }
        catch (SocketException) { }
        return $"another program uses UDP port {port}";
    }

    RelayPort? Add(int port)
    {
        if (open(port) is not { } relay) return null;
        relay.Ended += match => Ended?.Invoke(match);
        relay.Watched += player => Array.ForEach(Array.FindAll(All, other => other != relay), other => other.DismissWatcher(player));
        return relay;
    }

    public int Matches => All.Sum(static relay => relay.Matches);

    /// <summary>The port for the next match.</summary>
    public int Port
    {
        get
        {
            lock (all)
            {
                if (all.Find(static relay => relay.Matches < Few) is { } free) return free.Port;
                // If the next port is taken, matches share the others.
                if (all.Count < Environment.ProcessorCount && Add(port == 0 ? 0 : all[^1].Port + 1) is { } next)
                {
                    all.Add(next);
                    return next.Port;
                }
                return all.MinBy(static relay => relay.Matches)!.Port;
            }
        }
    }

    RelayPort[] All
    {
        get
        {
            lock (all) return [.. all];
        }
    }

    /// <summary>Returns the relay with this port, or the first one if there is none.</summary>
    public RelayPort At(int port) => Array.Find(All, relay => relay.Port == port) ?? All[0];

    public void Leave(string match, int moves)
    {
        foreach (var relay in All) relay.Leave(match, moves);
    }

    public void Dismiss(string match, int slot)
    {
        foreach (var relay in All) relay.Dismiss(match, slot);
    }

    public async Task<string[]> Running() => [.. (await Task.WhenAll(All.Select(static relay => relay.Running()))).SelectMany(static running => running)];

    public void Dispose()
    {
        foreach (var relay in All) relay.Dispose();
    }
}
