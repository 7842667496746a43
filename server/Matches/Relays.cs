using System.Net;
using System.Net.Sockets;

namespace Velmora.Server;

/// <summary>
/// The relays of all matches on this machine. A few matches share one port and the core behind it; the more there are, the more
/// cores help, each with a port of its own: the next after the server's.
/// </summary>
sealed class Relays : IDisposable
{
    /// <summary>So many matches stay together.</summary>
    public const int Few = 50;

    readonly int port;
    readonly Func<int, RelayPort?> open;
    readonly List<RelayPort> all = [];

    /// <summary>A match is over. Comes from its relay's thread.</summary>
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
            return $"the user {Environment.UserName} may not open port {port}. Take one above 1023: a proxy can pass on to it";
        }
        catch (SocketException) { }
        return $"another program uses port {port} for UDP";
    }

    RelayPort? Add(int port)
    {
        if (open(port) is not { } relay) return null;
        relay.Ended += match => Ended?.Invoke(match);
        relay.Watched += player => Array.ForEach(Array.FindAll(All, other => other != relay), other => other.DismissWatcher(player));
        return relay;
    }

    public int Matches => All.Sum(static relay => relay.Matches);

    /// <summary>Where the next match runs.</summary>
    public int Port
    {
        get
        {
            lock (all)
            {
                if (all.Find(static relay => relay.Matches < Few) is { } free) return free.Port;
                // a port that is taken keeps matches together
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

    /// <summary>The one with this port. A match whose port has gone runs at the first.</summary>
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
