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

    /// <summary>The message for players whose search has ended because they were offline too long.</summary>
    public const string ExpiredMessage = "你离开太久，匹配已取消";

    const int PlayersPerMatch = 6;

    /// <summary>The time that is announced for a match against bots.</summary>
    readonly int expectedSeconds = Random.Shared.Next(5, 8);
    bool hasExplainedPriority;

    static UserManager Player => UserManager.Instance;

    public float WaitingSeconds { get; private set; }

    /// <summary>Whether a message has explained why the search has ended.</summary>
    public bool IsEndExplained { get; set; }

    /// <summary>Counts the waiting time, even while the client is offline.</summary>
    public void AddWaitingTime(float time) => WaitingSeconds += time;

    /// <summary>Called when the player begins to search.</summary>
    /// <param name="isFromTeamRoom">whether the player was in their team room, where friends can start it</param>
    public void Begin(LobbyState.Search search, bool isFromTeamRoom)
    {
        var activity = search.Activity;
        lobby.Team.IsShown = true;
        GUISoundManager.Instance?.PlayEnterMatchingStageSound();
        if (isFromTeamRoom && activity.Leader != Player.ObjectId)
            lobby.ShowToastWithName("{0}开始匹配了", lobby.Team.NameOf(activity.Leader));
        if (search.HasTeamRoom)
            _ = Cloud.RunAndLogErrors(() => TapDataStorage.Instance.SetMatchingForm(activity.Room, activity.IsTeam,
                string.Join('&', activity.Players), (int)activity.Mode));
    }

    /// <summary>If the server has ended the search without a message, tells the player why.</summary>
    /// <param name="place">where the player is now</param>
    public void ExplainEnd(LobbyState.Search search, LobbyPlace place)
    {
        bool wasRunning = search.Activity.Search > 0;
        bool hasPlayerLeft = lobby.Facts.Seat?.LastLeft >= search.Activity.Number;
        bool isExplained = IsEndExplained || place is LobbyState.Home { Why: not "" };
        if (wasRunning && !hasPlayerLeft && !isExplained) lobby.ShowToast(ExpiredMessage);
    }

    public void OnRoomChanged(Online.Room room)
    {
        lobby.Team.SetPlayerInfos(room);
        // The player has created the room only to search, so start the search now.
        if (room.Properties.Get(RoomProperties.SearchNumber) == 0) TeamRoom.StartSearch(room);
        if (!room.Properties.Get(RoomProperties.IsLowPriority) || hasExplainedPriority) return;
        hasExplainedPriority = true;
        lobby.ShowToast("你或好友最近缺席过找到的对局，这段时间只会匹配到同样缺席过的玩家");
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
