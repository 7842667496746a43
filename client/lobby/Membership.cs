/*
 * Sends the requests that enter, leave and re-enter rooms, and handles their results. A request
 * only returns whether it was sent. The outcome arrives later in OnJoinedRoom or OnJoinRoomFailed,
 * so whatever the callback has to know must be in a field such as wrongKey or isReconnectAndRejoin
 * by then. OnJoinedRoom turns unsuitable rooms away, passes a restored connection to ComeBack and
 * a new entry to Enter, which publishes the player's and the room's properties. OnLeftRoom reads
 * connectType and isReturnRoomList to choose what follows. Memory.Room names the room to which a
 * broken connection returns.
 */
using Velmora.Client.Core;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>Rooms of friends, of searches, and those that players open themselves: coming, leaving, coming back.</summary>
public partial class MenuManager
{
    /// <summary>
    /// MostSearches limits how often a follower asks again where the leader is, with SearchAgain
    /// seconds between. The count falls from 30 to 0 over 30 unsuccessful answers, each of which
    /// schedules another request, and the 31st gives up.
    /// </summary>
    const int TeamRoomSize = 3, MostSearches = 30;
    const float SearchAgain = 1;

    /// <summary>
    /// Keyed by room name, so an update of a known room replaces its entry. It is only valid within
    /// one stay in the lobby and is cleared on entering and on leaving it.
    /// </summary>
    readonly Dictionary<string, RoomEntry> cachedRoomList = [];

    /// <summary>Rooms that anybody may enter.</summary>
    public IReadOnlyCollection<RoomEntry> OpenRooms => cachedRoomList.Values;

    static bool IsTeamMode(MatchModeType mode) => MatchMode.Of(mode).HasTeamRoom;

    /// <summary>Between rooms, where one can be chosen or opened. While one is entered, a second press does nothing.</summary>
    public bool IsInLobby => Client is { InLobby: true, InRoom: false };

    public void JoinRoom(string name) => Client!.JoinRoom(name);

    /// <summary>What is said when no room has the key that the player has typed.</summary>
    string? wrongKey;

    /// <summary>
    /// Joins the room whose name is derived from the typed key. The text waits in wrongKey until
    /// the join succeeds or fails, and either result clears it.
    /// </summary>
    public void JoinByKey(string key, string wrong)
    {
        wrongKey = wrong;
        JoinRoom(InRoom.NameBy(key));
    }

    /// <summary>
    /// Sends one of the two requests. False from the client means that nothing was sent, so no
    /// callback would follow, and the connection is dropped instead of waiting for one.
    /// </summary>
    void JoinOrRejoin(string name, bool rejoin)
    {
        string how = rejoin ? "rejoin" : "join";
        Log.Message($"Trying to {how} room '{name}'");
        if (rejoin ? Client!.RejoinRoom(name) : Client!.JoinRoom(name)) return;
        Log.Error($"Failed to send {how} room operation");
        Drop();
    }

    /// <summary>
    /// A ladder room gets the highest level, whatever matchLevel is; rooms of other modes get the
    /// player's own matchLevel.
    /// </summary>
    public void JoinOrCreatePrivateRoom(string name) => Client!.JoinOrCreateRoom(name, new(TeamRoomSize)
    {
        IsVisible = false, PlayerTtl = RoomSettings.PlayerTtl, EmptyRoomTtl = RoomSettings.EmptyRoomTtl,
        Properties = new() { { InRoom.Kind, InRoom.OfFriends }, { InRoom.Mode, modeType }, { InRoom.Level, modeType == MatchModeType.LadderMatching ? MatchLevel.Highest : matchLevel } }
    });

    public void OnCreatedRoom() => Log.Message("Created room");
    public void OnCreateRoomFailed(int code, string message)
    {
        Log.Message("Create room failed");
        // Only a name that is taken is reported to the player, who can choose another key. Other
        // codes are just logged.
        if (code == (int)JoinFailure.GameIdAlreadyExists) Toast("该密钥已存在，请重试");
    }

