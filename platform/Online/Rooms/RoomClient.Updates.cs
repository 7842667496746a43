namespace Velmora.Online;

/// <summary>Handles updates from the server. Each room state replaces the previous one, and the listener is told the differences.</summary>
public sealed partial class RoomClient
{
    /// <summary>Room states that arrived before the response that lets the player in, by the room's name.</summary>
    readonly Dictionary<string, RoomState> early = [];

    /// <summary>The player's changes to their own properties that the room hasn't confirmed yet. They override the room's state.</summary>
    readonly List<RoomUpdate> unconfirmed = [];

    readonly Dictionary<string, RoomEntry> entries = [];
    LobbyStatistics[] lobbies = [];
    long listNumber;

    /// <summary>Creates the next poll. Called from another thread.</summary>
    HearRooms CreatePoll(RoomClientIdentity client) => (State, CurrentRoom) switch
    {
        (RoomClientState.InRoom, { } room) => new(client, room.Name, room.StateNumber),
        (RoomClientState.InLobby, _) => new(client, List: Volatile.Read(ref listNumber)),
        _ => new(client)
    };

    void HandlePollError(HearRooms question, CloudException refusal)
    {
        bool isOut = refusal.Code == CloudError.Gone && InRoom && question.Room == CurrentRoom!.Name;
        if (isOut || IsConnectionLost(refusal)) End(ToDisconnectCause(refusal, DisconnectCause.ClientTimeout));
    }

    void Apply(HearRooms question, RoomPollResult news)
    {
        int heard = connectionNumber;
        Apply(news.Lobbies);
        if (connectionNumber != heard) return;
        if (news.Room is { } room) Apply(room);
        if (InLobby && news.Rooms is { } rooms && question.List == listNumber) Apply(rooms, news.List);
    }

    void Apply(LobbyStatistics[] now)
    {
        if (now.AsSpan().SequenceEqual(lobbies)) return;
        lobbies = now;
        listener.OnLobbyStatisticsUpdate(now);
    }

    void Apply(RoomEntry[] rooms, long number)
    {
        listNumber = number;
        var listed = rooms.Select(r => r.Name).ToHashSet();
        var changed = entries.Values.Where(e => !listed.Contains(e.Name)).Select(e => e with { IsRemoved = true })
            .Concat(rooms.Where(r => !entries.TryGetValue(r.Name, out var known) || !r.IsSame(known))).ToArray();
        entries.Clear();
        foreach (var room in rooms) entries[room.Name] = room;
        if (changed.Length > 0) listener.OnRoomListUpdate(changed);
    }

    void Enter(RoomState state, bool wasListing)
    {
        int entered = connectionNumber;
        entries.Clear();
        listNumber = 0;
        unconfirmed.Clear();
        (State, CurrentRoom) = (RoomClientState.InRoom, new(this, state.Name));
        Show(state);
        LocalPlayer = CurrentRoom.FindPlayer(UserId)!;
        if (wasListing) listener.OnLeftLobby();
        if (state.IsNew && connectionNumber == entered) listener.OnCreatedRoom();
        if (connectionNumber == entered && InRoom) listener.OnJoinedRoom();
        if (connectionNumber == entered && early.TryGetValue(state.Name, out var newer)) Apply(newer);
    }

    void Apply(RoomState state)
    {
        if (State == RoomClientState.Joining) early[state.Name] = state;
        if (!InRoom || state.Name != CurrentRoom!.Name || state.StateNumber <= CurrentRoom.StateNumber) return;
        var room = CurrentRoom;
        foreach (var tell in Show(state))
            if (InRoom && room == CurrentRoom) tell();
    }

    /// <summary>Applies a state of the current room.</summary>
    /// <returns>the notifications for the listener</returns>
    List<Action> Show(RoomState state)
    {
        var (room, news) = (CurrentRoom!, new List<Action>());
        var (master, last) = (room.MasterNumber, room.RecentMessages.LastOrDefault());
        (room.StateNumber, room.MaxPlayers, room.IsVisible, room.MasterNumber, room.RecentMessages) =
            (state.StateNumber, state.MaxPlayers, state.IsVisible, state.Master, state.RecentMessages);
        foreach (var gone in room.Members.Where(player => !Array.Exists(state.Players, now => now.Number == player.Number)).ToArray())
        {
            room.Members.Remove(gone);
            gone.IsInactive = true;
            news.Add(() => listener.OnPlayerLeftRoom(gone));
        }
        foreach (var now in state.Players)
        {
            var player = room.Members.Find(player => player.Number == now.Number);
            bool wasThere = player is { IsInactive: false }, isOwn = now.UserId == UserId;
            if (player == null) room.Members.Add(player = new(this, now.Number));
            (player.UserId, player.NickName, player.IsInactive) = (now.UserId, now.NickName, now.IsAway);
            if (!isOwn && wasThere && now.IsAway) news.Add(() => listener.OnPlayerLeftRoom(player));
            if (!isOwn && !wasThere && !now.IsAway) news.Add(() => listener.OnPlayerEnteredRoom(player));
            if (isOwn) unconfirmed.RemoveAll(write => write.Number <= now.LastUpdate);
            foreach (var write in isOwn ? unconfirmed : []) now.Properties.Merge(write.Properties!);
            if (player.Properties.MergeDifferences(now.Properties) is { Count: > 0 } changed)
                news.Add(() => listener.OnPlayerPropertiesUpdate(player, changed));
        }
        if (room.Properties.MergeDifferences(state.Properties) is { Count: > 0 } set) news.Add(() => listener.OnRoomPropertiesUpdate(set));
        if (room.MasterNumber != master && room.Master is { } leader) news.Add(() => listener.OnMasterClientSwitched(leader));
        if (room.RecentMessages.LastOrDefault()?.Number != last?.Number) news.Add(listener.OnMessagesChanged);
        return news;
    }
}
