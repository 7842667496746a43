/*
 * Brings the client's copy of the lobby and the current room up to date, from poll results and
 * from room states that the server sends unasked. ReadState writes a whole state into CurrentRoom
 * and returns the listener calls as actions; Apply runs them only when the state is complete, and
 * EnterRoom drops them. StateNumber decides whether a state is newer than the current one. Because
 * the listener may leave or disconnect in any call, connectionNumber, State and CurrentRoom are
 * checked again afterwards.
 */
namespace Velmora.Online;

/// <summary>
/// Handles updates from the server. Each room state replaces the previous one, and the listener receives the
/// differences.
/// </summary>
public sealed partial class RoomClient
{
    /// <summary>Room states that arrived before the response that lets the player in, by the room's name.</summary>
    readonly Dictionary<string, RoomState> earlyStates = [];

    /// <summary>
    /// The player's changes to their own properties that the room hasn't confirmed yet. They override the room's state.
    /// </summary>
    readonly List<RoomUpdate> unconfirmedUpdates = [];

    /// <summary>
    /// The rooms as last told to the listener, by name. The next list is compared with them, so
    /// they must be cleared together with listNumber when the player enters a room.
    /// </summary>
    readonly Dictionary<string, RoomEntry> listedRooms = [];
    LobbyStatistics[] lobbies = [];
    long listNumber;

    /// <summary>Creates the next poll. Called on a background thread.</summary>
    PollRooms CreatePoll(RoomClientIdentity client) => (State, CurrentRoom) switch
    {
        (RoomClientState.InRoom, { } room) => new(client, room.Name, room.StateNumber),
        (RoomClientState.InLobby, _) => new(client, List: Volatile.Read(ref listNumber)),
        _ => new(client)
    };

    void HandlePollError(PollRooms poll, CloudException exception)
    {
        // Gone matters only for the room that is still current; it then ends the connection with
        // ServerTimeout. A late answer about a room already left is ignored, like other errors
        // that don't mean a lost connection.
        bool isRemoved = exception.Code == CloudError.Gone && InRoom && poll.Room == CurrentRoom!.Name;
        if (isRemoved || IsConnectionLost(exception))
            EndConnection(ToDisconnectCause(exception, DisconnectCause.ClientTimeout));
    }

    void Apply(PollRooms poll, RoomPollResult result)
    {
        int startedConnection = connectionNumber;
        Apply(result.Lobbies);
        // The listener may have called Disconnect or Close, which change connectionNumber. The
        // rest of the result is then out of date.
        if (connectionNumber != startedConnection) return;
        if (result.Room is { } room) Apply(room);
        // A result counts only if its poll named the list held now. If two polls both named list
        // 4, the first result may set 5, and the second is dropped.
        if (InLobby && result.Rooms is { } rooms && poll.List == listNumber) Apply(rooms, result.List);
    }

    void Apply(LobbyStatistics[] statistics)
    {
        if (statistics.AsSpan().SequenceEqual(lobbies)) return;
        lobbies = statistics;
        listener.OnLobbyStatisticsUpdate(statistics);
    }

    void Apply(RoomEntry[] rooms, long number)
    {
        listNumber = number;
        var names = rooms.Select(r => r.Name).ToHashSet();
        // ToArray must evaluate this before listedRooms is cleared, or every room would seem new
        // and none removed.
        var changes = listedRooms.Values.Where(e => !names.Contains(e.Name)).Select(e => e with { IsRemoved = true })
            .Concat(rooms.Where(r => !listedRooms.TryGetValue(r.Name, out var entry) || !r.IsSame(entry))).ToArray();
        listedRooms.Clear();
        foreach (var room in rooms) listedRooms[room.Name] = room;
        if (changes.Length > 0) listener.OnRoomListUpdate(changes);
    }

    void EnterRoom(RoomState state, bool wasListing)
    {
        int startedConnection = connectionNumber;
        listedRooms.Clear();
        listNumber = 0;
        // Must precede ReadState, which would otherwise merge changes meant for the previous room
        // into the player's properties.
        unconfirmedUpdates.Clear();
        State = RoomClientState.InRoom;
        CurrentRoom = new(this, state.Name);
        ReadState(state);                           // OnJoinedRoom is enough for a new room
        // The state must contain a player with this UserId; otherwise LocalPlayer would be null.
        LocalPlayer = CurrentRoom.FindPlayer(UserId)!;
        if (wasListing) listener.OnLeftLobby();
        if (state.IsNew && connectionNumber == startedConnection) listener.OnCreatedRoom();
        if (connectionNumber == startedConnection && InRoom) listener.OnJoinedRoom();
        // If the response holds state 7 and state 8 came before it, 8 is applied now; an early 6
        // or 7 is skipped by its number.
        if (connectionNumber == startedConnection && earlyStates.TryGetValue(state.Name, out var newState))
            Apply(newState);
    }

