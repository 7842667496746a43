using System.Collections.Concurrent;
using System.Diagnostics;

namespace Velmora.Online;

/// <summary>
/// The state of a connection to the room service. In the state Master, the player is in no room. In the state InLobby,
/// the client also receives the list of open rooms.
/// </summary>
public enum RoomClientState { Disconnected, Connecting, Master, InLobby, Joining, InRoom, Leaving, Disconnecting }

/// <summary>
/// A player's connection to the room service. Each method returns true if its request is being sent. The listener
/// receives the results, and what other players do, in <see cref="DispatchEvents"/>.
/// </summary>
public sealed partial class RoomClient
{
    static int connectionCount;

    readonly Connection connection;
    readonly IRoomListener listener;
    readonly ConcurrentQueue<(int Connection, Action Call)> callbacks = [];
    RoomSettings? settings;
    RoomRequestQueue? queue;

    /// <summary>The number of the current connection. Responses on earlier connections are ignored.</summary>
    int connectionNumber;
    long requestCount;
    bool mustFindRegion;         // Connect was called since the last DispatchEvents

    public RoomClient(Connection connection, IRoomListener listener)
    {
        this.connection = connection;
        this.listener = listener;
        LocalPlayer = new(this, 0);
    }

    public RoomClientState State { get; private set; }
    public bool IsConnected =>
        State is not (RoomClientState.Disconnected or RoomClientState.Connecting or RoomClientState.Disconnecting);
    /// <summary>Identifies this client to the server; null until it is connected.</summary>
    public RoomClientIdentity? Guest => queue?.Guest;

    public bool InRoom => State == RoomClientState.InRoom;
    public bool InLobby => State == RoomClientState.InLobby;

    /// <summary>
    /// The ID of the signed-in account. Must be set after <see cref="Connect"/> and before the next
    /// <see cref="DispatchEvents"/>. Without it, the client only receives the list of regions.
    /// </summary>
    public string UserId { get; set; } = "";
    public string CurrentRegion { get; private set; } = "";
    public Room? CurrentRoom { get; private set; }
    public RoomPlayer LocalPlayer { get; private set; }

    /// <summary>Passes all responses and notifications to the listener. Call it for each rendered frame.</summary>
    public void DispatchEvents()
    {
        if (mustFindRegion)
        {
            mustFindRegion = false;
            int startedConnection = connectionNumber;
            var roomSettings = settings!;
            // The server checks the region of each request, so the client needn't ask for the list first.
            bool isRegionKnown = roomSettings.FixedRegion.Length > 0 && UserId.Length > 0
                && UserId == connection.SignedIn?.User.Id;
            if (isRegionKnown)
            {
                CurrentRegion = roomSettings.FixedRegion;
                listener.OnConnected();
                if (connectionNumber == startedConnection) BeginRequests(roomSettings);
            }
            else Task.Run(() => FindRegion(startedConnection, roomSettings));
        }
        // Callbacks that are added meanwhile wait for the next rendered frame.
        for (int n = callbacks.Count; n > 0 && callbacks.TryDequeue(out var callback); n--)
            if (callback.Connection == connectionNumber) callback.Call();
    }

    public bool Connect(RoomSettings settings)
    {
        if (settings.AppId.Length == 0 || State != RoomClientState.Disconnected) return false;
        this.settings = settings;
        State = RoomClientState.Connecting;
        connectionNumber = Interlocked.Increment(ref connectionCount);
        mustFindRegion = true;
        return true;
    }

    public void Disconnect(DisconnectCause cause = DisconnectCause.DisconnectByClientLogic)
    {
        if (State is RoomClientState.Disconnected or RoomClientState.Disconnecting) return;
        LeaveCurrentRoom();
        State = RoomClientState.Disconnecting;
        EnqueueCallback(connectionNumber, () => EndConnection(cause));
    }

    /// <summary>Closes the connection without calling the listener.</summary>
    /// <returns>a task that completes when the server has received everything</returns>
    public Task Close()
    {
        var closeTask = LeaveCurrentRoom();
        Reset();
        return closeTask;
    }

    /// <summary>
    /// Leaves the room, so that its players see it at once, and stops sending requests. Responses that arrive later are
    /// ignored.
    /// </summary>
    /// <returns>a task that completes when the server has received everything</returns>
    Task LeaveCurrentRoom()
    {
        if (CurrentRoom is { } room)
            queue?.Send(new LeaveRoom(queue.Guest, room.Name, KeepsSeat: true), _ => { }, _ => { });
        var closeTask = queue?.Close() ?? Task.CompletedTask;
        queue = null;
        mustFindRegion = false;
        connectionNumber = Interlocked.Increment(ref connectionCount);
        return closeTask;
    }

