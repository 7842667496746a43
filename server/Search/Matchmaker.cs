using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Controls the room of a match search: which teams may enter, when the match starts, and who plays on which side.
/// Only team rooms send requests to this room, so no player can influence the search. A team is always seated, removed
/// and sent into the match as a whole.
/// </summary>
sealed class Matchmaker
{
    /// <summary>Seconds after which a tester's match starts.</summary>
    const int TesterWait = 10;

    /// <summary>
    /// Seconds by which a check may come too early and still start the match. Searches are only checked about once a
    /// second, so the players would otherwise wait for a second more.
    /// </summary>
    const double EarlyTolerance = .5;

    /// <summary>
    /// Maximum seconds until a match in the modes Matching and Qualifying starts while few players search. In Matching,
    /// three friends and a stranger always wait for this time, because a fifth player would make the match fairer.
    /// </summary>
    const int MaxQuietSearchSeconds = 60;

    /// <summary>Milliseconds that friends and strangers wait for a player who is away.</summary>
    public const int FriendsTimeout = 60_000, StrangersTimeout = 10_000;

    public required MatchModeType Mode { get; init; }

    /// <summary>The first player's experience level, from 1 to 4.</summary>
    public int Level { get; init; }
    public bool IsForGroupsOfThree { get; init; }

    /// <summary>See <see cref="Searcher"/>.</summary>
    public bool IsLowPriority { get; init; }

    /// <summary>
    /// Seconds after which a match against bots starts, and also a match up to level 2 that few players have joined.
    /// </summary>
    public int MaxSeconds { get; init; }

    public Openness Openness { get; set; }

    /// <summary>
    /// How long the search waits before bots take the free seats: 0 short, 1 normal, 2 long, -1 without bots, see
    /// <see cref="QuickStart"/>. Null until it is drawn.
    /// </summary>
    public int? QuickMode { get; set; }

    /// <summary>Whether bots take the free seats now.</summary>
    public bool IsQuick { get; set; }

    /// <summary>
    /// Since when the match could start if no player were away, in Unix milliseconds; 0 if it can't start yet.
    /// </summary>
    public long ReadySince { get; set; }

    /// <summary>The players of the match. They keep their seats in it, even if they leave the room.</summary>
    public MatchMember[] MatchMembers { get; set; } = [];

    /// <summary>Whether the team rooms have been told that the match has started.</summary>
    [JsonIgnore] public bool IsReported { get; set; }

    public static Matchmaker Create(Searcher firstSearcher, Random random)
    {
        bool isFast = firstSearcher.Level == 1 || MatchMode.Of(firstSearcher.Mode).Opponents == Opponents.Bots;
        return new()
        {
            Mode = firstSearcher.Mode,
            Level = firstSearcher.Level,
            IsForGroupsOfThree = firstSearcher.IsGroupOfThree,
            IsLowPriority = firstSearcher.IsLowPriority,
            Openness = firstSearcher.HasFriends ? Openness.AllLevels : Openness.SameLevel,
            MaxSeconds = isFast ? random.Next(5, 8) : random.Next(26, 30)
        };
    }

    public SearchSummary CreateSummary(ServerRoom room) =>
        new(Mode, Level, Openness != Openness.SameLevel, GetGroups(room).Count(), IsForGroupsOfThree,
            room.Members.Exists(static m => m.Searcher is { IsStreamer: true }),
            room.Members.Exists(static m => m.Searcher is { PlaysBotsOnly: true }), IsLowPriority);

    /// <summary>Returns the groups of friends. The last player of each group is its leader.</summary>
    static IEnumerable<string[]> GetGroups(ServerRoom room) =>
        room.Members.Where(static m => m.Searcher is { HasFriends: true })
            .DistinctBy(static m => m.Searcher!.TeamRoom)
            .Select(static m => (string[])[.. m.Searcher!.Friends, m.User]);

    // ---- teams

    /// <summary>Seats all players of a team, or none if they don't suit this search.</summary>
    /// <param name="team">the players, their leader first</param>
    /// <param name="searchStart">when they began to search, in Unix milliseconds</param>
    public void Seat(ServerRoom room, SearchingPlayer[] team, long searchStart, long now, int searcherCount)
    {
        bool isSeated = GetStatus(room, team[0].Searcher.TeamRoom) != null;
        if (isSeated || !MayEnter(room, team, searcherCount)) return;
        foreach (var (accountId, searcher) in team)
        {
            var member = new RoomOccupant { User = accountId, SeatedAt = searchStart, Searcher = searcher };
            member.RecordContact(now);
            room.AddMember(member);
        }
    }

