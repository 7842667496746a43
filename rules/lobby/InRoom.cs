using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>When a player asks for a side. <see cref="SetTeam"/> marks the server's response.</summary>
public enum TeamSelectEntrance { OnJoin, OnEnter, SwitchTeam, SetTeam }

/// <summary>The properties of a room.</summary>
public static class InRoom
{
    // These properties are part of room lists, so their names are short.
    public static readonly Key<MatchModeType> Mode = Key.One<MatchModeType>("C0");
    /// <summary>Release channel of the build.</summary>
    public static readonly Key<int> Channel = Key.Number("C1");
    /// <summary>Access code with six digits; any other value if everybody can enter. Only players in the room see it.</summary>
    public static readonly Key<string> Lock = Key.Text("C2");
    public const int KeyLength = 6;
    const string CodePrefix = "key ";
    /// <summary>Version of the game. Players with different versions never share a match.</summary>
    public static readonly Key<string> Version = Key.Text("C3");
    public static readonly Key<bool> HasBegun = Key.Bit("C4");
    /// <summary>Experience level of a search, from 1 to 4, which brings players of similar experience together.</summary>
    public static readonly Key<int> Level = Key.Number("C5");

    /// <summary>Of a search: its players have missed matches lately, or a friend of theirs has, and they only meet each other.</summary>
    public static readonly Key<bool> IsApart = Key.Flag("isApart");

    public static readonly Key<string> Title = Key.Text("ROOM_NAME");
    public static readonly Key<long> Begun = Key.Time("GAME_START_TIME");
    /// <summary>Purpose of the room, if it isn't for a match.</summary>
    public static readonly Key<string> Kind = Key.Text("ROOM-TYPE");
    public const string OfFriends = "TeamRoom";
    public static readonly Key<int> Seed = Key.Number("seed");
    public static readonly Key<bool> HasBots = Key.Bit("fillai"), AreClones = Key.Bit("isClone");

    /// <summary>
    /// Whether the friends in this room are searching for a match. The leader starts the search; the server adds the players and their leader.
    /// </summary>
    public static readonly Key<bool> IsSearching = Key.Flag("IsStartMatching");
    public static readonly Key<string[]> LineUp = Key.Ids("matchAllPlayerInfo");
    public static readonly Key<string> Leader = Key.Text("leaderUserId");
    /// <summary>Increases with each search, so that a late request for the last search can't end the next one.</summary>
    public static readonly Key<long> SearchNumber = Key.Time("searchNumber");
    /// <summary>Players who have left this search. It also ends for their friends.</summary>
    public static readonly Key<string[]> Stopped = Key.Ids("searchStopped");
    /// <summary>Players for whom the match doesn't wait, because they are searching for another one with their friends.</summary>
    public static readonly Key<string[]> Elsewhere = Key.Ids("searchElsewhere");
    /// <summary>Players who weren't ready for the last match. They can only return when they are invited. Set by the leader.</summary>
    public static readonly Key<string[]> SentOut = Key.Ids("kickPlayers");
    /// <summary>Players who are invited to a room of friends. Any member can invite others, and only the server remembers the list.</summary>
    public static readonly Key<string[]> Invited = Key.Ids("invited");
    public static readonly Key<string>[] Seats = [Key.Text("player1"), Key.Text("player2"), Key.Text("player3")];

    /// <summary>What others see before they enter.</summary>
    public static readonly string[] ShownInList = [Mode.Name, Channel.Name, Title.Name, Lock.Name, Version.Name, Begun.Name, HasBegun.Name];

    /// <summary>
    /// Returns a name for a private room. Nobody can guess it, so the player who opens the room is the first to enter, and leads it.
    /// </summary>
    public static string NewName() => $"{Guid.NewGuid()}";
    public static bool IsHidden(string? room) => Guid.TryParse(room, out _);

    /// <summary>Returns the name of a room with an access code. It contains the code, so only players who know the code find the room.</summary>
    public static string NameBy(string key) => CodePrefix + key;
    public static bool IsNamedByKey(string room) => room.StartsWith(CodePrefix, StringComparison.Ordinal);
    public static bool IsLocked(Properties room) => room.Get(Lock).Length == KeyLength;

    public static Key<int> SideOf(string player) => Key.Number(player + "_team", missing: -1);
}

/// <summary>The properties of a player in a room.</summary>
public static class InPlayer
{
    /// <summary>0 and 1 play against each other.</summary>
    public static readonly Key<int> Side = Key.Number("team"), WantedSide = Key.Number("init_select_team");
    public static readonly Key<TeamSelectEntrance> Entrance = Key.One("select_entrance", missing: TeamSelectEntrance.SetTeam);

    /// <summary>The side of spectators.</summary>
    public const int Watches = 2;

    public static readonly Key<int> Played = Key.Number("total_field"), Rank = Key.Number("qualifying_level"), LadderScore = Key.Number("ladder_score");
    /// <summary>End of the player's suspension, in Unix seconds.</summary>
    public static readonly Key<long> WaitsUntil = Key.Time("waits_until");
    /// <summary>The player's credit: how reliable they are.</summary>
    public static readonly Key<int> Credit = Key.Number("credit_score", missing: 100);

    /// <summary>Why the friends in this room can't search now: a player's account ID, a slash, and the reason. Sent to all members.</summary>
    public static readonly Key<string> Hinders = Key.Text("hinders");

    public static readonly Key<string> Face = Key.Text("avatr_url");

    public static readonly Key<string> SaysChoosing = Key.Text("character_selection_chat_content"), Says = Key.Text("chat_content");

    /// <summary>What the player writes here is said once, to all in the room. It stays no property.</summary>
    public static readonly Key<string>[] Spoken = [Says, SaysChoosing, Hinders];
}
