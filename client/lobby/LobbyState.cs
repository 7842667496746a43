using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Players who search together.</summary>
/// <param name="Room">where they meet before and after the match</param>
/// <param name="All">all accounts, the leader's too</param>
public sealed record Party(string Room, string[] All, string Leader)
{
    [JsonIgnore] public bool IsTeam => All.Length > 1;
}

/// <summary>
/// What a player is doing. It says where they should be, and the <see cref="Guide"/> brings them there. It survives a broken connection and a restart of
/// the client. <see cref="After"/> has the transitions. What happens at the beginning and end of a state, and with its room, is in the state itself.
/// </summary>
[JsonDerivedType(typeof(Home), "home"), JsonDerivedType(typeof(List), "list"), JsonDerivedType(typeof(OwnRoom), "own")]
[JsonDerivedType(typeof(Team), "team"), JsonDerivedType(typeof(Search), "search"), JsonDerivedType(typeof(Match), "match")]
public abstract record LobbyState
{
    /// <summary>Identifies the room that the player should be in. Empty: none.</summary>
    [JsonIgnore] public virtual string Place => "";

    /// <summary>Returns the mode of this state, or the last one.</summary>
    public virtual MatchModeType ModeAfter(MatchModeType last) => last;

    /// <summary>Returns the name of the room; empty: the server decides which.</summary>
    public virtual string RoomByName() => "";

    /// <summary>Returns whether the player may look for another room when theirs is gone.</summary>
    public virtual bool CanSeekAnew(JoinFailure why) => why == JoinFailure.GameDoesNotExist;

    /// <summary>Returns what the player reads when they aren't let in. Null: the usual words.</summary>
    /// <param name="wasAway">the connection was broken for long</param>
    public virtual string? Refusal(JoinFailure code, bool wasAway) => null;

    /// <summary>Called when the player comes from <paramref name="before"/>.</summary>
    public virtual void Begin(GameLobby lobby, LobbyState before) { }

    /// <summary>Called when the player goes on to <paramref name="next"/>.</summary>
    public virtual void End(GameLobby lobby, LobbyState next) { }

    /// <summary>Looks for the room of this state.</summary>
    public virtual void Seek(GameLobby lobby, RoomClient client) { }

    /// <summary>Called when the player has entered the room.</summary>
    public virtual void Greet(GameLobby lobby, Online.Room room) { }

    /// <summary>Called when the room has changed.</summary>
    public virtual void Hear(GameLobby lobby, Online.Room room) { }

    /// <param name="Why">what the player reads if they were sent home</param>
    public sealed record Home(string Why = "") : LobbyState
    {
        public override void Begin(GameLobby lobby, LobbyState before)
        {
            lobby.Talk.Clear();
            lobby.Team.Forget();                                // the next room waits for nobody of the last one
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is not Team) lobby.Team.Wanted = null;
        }
    }

    /// <summary>In the list of rooms that players have opened.</summary>
    public sealed record List : LobbyState
    {
        public override string Place => "list";
        public override MatchModeType ModeAfter(MatchModeType last) => MatchModeType.CreateRoom;

        public override void Begin(GameLobby lobby, LobbyState before) => lobby.Talk.Clear();
        public override void Seek(GameLobby lobby, RoomClient client) => client.JoinLobby();
    }

    /// <summary>In a custom room, or a duel.</summary>
    /// <param name="Room">empty: any that is open</param>
    /// <param name="Key">the player opens the room with this key; "0": anybody may enter. Null: the room must exist</param>
    /// <param name="Number">tells one visit to any open room from the next</param>
    /// <param name="IfNone">what the player reads if it doesn't exist</param>
    /// <param name="HasSeen">the player has stopped watching its match, which goes on</param>
    /// <param name="Listed">what the list calls it, if the player has chosen it there and typed its key</param>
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

    /// <summary>In a team room, to which friends may come.</summary>
    /// <param name="IsGuest">the player was invited, and doesn't open the room again if it is gone</param>
    /// <param name="Ended">the number of the search that the player has left. The room may not know it yet</param>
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
            if (before is not (Search or Match)) lobby.Talk.Clear();                   // friends who have played together talk on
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
    /// <param name="Party">null in modes without friends: bots, ladder, practice, tutorial</param>
    public sealed record Search(MatchModeType Mode, Party? Party, long Number) : LobbyState
    {
        public override string Place => "search " + Number;
        public override MatchModeType ModeAfter(MatchModeType last) => Mode;

        /// <summary>The player has called it off too late: others wait for them in the match.</summary>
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

    /// <summary>In a match.</summary>
    /// <param name="Where">the place in which it began; empty: on this machine</param>
    /// <param name="Side">0 or 1; 2 watches</param>
    /// <param name="Number">the number of its search</param>
    /// <param name="Opened">the room, if players have opened it themselves</param>
    public sealed record Match(MatchModeType Mode, string Where, Party? Party, int Side, long Number = 0, OwnRoom? Opened = null) : LobbyState
    {
        const string HasEnded = "你回来时，这场对局已经结束了";

        /// <summary>Returns what a player reads who comes back after the match is over.</summary>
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

    /// <summary>Returns the state that follows an event. Other events change nothing: second presses, late answers.</summary>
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

/// <summary>Something that may change the player's state.</summary>
public abstract record LobbyEvent;

/// <summary>The player has chosen a mode, or accepted an invitation.</summary>
public sealed record Goes(LobbyState Where) : LobbyEvent;

/// <summary>The player goes one step back.</summary>
public sealed record Leaves : LobbyEvent;

/// <summary>The player isn't let in, or can't stay.</summary>
public sealed record IsOff(string Why) : LobbyEvent;

/// <summary>The friends of the room look for a match.</summary>
public sealed record FriendsSearch(Party Party, long Number) : LobbyEvent;
public sealed record NobodySearches : LobbyEvent;

/// <summary>The match doesn't wait for a friend, so all friends look for another one.</summary>
public sealed record GoesElsewhere : LobbyEvent;

/// <param name="Mode">null: that of the search. Another match may have waited for the player</param>
public sealed record Begins(int Side, MatchModeType? Mode = null) : LobbyEvent;

/// <summary>The player has called the search off in the moment in which its match began.</summary>
public sealed record CantStop(LobbyState.Search Search) : LobbyEvent;
public sealed record IsOver(LobbyState Where) : LobbyEvent;
