using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Decides in the room of a search who may enter, when the match begins, and who plays on which side. Players have no say in that. Nobody can hold it up
/// by idling, by being away, or by what their client sends.
/// </summary>
sealed class Matchmaker
{
    const int TesterWait = 10;

    /// <summary>Seconds. The search is checked once a second. This way the seventh check counts as seven seconds, even if it comes a little early.</summary>
    const double EarlyTolerance = .5;

    /// <summary>
    /// Seconds after which a quick or ranked match begins at the latest while few players search. Three friends and one more player wait that long:
    /// a fifth player would make a fairer match.
    /// </summary>
    const int LongestQuietSearch = 60;

    /// <summary>Milliseconds for which friends wait for a player who is away, and for which strangers do.</summary>
    public const int FriendsTimeout = 60_000, StrangersTimeout = 10_000;

    public required MatchModeType Mode { get; init; }

    /// <summary>From 1 to 4, of the first player.</summary>
    public int Level { get; init; }
    public bool IsForGroupsOfThree { get; init; }

    /// <summary>For players who are kept apart, see <see cref="Searcher"/>.</summary>
    public bool IsLowPriority { get; init; }

    /// <summary>Seconds after which fewer than six players are enough, up to level 2.</summary>
    public int MaxSeconds { get; init; }

    /// <summary>Whether players of other levels may enter: 0 no, 1 yes, 2 while few are there.</summary>
    public int Openness { get; set; }

    /// <summary>After which kind of wait bots take the free seats; null: not drawn yet.</summary>
    public int? QuickMode { get; set; }
    public bool IsQuick { get; set; }

    /// <summary>When the match could have begun, if all had been there; 0: it isn't time yet.</summary>
    public long ReadySince { get; set; }

    /// <summary>Since when a player is there who has to leave.</summary>
    public long LeavingSince { get; set; }

    /// <summary>The players of the match. They have their seats from the beginning, even if they leave the room.</summary>
    public MatchMember[] MatchMembers { get; set; } = [];

    public static Matchmaker For(Searcher first, Random random) => new()
    {
        Mode = first.Mode, Level = first.Level, IsForGroupsOfThree = first.IsGroupOfThree, IsLowPriority = first.IsLowPriority,
        Openness = first.HasFriends ? 1 : 0,
        MaxSeconds = first.Level == 1 || MatchMode.Of(first.Mode).Opponents == Opponents.Bots ? random.Next(5, 8) : random.Next(26, 30)
    };

    public SearchSummary CreateSummary(ServerRoom room) =>
        new(Mode, Level, Openness > 0, GetGroups(room).Count(), IsForGroupsOfThree, room.Members.Exists(static m => m.Searcher is { IsStreamer: true }),
            room.Members.Exists(static m => m.Searcher is { PlaysBotsOnly: true }), IsLowPriority);

    /// <summary>Returns all but those who have to look for another room, and those whose friends have stopped.</summary>
    static RoomOccupant[] Players(ServerRoom room)
    {
        string[] elsewhere = room.Properties.Get(RoomProperties.RedirectedPlayers), stopped = room.Properties.Get(RoomProperties.SearchLeavers);
        return [.. room.Members.Where(m => !elsewhere.Contains(m.User) && m.Searcher?.Friends.Intersect(stopped).Any() != true)];
    }

    /// <summary>Returns each group of friends, the one who came first at its end.</summary>
    static IEnumerable<string[]> GetGroups(ServerRoom room) =>
        Players(room).Where(static m => m.Searcher is { HasFriends: true }).DistinctBy(static m => m.Searcher!.TeamRoom)
            .Select(static m => (string[])[.. m.Searcher!.Friends, m.User]);

    // ---- who comes and goes

    /// <summary>
    /// Returns whether a player may enter. Friends for whom the match didn't wait can't come back: they might keep it waiting again.
    /// </summary>
    public bool MayEnter(ServerRoom room, string accountId, Searcher? searcher, int about) =>
        room.Properties.Get(RoomProperties.HasStarted) ? room.Properties.Get(RoomProperties.GetSideKey(accountId)) >= 0
        : searcher != null && !(searcher.HasFriends && room.Properties.Get(RoomProperties.RedirectedPlayers).Contains(accountId))
            && (room.Members.Count == 0 || room.IsVisible && CreateSummary(room).GetMismatch(searcher, about) != null
                && SidePlanner.GroupPlayers([.. All(Players(room)), (accountId, searcher)]) != null);

