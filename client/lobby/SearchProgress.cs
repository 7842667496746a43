using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The search for a match, as the client shows it. The search room decides who plays together and when the match
/// starts, so friends enter it together.
/// </summary>
/// <param name="waited">seconds that the player has already waited in another room</param>
public sealed class SearchProgress(GameLobby lobby, LobbyState.Search search, float waited)
{
    /// <summary>The search shows the number of players only if the lobby has more than this.</summary>
    public const int MaxHiddenPlayerCount = 150;

    const int Full = 6;

    readonly int expected = Random.Shared.Next(5, 8);

    static UserManager CurrentUser => UserManager.Instance;

    public float Waited { get; private set; } = waited;

    /// <summary>Counts the waiting time, even while the client is offline.</summary>
    public void AddWaitingTime(float time) => Waited += time;

    public static void FindMatch(RoomClient client, LobbyState.Search wanted) =>
        client.SearchMatch(new((int)wanted.Mode, wanted.Party is { IsTeam: true } party ? party.Room : ""));

    public static void OnJoined(GameLobby lobby, Online.Room room)
    {
        UIMain.Client!.LocalPlayer.SetProperties(new() { { PlayerProperties.LadderScore, CurrentUser.LadderScore } });
        if (room.Properties.Get(RoomProperties.IsLowPriority) && !lobby.Navigator.HasReturned)
            lobby.ShowToast("你或好友最近缺席过找到的对局，这段时间只会匹配到同样缺席过的玩家");
    }

    public void OnRoomChanged(Online.Room room)
    {
        var properties = room.Properties;
        int side = properties.Get(RoomProperties.GetSideKey(CurrentUser.ObjectId));
        string? leaver = search.Party is { IsTeam: true } friends
            ? properties.Get(RoomProperties.SearchLeavers).FirstOrDefault(friends.All.Contains) : null;
        if (properties.Get(RoomProperties.RedirectedPlayers).Contains(CurrentUser.ObjectId))
            lobby.Handle(new SearchRoomChanged());
        // Without a side, the match started for others, after a friend had cancelled.
        else if (properties.Get(RoomProperties.HasStarted) && (side >= 0 || leaver == null))
            lobby.Handle(new MatchStarted(side, properties.Get(RoomProperties.Mode)));
        else if (search.Party is { IsTeam: true } party)
        {
            lobby.Team.SeatParty(party);
            lobby.Team.UpdateDisconnected(room);
            if (leaver != null) EndSearch(leaver);
        }
    }

    void EndSearch(string friend)
    {
        lobby.ShowToastWithName("{0}不再匹配，搜索结束了", lobby.Team.NameOf(friend));
        lobby.Handle(new Rejected(""));
    }

    /// <summary>Returns whether the search waits for a friend who is offline.</summary>
    bool IsHeldUp(Online.Room room) =>
        search.Party is { } party && room.Players.Any(player => party.All.Contains(player.UserId) && IsAway(player));

    /// <summary>
    /// Returns whether the player was in the room and is now offline. Friends who are still on their way have no
    /// properties yet.
    /// </summary>
    public static bool IsAway(RoomPlayer? player) => player is { IsInactive: true, Properties.Count: > 0 };

    public string Text
    {
        get
        {
            int second = (int)Waited, players = lobby.Navigator.Room?.PlayerCount ?? 1;
            string clock = $"{second / 60:D2}:{second % 60:D2}";
            if (lobby.Navigator.IsOffline || lobby.Navigator.Room is { } here && IsHeldUp(here))
                return $"<size=27>{MenuManager.Localization("匹配暂停中")}</size>\n{clock}";
            if (MatchMode.Of(search.Mode).Opponents == Opponents.Bots)
                return $"<size=27>{MenuManager.Localization("预计匹配时间")}  00:{expected:D2}</size>\n{clock}";
            string dots = (second % 3) switch { 0 => ".      ", 1 => "..     ", _ => "...    " };
            bool hasCount = lobby.OnlinePlayerCount > MaxHiddenPlayerCount
                || search.Mode == MatchModeType.LadderMatching;
            return MenuManager.Localization("匹配中") + dots + $"\n<size=30>{clock}"
                + (hasCount ? $"  {players}/{Full}" : "") + "</size>";
        }
    }

    /// <summary>Reports how long a player has waited for a quick match.</summary>
    /// <param name="players">the number of players in the cancelled search, or in the match that starts</param>
    public void Report(Online.Room room, string how, int players)
    {
        if (search.Mode != MatchModeType.Matching || CurrentUser.ObjectId == "") return;
        Analytics.Track("#match_data", new()
        {
            ["#match_status"] = how, ["#match_roomLevel"] = room.Properties.Get(RoomProperties.ExperienceLevel),
            ["#match_waitingTime"] = Waited, ["#match_playerCount"] = players,
            ["#match_ownLevel"] = CurrentUser.matchData.EffectiveLevel, ["#match_ownSessions"] = CurrentUser.totalField
        });
    }
}
