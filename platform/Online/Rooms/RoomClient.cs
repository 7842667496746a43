namespace Velmora.Online;

public enum RoomClientState { Disconnected, Connecting, Master, InLobby, Joining, InRoom, Leaving, Disconnecting }

/// <summary>
/// A player's way into rooms. What he asks is on its way when a call answers true; what becomes of it, and all that others
/// do, the listener hears in <see cref="Service"/>.
/// </summary>
public sealed class RoomClient(Connection connection, IRoomListener listener)
{
    readonly Connection connection = connection;
    readonly IRoomListener listener = listener;

    public RoomClientState State { get; private set; }
    public bool IsConnected => State is not (RoomClientState.Disconnected or RoomClientState.Connecting or RoomClientState.Disconnecting);
    public bool InRoom => State == RoomClientState.InRoom;
    public bool InLobby => State == RoomClientState.InLobby;

    /// <summary>Whom the service knows the player as; set after <see cref="Connect"/>, before the next <see cref="Service"/>.</summary>
    public string UserId { get; set; } = "";
    public string CurrentRegion { get; private set; } = "";
    public Room? CurrentRoom { get; private set; }
    public RoomPlayer LocalPlayer { get; private set; } = null!;

    /// <summary>Hands out everything that has arrived. Once for each picture.</summary>
    public void Service() => throw new NotImplementedException();

    public bool Connect(RoomSettings settings, string nickname) => throw new NotImplementedException();
    public bool ReconnectToMaster() => throw new NotImplementedException();
    /// <summary>Back into the room that was lost, in one step.</summary>
    public bool ReconnectAndRejoin() => throw new NotImplementedException();
    public void Disconnect(DisconnectCause cause = DisconnectCause.DisconnectByClientLogic) => throw new NotImplementedException();

    /// <summary>Ends it without a word to the listener.</summary>
    public void Close() => throw new NotImplementedException();

    public bool JoinLobby() => throw new NotImplementedException();
    public bool FindFriends(params string[] userIds) => throw new NotImplementedException();

    public bool JoinRoom(string name) => throw new NotImplementedException();
    public bool RejoinRoom(string name) => throw new NotImplementedException();
    public bool CreateRoom(string? name, RoomOptions options) => throw new NotImplementedException();
    public bool JoinOrCreateRoom(string name, RoomOptions options) => throw new NotImplementedException();
    /// <summary>In one step: two who search at once don't make two rooms.</summary>
    public bool JoinRandomOrCreateRoom(RoomSearch search, RoomOptions options) => throw new NotImplementedException();
    public bool JoinRandomRoom(RoomSearch search) => throw new NotImplementedException();
    /// <param name="comesBack">Keeps the place for a while, as if the connection had broken.</param>
    public bool LeaveRoom(bool comesBack = false) => throw new NotImplementedException();

    internal bool Write(Room? room, RoomPlayer? player, Properties changed) => throw new NotImplementedException();
    internal bool Show(Room room, bool visible) => throw new NotImplementedException();
}
