using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// A search, from its first second to the match: which room it enters, how long it waits there, and when bots take the free
/// seats. What concerns all in the room its master decides.
/// </summary>
/// <param name="waited">seconds before, in another room</param>
public sealed class SearchRoom(GameLobby lobby, LobbyState.Search search, float waited)
{
    const int FewInLobby = 150, Full = 6;
    const float TesterTime = 10;

    /// <summary>Seconds: strangers wait so long for somebody whose line has broken, and his friends until he isn't expected any more.</summary>
    const float StrangersWait = 10, FriendsWait = 60;

    /// <summary>Seconds in which a new master hears what the last one has still said, and after which nobody waits for who hasn't said who he is, nor for a master who does nothing.</summary>
    const float Calm = 1, Patience = 3;

    static readonly Random chance = Random.Shared;

    readonly int longest = search.Mode switch
    {
        MatchModeType.AIMatching => chance.Next(5, 8),
        MatchModeType.Qualifying => chance.Next(18, 30),
        _ => Gates.Level(search.Mode) switch { 1 => chance.Next(5, 8), 2 => chance.Next(26, 30), _ => 100 }
    };

    readonly int expected = chance.Next(5, 8);

    /// <summary>Friends who have been here.</summary>
    readonly HashSet<string> met = [];
    int quickStarts, quickMode = -1, heard;
    float missing, here, calm, silence, overdue;
    bool isQuick, hasBegun, leads;

    static UserManager Player => UserManager.Instance;

    public float Waited { get; private set; } = waited;

    /// <summary>Time goes on while the line is broken, or on the way.</summary>
    public void Pass(float time) => Waited += time;

    // ---- the way in

    /// <summary>All friends ask alike: whoever comes first finds the room, and the seats of the others are kept there.</summary>
    public void Seek(RoomClient client, LobbyState.Search wanted)
    {
        var (mode, row) = (wanted.Mode, MatchMode.Of(wanted.Mode));
        string[] friends = [.. wanted.Party?.All.Where(static id => id != Player.ObjectId) ?? []];
        bool isTrio = mode == MatchModeType.Qualifying && friends.Length == 2 && !Player.isAnchor;
        int level = Gates.Level(mode);
        var room = Gates.NewRoom(mode, "0");
        // A team opens its room to all. Said at once, another team that searches in the same moment finds it.
        room.Take(new()
        {
            { InRoom.Level, level }, { InRoom.Openness, friends.Length > 0 ? 1 : 0 }, { InRoom.Teams, 0 }, { InRoom.IsForTrios, RoomFilters.Flag(isTrio) }, { InRoom.HasStreamer, Player.isAnchor }
        });
        var options = new RoomOptions(row.Seats) { IsVisible = !Gates.IsNew, PlayerTtl = Guide.Settings.PlayerTtl, Properties = room, LobbyProperties = InRoom.SearchedBy };
        var search = new RoomSearch(row.Seats, ExpectedUsers: friends.Length > 0 ? friends : null);
        search = row.HasTeamRoom ? search with { Filter = RoomFilters.Of(new(mode, level, friends.Length > 0, isTrio, lobby.Crowd)) } : search with
        {
            Expected = new()
            {
                { InRoom.Mode, mode }, { InRoom.Channel, (int)Gates.Channel }, { InRoom.Lock, "0" }, { InRoom.Version, MenuManager.matchVersion }, { InRoom.HasBegun, false },
                { InRoom.IsForTrios, RoomFilters.Flag(false) }, { InRoom.HasStreamer, false }
            }
        };
        if (Gates.IsNew && friends.Length == 0) client.CreateRoom(null, options);
        else client.JoinRandomOrCreateRoom(search, options);
    }

    /// <summary>By what he says here the teams are drawn.</summary>
    public static void Greet(LobbyState.Search search)
    {
        var own = new Properties
        {
            { InPlayer.Level, Gates.Level(search.Mode) }, { InPlayer.Face, Player.Avatar }, { InPlayer.IsReady, false }, { InPlayer.Played, Player.totalField }, { InPlayer.Rank, Player.qualifyingLevel },
            { InPlayer.LadderScore, Player.LadderScore }, { InPlayer.IsKnown, "1" }, { InPlayer.Message, RoomMessages.None }
        };
        if (search.Party is { IsTeam: true } party && party.Leader == Player.ObjectId) own.Add(InPlayer.Friends, [.. party.All.Where(static id => id != Player.ObjectId)]);
        UIMain.Client!.LocalPlayer.SetProperties(own);
    }

    // ---- what the room says