    bool MayEnter(ServerRoom room, SearchingPlayer[] team, int searcherCount)
    {
        if (room.Members.Count == 0) return true;
        if (Array.Exists(team, player => room.Find(player.AccountId) != null)) return false;
        return room.IsVisible && room.Members.Count + team.Length <= room.Options.MaxPlayers
            && CreateSummary(room).GetMismatch(team[0].Searcher, searcherCount) != null
            && SidePlanner.GroupPlayers([.. GetSearchers(room),
                .. team.Select(player => (player.AccountId, player.Searcher))])
                != null;
    }

    static IEnumerable<(string, Searcher)> GetSearchers(ServerRoom room) =>
        room.Members.Select(static m => (m.User, m.Searcher!));

    /// <summary>Returns the status of a team's search; null if the team has no seats here.</summary>
    public SearchStatus? GetStatus(ServerRoom room, string teamRoom) =>
        room.Members.Exists(m => m.Searcher!.TeamRoom == teamRoom)
            ? new(room.Properties.Get(RoomProperties.HasStarted), Level, room.Members.Count) : null;

    /// <summary>Removes a team, unless its match has started.</summary>
    /// <returns>false if the match has started</returns>
    public bool Remove(ServerRoom room, string teamRoom, long now)
    {
        var team = room.Members.FindAll(m => m.Searcher!.TeamRoom == teamRoom);
        if (team.Count == 0) return true;
        if (room.Properties.Get(RoomProperties.HasStarted)) return false;
        foreach (var member in team) room.Remove(member, now);
        Openness = room.Members.Exists(OpensToAllLevels) ? Openness.AllLevels : Openness.SameLevel;
        return true;
    }

    /// <summary>Returns whether players of all levels may enter because of this member.</summary>
    bool OpensToAllLevels(RoomOccupant member) =>
        member.Searcher!.HasFriends || Level <= 2 && member.Searcher.Level > 2;

    // ---- once a second

    public void Update(ServerRoom room, long now, int searcherCount, QuickStart quickStart)
    {
        if (room.Properties.Get(RoomProperties.HasStarted))
        {
            // After this time, the players have entered the match, and the room isn't needed any more.
            if (now - ReadySince > FriendsTimeout)
                foreach (var member in room.Members.ToArray()) room.Remove(member, now);
            return;
        }
        RemoveTeams(room, now, member => member.IsSilentFor(FriendsTimeout, now));
        if (!DecideStart(room.Members, now, searcherCount, quickStart))
        {
            ReadySince = 0;
            return;
        }
        if (ReadySince == 0) ReadySince = now;
        bool isAnyoneReady = room.Members.GroupBy(static m => m.Searcher!.TeamRoom)
            .Any(team => team.All(member => member.IsResponsive(now)));
        if (room.Members.TrueForAll(member => member.IsResponsive(now)))
        {
            ReadySince = now;
            StartMatch(room);
        }
        else if (now - ReadySince > StrangersTimeout && isAnyoneReady)
        {
            // Teams with a missing player lose their seats, and search for another match.
            RemoveTeams(room, now, member => !member.IsResponsive(now));
            Update(room, now, searcherCount, quickStart);
        }
    }

    /// <summary>Makes all teams search for another room, unless their match has started.</summary>
    public void RemoveAll(ServerRoom room, long now) => RemoveTeams(room, now, static _ => true);

    void RemoveTeams(ServerRoom room, long now, Predicate<RoomOccupant> mustLeave)
    {
        foreach (var member in room.Members.FindAll(mustLeave)) Remove(room, member.Searcher!.TeamRoom, now);
    }

    // ---- the start time

    /// <summary>
    /// Decides whether the match starts if all players are present. Also opens the search to players of other levels
    /// when too few come.
    /// </summary>
    bool DecideStart(List<RoomOccupant> players, long now, int searcherCount, QuickStart quickStart)
    {
        int playerCount = players.Count;
        if (players.Where(m => m.IsResponsive(now)).MinBy(static m => m.SeatedAt) is not { } firstPlayer) return false;
        var searcher = firstPlayer.Searcher!;
        double waitedSeconds = (now - firstPlayer.SeatedAt) / 1000.0;
        var mode = MatchMode.Of(Mode);
        if (mode.Seats == 1 || playerCount >= mode.Seats || searcher.IsTester && waitedSeconds > TesterWait)
            return true;
        if (mode.Opponents == Opponents.Bots) return waitedSeconds > MaxSeconds - EarlyTolerance;
        if (Mode == MatchModeType.LadderMatching) return false;
        if (playerCount == 1 && searcher.PlaysBotsOnly) return true;
        bool hasWaitedLong = waitedSeconds > MaxSeconds;
        WidenSearch(players, hasWaitedLong);
        bool isForBeginners = Level == 1 || Level == 2 && playerCount == 4;
        if (hasWaitedLong && isForBeginners && playerCount < 5 && Openness != Openness.AllLevels) return true;
        if (!IsQuick)
            IsQuick = DecideQuickStart(firstPlayer, players, waitedSeconds, searcherCount, quickStart);
        return IsQuick;
    }

