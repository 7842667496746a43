using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The player's current activity, such as searching for a match. <see cref="LobbyFacts.GetState"/> computes it.
/// </summary>
public abstract record LobbyState
{
    /// <summary>Identifies the state. Another state of the same type has another key.</summary>
    [JsonIgnore] public virtual string Key => "";

    /// <summary>Returns the mode of this state; if it has none, the mode of the last state.</summary>
    public virtual MatchModeType GetMode(MatchModeType lastMode) => lastMode;

    /// <summary>The player is on the home screen.</summary>
    /// <param name="Why">the message that explains why the player is on the home screen; empty for none</param>
    public sealed record Home(string Why = "") : LobbyPlace;

    /// <summary>The player sees the list of custom rooms.</summary>
    public sealed record List : LobbyPlace
    {
        public override string Key => "list";
        public override MatchModeType GetMode(MatchModeType lastMode) => MatchModeType.CreateRoom;
        public override void FindRoom(RoomClient client) => client.JoinLobby();
    }

    /// <summary>The player is in a custom room or a duel.</summary>
    /// <param name="Room">the name of the room; empty for any open room</param>
    /// <param name="RoomKey">
    /// the key of the room to create, or "0" for a public one; null to enter an existing room
    /// </param>
    /// <param name="IfNone">the message if the room doesn't exist</param>
    /// <param name="Listed">
    /// the room that the player has chosen in the list before typing its key; null for none
    /// </param>
    public sealed record CustomRoom(MatchModeType Mode, string Room = "", string? RoomKey = null,
        string IfNone = "该房间已解散", string? Listed = null) : LobbyPlace
    {
        /// <summary>
        /// Makes each choice of a room different from the last one, because the player leaves a room before they enter
        /// it again.
        /// </summary>
        public long Number { get; init; } = DateTimeUtil.GetTimestamp();

        public override string Key => $"own {Mode} {Room} {Number}";
        public override LobbyPlace GetPrevious() => Mode == MatchModeType.CreateRoom ? new List() : new Home();
        public override MatchModeType GetMode(MatchModeType lastMode) => Mode;

        public override string GetRoomName() => Room;
        public override bool CanRequestNewRoom(JoinFailure reason) =>
            base.CanRequestNewRoom(reason) && (RoomKey != null || Room == "");
        public override string? GetRefusalMessage(JoinFailure code) =>
            code == JoinFailure.GameDoesNotExist ? IfNone : null;
        public override void FindRoom(RoomClient client) => CustomRooms.FindRoom(client, this);
    }

    /// <summary>
    /// The player is in a team room, which friends can enter. In modes without team rooms, players have such a room
    /// only to search for a match.
    /// </summary>
    /// <param name="IsGuest">
    /// whether the player was invited. If the room has closed, guests don't create it again
    /// </param>
    /// <param name="Unready">
    /// what the leader's client must do after a match that players didn't confirm: remove these friends from the room
    /// or, if the list is empty, start another search as soon as all friends have returned. Null for nothing
    /// </param>
    public sealed record Team(MatchModeType Mode, string Room, bool IsGuest = false, string[]? Unready = null)
        : LobbyPlace
    {
        const string KeyPrefix = "team ";

        [JsonIgnore] public bool HasTeamRoom => MatchMode.Of(Mode).HasTeamRoom;

        /// <summary>Returns whether this key of a place belongs to a team room.</summary>
        public static bool IsKey(string key) => key.StartsWith(KeyPrefix, StringComparison.Ordinal);

        public override string Key => KeyPrefix + Room;
        public override MatchModeType GetMode(MatchModeType lastMode) => Mode;

        public override string GetRoomName() => Room;
        public override bool CanRequestNewRoom(JoinFailure reason) =>
            base.CanRequestNewRoom(reason) && !IsGuest && HasTeamRoom;
        public override string? GetRefusalMessage(JoinFailure code) => code switch
        {
            JoinFailure.GameDoesNotExist when !HasTeamRoom => SearchProgress.ExpiredMessage,
            JoinFailure.GameClosed => "请好友重新邀请你，就能进这个房间",
            _ => null
        };

        public override void FindRoom(RoomClient client)
        {
            if (IsGuest) client.JoinRoom(Room);
            else client.JoinOrCreateRoom(Room, TeamRoom.CreateOptions(Mode));
        }
    }

    /// <summary>
    /// The player searches for a match. They wait in their team room or, in modes without one, on the home screen.
    /// </summary>
    public sealed record Search(RoomActivity Activity) : LobbyState
    {
        public MatchModeType Mode => Activity.Mode;
        public bool HasTeamRoom => MatchMode.Of(Mode).HasTeamRoom;

        public override string Key => Activity.Room;
        public override MatchModeType GetMode(MatchModeType lastMode) => Mode;
    }

    /// <summary>The player is in a match, or the client is opening it.</summary>
    public sealed record Match(RoomActivity Activity) : LobbyState
    {
        public MatchModeType Mode => Activity.Mode;

        public override string Key => Activity.Match;
        public override MatchModeType GetMode(MatchModeType lastMode) => Mode;

        /// <summary>Returns the message for players who return after their match has ended.</summary>
        public static string GetEndMessage(string serverMessage) => serverMessage switch
        {
            EnterMatch.OutdatedMatchMessage => "服务器更新了，这场对局提前结束，不计入成绩",
            EnterMatch.JoinedOtherMatchMessage => "你在另一台设备上开始了新对局，这一场没有你也在继续",
            _ => "你回来时，这场对局已经结束了"
        };
    }
}

/// <summary>
/// A place that players choose: the home screen, the list of rooms, or a room. <see cref="RoomNavigator"/> brings them
/// there. The place is saved on the device.
/// </summary>
[JsonDerivedType(typeof(Home), "home"), JsonDerivedType(typeof(List), "list")]
[JsonDerivedType(typeof(CustomRoom), "own"), JsonDerivedType(typeof(Team), "team")]
public abstract record LobbyPlace : LobbyState
{
    /// <summary>Returns the place to which the player goes back from this one.</summary>
    public virtual LobbyPlace GetPrevious() => new Home();

    /// <summary>Returns the name of the room; empty if the server chooses one.</summary>
    public virtual string GetRoomName() => "";

    /// <summary>Returns whether the client may request a new room if it can't return to the old one.</summary>
    public virtual bool CanRequestNewRoom(JoinFailure reason) => reason == JoinFailure.GameDoesNotExist;

    /// <summary>Returns the message for players who can't enter the room; null for the default message.</summary>
    public virtual string? GetRefusalMessage(JoinFailure code) => null;

    /// <summary>Requests the room of this place.</summary>
    public virtual void FindRoom(RoomClient client) { }
}