    static IEnumerable<(string, Searcher)> All(RoomOccupant[] players) => players.Select(static m => (m.User, m.Searcher!));

    /// <summary>Clears what is left of a player's last search here: the notes about it, and friends who haven't read yet that it is over.</summary>
    public void HandleJoin(ServerRoom room, RoomOccupant newcomer)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        string[] all = [newcomer.User, .. newcomer.Searcher!.Friends], stopped = room.Properties.Get(RoomProperties.SearchLeavers),
        last = [.. stopped.Intersect(all)];
        foreach (var late in room.Members.Where(m => m.Searcher!.Friends.Intersect(last).Any()).ToArray()) room.Remove(late, newcomer.SeatedAt);
        string[] elsewhere = room.Properties.Get(RoomProperties.RedirectedPlayers);
        if (last.Length > 0) room.SetProperties(new() { { RoomProperties.SearchLeavers, [.. stopped.Except(all)] } });
        if (elsewhere.Contains(newcomer.User))
            room.SetProperties(new() { { RoomProperties.RedirectedPlayers, [.. elsewhere.Where(accountId => accountId != newcomer.User)] } });
    }

    /// <summary>Ends the search for the friends of a player who leaves, or is away for too long.</summary>
    /// <param name="searcher">null: the player was never here</param>
    public void HandleLeave(ServerRoom room, string accountId, Searcher? searcher = null)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        Openness = Players(room).Any(OpensToAllLevels) ? 1 : 0;
        string[] stopped = room.Properties.Get(RoomProperties.SearchLeavers);
        if (room.Properties.Get(RoomProperties.RedirectedPlayers).Contains(accountId) || stopped.Contains(accountId)) return;
        // The search was over for this player, too, and the friends may search again by now.
        if (searcher?.Friends.Intersect(stopped).Any() == true) return;
        string home = (searcher ?? room.Members.Find(m => m.Searcher!.Friends.Contains(accountId))?.Searcher)?.TeamRoom ?? "";
        if (home == "") return;
        if (room.Find(accountId) is { AwaySince: > 0 } seat) room.Members.Remove(seat);
        room.SetProperties(new() { { RoomProperties.SearchLeavers, [.. stopped, accountId] } });
        room.StoppedSearches.Add((home, accountId));
    }

    /// <summary>Where this player is, players of all levels may enter.</summary>
    bool OpensToAllLevels(RoomOccupant member) => member.Searcher!.HasFriends || Level <= 2 && member.Searcher.Level > 2;

    // ---- once a second

    public void Update(ServerRoom room, long now, int about, QuickStart quickStart)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        RemoveOverdue(room, now);
        var players = Players(room);
        if (SidePlanner.GroupPlayers(All(players)) is not { } together)
        {
            // A friend has followed, and too many players come from that address.
            SendToOtherRoom(room, [.. players[^1].Searcher!.Friends, players[^1].User]);
            Update(room, now, about, quickStart);
            return;
        }
        if (!IsTime(players, now, about, quickStart))
        {
            ReadySince = 0;
            return;
        }
        if (ReadySince == 0) ReadySince = now;
        string[] missing = [.. players.Where(m => !m.IsResponsive(now)).Select(static m => m.User)];
        if (missing.Length == 0) StartMatch(room, players, together);
        else if (now - ReadySince > StrangersTimeout)
        {
            // The match no longer waits for them and their friends.
            string[] groups = [.. missing.Union(players.Where(m => m.Searcher!.Friends.Intersect(missing).Any()).Select(static m => m.User))];
            if (players.All(m => groups.Contains(m.User))) return;
            SendToOtherRoom(room, groups);
            Update(room, now, about, quickStart);
        }
    }

    /// <summary>Sends players on to another room.</summary>
    public void SendToOtherRoom(ServerRoom room, string[] players)
    {
        if (room.Properties.Get(RoomProperties.HasStarted)) return;
        room.SetProperties(new() { { RoomProperties.RedirectedPlayers, [.. room.Properties.Get(RoomProperties.RedirectedPlayers).Union(players)] } });
    }

    /// <summary>Removes players who have to leave, and whose clients haven't led them out in time.</summary>
    void RemoveOverdue(ServerRoom room, long now)
    {
        RoomOccupant[] late = [.. room.Members.Except(Players(room))];
        if (late.Length == 0) LeavingSince = 0;
        else if (LeavingSince == 0) LeavingSince = now;
        else if (now - LeavingSince > ServerRoom.RemovalDelay)
            foreach (var one in late) room.Remove(one, now);
    }

    // ---- is it time?

    bool IsTime(RoomOccupant[] players, long now, int about, QuickStart quickStart)
    {
        int count = players.Length;
        if (players.Where(m => m.IsResponsive(now)).MinBy(static m => m.SeatedAt) is not { } first) return false;
        var (who, waited) = (first.Searcher!, (now - first.SeatedAt) / 1000.0);
        if (MatchMode.Of(Mode).Seats == 1 || count >= MatchMode.Of(Mode).Seats || who.IsTester && waited > TesterWait) return true;
        if (MatchMode.Of(Mode).Opponents == Opponents.Bots) return waited > MaxSeconds - EarlyTolerance;
        if (Mode == MatchModeType.LadderMatching) return false;
        if (players.Length == 1 && who.PlaysBotsOnly) return true;
        bool isOver = waited > MaxSeconds;
        WidenSearch(players, count, isOver);
        if (isOver && count < 5 && Openness != 1 && (Level == 1 || Level == 2 && count == 4)) return true;
        return IsQuick = IsQuick || IsQuickTime(first, players, waited, about, quickStart, count);
    }

    /// <summary>Opens the search to players of other levels when too few of the same level come.</summary>
    void WidenSearch(RoomOccupant[] players, int count, bool isOver)
    {
        if (players.Any(OpensToAllLevels) || Level <= 2 && count == 5 && isOver) Openness = 1;
        else if (Openness == 0 && Level <= 2 && count == 3) Openness = 2;
    }

    /// <summary>While few players search, bots take the empty seats after a while.</summary>
    bool IsQuickTime(RoomOccupant first, RoomOccupant[] players, double waited, int about, QuickStart quickStart, int count)
    {
        var who = first.Searcher!;
        if (about > SearchSummary.SmallCrowd && !who.PlaysBotsOnly) return false;
        if (waited >= LongestQuietSearch) return true;
        bool isTrio = players.LastOrDefault(static m => m.Searcher!.HasFriends)?.Searcher!.Friends.Length == 2;
        QuickMode ??= quickStart.DrawModeFor(first.User, who, about);
        if (QuickMode is not (>= 0 and <= 2 and var mode)) return false;
        int wait = quickStart.GetWaitSeconds(mode, who.Played, who.Rank, count, isTrio);
        bool isQuick = count == 4 ? (Mode != MatchModeType.Matching || !isTrio) && waited > wait : waited >= wait;
        if (isQuick) quickStart.RecordStart(first.User, mode);
        return isQuick;
    }

    // ---- the match

    void StartMatch(ServerRoom room, RoomOccupant[] players, string[][] together)
    {
        var sides = MatchMode.Of(Mode).Opponents == Opponents.Strangers ? DrawSides(players, together)
            : players.ToDictionary(static m => m.User, static _ => 0);
        var news = new Properties { { RoomProperties.HasStarted, true } };
        MatchMembers = [.. players.OrderBy(p => p.Number != room.Master).Select(static p => new MatchMember(p.User, [], p.Searcher!.HasFriends))];
        foreach (var player in players)
        {
            room.SetProperties(new() { { PlayerProperties.Side, sides[player.User] } }, player);
            news.Add(RoomProperties.GetSideKey(player.User), sides[player.User]);
        }
        room.SetVisible(false);
        room.SetProperties(news);
    }

    Dictionary<string, int> DrawSides(RoomOccupant[] players, string[][] together)
    {
        var drawn = players.Select((player, i) => new RankedPlayer(player.User, Mode switch
        {
            MatchModeType.LadderMatching => player.Searcher!.LadderScore,
            MatchModeType.Qualifying => player.Searcher!.Rank * 10 + i + 1,
            _ => player.Searcher!.Played
        }));
        return Mode == MatchModeType.LadderMatching && together.Length == 0 ? TeamDraw.Ladder(drawn, Random.Shared)
            : TeamDraw.Match(drawn, together, Random.Shared);
    }
}