    /// <summary>
    /// Sorts the room that was entered into one of several cases. The first one that applies ends
    /// the method, so their order is part of the logic.
    /// </summary>
    public void OnJoinedRoom()
    {
        var room = Room!;
        var has = room.Properties;
        Log.Message("OnJoinedRoom:" + room.Name);
        (_recoverIterations, wrongKey) = (0, null);
        Block(IsConnecting, rejoining: false);
        if (gameHasStarted) return;                   // the match has gone on without the room
        bool isStarted = has.Get(InRoom.HasBegun);
        // A connection that failed before he was in any room leads into a new one.
        bool isBack = reconnecting && (isStarted || room.Name == Memory.Room);
        // Reset only now, because isBack depends on it. For example, a client that was
        // reconnecting with room A remembered and lands in B, which hasn't started, has isBack
        // false and is treated as a newcomer.
        reconnecting = false;
        // Each handler returns true if it has dealt with the room itself, and then nothing else
        // may run. The || stops at the first such handler. A room whose match has begun skips them
        // all.
        if (!isStarted && (HandleInvitationPlayer() || HandleKickPlayers() || HandleReconnectWithRejoinerNotFound())) return;
        // A return is tested first, so a remembered room that is searching isn't refused like one
        // that a newcomer enters. After that, a started match admits only players who rejoin or
        // who have followed their leader.
        if (isBack) ComeBack(room, isStarted);
        else if (room.Name != returnTeamRoomName && room.Name != Memory.Room && !isReconnectAndRejoin && has.Get(InRoom.IsSearching)) LeaveWith("该房间已开始匹配");
        else if (!isStarted) Enter(room);
        else if (isReconnectAndRejoin || isFindFriendsJoinRoom)
        {
            // Both flags have served their purpose once the match is entered. If they stayed set,
            // the next started room would admit the player too.
            isReconnectAndRejoin = isFindFriendsJoinRoom = false;
            StartMatchSimulation(isRejoin: true);
        }
        else
        {
            GameEndDisconnect();
            Toast("该房间已开始游戏");
        }
    }

    /// <summary>Back in the room that the device remembered.</summary>
    void ComeBack(Online.Room room, bool isStarted)
    {
        var has = room.Properties;
        var mode = has.Get(InRoom.Mode);
        if (isStarted)
        {
            // The mode comes from the room, since the menu's own modeType may differ after a
            // break.
            modeType = mode;
            // The server may have gone down before anybody was in the match: then it begins now.
            StartMatchSimulation(isRejoin: true, wasIn: has.Get(InRoom.Begun) > 0);
        }
        else if (mode == MatchModeType.LadderMatching)
        {
            (modeType, isMatching) = (MatchModeType.LadderMatching, true);
            // The ladder has no team room to show, so the search continues in the pop-up, with its
            // time starting at 0 again.
            PopUp.Show(SearchText(0, 1), CancelLadder);
            Status("匹配中");
        }
        else if (has.Get(InRoom.Kind) == InRoom.OfFriends)
        {
            modeType = mode;
            Team.Open();
            if (has.Get(InRoom.IsSearching)) Team.StartMatching(isReconnect: true, has.Get(InRoom.LineUp), has.Get(InRoom.Leader));
            Show(MenuPage.TeamRoom);
        }
        else if (IsTeamMode(mode))
        {
            modeType = mode;
            Team.Open();
            // Here the line-up and the leader come from the device, not from the room as in the
            // case above. Ids splits the stored text at "&" and drops empty parts, so "a&&b" gives
            // a and b.
            Team.StartMatching(isReconnect: true, Ids(Memory.LineUp), Memory.Leader);
            Show(MenuPage.TeamRoom);
        }
    }

