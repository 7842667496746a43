using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Decides in the room of a search who may enter, when the match begins, and who plays on which side. Players have no say in that. Nobody can hold it up
/// by idling, by being away, or by what their client sends.
/// </summary>
sealed class Matchmaker
{
    const int TesterTime = 10;

    /// <summary>Seconds. The search is checked once a second. This way the seventh check counts as seven seconds, even if it comes a little early.</summary>
    const double HalfLook = .5;

    /// <summary>
    /// Seconds after which a quick or ranked match begins at the latest while few players search. Three friends and one more player wait that long:
    /// a fifth player would make a fairer match.
    /// </summary>
    const int LongestQuietSearch = 60;

    /// <summary>Milliseconds for which friends wait for a player who is away, and for which strangers do.</summary>
    public const int FriendsWait = 60_000, StrangersWait = 10_000;

    public required MatchModeType Mode { get; init; }

    /// <summary>From 1 to 4, of the first player.</summary>
    public int Level { get; init; }
    public bool IsForTrios { get; init; }

    /// <summary>For players who are kept apart, see <see cref="Searcher"/>.</summary>
    public bool IsApart { get; init; }

    /// <summary>Seconds after which fewer than six players are enough, up to level 2.</summary>
    public int Longest { get; init; }

    /// <summary>Whether players of other levels may enter: 0 no, 1 yes, 2 while few are there.</summary>
    public int Openness { get; set; }

    /// <summary>After which kind of wait bots take the free seats; null: not drawn yet.</summary>
    public int? QuickMode { get; set; }
    public bool IsQuick { get; set; }

    /// <summary>When the match could have begun, if all had been there; 0: it isn't time yet.</summary>
    public long Due { get; set; }

    /// <summary>Since when a player is there who has to leave.</summary>
    public long Leaving { get; set; }

    /// <summary>The players of the match. They have their seats from the beginning, even if they leave the room.</summary>
    public Gathered[] Drawn { get; set; } = [];

    public static Matchmaker For(Searcher first, Random chance) => new()
    {
        Mode = first.Mode, Level = first.Level, IsForTrios = first.IsTrio, IsApart = first.IsApart, Openness = first.HasFriends ? 1 : 0,
        Longest = first.Level == 1 || MatchMode.Of(first.Mode).Foes == Foes.Bots ? chance.Next(5, 8) : chance.Next(26, 30)
    };

    public OpenSearch See(HeldRoom room) =>
        new(Mode, Level, Openness > 0, Teams(room).Count(), IsForTrios, room.Members.Exists(static m => m.Searcher is { IsStreamer: true }),
            room.Members.Exists(static m => m.Searcher is { MeetsNobody: true }), IsApart);

    /// <summary>Returns all but those who have to look for another room, and those whose friends have stopped.</summary>
    static Member[] Players(HeldRoom room)
    {
        string[] elsewhere = room.Properties.Get(InRoom.Elsewhere), stopped = room.Properties.Get(InRoom.Stopped);
        return [.. room.Members.Where(m => !elsewhere.Contains(m.User) && m.Searcher?.Friends.Intersect(stopped).Any() != true)];
    }

    /// <summary>Returns each group of friends, the one who came first at its end.</summary>
    static IEnumerable<string[]> Teams(HeldRoom room) =>
        Players(room).Where(static m => m.Searcher is { HasFriends: true }).DistinctBy(static m => m.Searcher!.TeamRoom)
            .Select(static m => (string[])[.. m.Searcher!.Friends, m.User]);

    // ---- who comes and goes

    /// <summary>
    /// Returns whether a player may enter. Friends for whom the match didn't wait can't come back: they might keep it waiting again.
    /// </summary>
    public bool Admits(HeldRoom room, string who, Searcher? searcher, int about) =>
        room.Properties.Get(InRoom.HasBegun) ? room.Properties.Get(InRoom.SideOf(who)) >= 0
        : searcher != null && !(searcher.HasFriends && room.Properties.Get(InRoom.Elsewhere).Contains(who))
            && (room.Members.Count == 0 || room.IsVisible && See(room).Suits(searcher, about) != null
                && Sides.Of([.. All(Players(room)), (who, searcher)]) != null);

