using Velmora.Client.Core;
using Velmora.Client.Lobby;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>The ways into a match, one for each mode: who may, what is looked for, and out of it again.</summary>
public partial class MenuManager
{
    const int LadderHeroes = 6, LadderCash = 100;
    const float LadderGrace = 3;

    /// <summary>Has hardly played yet: he meets nobody but bots.</summary>
    static bool IsNew => !Player.isCompletedNoviceGuidance || Player.totalField < 3;

    /// <summary>Where nobody else comes in, and bots fill the seats. A room in which one waits for people is open, also for newcomers.</summary>
    bool SearchesAlone => IsNew && MatchMode.Of(modeType).Foes != Foes.Guests;

    /// <summary>Three friends in a ranked match meet only others like them.</summary>
    bool IsTrio => modeType == MatchModeType.Qualifying && Team.matchAllPlayerInfos.Count == 3 && !Player.isAnchor;

    Searcher Searcher => new(modeType, matchLevel, Team.IsTeamMatching, IsTrio, lobbyPlayerCount);

    /// <summary>He is suspended, and for how many seconds.</summary>
    public event Action<float>? Suspended;

    public void PlayGame(int mode)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        WhenKnown(() =>
        {
            modeType = (MatchModeType)mode;
            Play();
        });
    }

    /// <summary>
    /// Whether a player may search stands in his account, which comes a moment after the menu. By then he may also be on his
    /// way back to where he was, and that goes first. In a gallery no way leads on.
    /// </summary>
    void WhenKnown(Action then) => _ = Cloud.Alone(async () =>
    {
        if (await Waiting.For(Node, IsKnown()) && !IsDestroyed && Memory != null && !IsRejoining && Room == null && !gameHasStarted) then();
    });

    async Task<bool> IsKnown()
    {
        await suspension;
        return await LoginManager.Record;
    }

    /// <summary>The mode that the player has chosen last.</summary>
    public void Play()
    {
        if (modeType == MatchModeType.Matching)
        {
            if (IsSuspended() || !HasCredit("信誉分小于60分，无法进行匹配"))
            {
                Team.Wanted = null;
                return;
            }
            isInvitation = false;
            Status("房间中");
        }
        else if (modeType is not (MatchModeType.CreateRoom or MatchModeType.Solo or MatchModeType.Practice)) return;
        TeamSize = MatchMode.Of(modeType).TeamSize;
        Connect(reconnect: false);
    }

    /// <summary>He has time, and there is a seat for him, or will be.</summary>
    public bool CanPlayWith(FriendRecord friend) => !gameHasStarted && !isMatching && FriendStatus.CanBeInvited(friend)
        && (Page == MenuPage.Home || Page == MenuPage.TeamRoom && Team.HasRoom && Room!.Player(friend.User.Id) == null);

    /// <summary>Invites a friend, into a team room of the player's own if he is in none.</summary>
    public void PlayWith(FriendRecord friend)
    {
        if (Team == null) return;
        Team.Wanted = friend;
        if (Room == null) PlayGame((int)MatchModeType.Matching);
    }

    /// <summary>After a friend, into the room that he has invited the player to.</summary>
    public void Follow(string room, MatchModeType mode)
    {
        if (Memory.IsWatching) Memory.Team = 0;
        (modeType, TeamSize, isInvitation, invitationRoomName) = (mode, 3, true, room);
        Team.previousMatchAllPlayerInfos.Clear();               // they would come to the room that he leaves
        Status("房间中");
        if (Room == null) Connect(reconnect: false);
        else
        {
            connectType = ConnectType.Matching;
            Client!.LeaveRoom();
        }
    }

    public void PlayQualifying()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        WhenKnown(SearchRanked);
    }

    void SearchRanked()
    {
        var before = modeType;
        modeType = MatchModeType.Qualifying;
        if (IsSuspended() || !HasCredit("信誉分小于80分，无法进行排位赛"))
        {
            modeType = before;
            return;
        }
        (isInvitation, TeamSize) = (false, 3);
        Connect(reconnect: false);
        maxMatchingTime = chance.Next(18, 30);
    }

    public void AIMatchPlay() => WhenKnown(SearchBots);

    void SearchBots()
    {
        (modeType, TeamSize) = (MatchModeType.AIMatching, 3);
        Connect(reconnect: false);
        (maxMatchingTime, expectMatchingTime) = (chance.Next(5, 8), chance.Next(5, 8));
        matchTime = 0;
        PopUp.Show(BotSearchText(0), OnMatchCancelClick);
        Status("匹配中");
    }

    public void LadderMatching() => WhenKnown(SearchLadder);

    void SearchLadder()
    {
        if (isLadderMatching) return;
        if (LadderHeroes - GetUnlockHeroCount() is > 0 and var missing)
        {
            MessagesUI?.AddMessageRaw(string.Format(Localization("还需要解锁{0}个新英雄开启天梯赛"), missing), "", MessageLevel.None);
            return;
        }
        if (Player.Cash < LadderCash)
        {
            Toast("现金不足，无法进行天梯赛");
            return;
        }
        var before = modeType;
        modeType = MatchModeType.LadderMatching;
        if (!HasCredit("信誉分小于95分，无法进行天梯赛") || IsSuspended())
        {
            modeType = before;
            return;
        }
        (isLadderMatching, TeamSize) = (true, 3);
        Connect(reconnect: false);
        (gameStartTimeout, matchTime) = (LadderGrace, 0);
        PopUp.Show(SearchText(0, 1), CancelLadder);
        Status("匹配中");
    }

    public void NoviceGuidance()
    {
        (modeType, TeamSize) = (MatchModeType.NoviceGuidance, 1);
        Connect(reconnect: false);
    }

    public static int GetUnlockHeroCount() => Player.unlockHero.Values.Count(unlocked => unlocked);

    bool IsSuspended()
    {
        if (Player.SuspensionTime <= 0) return false;
        Suspended?.Invoke(Player.SuspensionTime);
        return true;
    }

    bool HasCredit(string refusal)
    {
        if (Player.CreditScore >= MatchMode.Of(modeType).Credit) return true;
        Toast(refusal);
        return false;
    }

    /// <param name="filter">null: by the player's level and company</param>
    /// <param name="expectedUsers">friends who follow: their seats are kept</param>
    public void JoinRandomOrCreateRoom(string? filter, string[]? expectedUsers)
    {
        if (Memory.Room.Length > 0)
        {
            JoinRoom(Memory.Room);
            return;
        }
        var search = new RoomSearch(MatchMode.Of(modeType).Seats, ExpectedUsers: expectedUsers is { Length: > 0 } ? expectedUsers : null);
        string trio = RoomFilters.Flag(IsTrio);
        var expected = new Properties { { InRoom.Mode, modeType }, { InRoom.Channel, (int)channel }, { InRoom.Lock, "0" }, { InRoom.Version, matchVersion }, { InRoom.HasBegun, false } };
        // Rooms that players have opened themselves say nothing of trios and streamers.
        if (modeType != MatchModeType.CreateRoom) expected.Take(new() { { InRoom.IsForTrios, trio }, { InRoom.HasStreamer, false } });
        search = IsTeamMode(modeType) ? search with { Filter = filter ?? RoomFilters.Of(Searcher) } : search with { Expected = expected };
        if (modeType is MatchModeType.Solo or MatchModeType.LadderMatching) matchLevel = MatchLevel.Highest;
        var properties = NewRoom("0");
        // A team opens its room to all. Said at once, another team that searches in the same moment finds it.
        properties.Take(new() { { InRoom.Level, matchLevel }, { InRoom.Openness, Team.IsTeamMatchingAndHomeowner ? 1 : 0 }, { InRoom.Teams, 0 }, { InRoom.IsForTrios, trio }, { InRoom.HasStreamer, Player.isAnchor } });
        var options = new RoomOptions(search.MaxPlayers)
        {
            IsVisible = !SearchesAlone, PlayerTtl = RoomSettings.PlayerTtl, Properties = properties,
            LobbyProperties = InRoom.SearchedBy
        };
        Log.Message("Starting random matchmaking");
        if (SearchesAlone ? Client!.CreateRoom(null, options) : Client!.JoinRandomOrCreateRoom(search, options)) return;
        Drop();
        Log.Error("Failed to send join random operation");
    }

    Properties NewRoom(string key) => new()
    {
        { InRoom.Mode, modeType }, { InRoom.Channel, (int)channel }, { InRoom.Title, nickname }, { InRoom.Lock, key }, { InRoom.Version, matchVersion }, { InRoom.Begun, 0L }, { InRoom.HasBegun, false }
    };

    public void OnCreateRoomClick()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        CreateRoom("0");
    }

    /// <param name="roomKey">six digits; "0": anybody may enter</param>
    public void CreateRoom(string roomKey)
    {
        if (Memory.Room.Length > 0)
        {
            JoinRoom(Memory.Room);
            return;
        }
        var options = new RoomOptions(MatchMode.Of(modeType).Seats) { PublishUserId = false, PlayerTtl = RoomSettings.PlayerTtl, Properties = NewRoom(roomKey), LobbyProperties = InRoom.ShownInList };
        Log.Message("Starting random matchmaking");
        if (Client!.CreateRoom(Door.IsKey(roomKey) ? InRoom.NameBy(roomKey) : null, options)) return;
        Drop();
        Log.Error("Failed to send create room operation");
    }

    /// <summary>Any open room will do.</summary>
    public void OnQuicklyJoinRoomClick()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        JoinRandomOrCreateRoom(null, null);
    }

    /// <summary>How long quick matches are waited for, and by whom.</summary>
    void TellSearch(string how, int players, float waited)
    {
        if (modeType != MatchModeType.Matching || Player.ObjectId.Length == 0) return;
        Analytics.Track("#match_data", new()
        {
            ["#match_status"] = how, ["#match_roomLevel"] = Room!.Properties.Get(InRoom.Level), ["#match_waitingTime"] = waited, ["#match_playerCount"] = players,
            ["#match_ownLevel"] = matchLevel, ["#match_ownSessions"] = Player.matchData.GetValueOrDefault("totalField")
        });
    }

    void CancelLadder()
    {
        isLadderMatching = false;
        OnMatchCancelClick();
    }

    /// <summary>Out of the search, with the whole team.</summary>
    public void OnMatchCancelClick()
    {
        GUISoundManager.Instance?.PlayCancelMatchingSound();
        if (Room is not { } room)
        {
            if (IsTeamMode(modeType)) return;                   // his friends would search on without him
            GameEndDisconnect();
            ClearStatus();
            return;
        }
        if (room.Properties.Get(InRoom.HasBegun)) return;
        TellSearch("取消匹配", room.PlayerCount, matchTime);
        if (IsTeamMode(modeType))
        {
            (matchTime, isMatching) = (0, false);
            Client!.LocalPlayer.SetProperties(new() { { InPlayer.CallsOff, nickname }, { InPlayer.CallsOffFor, [.. Team.matchAllPlayerInfos] }, { InPlayer.Message, "MatchCancel" } });
            if (Team.IsTeamMatching) room.SetProperties(new() { { InRoom.IsCalledOff(Team.leaderUserId.Length > 0 ? Team.leaderUserId : Player.ObjectId), true } });
        }
        else
        {
            isMatching = false;
            PopUp.Hide();
            Client!.LeaveRoom();
            Memory.Forget();
        }
        ClearStatus();
    }
}