    /// <summary>A room that hasn't started, entered anew.</summary>
    void Enter(Online.Room room)
    {
        if (!isMatching) chat.Clear();                  // a team that searches talks on
        var mode = MatchMode.Of(modeType);
        if (mode.HasTeamRoom)
        {
            // False means that the player is already on the way out, so nothing more may be
            // published for this room.
            if (!EnterSearch(room)) return;
        }
        else if (mode.Foes == Foes.Guests)
        {
            Client!.LocalPlayer.SetProperties(new() { { InPlayer.Face, Player.Avatar }, { InPlayer.Message, None } });
            Show(MenuPage.Room);
        }
        else if (mode.Seats > 1) isMatching = true;
        if (modeType == MatchModeType.LadderMatching)
        {
            Memory.Room = room.Name;
            Client!.LocalPlayer.SetProperties(new() { { InPlayer.LadderScore, Player.LadderScore }, { InPlayer.IsKnown, "1" }, { InPlayer.Message, None } });
        }
        isReconnectAndRejoin = isFindFriendsJoinRoom = false;
        // A player who already has a side keeps it; only one without a side starts as an observer.
        if (mode.Foes == Foes.Guests && !Client!.LocalPlayer.Properties.Has(InPlayer.Side)) InitPlayerTeamId(ObserverTeamId, TeamSelectEntrance.OnJoin);
        SendRoomProperties();
        Changed?.Invoke();
    }

    /// <summary>The own team room, or one where a match is looked for.</summary>
    bool EnterSearch(Online.Room room)
    {
        var has = room.Properties;
        // A searching team admits only the players in its line-up. connectType is set to Normal
        // before leaving, so that OnLeftRoom goes to the home screen.
        if (has.Get(InRoom.IsSearching) && !has.Get(InRoom.LineUp).Contains(Player.ObjectId))
        {
            connectType = ConnectType.Normal;
            LeaveWith("该房间已开始匹配");
            return false;
        }
        if (!isMatching)
        {
            Team.Open();
            Show(MenuPage.TeamRoom);
        }
        PublishMyself();
        if (OpensToAll(has)) room.SetProperties(new() { { InRoom.Openness, 1 } });
        SetPlayerIndex(Player.ObjectId);
        // Collects the changes of the steps below, so that they reach the room in one request, or
        // in none if nothing has changed.
        var changes = new Properties();
        if (isReturnTeamRoom)
        {
            isReturnTeamRoom = false;
            if (!isReconnectAndRejoin)
            {
                changes.Add(InRoom.IsSearching, false);
                // Also changes the properties read here, because the test further down would
                // otherwise still see the old search and start it again in this same call.
                has.Add(InRoom.IsSearching, false);
                changes.Add(InRoom.LineUp, []);
            }
            // Tells the room whom the leader has sent out. The list is emptied afterwards, so that
            // they aren't announced again on the next return.
            if (kickPlayers.Count > 0) changes.Add(InRoom.SentOut, [.. kickPlayers]);
            kickPlayers = [];
        }
        if (has.Get(InRoom.IsSearching)) Team.StartMatching(isReconnect: true, has.Get(InRoom.LineUp), has.Get(InRoom.Leader));
        // If this fails, the room is being left, so the collected changes are deliberately not
        // sent and the room isn't remembered.
        if (isMatching && !IsStillOurs(room)) return false;
        if (!has.Get(InRoom.HasStreamer, true) && Player.isAnchor) changes.Add(InRoom.HasStreamer, true);
        if (changes.Count > 0) room.SetProperties(changes);
        // Remembered only after all checks, so that a later rejoin never aims at a room that was
        // refused here.
        Memory.Room = room.Name;
        return true;
    }

    void PublishMyself()
    {
        var own = new Properties
        {
            { InPlayer.Level, matchLevel }, { InPlayer.Face, Player.Avatar }, { InPlayer.IsReady, false },
            { InPlayer.Played, Player.totalField }, { InPlayer.Rank, Player.qualifyingLevel }, { InPlayer.IsKnown, "1" }, { InPlayer.Message, None }
        };
        // Only the leader of a searching team with companions publishes them with their ranks.
        // KeepBooks takes the presence of the friends' entry as a sign that a whole team has left.
        if (Team.IsTeamMatchingAndHomeowner && Team.expectedUsers.Length > 0)
        {
            own.Add(InPlayer.Friends, Team.expectedUsers);
            own.Add(InPlayer.RanksOfFriends, Team.playerQualifyingLevel);
        }
        Client!.LocalPlayer.SetProperties(own);
        Log.Message("---OnJoinedRoom isAnchor:" + Player.isAnchor);
    }

