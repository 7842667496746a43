using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Controls the room of a match search: who may enter, when the match starts, and who plays on which side. Players
/// can't influence any of this, and nobody can delay the match by being idle or away, or with a modified client.
/// </summary>
sealed class Matchmaker
{
    /// <summary>Seconds after which a tester's match starts.</summary>
    const int TesterWait = 10;

    /// <summary>
    /// Seconds. The search is checked once a second, and a check that comes a little early still counts for the full
    /// second.
    /// </summary>
    const double EarlyTolerance = .5;

    /// <summary>
    /// Maximum seconds until a quick or ranked match starts while few players search. Three friends and a stranger wait
    /// that long, because a fifth player would make the match fairer.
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
    /// Seconds after which a match against bots starts, and one up to level 2 for which few players have come.
    /// </summary>
    public int MaxSeconds { get; init; }

    /// <summary>
    /// Whether players of other levels may enter: 0 no, 1 yes, 2 yes, but the match doesn't wait for them.
    /// </summary>
    public int Openness { get; set; }

    /// <summary>
    /// The kind of wait after which bots take the free seats, see <see cref="QuickStart"/>; null if it hasn't been
    /// drawn yet.
    /// </summary>
    public int? QuickMode { get; set; }
    public bool IsQuick { get; set; }

    /// <summary>
    /// When the match began to wait only for players who are away, in Unix milliseconds; 0 if it can't start yet.
    /// </summary>
    public long ReadySince { get; set; }

    /// <summary>When the wait for members who must leave began, in Unix milliseconds; 0 if there are none.</summary>
    public long LeavingSince { get; set; }

    /// <summary>The players of the match. They keep their seats in it, even if they leave the room.</summary>
    public MatchMember[] MatchMembers { get; set; } = [];

    public static Matchmaker For(Searcher first, Random random) => new()
    {
        Mode = first.Mode,
        Level = first.Level,
        IsForGroupsOfThree = first.IsGroupOfThree,
        IsLowPriority = first.IsLowPriority,
        Openness = first.HasFriends ? 1 : 0,
        MaxSeconds = first.Level == 1 || MatchMode.Of(first.Mode).Opponents == Opponents.Bots ? random.Next(5, 8)
            : random.Next(26, 30)
    };

    public SearchSummary CreateSummary(ServerRoom room) =>
        new(Mode, Level, Openness > 0, GetGroups(room).Count(), IsForGroupsOfThree,
            room.Members.Exists(static m => m.Searcher is { IsStreamer: true }),
            room.Members.Exists(static m => m.Searcher is { PlaysBotsOnly: true }), IsLowPriority);

    /// <summary>
    /// Returns the members who take part in this search: not those who must find another room, or whose friends have
    /// stopped searching.
    /// </summary>
    static RoomOccupant[] Players(ServerRoom room)
    {
        string[] redirected = room.Properties.Get(RoomProperties.RedirectedPlayers);
        string[] leavers = room.Properties.Get(RoomProperties.SearchLeavers);
        return [.. room.Members.Where(m => !redirected.Contains(m.User)
            && m.Searcher?.Friends.Intersect(leavers).Any() != true)];
    }

    /// <summary>Returns the groups of friends. The friend who came first is at the end of each.</summary>
    static IEnumerable<string[]> GetGroups(ServerRoom room) =>
        Players(room).Where(static m => m.Searcher is { HasFriends: true }).DistinctBy(static m => m.Searcher!.TeamRoom)
            .Select(static m => (string[])[.. m.Searcher!.Friends, m.User]);

    // ---- joining and leaving

    /// <summary>
    /// Returns whether a player may enter. Friends for whom the match has stopped waiting can't return, because they
    /// might delay it again.
    /// </summary>
    public bool MayEnter(ServerRoom room, string accountId, Searcher? searcher, int searcherCount)
    {
        if (room.Properties.Get(RoomProperties.HasStarted))
            return room.Properties.Get(RoomProperties.GetSideKey(accountId)) >= 0;
        if (searcher == null) return false;
        if (searcher.HasFriends && room.Properties.Get(RoomProperties.RedirectedPlayers).Contains(accountId))
            return false;
        if (room.Members.Count == 0) return true;
        return room.IsVisible && CreateSummary(room).GetMismatch(searcher, searcherCount) != null
            && SidePlanner.GroupPlayers([.. All(Players(room)), (accountId, searcher)]) != null;
    }

