using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Players who search together.</summary>
/// <param name="Room">the team room, to which they return after the match</param>
/// <param name="All">the IDs of all accounts, including the leader's</param>
public sealed record Party(string Room, string[] All, string Leader)
{
    [JsonIgnore] public bool IsTeam => All.Length > 1;
}

/// <summary>
/// The player's current activity, such as a search. It determines in which room they should be, and the
/// <see cref="RoomNavigator"/> brings them there. It survives a lost connection and a restart of the client.
/// <see cref="GetNext"/> defines the transitions, and each state what happens when it begins and ends.
/// </summary>
[JsonDerivedType(typeof(Home), "home"), JsonDerivedType(typeof(List), "list"),
    JsonDerivedType(typeof(CustomRoom), "own")]
[JsonDerivedType(typeof(Team), "team"), JsonDerivedType(typeof(Search), "search"),
    JsonDerivedType(typeof(Match), "match")]
public abstract record LobbyState
{
    /// <summary>Identifies the room in which the player should be; empty for none.</summary>
    [JsonIgnore] public virtual string DestinationKey => "";

    /// <summary>Returns the mode of this state, or the last one.</summary>
    public virtual MatchModeType GetNextMode(MatchModeType last) => last;

    /// <summary>Returns the name of the room; empty if the server chooses one.</summary>
    public virtual string RoomByName() => "";

    /// <summary>Returns whether the client may request a new room if it can't return to the old one.</summary>
    public virtual bool CanSearchAgain(JoinFailure reason) => reason == JoinFailure.GameDoesNotExist;

    /// <summary>Returns the message for players who aren't admitted; null for the default message.</summary>
    /// <param name="wasAway">whether the client was offline for long</param>
    public virtual string? GetRefusalMessage(JoinFailure code, bool wasAway) => null;

    /// <summary>Called when this state replaces <paramref name="before"/>.</summary>
    public virtual void Begin(GameLobby lobby, LobbyState before) { }

    /// <summary>Called when <paramref name="next"/> replaces this state.</summary>
    public virtual void End(GameLobby lobby, LobbyState next) { }

    /// <summary>Requests the room of this state.</summary>
    public virtual void FindRoom(GameLobby lobby, RoomClient client) { }

    /// <summary>Called when the player has entered the room.</summary>
    public virtual void OnJoined(GameLobby lobby, Online.Room room) { }

    /// <summary>Called when the room has changed.</summary>
    public virtual void OnRoomChanged(GameLobby lobby, Online.Room room) { }