    /// <summary>After a break: is this the room of before, and does the team still search?</summary>
    bool IsStillOurs(Online.Room room)
    {
        // Without a rejoin there is no earlier room to compare with, so this one becomes the
        // reference for the next break.
        if (!isReconnectAndRejoin)
        {
            matchingRoomName = room.Name;
            return true;
        }
        // A player without a leader must return to the same room: if A was noted and this is B,
        // they leave. Someone with a leader may land elsewhere, because the leader may have moved
        // on.
        if (matchingRoomName.Length > 0 && matchingRoomName != room.Name && Team.leaderUserId.Length == 0)
        {
            LeaveWith("房间不存在");
            return false;
        }
        // The mark of a cancelled search is stored under the leader's ID, or under the player's
        // own ID if there is no leader.
        var cancelled = InRoom.IsCalledOff(Team.leaderUserId.Length > 0 ? Team.leaderUserId : Player.ObjectId);
        if (!room.Properties.Has(cancelled)) return true;
        if (room.Players.Count(p => Team.matchAllPlayerInfos.Contains(p.UserId)) <= 1) room.Properties.Remove(cancelled);
        LeaveWith("组队房间已被取消");
        return false;
    }

    /// <summary>The team searches: out of its room, and on from the master server.</summary>
    internal void LeaveForSearch()
    {
        (matchTime, findFriendCount, connectType) = (0, MostSearches, ConnectType.TeamMatching);
        // connectType has to be set before this, because OnLeftRoom disconnects for any value but
        // Normal and otherwise goes to the home screen.
        Client!.LeaveRoom();
    }

    internal void BeginRejoin() => isReconnectAndRejoin = true;

    internal void LeaveTeamRoom()
    {
        ClearStatus();
        // The comparison with true also covers a client that is null. In both cases no OnLeftRoom
        // will follow, so the state is cleaned up directly.
        if (Client?.LeaveRoom() == true) Show(MenuPage.Home);
        else GameEndDisconnect();
    }

    internal void LeaveWith(string why)
    {
        Client!.LeaveRoom();
        Toast(why);
    }

    /// <summary>No place was kept: the room is only ours if the search there is.</summary>
    bool HandleReconnectWithRejoinerNotFound()
    {
        // OnJoinRoomFailed sets this flag when it enters the room as a new player because the old
        // place was gone. It is used up here, so it affects only one entry.
        if (!isReconnectWithRejoinerNotFound) return false;
        isReconnectWithRejoinerNotFound = false;
        if (Room!.Properties.Get(InRoom.LineUp).Contains(Player.ObjectId)) return false;
        connectType = ConnectType.Normal;
        Client!.LeaveRoom();
        return true;
    }

    public void OnJoinRoomFailed(JoinFailure code, string message)
    {
        Log.Message($"OnJoinRoomFailed:{(int)code}---{message}");
        Block(IsConnecting, rejoining: false);
        // Copied and cleared at once, so that the text for a mistyped key can't appear when a
        // later automatic join fails.
        string? wrong = wrongKey;
        wrongKey = null;
        switch (code)
        {
            // Must stand before the other cases with this code, since the first match wins and
            // those would change or end a search.
            case JoinFailure.GameDoesNotExist when wrong != null:
                Toast(wrong);
                break;
            // The guard itself counts the attempts. Once the count exceeds MostTries, the code
            // falls to the default case, which reports the failure and gives up.
            case JoinFailure.JoinFailedFoundActiveJoiner when ++_rejoinIterations <= MostTries:
                Block(IsConnecting, rejoining: true);
                Log.Message($"Rejoining failed, player is still marked active in the room. Trying again ({_rejoinIterations}/{MostTries})");
                break;
            case JoinFailure.JoinFailedWithRejoinerNotFound:
                Block(IsConnecting, rejoining: true);
                (isReconnectAndRejoin, isReconnectWithRejoinerNotFound) = (false, true);
                // Without a kept place, a rejoin can't succeed, so the client joins the same room
                // as a new player. OnJoinedRoom then checks whether the line-up still names them.
                JoinOrRejoin(Memory.Room, rejoin: false);
                break;
            case JoinFailure.JoinFailedFoundInactiveJoiner:
                // False if the attempt couldn't be started; then a later entry isn't taken for a
                // rejoin.
                isReconnectAndRejoin = Client!.ReconnectAndRejoin();
                break;
            case JoinFailure.AlreadyJoined:
                isReconnectAndRejoin = false;
                JoinOrRejoin(Memory.Room, rejoin: false);
                break;
            case JoinFailure.GameDoesNotExist when Team.leaderUserId.Length > 0:
                Status("匹配中");
                // The leader's room has gone, perhaps because they have moved on. The answer
                // arrives in OnFriendListUpdate, which follows them or asks again.
                Client!.FindFriends(Team.leaderUserId);
                break;
            case JoinFailure.GameDoesNotExist:
                GiveUp();
                if (Client is { IsConnected: true }) Drop();
                break;
            default:
                if (code is not (JoinFailure.GameClosed or JoinFailure.InvalidOperation))
                    Analytics.Track("#OnJoinRoomFailed", new() { ["#lastRoomName"] = Memory.Room, ["#errorCode"] = $"{(int)code}", ["#message"] = message });
                Toast(code switch
                {
                    JoinFailure.GameClosed => "该房间已关闭",
                    JoinFailure.InvalidOperation => "服务器繁忙，请稍后再试",
                    _ => "加入房间失败:" + (int)code,
                });
                GiveUp();
                break;
        }
    }

