using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Those who search together.</summary>
/// <param name="Room">where they gather, and come back to</param>
/// <param name="All">everybody's account, also the leader's</param>
public sealed record Party(string Room, string[] All, string Leader)
{
    [JsonIgnore] public bool IsTeam => All.Length > 1;
}

/// <summary>
/// What a player is about, and whatever belongs to that. It says where he should be; the <see cref="Guide"/> brings him there. A
/// broken line changes nothing here, and he who closes his game finds it again. What follows from what stands in
/// <see cref="After"/>; what each state does on its way in and out, and with its room, stands in the state itself.
/// </summary>
[JsonDerivedType(typeof(Home), "home"), JsonDerivedType(typeof(List), "list"), JsonDerivedType(typeof(OwnRoom), "own")]
[JsonDerivedType(typeof(Team), "team"), JsonDerivedType(typeof(Search), "search"), JsonDerivedType(typeof(Match), "match")]
public abstract record LobbyState
{
    /// <summary>The same words for the same place among others; none: he is by himself.</summary>
    [JsonIgnore] public virtual string Place => "";

    /// <summary>What he plays there, or has played last.</summary>
    public virtual MatchModeType ModeAfter(MatchModeType last) => last;

    /// <summary>The room that he asks for by its name.</summary>
    public virtual string RoomByName() => "";

    /// <summary>When the room is no more, he may look for it anew.</summary>
    public virtual bool CanSeekAnew(JoinFailure why) => why == JoinFailure.GameDoesNotExist;

    /// <summary>What he reads when he isn't let in. Null: the same as everywhere.</summary>
    /// <param name="wasAway">his line has been broken for long</param>
    public virtual string? Refusal(JoinFailure code, bool wasAway) => null;

    /// <summary>He comes from <paramref name="before"/>.</summary>
    public virtual void Begin(GameLobby lobby, LobbyState before) { }

    /// <summary>He goes on to <paramref name="next"/>.</summary>
    public virtual void End(GameLobby lobby, LobbyState next) { }

    /// <summary>Looks for its room, for the first time or anew.</summary>
    public virtual void Seek(GameLobby lobby, RoomClient client) { }

    /// <summary>He has come in.</summary>
    public virtual void Greet(GameLobby lobby, Online.Room room) { }

    /// <summary>What its room says now: whatever was said while he was away is in it.</summary>
    public virtual void Hear(GameLobby lobby, Online.Room room) { }

