namespace Velmora.Online;

/// <summary>The requests that a connected player can send.</summary>
public sealed partial class RoomClient
{
    /// <summary>Begins to receive the list of open rooms.</summary>
    public bool JoinLobby()
    {
        if (State != RoomClientState.Master) return false;
        State = RoomClientState.InLobby;
        listNumber = 0;
        EnqueueCallback(connectionNumber, listener.OnJoinedLobby);
        queue!.PollNow();
        return true;
    }

    /// <param name="listedRoom">
    /// the room that the player has chosen in the list, so that the key of another room is rejected
    /// </param>
    public bool JoinRoom(string name, string? listedRoom = null) =>
        RequestSeat(JoinMethod.Join, name, listedRoom: listedRoom);
    public bool RejoinRoom(string name) => RequestSeat(JoinMethod.Rejoin, name);
    public bool CreateRoom(string? name, RoomOptions options) => RequestSeat(JoinMethod.Create, name, null, options);
    public bool JoinOrCreateRoom(string name, RoomOptions options) =>
        RequestSeat(JoinMethod.JoinOrCreate, name, null, options);

    /// <summary>
    /// Joins a matching room or creates one. A single request does this, so that two players who search at the same
    /// moment get into the same room.
    /// </summary>
    public bool JoinRandomOrCreateRoom(RoomSearch search, RoomOptions options) =>
        RequestSeat(JoinMethod.JoinRandomOrCreate, null, search, options);

    bool RequestSeat(JoinMethod method, string? name, RoomSearch? search = null, RoomOptions? options = null,
        string? listedRoom = null)
    {
        if (State is not (RoomClientState.Master or RoomClientState.InLobby)) return false;
        var previousState = State;
        State = RoomClientState.Joining;
        earlyStates.Clear();
        requestCount++;
        queue!.Send(new JoinRoom(queue.Guest, requestCount, method, name, search, options, listedRoom),
            room => EnterRoom(room, wasListing: previousState == RoomClientState.InLobby), exception =>
        {
            if (IsConnectionLost(exception))
            {
                EndConnection(ToDisconnectCause(exception, DisconnectCause.ClientTimeout));
                return;
            }
            State = previousState;
            var reason = (JoinFailure)exception.Code;                // may also be a CloudError
            if (method == JoinMethod.Create) listener.OnCreateRoomFailed((int)reason, exception.Message);
            else if (search != null) listener.OnJoinRandomFailed((int)reason, exception.Message);
            else listener.OnJoinRoomFailed(reason, exception.Message);
        });
        return true;
    }

    /// <param name="keepsSeat">whether to keep the seat for a while, as after a lost connection</param>
    /// <param name="knownMatch">the last match of the room that the player knows, and can leave</param>
    public bool LeaveRoom(bool keepsSeat = false, string knownMatch = "")
    {
        if (State != RoomClientState.InRoom) return false;
        State = RoomClientState.Leaving;
        queue!.Send(new LeaveRoom(queue.Guest, CurrentRoom!.Name, keepsSeat, knownMatch), match =>
        {
            if (match != "")
            {
                // The room has just found this match. Its next state includes the match.
                State = RoomClientState.InRoom;
                queue.PollNow();
                return;
            }
            State = RoomClientState.Master;
            CurrentRoom = null;
            LocalPlayer = new(this, 0);
            listener.OnLeftRoom();
        }, exception => EndConnection(ToDisconnectCause(exception, DisconnectCause.ClientTimeout)));
        return true;
    }

    internal bool SendProperties(Room? room, RoomPlayer? player, Properties changes)
    {
        if (State != RoomClientState.InRoom || room != CurrentRoom) return false;
        if (changes.Size > Properties.MaxCharacters || player is { IsLocal: false }) return false;
        requestCount++;
        var update = new RoomUpdate(requestCount, changes.Copy(), IsAboutPlayer: player != null);
        if (player != null)
        {
            player.Properties.Merge(changes);
            unconfirmedUpdates.Add(update);
        }
        Send(update);
        return true;
    }

    internal bool SendVisibility(Room room, bool visible)
    {
        if (State != RoomClientState.InRoom || room != CurrentRoom) return false;
        requestCount++;
        Send(new(requestCount, null, visible));
        return true;
    }

    void Send(RoomUpdate update) => queue!.Write(CurrentRoom!.Name, update, (failedUpdates, exception) =>
    {
        if (IsConnectionLost(exception)) EndConnection(ToDisconnectCause(exception, DisconnectCause.ClientTimeout));
        unconfirmedUpdates.RemoveAll(write => write.Number <= failedUpdates[^1].Number);
    });
}
