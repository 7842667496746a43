using Velmora.Sim;

namespace Velmora.Server.Tests;

/// <summary>Simulates search rooms second by second, without a server.</summary>
public sealed class MatchmakerTests
{
    const int Experienced = 50, Crowd = 1000;

    /// <summary>A modified client can have seats in many rooms.</summary>
    [Fact]
    public void Searcher_count_includes_each_account_once_per_pool()
    {
        var (counter, ownSearcher) = (new SearcherCounter(), Alone());
        RoomSummary Room(int number, Searcher? searcher, params string[] players) =>
            new($"{number}", $"{number}", 1, false, true,
            searcher == null ? null : SearchSummary.From(searcher), 10, [], "",
            [.. players.Select(static one => new RoomSeat(one, default, 1, 1, IsAway: one == "away"))]);
        RoomSummary[] all = [.. Enumerable.Range(0, 5).Select(i => Room(i, null, "liar")),
            .. Enumerable.Range(5, 5).Select(i => Room(i, ownSearcher, "liar", "a")),
            Room(10, ownSearcher, "b", "away"), Room(11, ownSearcher with { Mode = MatchModeType.Qualifying }, "c"),
            Room(12, ownSearcher with { IsLowPriority = true }, "d"),
            Room(13, ownSearcher with { Played = 0 }, "new")];
        foreach (var room in all) counter.Count(room, isNow: true);
        Assert.Equal((3, 1, 6), (counter.CountSearching(ownSearcher.Pool),
            counter.CountSearching(new(MatchModeType.Qualifying, false)), counter.PlayerCount));
        foreach (var room in all[..9]) counter.Count(room, isNow: false);
        Assert.Equal((3, 6), (counter.CountSearching(ownSearcher.Pool), counter.PlayerCount));
        foreach (var room in all[9..]) counter.Count(room, isNow: false);
        Assert.Equal((0, 0), (counter.CountSearching(ownSearcher.Pool), counter.PlayerCount));
    }

    /// <summary>
    /// A search room whose players come, leave and fall silent. Each second, it checks whether the match can start.
    /// </summary>
    sealed class SimulatedRoom
    {
        static readonly QuickMatchConfig shipped = QuickMatchConfig.Read(DataFolder.Find());
        readonly QuickStart quick = new(shipped, new(1));
        readonly HashSet<string> silent = [];

        public SimulatedRoom(Searcher first) => State = new()
        {
            Name = "search", Rules = "", Options = new(MatchMode.Of(first.Mode).Seats) { PlayerTtl = 60_000 },
            IsVisible = !first.PlaysBotsOnly, Search = Matchmaker.For(first, new(1))
        };

        public ServerRoom State { get; }

        /// <summary>The number of players who search for the same mode.</summary>
        public int SearcherCount { get; init; } = Crowd;
        public int Second { get; private set; }
        long Now => 1_000_000 + Second * 1000L;
        public bool HasStarted => State.Properties.Get(RoomProperties.HasStarted);
        public string[] Players => [.. State.Members.Select(m => m.User)];
        public string[] Redirected => State.Properties.Get(RoomProperties.RedirectedPlayers);

        /// <returns>false if the room refuses the player</returns>
        public bool TryJoin(string user, Searcher searcher)
        {
            var member = State.Find(user);
            if (member == null && (!State.HasSeats(user, searcher.Friends)
                || State.Members.Count > 0 && !State.Search!.MayEnter(State, user, searcher, SearcherCount)))
                return false;
            member ??= new() { User = user, SeatedAt = Now };
            member.Searcher = searcher;
            member.RecordContact(Now);
            State.AddMember(member);
            State.AddFriends(member, Now);
            return true;
        }

        public void Silence(string user) => silent.Add(user);
        public void Return(string user)
        {
            silent.Remove(user);
            if (State.Find(user) is not { AwaySince: > 0 } back) return;
            back.RecordContact(Now);
            State.AddMember(back);
        }
        public void Leave(string user) => State.Remove(State.Find(user)!, Now);

        /// <summary>Lets time pass until the condition is true, and returns how many seconds that took.</summary>
        public int RunUntil(Func<bool> condition, int max = 300)
        {
            int start = Second;
            while (!condition())
            {
                Assert.True(Second - start < max, $"still waiting after {max} s with {string.Join(' ', Players)}");
                Second++;
                foreach (var member in State.Members)
                    if (member.AwaySince == 0 && !silent.Contains(member.User)) member.RecordContact(Now);
                State.RemoveSilentMembers(Now);
                State.Search!.Update(State, Now, SearcherCount, quick);
            }
            return Second - start;
        }

