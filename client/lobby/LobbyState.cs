using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The player's current activity, such as a search. Each state belongs to a room, which <see cref="RoomNavigator"/>
/// enters. The state survives a lost connection and a restart of the client. <see cref="GetNext"/> defines the
/// transitions. <see cref="Begin"/> and <see cref="End"/> define what happens at a transition.
/// </summary>
[JsonDerivedType(typeof(Home), "home"), JsonDerivedType(typeof(List), "list"),
    JsonDerivedType(typeof(CustomRoom), "own")]
[JsonDerivedType(typeof(Team), "team"), JsonDerivedType(typeof(Search), "search"),
    JsonDerivedType(typeof(Match), "match")]
public abstract record LobbyState
{
    /// <summary>Identifies the room that belongs to this state; empty for none.</summary>
    [JsonIgnore] public virtual string DestinationKey => "";

    /// <summary>Returns the mode of this state; if it has none, the mode of the last state.</summary>
    public virtual MatchModeType GetNextMode(MatchModeType last) => last;

    /// <summary>Returns the name of the room; empty if the server chooses one.</summary>
    public virtual string RoomByName() => "";

    /// <summary>Returns whether the client may request a new room if it can't return to the old one.</summary>
    public virtual bool CanSearchAgain(JoinFailure reason) => reason == JoinFailure.GameDoesNotExist;

    /// <summary>Returns the message for players who can't enter the room; null for the default message.</summary>
    /// <param name="wasAway">whether the client has been offline for some time</param>
    public virtual string? GetRefusalMessage(JoinFailure code, bool wasAway) => null;

    /// <summary>Called when this state begins.</summary>
    public virtual void Begin(GameLobby lobby, LobbyState before) { }

    /// <summary>Called when another state replaces this one.</summary>
    public virtual void End(GameLobby lobby, LobbyState next) { }

    /// <summary>Requests the room of this state.</summary>
    public virtual void FindRoom(GameLobby lobby, RoomClient client) { }

    /// <summary>Called when the player has entered the room.</summary>
    public virtual void OnJoined(GameLobby lobby, Online.Room room) { }

    /// <summary>Called when the room has changed.</summary>
    public virtual void OnRoomChanged(GameLobby lobby, Online.Room room) { }

    /// <summary>The player is on the home screen.</summary>
    /// <param name="Why">the message that explains why the player is on the home screen; empty for none</param>
    public sealed record Home(string Why = "") : LobbyState
    {
        public override void Begin(GameLobby lobby, LobbyState before)
        {
            lobby.Chat.Clear();
            lobby.Team.Forget();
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
    /// <param name="Room">the name of the room; empty for any open room</param>
    /// <param name="Key">the key of the room to create, or "0" for a public one; null to enter an existing room</param>
    /// <param name="Number">makes each request for any open room different from the last one</param>
    /// <param name="IfNone">the message if the room doesn't exist</param>
    /// <param name="Listed">
    /// the room that the player has chosen in the list before typing its key; null for none
    /// </param>
    public sealed record CustomRoom(MatchModeType Mode, string Room = "", string? Key = null, long Number = 0,
        string IfNone = "该房间已解散", string? Listed = null) : LobbyState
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
    /// whether the player was invited. If the room has closed, guests don't create it again
    /// </param>
    /// <param name="SearchesAgain">
    /// whether the leader starts another search as soon as all friends have returned. This happens if the last match
    /// was called off because other players didn't confirm it
    /// </param>
    public sealed record Team(MatchModeType Mode, string Room, bool IsGuest = false,
        bool SearchesAgain = false) : LobbyState
    {
        public static string KeyOf(string room) => "team " + room;

        public override string DestinationKey => KeyOf(Room);
        public override MatchModeType GetNextMode(MatchModeType last) => Mode;

        public override string RoomByName() => Room;
        public override bool CanSearchAgain(JoinFailure reason) => base.CanSearchAgain(reason) && !IsGuest;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (before.DestinationKey == DestinationKey) return;
            lobby.Team.Open();
            lobby.Chat.Clear();
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is not Team) lobby.Team.PendingInvitee = null;
            if (next is not Team || next.DestinationKey != DestinationKey) lobby.Team.CancelInvitation();
        }

        public override void FindRoom(GameLobby lobby, RoomClient client)
        {
            if (IsGuest) client.JoinRoom(Room);
            else client.JoinOrCreateRoom(Room, TeamRoom.CreateOptions(Mode));
        }

        public override void OnJoined(GameLobby lobby, Online.Room room) => lobby.Team.OnJoined(room);
        public override void OnRoomChanged(GameLobby lobby, Online.Room room) => lobby.Team.OnRoomChanged(room, this);
    }

    /// <summary>The player searches for a match, and waits in their team room.</summary>
    public sealed record Search(RoomActivity Activity) : LobbyState
    {
        [JsonIgnore] public MatchModeType Mode => Activity.Mode;

        /// <summary>Whether the mode has a team room. Otherwise, players search from the home screen.</summary>
        [JsonIgnore] public bool HasTeamRoom => MatchMode.Of(Mode).HasTeamRoom;