    void Apply(RoomState state)
    {
        // The name of the room may not be known yet, as in a random search, so states are kept by
        // name; a later one replaces an earlier one of the same room.
        if (State == RoomClientState.Joining) earlyStates[state.Name] = state;
        if (!InRoom || state.Name != CurrentRoom!.Name || state.StateNumber <= CurrentRoom.StateNumber) return;
        var room = CurrentRoom;
        foreach (var notify in ReadState(state))
            if (InRoom && room == CurrentRoom) notify();
    }

    /// <summary>Applies a state of the current room.</summary>
    /// <returns>the notifications for the listener</returns>
    List<Action> ReadState(RoomState state)
    {
        var room = CurrentRoom!;
        var notifications = new List<Action>();
        // The old master and last message are remembered before they are overwritten, for the
        // comparisons at the end.
        int lastMaster = room.MasterNumber;
        var lastMessage = room.RecentMessages.LastOrDefault();
        room.StateNumber = state.StateNumber;
        room.MaxPlayers = state.MaxPlayers;
        room.IsVisible = state.IsVisible;
        room.MasterNumber = state.Master;
        room.RecentMessages = state.RecentMessages;
        bool HasLeft(RoomPlayer player) => !Array.Exists(state.Players, member => member.Number == player.Number);
        // The copy is needed because the loop removes from the list that it searches.
        foreach (var leavingPlayer in room.Members.Where(HasLeft).ToArray())
        {
            room.Members.Remove(leavingPlayer);
            leavingPlayer.IsInactive = true;
            notifications.Add(() => listener.OnPlayerLeftRoom(leavingPlayer));
        }
        foreach (var member in state.Players)
        {
            var player = room.Members.Find(player => player.Number == member.Number);
            // False for a new player and for one who was away. Whoever goes away is reported as
            // left but keeps the seat in Members; whoever returns is reported as entered. A new
            // player who is already away isn't reported.
            bool wasActive = player is { IsInactive: false };
            // Compared by ID, not with IsLocal, because EnterRoom sets LocalPlayer only after this
            // method.
            bool isOwn = member.UserId == UserId;
            if (player == null)
            {
                player = new(this, member.Number);
                room.Members.Add(player);
            }
            player.UserId = member.UserId;
            player.NickName = member.NickName;
            player.IsInactive = member.IsAway;
            if (!isOwn && wasActive && member.IsAway) notifications.Add(() => listener.OnPlayerLeftRoom(player));
            if (!isOwn && !wasActive && !member.IsAway) notifications.Add(() => listener.OnPlayerEnteredRoom(player));
            if (isOwn)
            {
                // If updates 5 and 6 are unconfirmed and LastUpdate is 5, 5 is dropped and 6 is
                // merged over the state. Without this, the player's own values would jump back
                // until the server has caught up.
                unconfirmedUpdates.RemoveAll(update => update.Number <= member.LastUpdate);
                foreach (var update in unconfirmedUpdates) member.Properties.Merge(update.Properties!);
            }
            var playerChanges = player.Properties.MergeDifferences(member.Properties);
            if (playerChanges.Count > 0)
                notifications.Add(() => listener.OnPlayerPropertiesUpdate(player, playerChanges));
        }
        var roomChanges = room.Properties.MergeDifferences(state.Properties);
        if (roomChanges.Count > 0) notifications.Add(() => listener.OnRoomPropertiesUpdate(roomChanges));
        // Added after the players, so that the listener has heard of a newcomer before it hears
        // that he is master. Nothing is reported if the master isn't in Members.
        if (room.MasterNumber != lastMaster && room.Master is { } master)
            notifications.Add(() => listener.OnMasterClientSwitched(master));
        // Comparing the newest message is enough to notice new ones. Two empty lists both give
        // null, so they count as unchanged.
        if (room.RecentMessages.LastOrDefault()?.Number != lastMessage?.Number)
            notifications.Add(listener.OnMessagesChanged);
        return notifications;
    }
}
