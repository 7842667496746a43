/*
 * Keeps the lobby list and the current room in step with what the server tells. Answers arrive
 * with the question they belong to, while notices come unasked; both hand their numbered changes
 * to the same Take, which brings them into order for Apply. Enter instead builds the room anew
 * from a whole state. room.Heard is the number of the last applied change, and Question reports it
 * to the server. A listener may leave or disconnect during a call, so run, State and CurrentRoom
 * are checked again afterwards.
 */
namespace Velmora.Online;

/// <summary>What comes from the server, told in its order, each thing once.</summary>
public sealed partial class RoomClient
{
    /// <summary>Notices of the room that the player is about to enter.</summary>
    readonly List<RoomNotice> early = [];

    /// <summary>Changes that came before those that belong in front of them.</summary>
    readonly Dictionary<long, RoomChange> ahead = [];

    /// <summary>The player's newest writes of his own properties that he hasn't heard back: older values don't replace them.</summary>
    readonly Dictionary<string, long> own = [];

    /// <summary>
    /// The rooms as the listener last heard of them, by name; the next list is compared with them.
    /// </summary>
    readonly Dictionary<string, RoomEntry> entries = [];
    LobbyStatistics[] lobbies = [];
    long list;

    /// <summary>Asked from another thread.</summary>
    HearRooms Question(RoomGuest guest) => (State, CurrentRoom) switch
    {
        (RoomClientState.InRoom, { } room) => new(guest, room.Name, Volatile.Read(ref room.Heard)),
        (RoomClientState.InLobby, _) => new(guest, List: Volatile.Read(ref list)),
        _ => new(guest)
    };

    /// <summary>
    /// A refusal with Gone counts only if the question was about the room that is still the current
    /// one. A late one, for a room already left, ends nothing.
    /// </summary>
    void Refuse(HearRooms question, CloudException refusal)
    {
        bool isOut = refusal.Code == Refused.Gone && InRoom && question.Room == CurrentRoom!.Name;
        if (isOut || IsLost(refusal)) End(Cause(refusal, DisconnectCause.ClientTimeout));
    }

    void Take(HearRooms question, RoomNews news)
    {
        int heard = run;
        Take(news.Lobbies);
        // The listener has just been called. If run has changed, the rest of the news belongs to
        // an ended connection.
        if (run != heard) return;
        if (InRoom && question.Room == CurrentRoom!.Name)
            if (news.Room is { } now) Enter(now, wasListing: false);                 // as if he came back
            else Take(CurrentRoom, news.Changes);
        // If two answers belong to questions that named list 4, the first may set list to 5; the
        // second then no longer matches and is dropped.
        if (InLobby && news.Rooms is { } rooms && question.List == list) Take(rooms, news.List);
    }

    void Take(LobbyStatistics[] now)
    {
        if (now.AsSpan().SequenceEqual(lobbies)) return;
        lobbies = now;
        listener.OnLobbyStatisticsUpdate(now);
    }

    void Take(RoomEntry[] rooms, long number)
    {
        list = number;
        var listed = rooms.Select(r => r.Name).ToHashSet();
        // Must be evaluated by ToArray before entries is cleared. If A and B were known and B,
        // unchanged, and C are listed now, the result is A marked as removed, then C.
        var changed = entries.Values.Where(e => !listed.Contains(e.Name)).Select(e => e with { IsRemoved = true })
            .Concat(rooms.Where(r => !entries.TryGetValue(r.Name, out var known) || !r.IsSame(known))).ToArray();
        entries.Clear();
        foreach (var room in rooms) entries[room.Name] = room;
        if (changed.Length > 0) listener.OnRoomListUpdate(changed);
    }

    void Enter(RoomState state, bool wasListing)
    {
        int entered = run;
        entries.Clear();
        list = 0;
        // Own writes and waiting changes belong to the room as it was before; their numbers mean
        // nothing beside the new state.
        own.Clear();
        ahead.Clear();
        var room = new Room(this, state.Name) { MaxPlayers = state.MaxPlayers, IsVisible = state.IsVisible, MasterNumber = state.Master, Heard = state.Number };
        room.Properties.Take(state.Properties);
        foreach (var player in state.Players) Seat(room, player);
        State = RoomClientState.InRoom;
        CurrentRoom = room;
        // The state must list the player under the number You, as the next line already uses the
        // result. All this is set before the first listener call, so that the listener finds the
        // room complete.
        LocalPlayer = room.Members.Find(p => p.Number == state.You)!;
        LocalPlayer.UserId = UserId;
        if (wasListing) listener.OnLeftLobby();
        if (state.IsNew && run == entered) listener.OnCreatedRoom();
        if (run == entered && InRoom) listener.OnJoinedRoom();
        if (run == entered && InRoom && state.Missed.Length > 0) listener.OnMissed(state.Missed);
        // Emptied before any notice is applied, so that nothing is left for a later join, even if
        // the loop stops early. Take drops notices of other rooms, and changes that the state
        // already includes.
        var notices = early.ToArray();
        early.Clear();
        foreach (var notice in notices)
            if (run == entered) Take(notice);
    }