    /// <summary>Opens the search to players of other levels when too few of the same level come.</summary>
    void WidenSearch(List<RoomOccupant> players, bool hasWaitedLong)
    {
        if (players.Exists(OpensToAllLevels) || Level <= 2 && players.Count == 5 && hasWaitedLong)
            Openness = Openness.AllLevels;
        else if (Openness == Openness.SameLevel && Level <= 2 && players.Count == 3)
            Openness = Openness.AllLevelsWithoutWaiting;
    }

    /// <summary>
    /// Decides whether bots take the empty seats now. They only do so while few players search. Draws how long this
    /// search waits for players, and records the start.
    /// </summary>
    bool DecideQuickStart(RoomOccupant firstPlayer, List<RoomOccupant> players, double waitedSeconds, int searcherCount,
        QuickStart quickStart)
    {
        var searcher = firstPlayer.Searcher!;
        if (searcherCount > SearchSummary.SmallCrowd && !searcher.PlaysBotsOnly) return false;
        if (waitedSeconds >= MaxQuietSearchSeconds) return true;
        bool isTrio = players.LastOrDefault(static m => m.Searcher!.HasFriends)?.Searcher!.Friends.Length == 2;
        QuickMode ??= quickStart.DrawModeFor(firstPlayer.User, searcher, searcherCount);
        if (QuickMode is not (>= 0 and <= 2 and var mode)) return false;
        int wait = quickStart.DrawWaitSeconds(mode, searcher.Played, searcher.Rank, players.Count, isTrio);
        bool isWaitOver = players.Count == 4 ? waitedSeconds > wait : waitedSeconds >= wait;
        bool needsFifthPlayer = players.Count == 4 && isTrio && Mode == MatchModeType.Matching;
        bool isQuick = isWaitOver && !needsFifthPlayer;
        if (isQuick) quickStart.RecordStart(firstPlayer.User, mode);
        return isQuick;
    }

    // ---- the match

    void StartMatch(ServerRoom room)
    {
        var sides = MatchMode.Of(Mode).Opponents == Opponents.Strangers ? DrawSides(room)
            : room.Members.ToDictionary(static m => m.User, static _ => 0);
        MatchMembers = [.. room.MembersAfterMaster
            .Select(static p => new MatchMember(p.User, [], p.Searcher!.HasFriends))];
        var changes = new Properties { { RoomProperties.HasStarted, true } };
        foreach (var (accountId, side) in sides) changes.Add(RoomProperties.GetSideKey(accountId), side);
        room.SetVisible(false);
        room.SetProperties(changes);
    }

    Dictionary<string, int> DrawSides(ServerRoom room)
    {
        string[][] groups = SidePlanner.GroupPlayers(GetSearchers(room))!;
        // Among players of the same rank, the first ones count as weaker.
        var rankedPlayers = room.Members.Select((player, i) => new RankedPlayer(player.User, Mode switch
        {
            MatchModeType.LadderMatching => player.Searcher!.LadderScore,
            MatchModeType.Qualifying => player.Searcher!.Rank * 10 + i + 1,
            _ => player.Searcher!.Played
        }));
        return Mode == MatchModeType.LadderMatching && groups.Length == 0
            ? TeamDraw.DrawLadderTeams(rankedPlayers, Random.Shared)
            : TeamDraw.DrawTeams(rankedPlayers, groups, Random.Shared);
    }
}

/// <summary>Tells whether players of other levels may enter a search.</summary>
enum Openness
{
    SameLevel,
    AllLevels,

    /// <summary>Players of other levels may enter, but the match doesn't wait for them.</summary>
    AllLevelsWithoutWaiting
}

/// <summary>A player whom a team room brings to a search room.</summary>
[GenerateSerializer, Immutable]
readonly record struct SearchingPlayer(string AccountId, Searcher Searcher);

/// <summary>The status that a search room reports to the team rooms whose players it has seated.</summary>
/// <param name="Level">the experience level of the search, from 1 to 4</param>
[GenerateSerializer, Immutable]
sealed record SearchStatus(bool HasStarted, int Level, int PlayerCount);