    void Reset()
    {
        State = RoomClientState.Disconnected;
        CurrentRoom = null;
        LocalPlayer = new(this, 0);
        listedRooms.Clear();
    }

    void EndConnection(DisconnectCause cause)
    {
        queue?.Close();
        queue = null;
        connectionNumber = 0;
        Reset();
        listener.OnDisconnected(cause);
    }

    void EnqueueCallback(int startedConnection, Action call) => callbacks.Enqueue((startedConnection, call));

    async Task FindRegion(int startedConnection, RoomSettings roomSettings)
    {
        try
        {
            string[] codes = await connection.Request(new AskRegions()).ConfigureAwait(false);
            // Measure the second request, because the first one may have had to connect.
            long start = Stopwatch.GetTimestamp();
            if (roomSettings.FixedRegion.Length == 0) await connection.Request(new AskRegions()).ConfigureAwait(false);
            int ping = (int)Math.Ceiling(Stopwatch.GetElapsedTime(start).TotalMilliseconds);
            EnqueueCallback(startedConnection,
                () => EnterService([.. codes.Select(code => new Region(code, ping))], roomSettings));
        }
        catch (CloudException)
        {
            bool canResolve = await CanResolveHost().ConfigureAwait(false);
            var cause = canResolve ? DisconnectCause.ExceptionOnConnect : DisconnectCause.DnsExceptionOnConnect;
            EnqueueCallback(startedConnection, () => EndConnection(cause));
        }
        catch (OperationCanceledException) { }          // the connection was closed
    }

    async Task<bool> CanResolveHost()
    {
        try
        {
            var server = await connection.GetAddress().ConfigureAwait(false);
            var addresses = await System.Net.Dns.GetHostAddressesAsync(server.Host).ConfigureAwait(false);
            return addresses.Length > 0;
        }
        catch (System.Net.Sockets.SocketException) { return false; }
    }

    void EnterService(Region[] regions, RoomSettings roomSettings)
    {
        int startedConnection = connectionNumber;
        CurrentRegion = roomSettings.FixedRegion.Length > 0
            ? roomSettings.FixedRegion
            : regions.MinBy(r => r.Ping)?.Code ?? "";
        if (!regions.Any(r => r.Code == CurrentRegion))
        {
            EndConnection(DisconnectCause.InvalidRegion);
            return;
        }
        listener.OnConnected();                     // the listener may disconnect, or connect again
        if (connectionNumber == startedConnection && roomSettings.FixedRegion.Length == 0)
            listener.OnRegionListReceived(regions);
        if (connectionNumber != startedConnection || UserId.Length == 0) return;
        if (UserId != connection.SignedIn?.User.Id) EndConnection(DisconnectCause.InvalidAuthentication);
        else BeginRequests(roomSettings);
    }

    /// <summary>Allows the player to join rooms, and begins to poll.</summary>
    void BeginRequests(RoomSettings roomSettings)
    {
        int startedConnection = connectionNumber;
        connection.Subscribe<RoomNotification>(notice => EnqueueCallback(startedConnection, () => Apply(notice.Room)));
        var client = new RoomClientIdentity(CurrentRegion, roomSettings.AppVersion, connection.Id, startedConnection);
        queue = new(connection, client, call => EnqueueCallback(startedConnection, call));
        State = RoomClientState.Master;
        queue.StartPolling(() => CreatePoll(client), Apply, HandlePollError);
        queue.PollNow();
        listener.OnConnectedToMaster();
    }

    /// <summary>Returns whether further requests would fail, too.</summary>
    static bool IsConnectionLost(CloudException exception) =>
        exception.Code is CloudError.NoResponse or CloudError.NotSignedIn or CloudError.InternalError
            or CloudError.TryLater;

    static DisconnectCause ToDisconnectCause(CloudException exception,
        DisconnectCause timeoutCause) => exception.Code switch
    {
        CloudError.NoResponse => timeoutCause,
        CloudError.NotSignedIn or CloudError.Forbidden => DisconnectCause.InvalidAuthentication,
        CloudError.Gone => DisconnectCause.ServerTimeout,
        CloudError.InternalError or CloudError.TryLater => DisconnectCause.DisconnectByServerReasonUnknown,
        _ => DisconnectCause.DisconnectByServerLogic
    };
}