    /// <param name="Why">for who didn't want to be there</param>
    public sealed record Home(string Why = "") : LobbyState
    {
        public override void Begin(GameLobby lobby, LobbyState before)
        {
            lobby.Talk.Clear();
            lobby.Team.Forget();                                // whichever way he has come: his next room waits for nobody of the last one
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is not Team) lobby.Team.Wanted = null;
        }
    }

    /// <summary>Looks at the rooms that players have opened.</summary>
    public sealed record List : LobbyState
    {
        public override string Place => "list";
        public override MatchModeType ModeAfter(MatchModeType last) => MatchModeType.CreateRoom;

        public override void Begin(GameLobby lobby, LobbyState before) => lobby.Talk.Clear();
        public override void Seek(GameLobby lobby, RoomClient client) => client.JoinLobby();
    }

    /// <summary>In a custom room, or a duel.</summary>
    /// <param name="Room">empty: any that is open</param>
    /// <param name="Key">He opens it himself: who knows these digits may enter, or everybody. Null: it has to be there.</param>
    /// <param name="Number">tells one visit to any open room from the next</param>
    /// <param name="IfNone">what he reads when it isn't there</param>
    /// <param name="HasSeen">he has stopped watching its match, which goes on without him</param>
    /// <param name="Listed">what the list calls it, if he has chosen it there and has its key</param>
    public sealed record OwnRoom(MatchModeType Mode, string Room = "", string? Key = null, long Number = 0, string IfNone = "该房间已解散", bool HasSeen = false,
        string? Listed = null) : LobbyState
    {
        public override string Place => $"own {Mode} {Room}{Number}";
        public override MatchModeType ModeAfter(MatchModeType last) => Mode;

        public override string RoomByName() => Room;
        public override bool CanSeekAnew(JoinFailure why) => base.CanSeekAnew(why) && (Key != null || Room == "");
        public override string? Refusal(JoinFailure code, bool wasAway) => code == JoinFailure.GameDoesNotExist ? IfNone : null;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (before.Place != Place) lobby.Talk.Clear();
        }

        public override void Seek(GameLobby lobby, RoomClient client) => OwnRooms.Seek(client, this);
        public override void Greet(GameLobby lobby, Online.Room room) => lobby.Rooms.Greet(room);
        public override void Hear(GameLobby lobby, Online.Room room) => lobby.Rooms.Hear(room);
    }

    /// <summary>With friends, or where they may come.</summary>
    /// <param name="IsGuest">he was invited, and opens no room anew</param>
    /// <param name="Ended">the search that he has left: the room may not know it yet</param>
    public sealed record Team(MatchModeType Mode, string Room, bool IsGuest = false, long Ended = 0) : LobbyState
    {
        public override string Place => "team " + Room;
        public override MatchModeType ModeAfter(MatchModeType last) => Mode;

        public override string RoomByName() => Room;
        public override bool CanSeekAnew(JoinFailure why) => base.CanSeekAnew(why) && !IsGuest;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (before.Place == Place) return;
            lobby.Team.Open();
            if (before is not (Search or Match)) lobby.Talk.Clear();                   // friends who have searched and played together talk on
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is not Team) lobby.Team.Wanted = null;
            if (next.Place != Place) lobby.Team.Uncall();
        }

        public override void Seek(GameLobby lobby, RoomClient client)
        {
            if (IsGuest) client.JoinRoom(Room);
            else client.JoinOrCreateRoom(Room, lobby.Team.Options(Mode));
        }

        public override void Greet(GameLobby lobby, Online.Room room) => lobby.Team.Greet(room);
        public override void Hear(GameLobby lobby, Online.Room room) => lobby.Team.Hear(room, this);
    }

    /// <summary>Looks for a match.</summary>
    /// <param name="Party">null where nobody comes along: bots, ladder, practice, the lesson</param>
    public sealed record Search(MatchModeType Mode, Party? Party, long Number) : LobbyState
    {
        public override string Place => "search " + Number;
        public override MatchModeType ModeAfter(MatchModeType last) => Mode;

        /// <summary>He has called it off too late: others wait for him in the match. If they have gone, too, that is all.</summary>
        public bool IsCalledOff { get; init; }

        public override bool CanSeekAnew(JoinFailure why) => !IsCalledOff;

        public override string? Refusal(JoinFailure code, bool wasAway) => code switch
        {
            _ when IsCalledOff => "",
            JoinFailure.GameClosed => wasAway ? "你离开太久，匹配已取消" : "有好友离开了，匹配已取消",
            JoinFailure.InvalidOperation => Gates.Hindrance(Mode),
            _ => null
        };

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            lobby.Search = new(lobby, this, waited: lobby.Search?.Waited ?? 0);
            if (before is not Search) GUISoundManager.Instance?.PlayEnterMatchingStageSound();
            if (before is Team && Party is { } party)
                _ = Cloud.Alone(() => TapDataStorage.Instance.SetMatchingForm(party.Room, party.IsTeam, string.Join('&', party.All), (int)Mode));
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is Team && Party is { } party) lobby.Team.ComeFrom(lobby.Guide.Here?.Room ?? "", party.All, []);
            if (next is Home or Team) lobby.CalledOff = this;
            if (next is not (Search or Match)) lobby.Search = null;
        }

        public override void Seek(GameLobby lobby, RoomClient client) => SearchRoom.Seek(client, this);
        public override void Greet(GameLobby lobby, Online.Room room) => SearchRoom.Greet(lobby, room);
        public override void Hear(GameLobby lobby, Online.Room room) => lobby.Search!.Hear(room);
    }

    /// <summary>In a match, which has a room behind it.</summary>
    /// <param name="Where">it was found there</param>
    /// <param name="Side">0 or 1; 2 watches</param>
    /// <param name="Number">of its search</param>
    /// <param name="Opened">the room, if players have opened it themselves</param>
    public sealed record Match(MatchModeType Mode, string Where, Party? Party, int Side, long Number = 0, OwnRoom? Opened = null) : LobbyState
    {
        const string HasEnded = "你回来时，这场对局已经结束了";

        /// <summary>What a player reads whose match is over when he comes back to it.</summary>
        public static string WhyOver(string said) => said switch
        {
            EnterMatch.Outlived => "服务器更新了，这场对局提前结束，不计入成绩",
            EnterMatch.WentOn => "你在另一台设备上开始了新对局，这一场没有你也在继续",
            _ => HasEnded
        };

        public override string Place => Where;
        public override MatchModeType ModeAfter(MatchModeType last) => Mode;

        public override bool CanSeekAnew(JoinFailure why) => why is JoinFailure.GameDoesNotExist or JoinFailure.GameClosed;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (Where == "" && before is not Match) lobby.Into.Practise(this);
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is Match) return;
            lobby.Search = null;
            lobby.Into.Left();
        }

        public override void Seek(GameLobby lobby, RoomClient client)
        {
            if (!lobby.GoesOnWithoutRoom()) lobby.Take(new IsOff(HasEnded));
        }

        public override void Hear(GameLobby lobby, Online.Room room) => lobby.Into.Enter(room, this);
    }

    /// <summary>What follows from something that has happened. Whatever isn't named changes nothing: second presses, late answers.</summary>
    public LobbyState After(LobbyEvent happened, string me) => (this, happened) switch
    {
        (Home, Goes(var where)) => where,
        (List, Goes(OwnRoom room)) => room,
        (List or OwnRoom or Team, Goes(Team { IsGuest: true } friends)) => friends,

        (OwnRoom { Mode: MatchModeType.CreateRoom }, Leaves) => new List(),
        (List or OwnRoom or Team, Leaves) => new Home(),
        (Search { Party: { } party } search, Leaves or IsOff) => new Team(search.Mode, party.Room, Ended: search.Number),
        (Search, Leaves) => new Home(),
        (Home or Team, CantStop(var search)) => search with { IsCalledOff = true },

        (Team { Ended: var old } team, FriendsSearch(var party, var number)) when number > old || old == 0 =>
            party.All.Contains(me) ? new Search(team.Mode, party, number) : new Home("该房间已开始匹配"),
        (Team team, NobodySearches) => team with { Ended = 0 },
        (Search search, GoesElsewhere) => search with { Number = search.Number + 1 },

        (OwnRoom { HasSeen: false } room, Begins(var side, _)) => new Match(room.Mode, room.Place, null, side, Opened: room),
        (Search search, Begins(var side, var mode)) => new Match(mode ?? search.Mode, search.Place, search.Party, side, search.Number),
        (Match, IsOver(var where)) => where,

        (Home or List, IsOff) => this,
        (OwnRoom { Mode: MatchModeType.CreateRoom }, IsOff) => new List(),
        (_, IsOff(var why)) => new Home(why),
        _ => this
    };
}

/// <summary>Something that may change what a player is about.</summary>
public abstract record LobbyEvent;

/// <summary>He has chosen where to play, or accepts an invitation.</summary>
public sealed record Goes(LobbyState Where) : LobbyEvent;

/// <summary>One step back, by his own wish.</summary>
public sealed record Leaves : LobbyEvent;

/// <summary>He isn't let in, or can't stay.</summary>
public sealed record IsOff(string Why) : LobbyEvent;

/// <summary>The friends of his room look for a match.</summary>
public sealed record FriendsSearch(Party Party, long Number) : LobbyEvent;
public sealed record NobodySearches : LobbyEvent;

/// <summary>The others don't wait for one of his friends, so all of them look for another room.</summary>
public sealed record GoesElsewhere : LobbyEvent;

/// <param name="Mode">Null: the one that he has asked for. Another match may have waited for him.</param>
public sealed record Begins(int Side, MatchModeType? Mode = null) : LobbyEvent;

/// <summary>He has called his search off in the moment in which its match began.</summary>
public sealed record CantStop(LobbyState.Search Search) : LobbyEvent;
public sealed record IsOver(LobbyState Where) : LobbyEvent;