    /// <summary>
    /// Ends every search and return and shows the home screen. It doesn't touch the connection; a
    /// caller that wants it closed must do that itself.
    /// </summary>
    void GiveUp()
    {
        Memory.Forget();
        kickPlayers = [];
        isInvitation = isReconnectAndRejoin = reconnecting = isMatching = false;
        Team.IsShown = false;
        PopUp.Hide();
        ClearStatus();
        Show(MenuPage.Home);
    }

    public void OnJoinRandomFailed(int code, string message)
    {
        Block(IsConnecting, rejoining: false);
        GiveUp();
        Log.Message($"OnJoinRandomFailed code：{code}; message:{message} ");
    }

    public void OnLeftRoom()
    {
        Log.Message("Left room");
        // During a reconnection or a match, the remembered room must survive, because the way back
        // needs its name.
        if (reconnecting || gameHasStarted) return;
        Memory.Room = "";
        findFriendCount = MostSearches;
        // Leaving was only a step towards another connection, so the flags and the page stay as
        // they are.
        if (connectType != ConnectType.Normal) Client!.Disconnect();
        else if (isReturnRoomList)
        {
            isReturnRoomList = false;
            PlayGame((int)MatchModeType.CreateRoom);
        }
        else
        {
            isInvitation = isReconnectAndRejoin = isFindFriendsJoinRoom = false;
            (matchingRoomName, kickPlayers) = ("", []);
            Show(MenuPage.Home);
            Disconnect();
        }
    }

    /// <summary>Out of a room that players have opened themselves.</summary>
    public void LeftRoom()
    {
        if (Client?.LeaveRoom() != true)
        {
            GameEndDisconnect();
            return;
        }
        // OnLeftRoom reads this and then opens the list of rooms again instead of disconnecting.
        isReturnRoomList = modeType == MatchModeType.CreateRoom;
        chat.Clear();
        ResetRoomState();
        Show(MenuPage.Home);
    }

    public void OnPlayerEnteredRoom(RoomPlayer player)
    {
        Log.Message("OnPlayerEnteredRoom:" + player.NickName);
        SetPlayerIndex(player.UserId);
        // Only the master writes the count, so that the clients don't all send the same change.
        if (IsMaster && Room!.Properties.Has(InRoom.Teams)) Room.SetProperties(new() { { InRoom.Teams, GetTeamsCount() } });
        Changed?.Invoke();
        if (!isMatching || gameHasStarted) return;
        // Tested again after the second has passed, because the search may have ended or the
        // master may have changed meanwhile.
        if (IsTeamMode(modeType)) App.Calls.After(Node, 1, () => { if (isMatching && IsMaster) QuickStartGame(); });
        if (modeType == MatchModeType.AIMatching && IsMaster && Room!.PlayerCount == Room.MaxPlayers) StartGame();
    }