    public void Hear(Online.Room room, LobbyState.Search search)
    {
        var has = room.Properties;
        if (has.Get(InRoom.Elsewhere).Contains(Player.ObjectId)) lobby.Take(new GoesElsewhere());
        else if (has.Get(InRoom.HasBegun)) lobby.Take(new Begins(Sides.Of(room, search.Party)));
        else if (search.Party is { IsTeam: true } party)
        {
            lobby.Team.SeatParty(party);
            foreach (string friend in party.All)
                if (room.Player(friend) != null) met.Add(friend);
                else if (met.Contains(friend) || here > FriendsWait) CallOff(friend);
        }
    }

    void CallOff(string friend)
    {
        if (lobby.State is not LobbyState.Search) return;
        string name = TapFriendsAPI.Instance.GetFriendInfo(friend)?.User.Nickname ?? "";
        lobby.SayRaw((name == "" ? "" : $"[{Screen.Text.RichText.Plain(name)}] ") + MenuManager.Localization("取消匹配"));
        lobby.Take(new IsOff(""));
    }

    /// <summary>What the room says of itself has to fit those who are left.</summary>
    public static void KeepBooks(Online.Room room, RoomPlayer gone)
    {
        var has = room.Properties;
        if (!MenuManager.IsMaster || !has.Has(InRoom.Openness)) return;
        bool isLow = has.Get(InRoom.Level) <= 2, hasStreamer = room.Players.Any(static player => Player.anchors.Contains(player.UserId));
        var changes = new Properties { { InRoom.Openness, room.Players.Any(player => Sides.Leads(player) || isLow && player.Properties.Get(InPlayer.Level) > 2) ? 1 : 0 } };
        if (gone.Properties.Has(InPlayer.Friends)) changes.Add(InRoom.Teams, room.Players.Count(Sides.Leads));
        if (hasStreamer != has.Get(InRoom.HasStreamer)) changes.Add(InRoom.HasStreamer, hasStreamer);
        room.SetProperties(changes);
    }

    // ---- is it time?

    public void Update(Online.Room room, float time)
    {
        Pass(time);
        here += time;
        if (lobby.State is not LobbyState.Search search) return;
        if ((int)here > heard)
        {
            heard = (int)here;
            Hear(room, search);
        }
        if (hasBegun || lobby.State != search) return;
        if (leads != MenuManager.IsMaster) (leads, calm) = (!leads, leads || here < Calm ? 0 : Calm);
        calm -= time;
        silence = room.Players.All(static player => player.Properties.Has(InPlayer.IsKnown)) ? 0 : silence + time;
        bool isTime = calm <= 0 && (MatchMode.Of(search.Mode).Seats == 1 || IsTime(room, search) && AreAllHere(room, time));
        overdue = isTime && !leads ? overdue + time : 0;
        if (isTime && leads) Begin(room, search);
        else if (overdue > Patience)
        {
            overdue = 0;
            UIMain.Client!.Lead();                              // the master doesn't begin: then another has to
        }
    }

    /// <summary>What all have said of themselves decides about their sides.</summary>
    bool AreKnown => silence is 0 or > Patience;

    bool IsTime(Online.Room room, LobbyState.Search search)
    {
        int players = Count(room);
        if (Player.isForceStartMatch && Waited > TesterTime) return true;
        switch (search.Mode)
        {
            case MatchModeType.AIMatching: return Waited > longest || room.PlayerCount == room.MaxPlayers;
            case MatchModeType.LadderMatching: return players >= Full && AreKnown;
        }
        if (!Player.isCompletedNoviceGuidance || room.PlayerCount == 1 && Player.totalField <= 2) return true;
        if (leads) Welcome(room, players);
        int level = room.Properties.Get(InRoom.Level, 1);
        bool isOver = Waited > longest;
        if (players >= Full) return AreKnown;
        if (isOver && level <= 2 && players < 5 && room.Properties.Get(InRoom.Openness) != 1 && (level == 1 || players == 4) && AreKnown) return true;
        if (isQuick || Waited <= quickStarts) return isQuick;
        quickStarts++;
        return isQuick = IsQuick(room, search.Mode, players);
    }

    /// <summary>Who waits in vain among his like lets others in.</summary>
    void Welcome(Online.Room room, int players)
    {
        var has = room.Properties;
        int level = has.Get(InRoom.Level, 1), open = has.Get(InRoom.Openness);
        bool isMixed = room.Players.Any(player => Sides.Leads(player) || level <= 2 && player.Properties.Get(InPlayer.Level) >= 3);
        int wanted = isMixed || level <= 2 && players == 5 && Waited > longest ? 1 : open == 0 && level <= 2 && players == 3 ? 2 : open;
        var changes = new Properties();
        if (wanted != open) changes.Add(InRoom.Openness, wanted);
        if (has.Get(InRoom.Teams) != room.Players.Count(Sides.Leads)) changes.Add(InRoom.Teams, room.Players.Count(Sides.Leads));
        if (!has.Get(InRoom.HasStreamer) && room.Players.Any(static player => Player.anchors.Contains(player.UserId))) changes.Add(InRoom.HasStreamer, true);
        if (changes.Count == 0) return;
        room.SetProperties(changes);
        has.Take(changes);                                      // until the echo comes, nothing is said twice
    }