    static IEnumerable<(string, Searcher)> All(RoomOccupant[] players) =>
        players.Select(static m => (m.User, m.Searcher!));

    /// <summary>
    /// Removes what is left of the player's last search here: its properties, and friends whose clients don't know yet
    /// that it has ended.
    /// </summary>
    public void HandleJoin(ServerRoom room, RoomOccupant newcomer)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        string[] party = [newcomer.User, .. newcomer.Searcher!.Friends];
        string[] leavers = room.Properties.Get(RoomProperties.SearchLeavers);
        string[] returning = [.. leavers.Intersect(party)];
        foreach (var late in room.Members.Where(m => m.Searcher!.Friends.Intersect(returning).Any()).ToArray())
            room.Remove(late, newcomer.SeatedAt);
        string[] redirected = room.Properties.Get(RoomProperties.RedirectedPlayers);
        if (returning.Length > 0)
            room.SetProperties(new() { { RoomProperties.SearchLeavers, [.. leavers.Except(party)] } });
        if (!redirected.Contains(newcomer.User)) return;
        string[] stillRedirected = [.. redirected.Where(accountId => accountId != newcomer.User)];
        room.SetProperties(new() { { RoomProperties.RedirectedPlayers, stillRedirected } });
    }

    /// <summary>Ends the search for the friends of a player who leaves, or is away for too long.</summary>
    /// <param name="searcher">null if the player has never been in this room</param>
    public void HandleLeave(ServerRoom room, string accountId, Searcher? searcher = null)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        Openness = Players(room).Any(OpensToAllLevels) ? 1 : 0;
        string[] leavers = room.Properties.Get(RoomProperties.SearchLeavers);
        if (leavers.Contains(accountId)) return;
        if (room.Properties.Get(RoomProperties.RedirectedPlayers).Contains(accountId)) return;
        // The search had already ended for this player, and the friends may have started another one.
        if (searcher?.Friends.Intersect(leavers).Any() == true) return;
        var knownSearcher = searcher ?? room.Members.Find(m => m.Searcher!.Friends.Contains(accountId))?.Searcher;
        string teamRoom = knownSearcher?.TeamRoom ?? "";
        if (teamRoom == "") return;
        if (room.Find(accountId) is { AwaySince: > 0 } seat) room.Members.Remove(seat);
        room.SetProperties(new() { { RoomProperties.SearchLeavers, [.. leavers, accountId] } });
        room.StoppedSearches.Add((teamRoom, accountId));
    }

    /// <summary>Returns whether players of all levels may enter because of this member.</summary>
    bool OpensToAllLevels(RoomOccupant member) =>
        member.Searcher!.HasFriends || Level <= 2 && member.Searcher.Level > 2;

    // ---- once a second

    public void Update(ServerRoom room, long now, int searcherCount, QuickStart quickStart)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        RemoveOverdue(room, now);
        var players = Players(room);
        if (SidePlanner.GroupPlayers(All(players)) is not { } groups)
        {
            // A friend has followed, and now too many players share an IP address.
            SendToOtherRoom(room, [.. players[^1].Searcher!.Friends, players[^1].User]);
            Update(room, now, searcherCount, quickStart);
            return;
        }
        if (!IsTime(players, now, searcherCount, quickStart))
        {
            ReadySince = 0;
            return;
        }
        if (ReadySince == 0) ReadySince = now;
        string[] missing = [.. players.Where(m => !m.IsResponsive(now)).Select(static m => m.User)];
        if (missing.Length == 0) StartMatch(room, players, groups);
        else if (now - ReadySince > StrangersTimeout)
        {
            // The match no longer waits for them and their friends.
            var friends = players.Where(m => m.Searcher!.Friends.Intersect(missing).Any()).Select(static m => m.User);
            string[] redirected = [.. missing.Union(friends)];
            if (players.All(m => redirected.Contains(m.User))) return;
            SendToOtherRoom(room, redirected);
            Update(room, now, searcherCount, quickStart);
        }
    }

    /// <summary>Makes the clients of these players search for another room.</summary>
    public void SendToOtherRoom(ServerRoom room, string[] players)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        string[] redirected = [.. room.Properties.Get(RoomProperties.RedirectedPlayers).Union(players)];
        room.SetProperties(new() { { RoomProperties.RedirectedPlayers, redirected } });
    }

    /// <summary>Removes players who must leave, but whose clients haven't done so in time.</summary>
    void RemoveOverdue(ServerRoom room, long now)
    {
        RoomOccupant[] late = [.. room.Members.Except(Players(room))];
        if (late.Length == 0) LeavingSince = 0;
        else if (LeavingSince == 0) LeavingSince = now;
        else if (now - LeavingSince > ServerRoom.RemovalDelay)
            foreach (var one in late) room.Remove(one, now);
    }

    // ---- the start time

    bool IsTime(RoomOccupant[] players, long now, int searcherCount, QuickStart quickStart)
    {
        int count = players.Length;
        if (players.Where(m => m.IsResponsive(now)).MinBy(static m => m.SeatedAt) is not { } first) return false;
        var searcher = first.Searcher!;
        double waited = (now - first.SeatedAt) / 1000.0;
        var mode = MatchMode.Of(Mode);
        if (mode.Seats == 1 || count >= mode.Seats || searcher.IsTester && waited > TesterWait) return true;
        if (mode.Opponents == Opponents.Bots) return waited > MaxSeconds - EarlyTolerance;
        if (Mode == MatchModeType.LadderMatching) return false;
        if (players.Length == 1 && searcher.PlaysBotsOnly) return true;
        bool isOver = waited > MaxSeconds;
        WidenSearch(players, count, isOver);
        if (isOver && count < 5 && Openness != 1 && (Level == 1 || Level == 2 && count == 4)) return true;
        if (!IsQuick) IsQuick = IsQuickTime(first, players, waited, searcherCount, quickStart, count);
        return IsQuick;
    }

    /// <summary>Opens the search to players of other levels when too few of the same level come.</summary>
    void WidenSearch(RoomOccupant[] players, int count, bool isOver)
    {
        if (players.Any(OpensToAllLevels) || Level <= 2 && count == 5 && isOver) Openness = 1;
        else if (Openness == 0 && Level <= 2 && count == 3) Openness = 2;
    }

    /// <summary>Returns whether bots take the empty seats now. They only do so while few players search.</summary>
    bool IsQuickTime(RoomOccupant first, RoomOccupant[] players, double waited, int searcherCount,
        QuickStart quickStart, int count)
    {
        var searcher = first.Searcher!;
        if (searcherCount > SearchSummary.SmallCrowd && !searcher.PlaysBotsOnly) return false;
        if (waited >= MaxQuietSearchSeconds) return true;
        bool isTrio = players.LastOrDefault(static m => m.Searcher!.HasFriends)?.Searcher!.Friends.Length == 2;
        QuickMode ??= quickStart.DrawModeFor(first.User, searcher, searcherCount);
        if (QuickMode is not (>= 0 and <= 2 and var mode)) return false;
        int wait = quickStart.GetWaitSeconds(mode, searcher.Played, searcher.Rank, count, isTrio);
        bool isQuick = count == 4 ? (Mode != MatchModeType.Matching || !isTrio) && waited > wait : waited >= wait;
        if (isQuick) quickStart.RecordStart(first.User, mode);
        return isQuick;
    }

    // ---- the match

    void StartMatch(ServerRoom room, RoomOccupant[] players, string[][] groups)
    {
        var sides = MatchMode.Of(Mode).Opponents == Opponents.Strangers ? DrawSides(players, groups)
            : players.ToDictionary(static m => m.User, static _ => 0);
        var changes = new Properties { { RoomProperties.HasStarted, true } };
        MatchMembers = [.. players.OrderBy(p => p.Number != room.Master)
            .Select(static p => new MatchMember(p.User, [], p.Searcher!.HasFriends))];
        foreach (var player in players)
        {
            room.SetProperties(new() { { PlayerProperties.Side, sides[player.User] } }, player);
            changes.Add(RoomProperties.GetSideKey(player.User), sides[player.User]);
        }
        room.SetVisible(false);
        room.SetProperties(changes);
    }

    Dictionary<string, int> DrawSides(RoomOccupant[] players, string[][] groups)
    {
        var drawn = players.Select((player, i) => new RankedPlayer(player.User, Mode switch
        {
            MatchModeType.LadderMatching => player.Searcher!.LadderScore,
            MatchModeType.Qualifying => player.Searcher!.Rank * 10 + i + 1,
            _ => player.Searcher!.Played
        }));
        return Mode == MatchModeType.LadderMatching && groups.Length == 0 ? TeamDraw.Ladder(drawn, Random.Shared)
            : TeamDraw.Match(drawn, groups, Random.Shared);
    }
}