    public void OnPlayerLeftRoom(RoomPlayer player)
    {
        Log.Message("OnPlayerLeftRoom");
        if (IsMaster && !gameHasStarted && IsTeamMode(modeType)) KeepBooks(player);
        Changed?.Invoke();
    }

    /// <summary>What the room says of itself has to fit those who are left.</summary>
    void KeepBooks(RoomPlayer gone)
    {
        var room = Room!;
        var has = room.Properties;
        // A seat is freed only if the room no longer lists the player. An empty ID is skipped,
        // because it would match the seats that are already free.
        var changes = new Properties();
        if (room.Player(gone.UserId) == null)
            foreach (var seat in InRoom.Seats.Where(s => gone.UserId.Length > 0 && has.Get(s) == gone.UserId)) changes.Add(seat, "");
        if (has.Has(InRoom.Openness) && IsTeamMode(has.Get(InRoom.Mode)))
        {
            bool isLow = has.Get(InRoom.Level) <= 2;
            // Rooms up to level 2 count as low. In a level 2 room, one remaining player of level 3
            // makes it mixed and gives 1. In a level 4 room, only a remaining team leader does.
            bool isMixed = room.Players.Any(p => LeadsTeam(p) || isLow && p.Properties.Get(InPlayer.Level) > 2);
            changes.Add(InRoom.Openness, isMixed ? 1 : 0);
            if (gone.Properties.Has(InPlayer.Friends)) changes.Add(InRoom.Teams, GetTeamsCount());
            bool hasStreamer = room.Players.Any(p => Player.anchors.Contains(p.UserId));
            if (hasStreamer != has.Get(InRoom.HasStreamer)) changes.Add(InRoom.HasStreamer, hasStreamer);
        }
        if (changes.Count > 0) room.SetProperties(changes);
    }

    /// <summary>Where the leader of the team is. The others follow him into the room that he has found.</summary>
    public void OnFriendListUpdate(IReadOnlyList<FoundPlayer> players)
    {
        // A leader who is still in the old team room, or in none, hasn't found a match room yet,
        // so both count as not found.
        if (players.FirstOrDefault(p => p.UserId == Team.leaderUserId && p.Room.Length > 0) is { } leader && leader.Room != Team.roomName)
        {
            // Lets OnJoinedRoom admit the player even if the leader's match has already begun.
            isFindFriendsJoinRoom = true;
            Memory.TeamRoom = Team.roomName;
            JoinRoom(leader.Room);
        }
        else if (findFriendCount-- > 0) App.Calls.After(Node, SearchAgain, () => { if (Client is { IsConnected: true, InRoom: false } && isMatching) Client.FindFriends(Team.leaderUserId); });
        else
        {
            ClearStatus();
            Toast("该房间已解散");
            Disconnect();
        }
    }

    public void OnJoinedLobby()
    {
        cachedRoomList.Clear();
        if (modeType == MatchModeType.CreateRoom) Show(MenuPage.RoomList);
    }

    public void OnLeftLobby() => cachedRoomList.Clear();

    public void OnRoomListUpdate(IReadOnlyList<RoomEntry> rooms)
    {
        // The list brings changes, not the whole lobby, so entries are removed or replaced one by
        // one. Only rooms that players have opened, with the same channel and version as this
        // client, are kept.
        foreach (var room in rooms)
            if (room.IsRemoved) cachedRoomList.Remove(room.Name);
            else if (room.Properties.Get(InRoom.Mode) == MatchModeType.CreateRoom && room.Properties.Get(InRoom.Channel) == (int)channel && room.Properties.Get(InRoom.Version) == matchVersion)
                cachedRoomList[room.Name] = room;
        Changed?.Invoke();
    }

    public void OnLobbyStatisticsUpdate(IReadOnlyList<LobbyStatistics> lobbies)
    {
        // Adds up the players of all lobbies. The tips shown during a search display this number.
        lobbyPlayerCount = lobbies.Sum(l => l.PlayerCount);
        Log.Message("---lobbyPlayerCount:" + lobbyPlayerCount);
    }

    /// <summary>A list of players, as rooms write it.</summary>
    static string[] Ids(string joined) => joined.Split('&', StringSplitOptions.RemoveEmptyEntries);
}