    static IEnumerable<(string, Searcher)> All(Member[] players) => players.Select(static m => (m.User, m.Searcher!));

    /// <summary>Clears what is left of a player's last search here: the notes about it, and friends who haven't read yet that it is over.</summary>
    public void Greet(HeldRoom room, Member newcomer)
    {
        if (room.Properties.Get(InRoom.HasBegun)) return;
        string[] all = [newcomer.User, .. newcomer.Searcher!.Friends], stopped = room.Properties.Get(InRoom.Stopped), last = [.. stopped.Intersect(all)];
        foreach (var late in room.Members.Where(m => m.Searcher!.Friends.Intersect(last).Any()).ToArray()) room.Remove(late, newcomer.Since);
        string[] elsewhere = room.Properties.Get(InRoom.Elsewhere);
        if (last.Length > 0) room.Say(new() { { InRoom.Stopped, [.. stopped.Except(all)] } });
        if (elsewhere.Contains(newcomer.User)) room.Say(new() { { InRoom.Elsewhere, [.. elsewhere.Where(who => who != newcomer.User)] } });
    }

    /// <summary>Ends the search for the friends of a player who leaves, or is away for too long.</summary>
    /// <param name="searcher">null: the player was never here</param>
    public void Lose(HeldRoom room, string who, Searcher? searcher = null)
    {
        if (room.Properties.Get(InRoom.HasBegun)) return;
        Openness = Players(room).Any(IsOther) ? 1 : 0;
        string[] stopped = room.Properties.Get(InRoom.Stopped);
        if (room.Properties.Get(InRoom.Elsewhere).Contains(who) || stopped.Contains(who)) return;
        // The search was over for this player, too, and the friends may search again by now.
        if (searcher?.Friends.Intersect(stopped).Any() == true) return;
        string home = (searcher ?? room.Members.Find(m => m.Searcher!.Friends.Contains(who))?.Searcher)?.TeamRoom ?? "";
        if (home == "") return;
        if (room.Find(who) is { Away: > 0 } seat) room.Members.Remove(seat);
        room.Say(new() { { InRoom.Stopped, [.. stopped, who] } });
        room.Stops.Add((home, who));
    }

    /// <summary>Where this player is, players of all levels may enter.</summary>
    bool IsOther(Member member) => member.Searcher!.HasFriends || Level <= 2 && member.Searcher.Level > 2;

    // ---- once a second

    public void Step(HeldRoom room, long now, int about, QuickStart quick)
    {
        if (room.Properties.Get(InRoom.HasBegun)) return;
        Part(room, now);
        var players = Players(room);
        if (Sides.Of(All(players)) is not { } together)
        {
            // A friend has followed, and too many players come from that address.
            SendOn(room, [.. players[^1].Searcher!.Friends, players[^1].User]);
            Step(room, now, about, quick);
            return;
        }
        if (!IsTime(players, now, about, quick))
        {
            Due = 0;
            return;
        }
        if (Due == 0) Due = now;
        string[] missing = [.. players.Where(m => !m.IsHere(now)).Select(static m => m.User)];
        if (missing.Length == 0) Begin(room, players, together);
        else if (now - Due > StrangersWait)
        {
            // The match no longer waits for them and their friends.
            string[] groups = [.. missing.Union(players.Where(m => m.Searcher!.Friends.Intersect(missing).Any()).Select(static m => m.User))];
            if (players.All(m => groups.Contains(m.User))) return;
            SendOn(room, groups);
            Step(room, now, about, quick);
        }
    }

    /// <summary>Sends players on to another room.</summary>
    public void SendOn(HeldRoom room, string[] players)
    {
        if (room.Properties.Get(InRoom.HasBegun)) return;
        room.Say(new() { { InRoom.Elsewhere, [.. room.Properties.Get(InRoom.Elsewhere).Union(players)] } });
    }