        public int SideOf(string user) => State.Properties.Get(RoomProperties.GetSideKey(user));
    }

    static Searcher Alone(MatchModeType mode = MatchModeType.Matching, int level = 1, int played = Experienced) =>
        new(mode, "", [], level, played, 5, 0, false, false);
    static Searcher WithFriends(string home, params string[] friends) =>
        Alone() with { TeamRoom = home, Friends = friends };

    [Theory]
    [InlineData(MatchModeType.Practice, 1, 1, 0, 1)]
    [InlineData(MatchModeType.AIMatching, 1, 1, 5, 7)]
    [InlineData(MatchModeType.AIMatching, 3, 1, 0, 1)]             // all seats are taken
    [InlineData(MatchModeType.Matching, 1, 1, 5, 9)]
    [InlineData(MatchModeType.Qualifying, 1, 1, 5, 9)]
    [InlineData(MatchModeType.Matching, 4, 2, 26, 31)]
    [InlineData(MatchModeType.Matching, 6, 4, 0, 1)]
    [InlineData(MatchModeType.LadderMatching, 6, 4, 0, 1)]
    public void Match_starts_within_the_usual_time_of_its_mode(MatchModeType mode, int players, int level, int min,
        int max)
    {
        var room = new SimulatedRoom(Alone(mode, level));
        for (int i = 0; i < players; i++) Assert.True(room.TryJoin("cat" + i, Alone(mode, level)));
        Assert.InRange(room.RunUntil(() => room.HasStarted), min, max);
    }

    /// <summary>Groups of all sizes arrive some seconds apart.</summary>
    [Theory, InlineData(MatchModeType.Matching), InlineData(MatchModeType.Qualifying)]
    public void Every_match_starts_within_a_minute_while_few_players_search(MatchModeType mode)
    {
        const int Pause = 3, Longest = 61;
        int[] sizes = [1, 2, 3];
        var all = sizes.Select(static size => new[] { size }).ToList();
        for (int i = 0; i < all.Count; i++)
            if (all[i].Sum() < 6) all.AddRange(sizes.Select(size => (int[])[.. all[i], size]));
        foreach (int[] groups in all)
        {
            var rooms = new List<SimulatedRoom>();
            foreach (var (i, size) in groups.Index())
            {
                string[] group = [.. Enumerable.Range(0, size).Select(n => $"{i}.{n}")];
                Searcher CreateSearcher(string one) =>
                    Alone(mode, MatchLevel.MaxLevel) with { TeamRoom = size == 1 ? "" : "room" + i,
                        Friends = [.. group.Where(other => other != one)] };
                if (rooms.Find(room => !room.HasStarted
                    && room.TryJoin(group[0], CreateSearcher(group[0]))) is not { } found)
                {
                    rooms.Add(found = new(CreateSearcher(group[0])) { SearcherCount = groups.Sum() });
                    found.TryJoin(group[0], CreateSearcher(group[0]));
                }
                foreach (string friend in group[1..]) Assert.True(found.TryJoin(friend, CreateSearcher(friend)));
                foreach (var room in rooms)
                    for (int end = room.Second + Pause; room.Second < end && !room.HasStarted;)
                        room.RunUntil(() => room.HasStarted || room.Second >= end);
            }
            foreach (var room in rooms) room.RunUntil(() => room.HasStarted, Longest);
        }
    }

    [Fact]
    public void Newcomers_match_starts_at_once_but_a_ladder_match_waits_for_six_players()
    {
        var room = new SimulatedRoom(Alone(played: 0));
        room.TryJoin("new", Alone(played: 0));
        Assert.False(room.State.IsVisible);
        room.RunUntil(() => room.HasStarted, max: 1);
        // In a crowd, but nobody else may join.
        var friends = new SimulatedRoom(WithFriends("home", "b") with { NewFriends = 1 });
        Assert.True(friends.TryJoin("a", WithFriends("home", "b") with { NewFriends = 1 })
            && friends.TryJoin("b", WithFriends("home", "a") with { Played = 0 }));
        friends.RunUntil(() => friends.HasStarted, max: 61);
        var ladder = new SimulatedRoom(Alone(MatchModeType.LadderMatching));
        for (int i = 0; i < 5; i++) ladder.TryJoin("cat" + i, Alone(MatchModeType.LadderMatching));
        ladder.RunUntil(() => ladder.Second == 600, max: 600);
        Assert.False(ladder.HasStarted);
    }