    /// <summary>Few players are about: bots take the empty seats after a while.</summary>
    bool IsQuick(Online.Room room, MatchModeType mode, int players)
    {
        if (lobby.Crowd > FewInLobby) return false;
        int played = Player.totalField, level = Player.qualifyingLevel;
        bool isTrio = room.Players.LastOrDefault(Sides.Leads)?.Properties.Get(InPlayer.Friends).Length == 2;
        var quick = new QuickStart(Player.quickMatchConfig, chance);
        if (quickMode == -1) quickMode = quick.Mode(played, level, lobby.Crowd, Player.quickMatchNumber);
        if (quickMode is < 0 or > 2) return false;
        int wait = quick.Time(quickMode, played, level, players, isTrio);
        return players == 4 ? (mode != MatchModeType.Matching || !isTrio) && Waited > wait : Waited >= wait;
    }

    /// <summary>Those in the room, and friends who are still on their way.</summary>
    public static int Count(Online.Room room) => Sides.Players(room).Count() + Coming(room).Count();

    static IEnumerable<string> Coming(Online.Room room) => Sides.Players(room).SelectMany(static player => player.Properties.Get(InPlayer.Friends)).Where(friend => room.Player(friend) == null);

    /// <summary>No match begins without somebody who has a seat in it. Strangers don't wait for ever: he and his friends find another room.</summary>
    bool AreAllHere(Online.Room room, float time)
    {
        string[] away = [.. Sides.Players(room).Where(static player => player.IsInactive).Select(static player => player.UserId), .. Coming(room)];
        missing = away.Length == 0 ? 0 : missing + time;
        if (missing == 0) return true;
        string[] missed = [.. room.Properties.Get(InRoom.Elsewhere), .. away.SelectMany(id => Sides.GroupOf(room, id)).Distinct()];
        if (!leads || missing < StrangersWait || room.Players.All(player => missed.Contains(player.UserId))) return false;
        room.SetProperties(new() { { InRoom.Elsewhere, missed } });
        room.Properties.Add(InRoom.Elsewhere, missed);
        return false;
    }

    void Begin(Online.Room room, LobbyState.Search search)
    {
        hasBegun = true;
        if (isQuick) (Player.quickMatchMode, Player.quickMatchNumber) = (quickMode, Player.quickMatchMode == quickMode ? Player.quickMatchNumber + 1 : 0);
        if (MatchMode.Of(search.Mode).Foes == Foes.Strangers) Sides.Draw(room, search.Mode);
        else foreach (var player in room.Players) player.SetProperties(new() { { InPlayer.Side, 0 }, { InPlayer.Message, RoomMessages.None } });
        room.SetProperties(new() { { InRoom.HasBegun, true } });
        room.Show(false);
    }

    // ---- what it shows

    public string Text
    {
        get
        {
            int second = (int)Waited, players = lobby.Guide.Room is { } room ? Count(room) : 1;
            string clock = $"{second / 60:D2}:{second % 60:D2}";
            if (lobby.Guide.IsCutOff) return $"<size=27>{MenuManager.Localization(GameLobby.NoLine)}</size>\n{clock}";
            if (search.Mode == MatchModeType.AIMatching) return $"<size=27>{MenuManager.Localization("预计匹配时间")}  00:{expected:D2}</size>\n{clock}";
            string dots = (second % 3) switch { 0 => ".      ", 1 => "..     ", _ => "...    " };
            bool hasCount = lobby.Crowd > FewInLobby || search.Mode == MatchModeType.LadderMatching;
            return MenuManager.Localization("匹配中") + dots + $"\n<size=30>{clock}" + (hasCount ? $"  {players}/{Full}" : "") + "</size>";
        }
    }

    /// <summary>How long quick matches are waited for, and by whom.</summary>
    public void Report(Online.Room room, string how)
    {
        if (search.Mode != MatchModeType.Matching || Player.ObjectId == "") return;
        Analytics.Track("#match_data", new()
        {
            ["#match_status"] = how, ["#match_roomLevel"] = room.Properties.Get(InRoom.Level), ["#match_waitingTime"] = Waited, ["#match_playerCount"] = room.PlayerCount,
            ["#match_ownLevel"] = Gates.Level(search.Mode), ["#match_ownSessions"] = Player.matchData.GetValueOrDefault("totalField")
        });
    }
}
