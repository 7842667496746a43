using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>Where a wish for a side comes from; <see cref="SetTeam"/>: it has its answer.</summary>
public enum TeamSelectEntrance { OnJoin, OnEnter, SwitchTeam, SetTeam }

/// <summary>What a room says of itself.</summary>
public static class InRoom
{
    // By these rooms are listed, so their names are short.
    public static readonly Key<MatchModeType> Mode = Key.One<MatchModeType>("C0");
    /// <summary>Of the build.</summary>
    public static readonly Key<int> Channel = Key.Number("C1");
    /// <summary>Six digits; anything else: all may enter. Only who is inside sees them.</summary>
    public static readonly Key<string> Lock = Key.Text("C2");
    public const int KeyLength = 6;
    const string Locked = "key ";
    /// <summary>Of the game: players of different ones never share a match.</summary>
    public static readonly Key<string> Version = Key.Text("C3");
    public static readonly Key<bool> HasBegun = Key.Bit("C4");
    /// <summary>From 1 to 4, of a search: players of like experience meet.</summary>
    public static readonly Key<int> Level = Key.Number("C5");

    public static readonly Key<string> Title = Key.Text("ROOM_NAME");
    public static readonly Key<long> Begun = Key.Time("GAME_START_TIME");
    /// <summary>What it is for, if it isn't for a match.</summary>
    public static readonly Key<string> Kind = Key.Text("ROOM-TYPE");
    public const string OfFriends = "TeamRoom";
    public static readonly Key<int> Seed = Key.Number("seed");
    public static readonly Key<bool> HasBots = Key.Bit("fillai"), AreClones = Key.Bit("isClone");

    /// <summary>The friends of this room look for a match: who they are, and who leads them. The leader says that they do, the room the rest.</summary>
    public static readonly Key<bool> IsSearching = Key.Flag("IsStartMatching");
    public static readonly Key<string[]> LineUp = Key.Ids("matchAllPlayerInfo");
    public static readonly Key<string> Leader = Key.Text("leaderUserId");
    /// <summary>It grows with each search: nobody ends the next one for the last.</summary>
    public static readonly Key<long> SearchNumber = Key.Time("searchNumber");
    /// <summary>Who has left this search: it is over for his friends.</summary>
    public static readonly Key<string[]> Stopped = Key.Ids("searchStopped");
    /// <summary>The match of this room doesn't wait for somebody, who looks for another one with his friends.</summary>
    public static readonly Key<string[]> Elsewhere = Key.Ids("searchElsewhere");
    /// <summary>They weren't ready for the last match, and may only come back when they are called. Who leads the room says it.</summary>
    public static readonly Key<string[]> SentOut = Key.Ids("kickPlayers");
    /// <summary>Who is called into a room of friends: anybody in it says so, and the room alone remembers it.</summary>
    public static readonly Key<string[]> Invited = Key.Ids("invited");
    public static readonly Key<string>[] Seats = [Key.Text("player1"), Key.Text("player2"), Key.Text("player3")];

    /// <summary>People on each side.</summary>
    public static readonly Key<int>[] OnSide = [Key.Number("playerCountTeamA"), Key.Number("playerCountTeamB")];

    /// <summary>What others see before they enter.</summary>
    public static readonly string[] ShownInList = [Mode.Name, Channel.Name, Title.Name, Lock.Name, Version.Name, Begun.Name, HasBegun.Name];

    /// <summary>
    /// Of a room that isn't open to all. Nobody can guess it, so nobody is there before its player: whoever opens a room leads it.
    /// </summary>
    public static string NewName() => $"{Guid.NewGuid()}";
    public static bool IsHidden(string? room) => Guid.TryParse(room, out _);

    /// <summary>A room with a key is called after it: whoever has the key finds it, and nobody else.</summary>
    public static string NameBy(string key) => Locked + key;
    public static bool IsNamedByKey(string room) => room.StartsWith(Locked, StringComparison.Ordinal);
    public static bool IsLocked(Properties room) => room.Get(Lock).Length == KeyLength;

    public static Key<int> SideOf(string player) => Key.Number(player + "_team", missing: -1);
    public static Key<int> HeroOf(string player) => Key.Number("bp-" + player, missing: -1);
}

/// <summary>What somebody in a room says of himself, or is told.</summary>
public static class InPlayer
{
    /// <summary>What he says with his other changes; "-1": nothing.</summary>
    public static readonly Key<string> Message = Key.Text("callbackMethod");

    /// <summary>0 and 1 play against each other.</summary>
    public static readonly Key<int> Side = Key.Number("team"), WantedSide = Key.Number("init_select_team");
    public static readonly Key<TeamSelectEntrance> Entrance = Key.One("select_entrance", missing: TeamSelectEntrance.SetTeam);

    /// <summary>The side of who only looks on.</summary>
    public const int Watches = 2;

    public static readonly Key<int> Played = Key.Number("total_field"), Rank = Key.Number("qualifying_level"), LadderScore = Key.Number("ladder_score");
    /// <summary>He is suspended until then, in Unix seconds; and how reliable he is.</summary>
    public static readonly Key<long> WaitsUntil = Key.Time("waits_until");
    public static readonly Key<int> Credit = Key.Number("credit_score", missing: 100);

    /// <summary>Why the friends of this room can't search now, to all of them: an account, a slash, and what hinders him.</summary>
    public static readonly Key<string> Hinders = Key.Text("hinders");

    public static readonly Key<string> Face = Key.Text("avatr_url");

    /// <summary>The hero that he would like, and the one that he may have.</summary>
    public static readonly Key<int> WantedHero = Key.Number("chose", missing: -1), Hero = Key.Number("confirmChose", missing: -1);
    /// <summary>He wants that hero for good; he has him for good.</summary>
    public static readonly Key<bool> IsSure = Key.Flag("isLock"), IsLocked = Key.Flag("lock");

    public static readonly Key<string> SaysChoosing = Key.Text("character_selection_chat_content"), Says = Key.Text("chat_content");
}