    /// <summary>The room is full, but one of two friends has fallen silent.</summary>
    [Fact]
    public void Match_waits_ten_seconds_for_an_absent_player_and_then_starts_without_the_friends()
    {
        var room = new SimulatedRoom(WithFriends("home", "e"));
        Assert.True(room.TryJoin("d", WithFriends("home", "e")) && room.TryJoin("e", WithFriends("home", "d")));
        Assert.All((string[])["a", "b", "c"], cat => Assert.True(room.TryJoin(cat, Alone())));
        room.Silence("e");
        room.RunUntil(() => room.State.Members.Count == 5
            && !room.State.Find("e")!.IsResponsive(1_000_000 + room.Second * 1000L));
        Assert.True(room.TryJoin("f",
            Alone()));                                      // six players: the match could start
        Assert.InRange(room.RunUntil(() => room.Redirected.Length > 0), 10, 12);
        Assert.Equal(["d", "e"], room.Redirected.Order());
        room.RunUntil(() => room.HasStarted);
        Assert.Equal([false, false], new[] { "d", "e" }.Select(cat => room.SideOf(cat) >= 0));
    }

    [Fact]
    public void Search_of_friends_ends_when_one_of_them_is_away_for_a_minute()
    {
        var room = new SimulatedRoom(WithFriends("home", "b"));
        room.TryJoin("a", WithFriends("home", "b"));
        Assert.InRange(room.RunUntil(() => room.State.Properties.Get(RoomProperties.SearchLeavers).Contains("b")), 60,
            62);
        Assert.Equal([("home", "b")], room.State.StoppedSearches);
        Assert.False(room.HasStarted);
    }

    /// <summary>A stranger has kept the room open since one of the friends stopped the first search.</summary>
    [Fact]
    public void Second_search_of_friends_isnt_affected_by_the_one_that_they_stopped()
    {
        var room = new SimulatedRoom(WithFriends("home", "b"));
        Searcher a = WithFriends("home", "b"), b = WithFriends("home", "a");
        Assert.True(room.TryJoin("a", a) && room.TryJoin("b", b) && room.TryJoin("stranger", Alone()));
        room.Leave("b");
        Assert.True(room.TryJoin("b",
            b));                // the friend's client doesn't know yet that the search has ended
        Assert.Equal(["stranger", "b", "a"], room.Players);                        // the friend has a reserved seat
        Assert.Empty(room.State.Properties.Get(RoomProperties.SearchLeavers));
        Assert.True(room.TryJoin("a", a));
        Assert.All((string[])["c", "d", "e"], cat => Assert.True(room.TryJoin(cat, Alone())));
        room.RunUntil(() => room.HasStarted, max: 1);
        Assert.Equal(room.SideOf("a"), room.SideOf("b"));
        Assert.Equal([("home", "b")], room.State.StoppedSearches);                 // nobody has ended the second search
    }

    /// <summary>Otherwise the player would wait alone in another room, and the others for a sixth one.</summary>
    [Fact]
    public void Player_who_was_away_can_return_to_a_ladder_room_that_still_waits()
    {
        var room = new SimulatedRoom(Alone(MatchModeType.LadderMatching));
        var searcher = Alone(MatchModeType.LadderMatching);
        for (int i = 0; i < 5; i++) room.TryJoin("cat" + i, searcher);
        room.Silence("cat0");
        room.RunUntil(() => room.Second == 8);
        room.TryJoin("cat5", searcher);
        room.RunUntil(() => room.Redirected.Contains("cat0"));
        room.Leave("cat0");
        room.Return("cat0");
        Assert.True(room.TryJoin("cat0", searcher));
        room.RunUntil(() => room.HasStarted, max: 1);
    }

