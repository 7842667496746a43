using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>
/// Why a player's side is set. <see cref="OnJoin"/> and <see cref="OnEnter"/> ask for any free side,
/// <see cref="SwitchTeam"/> for a certain one. <see cref="SetTeam"/> is the server's response.
/// </summary>
public enum TeamSelectEntrance { OnJoin, OnEnter, SwitchTeam, SetTeam }

/// <summary>The properties of a room.</summary>
public static class RoomProperties
{
    // C0 to C4 are sent with every entry of a room list, so their names are short.
    public static readonly PropertyKey<MatchModeType> Mode = PropertyKey.Enumeration<MatchModeType>("C0");
    /// <summary>Release channel of the build.</summary>
    public static readonly PropertyKey<int> Channel = PropertyKey.Number("C1");
    /// <summary>
    /// Access code with six digits; any other value if everybody can enter. Only players in the room see it.
    /// </summary>
    public static readonly PropertyKey<string> AccessCode = PropertyKey.Text("C2");
    public const int AccessCodeLength = 6;
    const string CodePrefix = "key ";
    /// <summary>Version of the game. Players with different versions never share a match.</summary>
    public static readonly PropertyKey<string> Version = PropertyKey.Text("C3");
    public static readonly PropertyKey<bool> HasStarted = PropertyKey.SearchableFlag("C4");
    public static readonly PropertyKey<string> Title = PropertyKey.Text("ROOM_NAME");
    /// <summary>In Unix milliseconds.</summary>
    public static readonly PropertyKey<long> StartTime = PropertyKey.LongNumber("GAME_START_TIME");
    /// <summary>Purpose of the room, if it isn't for a match.</summary>
    public static readonly PropertyKey<string> RoomType = PropertyKey.Text("ROOM-TYPE");
    public const string TeamRoomType = "TeamRoom";
    public static readonly PropertyKey<bool> HasBots = PropertyKey.SearchableFlag("fillai");
    /// <summary>Whether all players of a team play the same hero.</summary>
    public static readonly PropertyKey<bool> AreClones = PropertyKey.SearchableFlag("isClone");

    /// <summary>
    /// Whether the players in this room are searching for a match. The leader starts the search, every member can end
    /// it, and the server sets everything else about it.
    /// </summary>
    public static readonly PropertyKey<bool> IsSearching = PropertyKey.Flag("IsStartMatching");
    /// <summary>The players who search together, or who haven't returned from their match yet.</summary>
    public static readonly PropertyKey<string[]> SearchingPlayers = PropertyKey.IdList("matchAllPlayerInfo");
    public static readonly PropertyKey<string> SearchLeader = PropertyKey.Text("leaderUserId");
    /// <summary>
    /// Increases with each search, so that a delayed request for an earlier search can't end the current one.
    /// </summary>
    public static readonly PropertyKey<long> SearchNumber = PropertyKey.LongNumber("searchNumber");
    /// <summary>
    /// The match that the last search has found. When players return from the match, they write the same value again,
    /// which tells the server that they are back.
    /// </summary>
    public static readonly PropertyKey<string> Match = PropertyKey.Text("match");
    /// <summary>The number of players that the search has found so far, including those in this room.</summary>
    public static readonly PropertyKey<int> FoundPlayers = PropertyKey.Number("found", defaultValue: 1);
    /// <summary>
    /// Experience level of a search, from 1 to 4, which brings players of similar experience together.
    /// </summary>
    public static readonly PropertyKey<int> ExperienceLevel = PropertyKey.Number("C5");
    /// <summary>
    /// Whether players in this room, or friends of theirs, haven't accepted matches lately. If many players are
    /// searching, such players only meet each other.
    /// </summary>
    public static readonly PropertyKey<bool> IsLowPriority = PropertyKey.Flag("isApart");
    /// <summary>
    /// Players who didn't accept the last match that was found. They can only return when they are invited. The leader
    /// sets this list.
    /// </summary>
    public static readonly PropertyKey<string[]> KickedPlayers = PropertyKey.IdList("kickPlayers");
    /// <summary>
    /// Players who are invited to a room of friends. Any member can invite others, and only the server remembers the
    /// list.
    /// </summary>
    public static readonly PropertyKey<string[]> InvitedPlayers = PropertyKey.IdList("invited");
    /// <summary>The account ID of the player in each seat of a room of friends; empty for a free seat.</summary>
    public static readonly PropertyKey<string>[] FriendSeats =
        [PropertyKey.Text("player1"), PropertyKey.Text("player2"), PropertyKey.Text("player3")];