    /// <param name="Why">the message if the player was sent home</param>
    public sealed record Home(string Why = "") : LobbyState
    {
        public override void Begin(GameLobby lobby, LobbyState before)
        {
            lobby.Chat.Clear();
            lobby.Team.Forget();  // the next room mustn't wait for friends from the last one
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is not Team) lobby.Team.PendingInvitee = null;
        }
    }

    /// <summary>The player sees the list of custom rooms.</summary>
    public sealed record List : LobbyState
    {
        public override string DestinationKey => "list";
        public override MatchModeType GetNextMode(MatchModeType last) => MatchModeType.CreateRoom;

        public override void Begin(GameLobby lobby, LobbyState before) => lobby.Chat.Clear();
        public override void FindRoom(GameLobby lobby, RoomClient client) => client.JoinLobby();
    }

    /// <summary>The player is in a custom room or a duel.</summary>
    /// <param name="Room">empty for any open room</param>
    /// <param name="Key">creates the room with this key, or "0" for a public room; null if the room must exist</param>
    /// <param name="Number">distinguishes repeated requests for any open room</param>
    /// <param name="IfNone">the message if the room doesn't exist</param>
    /// <param name="HasSeen">whether the player has stopped watching the room's match, which continues</param>
    /// <param name="Listed">the room's name in the list, if the player has chosen it there and typed its key</param>
    public sealed record CustomRoom(MatchModeType Mode, string Room = "", string? Key = null, long Number = 0,
        string IfNone = "该房间已解散", bool HasSeen = false,
        string? Listed = null) : LobbyState
    {
        public override string DestinationKey => $"own {Mode} {Room}{Number}";
        public override MatchModeType GetNextMode(MatchModeType last) => Mode;

        public override string RoomByName() => Room;
        public override bool CanSearchAgain(JoinFailure reason) =>
            base.CanSearchAgain(reason) && (Key != null || Room == "");
        public override string? GetRefusalMessage(JoinFailure code, bool wasAway) =>
            code == JoinFailure.GameDoesNotExist ? IfNone : null;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (before.DestinationKey != DestinationKey) lobby.Chat.Clear();
        }

        public override void FindRoom(GameLobby lobby, RoomClient client) => CustomRooms.FindRoom(client, this);
        public override void OnJoined(GameLobby lobby, Online.Room room) => lobby.Rooms.OnJoined(room);
        public override void OnRoomChanged(GameLobby lobby, Online.Room room) => lobby.Rooms.OnRoomChanged(room);
    }

    /// <summary>The player is in a team room, which friends can enter.</summary>
    /// <param name="IsGuest">
    /// whether the player was invited. Guests don't create the room again if it has closed
    /// </param>
    /// <param name="Ended">
    /// the number of the search that the player has just left, because the room may not know that yet; 0 for none
    /// </param>
    public sealed record Team(MatchModeType Mode, string Room, bool IsGuest = false, long Ended = 0) : LobbyState
    {
        public override string DestinationKey => "team " + Room;
        public override MatchModeType GetNextMode(MatchModeType last) => Mode;

        public override string RoomByName() => Room;
        public override bool CanSearchAgain(JoinFailure reason) => base.CanSearchAgain(reason) && !IsGuest;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (before.DestinationKey == DestinationKey) return;
            lobby.Team.Open();
            // Friends who have played together keep their chat.
            if (before is not (Search or Match)) lobby.Chat.Clear();
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is not Team) lobby.Team.PendingInvitee = null;
            if (next.DestinationKey != DestinationKey) lobby.Team.CancelInvitation();
        }

        public override void FindRoom(GameLobby lobby, RoomClient client)
        {
            if (IsGuest) client.JoinRoom(Room);
            else client.JoinOrCreateRoom(Room, lobby.Team.Options(Mode));
        }

        public override void OnJoined(GameLobby lobby, Online.Room room) => lobby.Team.OnJoined(room);
        public override void OnRoomChanged(GameLobby lobby, Online.Room room) => lobby.Team.OnRoomChanged(room, this);
    }

    /// <summary>The player searches for a match.</summary>
    /// <param name="Party">null in modes without a team room</param>
    public sealed record Search(MatchModeType Mode, Party? Party, long Number) : LobbyState
    {
        public override string DestinationKey => "search " + Number;
        public override MatchModeType GetNextMode(MatchModeType last) => Mode;

        /// <summary>Whether the player has cancelled too late, and others already wait for them in the match.</summary>
        public bool IsCalledOff { get; init; }

        public override bool CanSearchAgain(JoinFailure reason) => !IsCalledOff;

        public override string? GetRefusalMessage(JoinFailure code, bool wasAway) => code switch
        {
            _ when IsCalledOff => "",
            JoinFailure.GameClosed => wasAway ? "你离开太久，匹配已取消" : "有好友离开了，匹配已取消",
            JoinFailure.InvalidOperation => ModeAccess.GetSearchObstacle(Mode),
            _ => null
        };

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            lobby.Search = new(lobby, this, waited: lobby.Search?.Waited ?? 0);
            if (before is not Search) GUISoundManager.Instance?.PlayEnterMatchingStageSound();
            if (before is Team && Party is { } party)
                _ = Cloud.RunAndLogErrors(() => TapDataStorage.Instance.SetMatchingForm(party.Room, party.IsTeam,
                    string.Join('&', party.All), (int)Mode));
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is Team && Party is { } party)
                lobby.Team.SetPreviousRoom(lobby.Navigator.Here?.Room ?? "", party.All, []);
            if (next is Home or Team) lobby.CancelledSearch = this;
            if (next is not (Search or Match)) lobby.Search = null;
        }

        public override void FindRoom(GameLobby lobby, RoomClient client) => SearchProgress.FindMatch(client, this);
        public override void OnJoined(GameLobby lobby, Online.Room room) => SearchProgress.OnJoined(lobby, room);
        public override void OnRoomChanged(GameLobby lobby, Online.Room room) => lobby.Search!.OnRoomChanged(room);
    }

    /// <summary>The player is in a match.</summary>
    /// <param name="Where">
    /// the <see cref="DestinationKey"/> of the room in which it started; empty if it needs no room
    /// </param>
    /// <param name="Side">0 or 1 for a team, 2 for spectators</param>
    /// <param name="Number">the number of the search that has led here</param>
    /// <param name="Opened">the custom room in which it started; null for other matches</param>
    public sealed record Match(MatchModeType Mode, string Where, Party? Party, int Side, long Number = 0,
        CustomRoom? Opened = null) : LobbyState
    {
        const string EndedMessage = "你回来时，这场对局已经结束了";

        /// <summary>Returns the message for players who return after their match has ended.</summary>
        public static string GetEndMessage(string message) => message switch
        {
            EnterMatch.OutdatedMatchMessage => "服务器更新了，这场对局提前结束，不计入成绩",
            EnterMatch.JoinedOtherMatchMessage => "你在另一台设备上开始了新对局，这一场没有你也在继续",
            _ => EndedMessage
        };

        public override string DestinationKey => Where;
        public override MatchModeType GetNextMode(MatchModeType last) => Mode;

        public override bool CanSearchAgain(JoinFailure reason) =>
            reason is JoinFailure.GameDoesNotExist or JoinFailure.GameClosed;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (Where == "" && before is not Match) lobby.MatchEntry.StartPractice(this);
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is Match) return;
            lobby.Search = null;
            lobby.MatchEntry.AllowReentry();
        }

        public override void FindRoom(GameLobby lobby, RoomClient client)
        {
            if (!lobby.ContinueWithoutRoom()) lobby.Handle(new Rejected(EndedMessage));
        }

        public override void OnRoomChanged(GameLobby lobby, Online.Room room) => lobby.MatchEntry.Enter(room, this);
    }

    /// <summary>
    /// Returns the state after an event. Events that don't fit the current state, such as a second tap or a late
    /// response, change nothing.
    /// </summary>
    public LobbyState GetNext(LobbyEvent happened, string accountId) => (this, happened) switch
    {
        (Home, PlaceChosen(var where)) => where,
        (List, PlaceChosen(CustomRoom room)) => room,
        (List or CustomRoom or Team, PlaceChosen(Team { IsGuest: true } friends)) => friends,

        (CustomRoom { Mode: MatchModeType.CreateRoom }, WentBack) => new List(),
        (List or CustomRoom or Team, WentBack) => new Home(),
        (Search { Party: { } party } search, WentBack or Rejected) =>
            new Team(search.Mode, party.Room, Ended: search.Number),
        (Search, WentBack) => new Home(),
        (Home or Team, CancelledTooLate(var search)) => search with { IsCalledOff = true },

        (Team { Ended: var old } team, PartySearchStarted(var party, var number)) when number > old || old == 0 =>
            party.All.Contains(accountId) ? new Search(team.Mode, party, number) : new Home("该房间已开始匹配"),
        (Team team, PartySearchStopped) => team with { Ended = 0 },
        (Search search, SearchRoomChanged) => search with { Number = search.Number + 1 },

        (CustomRoom { HasSeen: false } room, MatchStarted(var side, _)) =>
            new Match(room.Mode, room.DestinationKey, null, side, Opened: room),
        (Search search, MatchStarted(var side, var mode)) =>
            new Match(mode ?? search.Mode, search.DestinationKey, search.Party, side, search.Number),
        (Match, MatchLeft(var where)) => where,

        (Home or List, Rejected) => this,
        (CustomRoom { Mode: MatchModeType.CreateRoom }, Rejected) => new List(),
        (_, Rejected(var reason)) => new Home(reason),
        _ => this
    };
}

/// <summary>An event that may change the player's state.</summary>
public abstract record LobbyEvent;

/// <summary>The player has chosen a mode, or accepted an invitation.</summary>
public sealed record PlaceChosen(LobbyState Where) : LobbyEvent;

/// <summary>The player goes one step back.</summary>
public sealed record WentBack : LobbyEvent;

/// <summary>The player can't enter or can't stay.</summary>
public sealed record Rejected(string Message) : LobbyEvent;

/// <summary>The team has started a search.</summary>
public sealed record PartySearchStarted(Party Party, long Number) : LobbyEvent;
public sealed record PartySearchStopped : LobbyEvent;

/// <summary>
/// The search room has sent the player and their friends on to another room, for example because a friend is offline.
/// </summary>
public sealed record SearchRoomChanged : LobbyEvent;

/// <param name="Mode">
/// null for the mode of the search. It differs if an earlier match still waits for the player
/// </param>
public sealed record MatchStarted(int Side, MatchModeType? Mode = null) : LobbyEvent;

/// <summary>The player has cancelled the search just as its match started.</summary>
public sealed record CancelledTooLate(LobbyState.Search Search) : LobbyEvent;
public sealed record MatchLeft(LobbyState Where) : LobbyEvent;