    /// <summary>
    /// Many players share few IP addresses. Some search with friends, who may have another address. Players who are
    /// refused by one room try the next.
    /// </summary>
    [Theory, InlineData(MatchModeType.Qualifying), InlineData(MatchModeType.LadderMatching)]
    public void Ranked_match_puts_all_players_with_the_same_address_on_one_side(MatchModeType mode)
    {
        var (random, begun) = (new Random(5), 0);
        for (int i = 0; i < 500; i++)
        {
            var (rooms, addresses) = (new List<SimulatedRoom>(), new Dictionary<string, string>());
            for (int turn = 0; turn < 20; turn++)
            {
                string[] group = [.. Enumerable.Range(0, mode == MatchModeType.LadderMatching ? 1 : random.Next(1, 4))
                    .Select(n => $"{turn}.{n}")];
                Searcher CreateSearcher(string one) => Alone(mode, level: 4) with
                    { TeamRoom = group.Length == 1 ? "" : "room" + turn,
                        Friends = [.. group.Where(other => other != one)], IpAddress = addresses[one] };
                foreach (string one in group) addresses[one] = $"house{random.Next(1 + i % 8)}";
                if (rooms.Find(room => !room.HasStarted
                    && room.TryJoin(group[0], CreateSearcher(group[0]))) is not { } found)
                {
                    rooms.Add(found = new(CreateSearcher(group[0])));
                    Assert.True(found.TryJoin(group[0], CreateSearcher(group[0])));
                }
                foreach (string friend in group[1..]) found.TryJoin(friend, CreateSearcher(friend));
            }
            foreach (var room in rooms)
            {
                room.RunUntil(() => room.HasStarted || room.Second > 30);
                if (!room.HasStarted) continue;
                begun++;
                var seated = room.Players.Where(one => room.SideOf(one) >= 0).ToArray();
                Assert.All(seated.GroupBy(one => addresses[one]),
                    static neighbours => Assert.True(neighbours.Count() < 4));
                Assert.All(seated.GroupBy(one => addresses[one]),
                    neighbours => Assert.Single(neighbours.DistinctBy(room.SideOf)));
                Assert.All([0, 1], side => Assert.True(seated.Count(one => room.SideOf(one) == side) <= 3));
            }
        }
        Assert.True(begun > 500, $"only {begun} matches have started");
    }

    /// <summary>At random, players arrive, leave, fall silent or never come.</summary>
    [Fact]
    public void Match_never_separates_friends_or_has_too_many_players_on_a_side()
    {
        var random = new Random(11);
        for (int i = 0; i < 3000; i++)
        {
            var mode = random.Next(3) == 0 ? MatchModeType.Qualifying : MatchModeType.Matching;
            SimulatedRoom? room = null;
            var groups = new List<string[]>();
            for (int turn = 0; turn < 40 && room is not { HasStarted: true }; turn++)
            {
                string[] group = [.. Enumerable.Range(0, random.Next(1, 4)).Select(n => $"{turn}.{n}")];
                Searcher CreateSearcher(string one) =>
                    Alone(mode, level: random.Next(1, 5)) with { TeamRoom = group.Length == 1 ? "" : "room" + turn,
                        Friends = [.. group.Where(other => other != one)] };
                room ??= new(CreateSearcher(group[0]));
                int come = random.Next(4) == 0 ? group.Length - 1 : group.Length;
                bool isIn = group[..come].Count(one => room.TryJoin(one, CreateSearcher(one))) > 0;
                if (isIn) groups.Add(group);
                if (room.State.Members.Count == 0) break;
                string any = room.Players[random.Next(room.Players.Length)];
                switch (random.Next(5)) { case 0: room.Leave(any); break; case 1: room.Silence(any); break; case 2: room.Return(any); break; }
                if (room.State.Members.Count == 0) break;
                int until = room.Second + random.Next(15);
                room.RunUntil(() => room.HasStarted || room.Second >= until);
            }
            if (room is not { HasStarted: true }) continue;
            string[] seated = [.. groups.SelectMany(static g => g).Where(one => room.SideOf(one) >= 0)];
            Assert.InRange(seated.Count(one => room.SideOf(one) == 0), 1, 3);
            Assert.InRange(seated.Count(one => room.SideOf(one) == 1), 0, 3);
            Assert.All(groups, group =>
                Assert.True(group.Select(one => room.SideOf(one)).Distinct().Count() == 1
                    || group.Any(one => room.State.Properties.Get(RoomProperties.SearchLeavers).Contains(one)),
                    string.Join(' ', group.Select(one => $"{one}:{room.SideOf(one)}"))));
        }
    }
}
