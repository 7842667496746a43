using System.Net;
using System.Net.Sockets;

namespace Velmora.Server;

/// <summary>
/// The relays of all matches on this server. Up to 50 matches share a port, whose thread uses one core. For more
/// matches the server opens the next ports, at most one for each core.
/// </summary>
sealed class RelayPorts : IDisposable
{
    /// <summary>How many matches share a port before the next one is opened.</summary>
    public const int MatchesPerPort = 50;

    readonly int port;
    readonly Func<int, RelayPort?> createRelay;
    readonly List<RelayPort> relays = [];

    /// <summary>Raised when a match is over, on a thread of its own.</summary>
    public event Action<NetworkMatch>? Ended;

    public RelayPorts(int port, TimeProvider clock, double speed, ServerMetrics metrics, ILogger log)
    {
        this.port = port;
        createRelay = newPort => RelayPort.Create(newPort, clock, speed, metrics, log);
        relays.Add(TryOpenPort(port) ?? throw new IOException(ExplainPort(port)));
    }

    static string ExplainPort(int port)
    {
        try
        {
            using var socket = new Socket(AddressFamily.InterNetwork, SocketType.Dgram, ProtocolType.Udp);
            socket.Bind(new IPEndPoint(IPAddress.Any, port));
        }
        catch (SocketException exception) when (exception.SocketErrorCode == SocketError.AccessDenied)
        {
            return $"user {Environment.UserName} may not open port {port}. "
                + "Use one above 1023; a proxy can forward to it";
        }
        catch (SocketException) { }
        return $"another program uses UDP port {port}";
    }

    RelayPort? TryOpenPort(int port)
    {
        if (createRelay(port) is not { } relay) return null;
        relay.Ended += match => Ended?.Invoke(match);
        relay.SpectatorJoined += player =>
        {
            foreach (var other in Ports)
                if (other != relay) other.RemoveSpectator(player);
        };
        return relay;
    }

    public int MatchCount => Ports.Sum(static relay => relay.MatchCount);

    /// <summary>Returns the port for the next match. Opens another one if the others are full.</summary>
    public int ChoosePort()
    {
        lock (relays)
        {
            if (relays.Find(static relay => relay.MatchCount < MatchesPerPort) is { } free) return free.Port;
            // If the next port is taken, matches share the ports that are open.
            if (relays.Count < Environment.ProcessorCount
                && TryOpenPort(port == 0 ? 0 : relays[^1].Port + 1) is { } next)
            {
                relays.Add(next);
                return next.Port;
            }
            return relays.MinBy(static relay => relay.MatchCount)!.Port;
        }
    }

    RelayPort[] Ports
    {
        get
        {
            lock (relays) return [.. relays];
        }
    }

    /// <summary>Returns the relay with this port, or the first one if there is none.</summary>
    public RelayPort GetByPort(int port) => Array.Find(Ports, relay => relay.Port == port) ?? Ports[0];

    public void CloseMovedMatch(string match, int moves)
    {
        foreach (var relay in Ports) relay.CloseMovedMatch(match, moves);
    }

    public void RemovePlayer(string match, int slot)
    {
        foreach (var relay in Ports) relay.RemovePlayer(match, slot);
    }

    public async Task<string[]> GetRunning()
    {
        string[][] running = await Task.WhenAll(Ports.Select(static relay => relay.GetRunning()));
        return [.. running.SelectMany(static matches => matches)];
    }

    public void Dispose()
    {
        foreach (var relay in Ports) relay.Dispose();
    }
}
