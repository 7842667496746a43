using System.Collections.Concurrent;
using System.Diagnostics;

namespace Velmora.Online;

public enum RoomClientState { Disconnected, Connecting, Master, InLobby, Joining, InRoom, Leaving, Disconnecting }

/// <summary>
/// A player's connection to rooms. A call returns true when its request is on the way. The listener is told what comes of it, and what others do, in
/// <see cref="Service"/>.
/// </summary>
public sealed partial class RoomClient
{
    static int runs;

    readonly Connection connection;
    readonly IRoomListener listener;
    readonly ConcurrentQueue<(int Run, Action Call)> arrived = [];
    RoomSettings? settings;
    RoomQueue? queue;

    /// <summary>The number of the current connection. What belongs to an earlier one is ignored.</summary>
    int run;
    long asked;
    bool isNew;

    public RoomClient(Connection connection, IRoomListener listener)
    {
        (this.connection, this.listener) = (connection, listener);
        LocalPlayer = new(this, 0);
    }

    public RoomClientState State { get; private set; }
    public bool IsConnected => State is not (RoomClientState.Disconnected or RoomClientState.Connecting or RoomClientState.Disconnecting);
    /// <summary>How the server knows this client; null until it is connected.</summary>
    public RoomGuest? Guest => queue?.Guest;

    public bool InRoom => State == RoomClientState.InRoom;
    public bool InLobby => State == RoomClientState.InLobby;

    /// <summary>
    /// The account that is signed in. Must be set after <see cref="Connect"/>, and before the next <see cref="Service"/>. Without it the client only learns
    /// which regions there are.
    /// </summary>
    public string UserId { get; set; } = "";
    public string CurrentRegion { get; private set; } = "";
    public Room? CurrentRoom { get; private set; }
    public RoomPlayer LocalPlayer { get; private set; }

    /// <summary>Others wait for the player: a match had begun in the last room, perhaps before the client knew.</summary>
    public bool IsExpected { get; private set; }

    /// <summary>Tells the listener everything that has arrived. Must be called once a rendered frame.</summary>
    public void Service()
    {
        if (isNew)
        {
            isNew = false;
            var (started, wanted) = (run, settings!);
            Task.Run(() => FindRegion(started, wanted));
        }
        for (int n = arrived.Count; n > 0 && arrived.TryDequeue(out var next); n--)
            if (next.Run == run) next.Call();
    }

    public bool Connect(RoomSettings settings)
    {
        if (settings.AppId.Length == 0 || State != RoomClientState.Disconnected) return false;
        this.settings = settings;
        State = RoomClientState.Connecting;
        run = Interlocked.Increment(ref runs);
        return isNew = true;
    }

    public void Disconnect(DisconnectCause cause = DisconnectCause.DisconnectByClientLogic)
    {
        if (State is RoomClientState.Disconnected or RoomClientState.Disconnecting) return;
        Part();
        State = RoomClientState.Disconnecting;
        Deliver(run, () => End(cause));
    }

    /// <summary>Ends the connection without telling the listener.</summary>
    /// <returns>a task that ends when the server has everything that was sent</returns>
    public Task Close()
    {
        var farewell = Part();
        Forget();
        return farewell;
    }

    /// <summary>Leaves the room, so that the others know at once. What is still on the way here is ignored.</summary>
    Task Part()
    {
        if (CurrentRoom is { } room) queue?.Ask(new LeaveRoom(queue.Guest, room.Name, ComesBack: true), _ => { }, _ => { });
        var farewell = queue?.Close() ?? Task.CompletedTask;
        (queue, isNew, run) = (null, false, Interlocked.Increment(ref runs));
        return farewell;
    }

    void Forget()
    {
        (State, CurrentRoom, LocalPlayer) = (RoomClientState.Disconnected, null, new(this, 0));
        entries.Clear();
    }

    void End(DisconnectCause cause)
    {
        queue?.Close();
        (queue, run) = (null, 0);
        Forget();
        listener.OnDisconnected(cause);
    }

    void Deliver(int to, Action call) => arrived.Enqueue((to, call));

    async Task FindRegion(int started, RoomSettings wanted)
    {
        try
        {
            string[] codes = await connection.Ask(new AskRegions()).ConfigureAwait(false);
            long start = Stopwatch.GetTimestamp();
            if (wanted.FixedRegion.Length == 0) await connection.Ask(new AskRegions()).ConfigureAwait(false);
            int ping = (int)Math.Ceiling(Stopwatch.GetElapsedTime(start).TotalMilliseconds);
            Deliver(started, () => Enter([.. codes.Select(code => new Region(code, ping))], wanted));
        }
        catch (CloudException)
        {
            var cause = await IsNamed().ConfigureAwait(false) ? DisconnectCause.ExceptionOnConnect : DisconnectCause.DnsExceptionOnConnect;
            Deliver(started, () => End(cause));
        }
        catch (OperationCanceledException) { }          // the connection has been given up
    }

    async Task<bool> IsNamed()
    {
        try { return (await System.Net.Dns.GetHostAddressesAsync((await connection.Address().ConfigureAwait(false)).Host).ConfigureAwait(false)).Length > 0; }
        catch (System.Net.Sockets.SocketException) { return false; }
    }

    void Enter(Region[] regions, RoomSettings wanted)
    {
        int started = run;
        CurrentRegion = wanted.FixedRegion.Length > 0 ? wanted.FixedRegion : regions.MinBy(r => r.Ping)?.Code ?? "";
        if (!regions.Any(r => r.Code == CurrentRegion))
        {
            End(DisconnectCause.InvalidRegion);
            return;
        }
        listener.OnConnected();
        if (run == started && wanted.FixedRegion.Length == 0) listener.OnRegionListReceived(regions);
        if (run != started || UserId.Length == 0) return;
        if (UserId != connection.SignedIn?.User.Id)
        {
            End(DisconnectCause.InvalidAuthentication);
            return;
        }
        connection.Hear<RoomNotice>(notice => Deliver(started, () => Take(notice.Room)));
        var guest = new RoomGuest(CurrentRegion, wanted.AppVersion, connection.Id, started);
        queue = new(connection, guest, call => Deliver(started, call));
        queue.Ask(new HearRooms(guest), news =>
        {
            State = RoomClientState.Master;
            queue.Listen(() => Question(guest), Take, Refuse);
            Take(news.Lobbies);
            if (run != started) return;
            listener.OnConnectedToMaster();
        }, refusal => End(Cause(refusal, DisconnectCause.ExceptionOnConnect)));
    }

    /// <summary>Returns whether the next request would fail, too.</summary>
    static bool IsLost(CloudException fault) => fault.Code is Refused.NoAnswer or Refused.NotSignedIn or Refused.Fault or Refused.Later;

    static DisconnectCause Cause(CloudException fault, DisconnectCause silence) => fault.Code switch
    {
        Refused.NoAnswer => silence,
        Refused.NotSignedIn or Refused.Forbidden => DisconnectCause.InvalidAuthentication,
        Refused.Gone => DisconnectCause.ServerTimeout,
        Refused.Fault or Refused.Later => DisconnectCause.DisconnectByServerReasonUnknown,
        _ => DisconnectCause.DisconnectByServerLogic
    };
}