    /// <summary>The properties that players see before they enter the room.</summary>
    public static readonly string[] ListedProperties =
        [Mode.Name, Channel.Name, Title.Name, AccessCode.Name, Version.Name, StartTime.Name, HasStarted.Name];

    /// <summary>
    /// Returns a name for a private room. Nobody can guess it, so the player who opens the room is the first to enter,
    /// and leads it.
    /// </summary>
    public static string CreatePrivateName() => $"{Guid.NewGuid()}";
    public static bool IsPrivateName(string? room) => Guid.TryParse(room, out _);

    /// <summary>
    /// Returns the name of a room with an access code. It contains the code, so only players who know the code find the
    /// room.
    /// </summary>
    public static string GetNameForCode(string accessCode) => CodePrefix + accessCode;
    public static bool IsNameForCode(string room) => room.StartsWith(CodePrefix, StringComparison.Ordinal);
    public static bool IsLocked(Properties room) => room.Get(AccessCode).Length == AccessCodeLength;

    /// <summary>
    /// Returns the property of a search room with the side that matchmaking has chosen for a player; -1 for none. In
    /// custom rooms, <see cref="PlayerProperties.Side"/> counts.
    /// </summary>
    public static PropertyKey<int> GetSideKey(string playerId) =>
        PropertyKey.Number(playerId + "_team", defaultValue: -1);

    /// <summary>Returns whether a player hasn't returned from the match that this team room has found.</summary>
    public static bool IsPlaying(Properties room, string playerId) =>
        room.Get(Match) != "" && room.Get(SearchingPlayers).Contains(playerId);
}

/// <summary>The properties of a player in a room.</summary>
public static class PlayerProperties
{
    /// <summary>The player's side. Sides 0 and 1 play against each other.</summary>
    public static readonly PropertyKey<int> Side = PropertyKey.Number("team");

    /// <summary>The side for which the player asks.</summary>
    public static readonly PropertyKey<int> RequestedSide = PropertyKey.Number("init_select_team");
    public static readonly PropertyKey<TeamSelectEntrance> Entrance =
        PropertyKey.Enumeration("select_entrance", defaultValue: TeamSelectEntrance.SetTeam);

    /// <summary>The side of spectators.</summary>
    public const int SpectatorSide = 2;

    public static readonly PropertyKey<string> AvatarUrl = PropertyKey.Text("avatr_url");

    /// <summary>A message to all players in the room. It doesn't become a property.</summary>
    public static readonly PropertyKey<string> ChatText = PropertyKey.Text("chat_content");

    /// <summary>
    /// The server's message why a search has ended: a player's account ID, a slash, and one of the
    /// <see cref="SearchObstacles"/>.
    /// </summary>
    public static readonly PropertyKey<string> SearchObstacle = PropertyKey.Text("hinders");
}

/// <summary>Why a search ends without a match.</summary>
public static class SearchObstacles
{
    /// <summary>The player has cancelled the search, or left the room.</summary>
    public const string HasLeft = "left";

    /// <summary>The player has started a search on another device.</summary>
    public const string SearchesElsewhere = "elsewhere";

    /// <summary>The player is in a match on another device.</summary>
    public const string PlaysElsewhere = "plays";

    /// <summary>The player's suspension hasn't ended. A slash and the remaining seconds follow.</summary>
    public const string IsSuspended = "wait";

    /// <summary>The player's credit score is too low for the mode.</summary>
    public const string HasLittleCredit = "credit";

    /// <summary>The player lacks something else that the mode requires, such as heroes or tickets.</summary>
    public const string IsNotReady = "requirements";
}
