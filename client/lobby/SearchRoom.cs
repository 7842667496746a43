using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// A search as its player sees it, from its first second to the match. The room decides whom the player meets, and when the match begins, so friends get
/// there together.
/// </summary>
/// <param name="waited">seconds that the player has waited before, in another room</param>
public sealed class SearchRoom(GameLobby lobby, LobbyState.Search search, float waited)
{
    /// <summary>With no more players than this in the lobby, the search shows no number of players.</summary>
    public const int FewInLobby = 150;

    const int Full = 6;

    readonly int expected = Random.Shared.Next(5, 8);

    static UserManager Player => UserManager.Instance;

    public float Waited { get; private set; } = waited;

    /// <summary>Counts the time, even while the connection is broken.</summary>
    public void Pass(float time) => Waited += time;

    public static void Seek(RoomClient client, LobbyState.Search wanted) =>
        client.SearchMatch(new((int)wanted.Mode, wanted.Party is { IsTeam: true } party ? party.Room : ""));

    public static void Greet(GameLobby lobby, Online.Room room)
    {
        UIMain.Client!.LocalPlayer.SetProperties(new() { { InPlayer.LadderScore, Player.LadderScore } });
        if (room.Properties.Get(InRoom.IsApart) && !lobby.Guide.IsBack) lobby.Say("你或好友最近缺席过找到的对局，这段时间只会匹配到同样缺席过的玩家");
    }

    public void Hear(Online.Room room)
    {
        var has = room.Properties;
        if (has.Get(InRoom.Elsewhere).Contains(Player.ObjectId)) lobby.Take(new GoesElsewhere());
        else if (has.Get(InRoom.HasBegun)) lobby.Take(new Begins(has.Get(InRoom.SideOf(Player.ObjectId)), has.Get(InRoom.Mode)));
        else if (search.Party is { IsTeam: true } party)
        {
            lobby.Team.SeatParty(party);
            lobby.Team.Miss(room);
            if (has.Get(InRoom.Stopped).FirstOrDefault(party.All.Contains) is { } friend) CallOff(friend);
        }
    }

    void CallOff(string friend)
    {
        lobby.SayOf("{0}不再匹配，搜索结束了", lobby.Team.NameOf(friend));
        lobby.Take(new IsOff(""));
    }

    /// <summary>No match begins without a friend whose connection is broken.</summary>
    bool IsHeldUp(Online.Room room) => search.Party is { } party && room.Players.Any(player => party.All.Contains(player.UserId) && IsAway(player));

    /// <summary>The player was here, and has lost the connection. A friend who is still on the way has said nothing of themselves yet.</summary>
    public static bool IsAway(RoomPlayer? player) => player is { IsInactive: true, Properties.Count: > 0 };

    public string Text
    {
        get
        {
            int second = (int)Waited, players = lobby.Guide.Room?.PlayerCount ?? 1;
            string clock = $"{second / 60:D2}:{second % 60:D2}";
            if (lobby.Guide.IsCutOff || lobby.Guide.Room is { } here && IsHeldUp(here)) return $"<size=27>{MenuManager.Localization("匹配暂停中")}</size>\n{clock}";
            if (MatchMode.Of(search.Mode).Foes == Foes.Bots) return $"<size=27>{MenuManager.Localization("预计匹配时间")}  00:{expected:D2}</size>\n{clock}";
            string dots = (second % 3) switch { 0 => ".      ", 1 => "..     ", _ => "...    " };
            bool hasCount = lobby.Crowd > FewInLobby || search.Mode == MatchModeType.LadderMatching;
            return MenuManager.Localization("匹配中") + dots + $"\n<size=30>{clock}" + (hasCount ? $"  {players}/{Full}" : "") + "</size>";
        }
    }

    /// <summary>Reports how long a player has waited for a quick match.</summary>
    /// <param name="players">in the search that is called off, or of the match that begins</param>
    public void Report(Online.Room room, string how, int players)
    {
        if (search.Mode != MatchModeType.Matching || Player.ObjectId == "") return;
        Analytics.Track("#match_data", new()
        {
            ["#match_status"] = how, ["#match_roomLevel"] = room.Properties.Get(InRoom.Level),
            ["#match_waitingTime"] = Waited, ["#match_playerCount"] = players,
            ["#match_ownLevel"] = Player.matchData.Skill, ["#match_ownSessions"] = Player.totalField
        });
    }
}