        public override string DestinationKey => Team.KeyOf(Activity.Room);
        public override MatchModeType GetNextMode(MatchModeType last) => Mode;
        public override string RoomByName() => Activity.Room;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (before is Search) return;
            lobby.Search = new(lobby);
            GUISoundManager.Instance?.PlayEnterMatchingStageSound();
            if (HasTeamRoom)
                _ = Cloud.RunAndLogErrors(() => TapDataStorage.Instance.SetMatchingForm(Activity.Room,
                    Activity.IsTeam, string.Join('&', Activity.Players), (int)Mode));
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is not (Search or Match)) lobby.Search = null;
        }

        public override void FindRoom(GameLobby lobby, RoomClient client) =>
            client.JoinOrCreateRoom(Activity.Room, TeamRoom.CreateOptions(Mode));
        public override void OnRoomChanged(GameLobby lobby, Online.Room room) =>
            lobby.Search!.OnRoomChanged(room, this);
    }

    /// <summary>The player is in a match.</summary>
    /// <param name="Where">
    /// the <see cref="DestinationKey"/> of the room in which the player stays; empty if the match needs no room
    /// </param>
    /// <param name="Room">the name by which the server knows the match; empty if it runs on this device</param>
    /// <param name="Activity">the activity of the team room; null unless a search has found the match</param>
    /// <param name="Side">0 or 1 for a team, 2 for spectators</param>
    /// <param name="Opened">the custom room in which the match started; null for other matches</param>
    public sealed record Match(MatchModeType Mode, string Where, string Room = "", RoomActivity? Activity = null,
        int Side = 0, CustomRoom? Opened = null) : LobbyState
    {
        const string EndedMessage = "你回来时，这场对局已经结束了";

        /// <summary>Returns the match that the search of a team room has found.</summary>
        public static Match Of(RoomActivity activity) =>
            new(activity.Mode, Team.KeyOf(activity.Room), activity.Match, activity);

        /// <summary>Returns the message for players who return after their match has ended.</summary>
        public static string GetEndMessage(string message) => message switch
        {
            EnterMatch.OutdatedMatchMessage => "服务器更新了，这场对局提前结束，不计入成绩",
            EnterMatch.JoinedOtherMatchMessage => "你在另一台设备上开始了新对局，这一场没有你也在继续",
            _ => EndedMessage
        };

        public override string DestinationKey => Where;
        public override MatchModeType GetNextMode(MatchModeType last) => Mode;
        public override string RoomByName() => Activity?.Room ?? "";

        public override bool CanSearchAgain(JoinFailure reason) =>
            reason is JoinFailure.GameDoesNotExist or JoinFailure.GameClosed;

        public override void Begin(GameLobby lobby, LobbyState before)
        {
            if (Room == "") lobby.MatchEntry.StartPractice(this);
        }

        public override void End(GameLobby lobby, LobbyState next)
        {
            if (next is Match) return;
            lobby.Search = null;
            lobby.MatchEntry.AllowReentry();
        }

        public override void FindRoom(GameLobby lobby, RoomClient client)
        {
            if (Activity != null) client.JoinOrCreateRoom(Activity.Room, TeamRoom.CreateOptions(Mode));
            else if (!lobby.ContinueWithoutRoom()) lobby.Handle(new Rejected(EndedMessage));
        }

        public override void OnRoomChanged(GameLobby lobby, Online.Room room) => lobby.MatchEntry.Enter(room, this);
    }

    /// <summary>
    /// Returns the state after an event. Events that don't fit the current state, such as a second tap or a late
    /// response, change nothing.
    /// </summary>
    public LobbyState GetNext(LobbyEvent lobbyEvent, string accountId) => (this, lobbyEvent) switch
    {
        (Home, PlaceChosen(var destination)) => destination,
        (List, PlaceChosen(CustomRoom room)) => room,
        (List or CustomRoom or Team, PlaceChosen(Team { IsGuest: true } teamRoom)) => teamRoom,

        (CustomRoom { Mode: MatchModeType.CreateRoom }, WentBack) => new List(),
        (List or CustomRoom or Team, WentBack) => new Home(),
        (Search { HasTeamRoom: true } search, WentBack or SearchStopped) =>
            new Team(search.Mode, search.Activity.Room),
        (Search, WentBack or SearchStopped) => new Home(),

        (Team or Search, SearchStarted(var activity)) when !activity.Players.Contains(accountId) =>
            new Home("该房间已开始匹配"),
        (Team or Search, SearchStarted(var activity)) => new Search(activity),

        (Match, MatchStarted) => this,
        (_, MatchStarted(var match)) => match,
        (Match, MatchLeft(var destination)) => destination,

        (Home or List, Rejected) => this,
        (CustomRoom { Mode: MatchModeType.CreateRoom }, Rejected) => new List(),
        (_, Rejected(var reason)) => new Home(reason),
        _ => this
    };
}

/// <summary>An event that may change the player's state.</summary>
public abstract record LobbyEvent;

/// <summary>The player has chosen a mode or a room, or has accepted an invitation.</summary>
public sealed record PlaceChosen(LobbyState Destination) : LobbyEvent;

/// <summary>The player leaves a page, a room or a search.</summary>
public sealed record WentBack : LobbyEvent;

/// <summary>The player can't enter a room or a match, or can't stay there.</summary>
public sealed record Rejected(string Message) : LobbyEvent;

/// <summary>The player's team room has started a search.</summary>
public sealed record SearchStarted(RoomActivity Activity) : LobbyEvent;
public sealed record SearchStopped : LobbyEvent;

public sealed record MatchStarted(LobbyState.Match Match) : LobbyEvent;
public sealed record MatchLeft(LobbyState Destination) : LobbyEvent;