    RoomPlayer Seat(Room room, RoomMember member)
    {
        // A player who comes back under the same number keeps the same object, so references held
        // by the listener stay valid.
        var player = room.Members.Find(p => p.Number == member.Number);
        if (player == null) room.Members.Add(player = new(this, member.Number) { UserId = member.UserId });
        (player.NickName, player.IsInactive) = (member.NickName, member.IsAway);
        player.Properties.Take(member.Properties);
        return player;
    }

    void Take(RoomNotice notice)
    {
        // While joining, there is no room to compare the name with, so every notice is kept until
        // Enter.
        if (State == RoomClientState.Joining) early.Add(notice);
        else if (InRoom && notice.Room == CurrentRoom!.Name) Take(CurrentRoom, notice.Changes, notice.Newest);
    }

    void Take(Room room, RoomChange[] changes, long newest = 0)
    {
        foreach (var change in changes)
            if (change.Number > room.Heard) ahead[change.Number] = change;
        // With Heard at 5, change 7 waits in ahead; when 6 arrives, both are applied, 6 first. The
        // room is checked each time because Apply calls the listener.
        while (InRoom && room == CurrentRoom && ahead.Remove(room.Heard + 1, out var next))
        {
            // Counted before it is applied, so a repetition is dropped by its number from now on.
            // The volatile write is for Question, which reads on another thread.
            Volatile.Write(ref room.Heard, next.Number);
            Apply(room, next);
        }
        // Something is missing: a change waits behind a gap, or the notice names a newer number
        // than the last one applied.
        if (InRoom && room == CurrentRoom && (ahead.Count > 0 || room.Heard < newest)) queue!.Hurry();
    }

    void Apply(Room room, RoomChange change)
    {
        // The order of the cases matters: the guarded ones come first, so the plain PlayerCame and
        // PlayerWent below only get the local player or a leaver who isn't in the list. For these,
        // only the master is updated.
        switch (change)
        {
            case PlayerCame came when came.Player.Number != LocalPlayer.Number:
                var newcomer = Seat(room, came.Player);
                Move(room, came.Master, () => listener.OnPlayerEnteredRoom(newcomer));
                break;
            case PlayerWent went when went.Player != LocalPlayer.Number && room.Members.Find(p => p.Number == went.Player) is { } leaver:
                leaver.IsInactive = true;
                if (!went.ComesBack) room.Members.Remove(leaver);
                Move(room, went.Master, () => listener.OnPlayerLeftRoom(leaver));
                break;
            case PlayerCame came: Move(room, came.Master, () => { }); break;
            case PlayerWent went: Move(room, went.Master, () => { }); break;
            case PropertiesWritten { Player: 0 } written:
                room.Properties.Take(written.Set);
                listener.OnRoomPropertiesUpdate(written.Set);
                break;
            case PropertiesWritten written when room.Members.Find(p => p.Number == written.Player) is { } player:
                foreach (var (key, value) in written.Set)
                    if (player != LocalPlayer || !IsOutdated(key, written)) player.Properties[key] = value;
                listener.OnPlayerPropertiesUpdate(player, written.Set);
                break;
            case RoomShown shown: room.IsVisible = shown.IsVisible; break;
        }
    }

    /// <summary>Whoever is master now already acts as such when he hears who has come or gone.</summary>
    void Move(Room room, int master, Action tell)
    {
        // Compared before the number is overwritten. If master 1 leaves and 2 follows, the
        // listener hears of the leaver while 2 is already master, and then of the switch.
        bool isOther = room.MasterNumber != master;
        room.MasterNumber = master;
        tell();
        if (isOther && InRoom && room == CurrentRoom && room.Master is { } now) listener.OnMasterClientSwitched(now);
    }

    bool IsOutdated(string key, PropertiesWritten written)
    {
        // If the newest own write of a key is 8, write 7 or another player's write is outdated.
        // Write 8 itself removes the entry, and later writes count again.
        if (!own.TryGetValue(key, out long newest)) return false;
        if (written.By != LocalPlayer.Number || written.Write < newest) return true;
        own.Remove(key);
        return false;
    }
}
