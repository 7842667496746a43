using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Shows the progress of a search for a match. The server finds the other players and starts the match. The player
/// waits in the team room, whose properties contain the progress.
/// </summary>
public sealed class SearchProgress(GameLobby lobby)
{
    /// <summary>The search shows the number of players only if the lobby has more than this.</summary>
    public const int MaxHiddenPlayerCount = 150;

    const int PlayersPerMatch = 6;

    readonly int expectedSeconds = Random.Shared.Next(5, 8);
    bool hasExplainedPriority;

    static UserManager Player => UserManager.Instance;

    public float WaitingSeconds { get; private set; }

    /// <summary>Whether a message has explained why the search has ended.</summary>
    public bool IsEndExplained { get; set; }

    /// <summary>Counts the waiting time, even while the client is offline.</summary>
    public void AddWaitingTime(float time) => WaitingSeconds += time;

    public void OnRoomChanged(Online.Room room, LobbyState.Search search)
    {
        var properties = room.Properties;
        var activity = RoomActivity.Of(room, search.Mode);
        lobby.Team.SetPlayerInfos(room);
        if (activity is { Match: not "" } && activity.Players.Contains(Player.ObjectId))
            lobby.Handle(new MatchStarted(LobbyState.Match.Of(activity)));
        else if (activity is { Match: "" })
        {
            if (activity.Number != search.Activity.Number) lobby.Handle(new SearchStarted(activity));
            if (!properties.Get(RoomProperties.IsLowPriority) || hasExplainedPriority) return;
            hasExplainedPriority = true;
            lobby.ShowToast("你或好友最近缺席过找到的对局，这段时间只会匹配到同样缺席过的玩家");
        }
        // The player has created the room only to search, so start the search now.
        else if (properties.Get(RoomProperties.SearchNumber) == 0 && search.Activity.Search == 0)
            TeamRoom.StartSearch(room);
        else
        {
            if (!IsEndExplained) lobby.ShowToast("你离开太久，匹配已取消");
            lobby.Handle(new SearchStopped());
        }
    }

    /// <summary>Returns whether the search waits for a player who is offline.</summary>
    static bool IsHeldUp(Online.Room room) => room.Players.Any(static player => player.IsInactive);

    public string Text
    {
        get
        {
            int second = (int)WaitingSeconds;
            int players = lobby.Navigator.Room?.Properties.Get(RoomProperties.FoundPlayers) ?? 1;
            string clock = $"{second / 60:D2}:{second % 60:D2}";
            if (lobby.Navigator.IsOffline || lobby.Navigator.Room is { } room && IsHeldUp(room))
                return $"<size=27>{MenuManager.Localization("匹配暂停中")}</size>\n{clock}";
            if (MatchMode.Of(lobby.Mode).Opponents == Opponents.Bots)
                return $"<size=27>{MenuManager.Localization("预计匹配时间")}  00:{expectedSeconds:D2}</size>\n{clock}";
            string dots = (second % 3) switch { 0 => ".      ", 1 => "..     ", _ => "...    " };
            bool hasCount = lobby.OnlinePlayerCount > MaxHiddenPlayerCount
                || lobby.Mode == MatchModeType.LadderMatching;
            return MenuManager.Localization("匹配中") + dots + $"\n<size=30>{clock}"
                + (hasCount ? $"  {players}/{PlayersPerMatch}" : "") + "</size>";
        }
    }

    /// <summary>Reports how long a player has waited for a quick match.</summary>
    /// <param name="players">the number of players in the cancelled search, or in the match that starts</param>
    public void Report(Online.Room room, string matchStatus, int players)
    {
        if (lobby.Mode != MatchModeType.Matching || Player.ObjectId == "") return;
        Analytics.Track("#match_data", new()
        {
            ["#match_status"] = matchStatus, ["#match_roomLevel"] = room.Properties.Get(RoomProperties.ExperienceLevel),
            ["#match_waitingTime"] = WaitingSeconds, ["#match_playerCount"] = players,
            ["#match_ownLevel"] = Player.matchData.EffectiveLevel, ["#match_ownSessions"] = Player.totalField
        });
    }
}