    /// <summary>Removes players who have to leave, and whose clients haven't led them out in time.</summary>
    void Part(HeldRoom room, long now)
    {
        Member[] late = [.. room.Members.Except(Players(room))];
        if (late.Length == 0) Leaving = 0;
        else if (Leaving == 0) Leaving = now;
        else if (now - Leaving > HeldRoom.Farewell)
            foreach (var one in late) room.Remove(one, now);
    }

    // ---- is it time?

    bool IsTime(Member[] players, long now, int about, QuickStart quick)
    {
        int count = players.Length;
        if (players.Where(m => m.IsHere(now)).MinBy(static m => m.Since) is not { } first) return false;
        var (who, waited) = (first.Searcher!, (now - first.Since) / 1000.0);
        if (MatchMode.Of(Mode).Seats == 1 || count >= MatchMode.Of(Mode).Seats || who.IsTester && waited > TesterTime) return true;
        if (MatchMode.Of(Mode).Foes == Foes.Bots) return waited > Longest - HalfLook;
        if (Mode == MatchModeType.LadderMatching) return false;
        if (players.Length == 1 && who.MeetsNobody) return true;
        bool isOver = waited > Longest;
        Open(players, count, isOver);
        if (isOver && count < 5 && Openness != 1 && (Level == 1 || Level == 2 && count == 4)) return true;
        return IsQuick = IsQuick || IsQuickTime(first, players, waited, about, quick, count);
    }

    /// <summary>Opens the search to players of other levels when too few of the same level come.</summary>
    void Open(Member[] players, int count, bool isOver)
    {
        if (players.Any(IsOther) || Level <= 2 && count == 5 && isOver) Openness = 1;
        else if (Openness == 0 && Level <= 2 && count == 3) Openness = 2;
    }

    /// <summary>While few players search, bots take the empty seats after a while.</summary>
    bool IsQuickTime(Member first, Member[] players, double waited, int about, QuickStart quick, int count)
    {
        var who = first.Searcher!;
        if (about > OpenSearch.FewPlayers && !who.MeetsNobody) return false;
        if (waited >= LongestQuietSearch) return true;
        bool isTrio = players.LastOrDefault(static m => m.Searcher!.HasFriends)?.Searcher!.Friends.Length == 2;
        QuickMode ??= quick.ModeFor(first.User, who, about);
        if (QuickMode is not (>= 0 and <= 2 and var mode)) return false;
        int wait = quick.Time(mode, who.Played, who.Rank, count, isTrio);
        bool isQuick = count == 4 ? (Mode != MatchModeType.Matching || !isTrio) && waited > wait : waited >= wait;
        if (isQuick) quick.Note(first.User, mode);
        return isQuick;
    }

    // ---- the match

    void Begin(HeldRoom room, Member[] players, string[][] together)
    {
        var sides = MatchMode.Of(Mode).Foes == Foes.Strangers ? Draw(players, together) : players.ToDictionary(static m => m.User, static _ => 0);
        var news = new Properties { { InRoom.HasBegun, true } };
        Drawn = [.. players.OrderBy(p => p.Number != room.Master).Select(static p => new Gathered(p.User, [], p.Searcher!.HasFriends))];
        foreach (var player in players)
        {
            room.Say(new() { { InPlayer.Side, sides[player.User] } }, player);
            news.Add(InRoom.SideOf(player.User), sides[player.User]);
        }
        room.Show(false);
        room.Say(news);
    }

    Dictionary<string, int> Draw(Member[] players, string[][] together)
    {
        var drawn = players.Select((player, i) => new Drawn(player.User, Mode switch
        {
            MatchModeType.LadderMatching => player.Searcher!.LadderScore,
            MatchModeType.Qualifying => player.Searcher!.Rank * 10 + i + 1,
            _ => player.Searcher!.Played
        }));
        return Mode == MatchModeType.LadderMatching && together.Length == 0 ? TeamDraw.Ladder(drawn, Random.Shared)
            : TeamDraw.Match(drawn, together, Random.Shared);
    }
}
