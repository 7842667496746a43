/*
 * Checks how searchers are counted and how search rooms turn teams into matches, on a simulated
 * clock. Two tests feed room summaries straight to a SearcherCounter; the others go through
 * SimulatedRoom, which wraps a ServerRoom whose Search comes from Matchmaker.Create. A test
 * creates the room from a first searcher, seats teams with Join or TryJoin, and then calls
 * RunUntil, the one place where the clock moves. For each simulated second, RunUntil records a
 * contact for the players who respond and then updates the search, which may start the match or
 * remove players. The outcome is read back from the room's members and properties, such as
 * HasStarted and the side of a player.
 */
using Velmora.Sim;

namespace Velmora.Server.Tests;

/// <summary>Simulates search rooms second by second, without a server.</summary>
public sealed class MatchmakerTests
{
    /// <summary>
    /// Crowd is the default SearcherCount of a simulated room, so a test that doesn't set it runs
    /// as if 1000 people were searching. CreateSearcher assumes 50 matches played unless a test
    /// passes another number, such as 0 for a newcomer.
    /// </summary>
    const int ExperiencedMatches = 50, Crowd = 1000;

    /// <summary>A modified client can have seats in many rooms.</summary>
    [Fact]
    public void Searcher_count_includes_each_account_once_per_pool()
    {
        var counter = new SearcherCounter();
        var ownSearcher = CreateSearcher();
        // A null searcher gives a room without a pool, whose players raise PlayerCount but not the
        // count of a pool. The player named "away" gets a seat marked IsAway.
        RoomSummary CreateRoom(int number, Searcher? searcher, params string[] players)
        {
            RoomSeat[] seats =
                [.. players.Select(static player => new RoomSeat(player, default, 1, 1, IsAway: player == "away"))];
            return new($"{number}", $"{number}", 1, false, true, Search: null, 10, [], "", seats, Pool: searcher?.Pool);
        }
        // Rooms 5 to 10 share one pool and hold liar, a and b, which makes 3; the away player
        // isn't counted. In the whole list, c, d and new come on top, which makes 6. Rooms 11 and
        // 12 differ from that pool in one property each, to show that mode and low priority both
        // separate pools.
        RoomSummary[] rooms =
        [
            .. Enumerable.Range(0, 5).Select(i => CreateRoom(i, null, "liar")),
            .. Enumerable.Range(5, 5).Select(i => CreateRoom(i, ownSearcher, "liar", "a")),
            CreateRoom(10, ownSearcher, "b", "away"),
            CreateRoom(11, ownSearcher with { Mode = MatchModeType.Qualifying }, "c"),
            CreateRoom(12, ownSearcher with { IsLowPriority = true }, "d"),
            CreateRoom(13, null, "new")
        ];
        foreach (var room in rooms) counter.AddOrRemove(room, isAdded: true);
        Assert.Equal((3, 6), (counter.CountSearching(ownSearcher.Pool), counter.PlayerCount));
        Assert.Equal(1, counter.CountSearching(new(MatchModeType.Qualifying, false)));
        // Rooms 0 to 8 go, but room 9 still holds liar and a, and room 10 holds b. A counter that
        // dropped an account as soon as one of its rooms closed would fail here.
        foreach (var room in rooms[..9]) counter.AddOrRemove(room, isAdded: false);
        Assert.Equal((3, 6), (counter.CountSearching(ownSearcher.Pool), counter.PlayerCount));
        foreach (var room in rooms[9..]) counter.AddOrRemove(room, isAdded: false);
        Assert.Equal((0, 0), (counter.CountSearching(ownSearcher.Pool), counter.PlayerCount));
    }

    /// <summary>
    /// Otherwise one person could pretend to be a crowd, in which matches wait for players instead of bots.
    /// </summary>
    [Theory, InlineData("home", 3), InlineData("", 200)]
    public void Searcher_count_includes_three_neighbours_at_most(string ipAddress, int expectedCount)
    {
        var pool = CreateSearcher().Pool;
        var counter = new SearcherCounter();
        RoomSummary[] rooms = [.. Enumerable.Range(0, 200).Select(i => CreateRoom($"neighbour {i}", ipAddress))];
        foreach (var room in rooms) counter.AddOrRemove(room, isAdded: true);
        Assert.Equal(expectedCount, counter.CountSearching(pool));
        counter.AddOrRemove(CreateRoom("stranger", "elsewhere"), isAdded: true);
        // Neighbour 0 and the stranger remain, hence 2 for both addresses. The limit must not
        // distort later removals: subtracting 199 from a capped count of 3, or forgetting which
        // neighbours were over the limit, would give a wrong number.
        foreach (var room in rooms[1..]) counter.AddOrRemove(room, isAdded: false);
        Assert.Equal(2, counter.CountSearching(pool));

        RoomSummary CreateRoom(string player, string address)
        {
            // The counter sees nothing but the summary, so the effect of the address has to reach
            // it through CreateSummary. That is why a real ServerRoom with a member is built here,
            // unlike in the test above.
            var room = new ServerRoom { Name = player, Rules = "", Options = new(1), SearchPool = pool };
            room.AddMember(new() { User = player, IpAddress = address });
            return room.CreateSummary();
        }
    }

    /// <summary>
    /// A search room whose players join, leave and stop responding. Each second, it checks whether the match can start.
    /// </summary>
    sealed class SimulatedRoom
    {
        /// <summary>
        /// Read once for the class, because the random tests create thousands of rooms.
        /// </summary>
        static readonly QuickMatchConfig config = QuickMatchConfig.Read(DataFolder.Find());
        readonly QuickStart quickStart = new(config, new(1));
        readonly HashSet<string> silentPlayers = [];
        /// <summary>
        /// Kept by reference, so a test can add players after it has created the room. A player
        /// without an entry searches with an empty address.
        /// </summary>
        readonly Dictionary<string, string> addresses;

        /// <param name="addresses">IP addresses, by player</param>
        public SimulatedRoom(Searcher firstSearcher, Dictionary<string, string>? addresses = null)
        {
            // The first searcher determines the number of seats, the visibility and the search
            // itself, but doesn't get a seat here. The test has to call Join or TryJoin for them
            // afterwards.
            this.addresses = addresses ?? [];
            State = new()
            {
                Name = "search", Rules = "", Options = new(MatchMode.Of(firstSearcher.Mode).Seats),
                IsVisible = !firstSearcher.PlaysBotsOnly, Search = Matchmaker.Create(firstSearcher, new(1))
            };
        }

        public ServerRoom State { get; }

        /// <summary>The number of players who search for the same mode.</summary>
        public int SearcherCount { get; init; } = Crowd;
        /// <summary>
        /// Changes in RunUntil and nowhere else, so teams that join between two runs arrive at the
        /// same moment.
        /// </summary>
        public int Second { get; private set; }
        /// <summary>
        /// The room's time in milliseconds: second 40 is 1,040,000.
        /// </summary>
        public long Now => 1_000_000 + Second * 1000L;
        public bool HasStarted => State.Properties.Get(RoomProperties.HasStarted);
        public string[] Players => [.. State.Members.Select(m => m.User)];

        /// <summary>Seats a team, its leader first.</summary>
        /// <returns>false if the room refuses the team</returns>
        public bool TryJoin(Searcher searcher, params string[] team)
        {
            // The leader's name serves as TeamRoom for the whole team, and Leave removes players
            // by that name. Friends lists the others: in a team of a, b and c, b gets a and c.
            SearchingPlayer[] players = [.. team.Select(player => new SearchingPlayer(player, searcher with
            {
                TeamRoom = team[0], Friends = [.. team.Where(other => other != player)],
                IpAddress = addresses.GetValueOrDefault(player, "")
            }))];
            State.Search!.Seat(State, players, Now, Now, SearcherCount);
            // Success is judged by who has a seat afterwards. A team that is seated in part counts
            // as refused, while a player who already had a seat counts as seated.
            return team.All(player => State.Find(player) != null);
        }

        /// <summary>Seats a team that the room must accept.</summary>
        public void Join(Searcher searcher, params string[] team)
        {
            bool hasJoined = TryJoin(searcher, team);
            Assert.True(hasJoined, $"the room refuses {string.Join(' ', team)}");
        }

        /// <summary>
        /// Takes effect in the next simulated second, when RunUntil skips the player's contact. The
        /// player keeps the seat until the search removes it.
        /// </summary>
        public void StopResponding(string user) => silentPlayers.Add(user);
        public void ResumeResponding(string user) => silentPlayers.Remove(user);

        /// <returns>false if the match has started</returns>
        public bool Leave(string user) => State.Search!.Remove(State, State.Find(user)!.Searcher!.TeamRoom, Now);

        /// <summary>Lets time pass until the condition is true, and returns how many seconds that took.</summary>
        public int RunUntil(Func<bool> condition, int maxWait = 300)
        {
            // The condition is checked before the limit. If it already holds, the result is 0, and
            // if it becomes true in second maxWait, that still passes. With maxWait 1, the room
            // gets one update at most.
            int start = Second;
            while (!condition())
            {
                Assert.True(
                    Second - start < maxWait, $"still waiting after {maxWait} s with {string.Join(' ', Players)}");
                Second++;
                // Contacts are recorded before the update, which gets the same time. In the other
                // order, the last contact of a responsive player would look a second old.
                foreach (var member in State.Members)
                    if (!silentPlayers.Contains(member.User)) member.RecordContact(Now);
                State.Search!.Update(State, Now, SearcherCount, quickStart);
            }
            return Second - start;
        }

        /// <summary>
        /// The tests treat a negative side as "not in the match", and 0 and 1 as the two sides.
        /// </summary>
        public int GetSide(string user) => State.Properties.Get(RoomProperties.GetSideKey(user));
    }

    static Searcher CreateSearcher(MatchModeType mode = MatchModeType.Matching, int level = 1,
        int played = ExperiencedMatches) =>
        new(mode, "", [], level, played, 5, 0, false, false);

    /// <summary>
    /// Joining takes no simulated time, so the measured time starts when the last player is seated.
    /// Both bounds are inclusive. A range of 0 to 1 demands a start at the first update at the
    /// latest, as for six players, while four players of level 2 must wait 26 to 31 seconds before
    /// the match starts.
    /// </summary>
    [Theory]
    [InlineData(MatchModeType.Practice, 1, 1, 0, 1)]
    [InlineData(MatchModeType.AIMatching, 1, 1, 5, 7)]
    [InlineData(MatchModeType.AIMatching, 3, 1, 0, 1)]             // all seats are taken
    [InlineData(MatchModeType.Matching, 1, 1, 5, 9)]
    [InlineData(MatchModeType.Qualifying, 1, 1, 5, 9)]
    [InlineData(MatchModeType.Matching, 4, 2, 26, 31)]
    [InlineData(MatchModeType.Matching, 6, 4, 0, 1)]
    [InlineData(MatchModeType.LadderMatching, 6, 4, 0, 1)]
    public void Match_starts_within_the_usual_time_of_its_mode(MatchModeType mode, int players, int level,
        int minSeconds, int maxSeconds)
    {
        var room = new SimulatedRoom(CreateSearcher(mode, level));
        for (int i = 0; i < players; i++) room.Join(CreateSearcher(mode, level), "cat" + i);
        Assert.InRange(room.RunUntil(() => room.HasStarted), minSeconds, maxSeconds);
    }

    /// <summary>Groups of all sizes arrive some seconds apart.</summary>
    [Theory, InlineData(MatchModeType.Matching), InlineData(MatchModeType.Qualifying)]
    public void Every_match_starts_within_a_minute_while_few_players_search(MatchModeType mode)
    {
        const int SecondsBetweenGroups = 3, MaxSeconds = 61;
        int[] sizes = [1, 2, 3];
        var groupCombinations = sizes.Select(static size => new[] { size }).ToList();
        // The list grows while the loop walks through it, which a foreach wouldn't allow.
        // Sequences with fewer than six players are extended by 1, 2 and 3: [2, 3] yields [2, 3,
        // 1], [2, 3, 2] and [2, 3, 3]. These have 6 to 8 players and aren't extended further.
        for (int i = 0; i < groupCombinations.Count; i++)
            if (groupCombinations[i].Sum() < 6)
                groupCombinations.AddRange(sizes.Select(size => (int[])[.. groupCombinations[i], size]));
        foreach (int[] groups in groupCombinations)
        {
            var rooms = new List<SimulatedRoom>();
            foreach (var (i, size) in groups.Index())
            {
                string[] group = [.. Enumerable.Range(0, size).Select(n => $"{i}.{n}")];
                var searcher = CreateSearcher(mode, MatchLevel.MaxLevel);
                // TryJoin seats the group as a side effect, and Exists stops at the first room
                // that accepts it, so the order of the rooms matters. A group that is refused
                // everywhere opens a room of its own, and one sequence can thus end in several
                // matches.
                if (!rooms.Exists(room => !room.HasStarted && room.TryJoin(searcher, group)))
                {
                    // The search is told how few people there are in total, instead of the default
                    // crowd. The leader is group[0], so the friends are the rest of the group.
                    rooms.Add(new(searcher with { Friends = group[1..] }) { SearcherCount = groups.Sum() });
                    rooms[^1].Join(searcher, group);
                }
                // Each room has its own clock, which starts at 0 when the room is created, so the
                // end of the pause is calculated per room. The clock of a started room stands
                // still.
                foreach (var room in rooms)
                    for (int end = room.Second + SecondsBetweenGroups; room.Second < end && !room.HasStarted;)
                        room.RunUntil(() => room.HasStarted || room.Second >= end);
            }
            // The limit counts from the end of the last pause, so it comes on top of the seconds
            // that a room has already spent between groups.
            foreach (var room in rooms) room.RunUntil(() => room.HasStarted, MaxSeconds);
        }
    }

    [Fact]
    public void Newcomers_match_starts_at_once_but_a_ladder_match_waits_for_six_players()
    {
        var room = new SimulatedRoom(CreateSearcher(played: 0));
        room.TryJoin(CreateSearcher(played: 0), "new");
        // SimulatedRoom derives the visibility from PlaysBotsOnly, so this checks that a searcher
        // without any matches is one who plays against bots only.
        Assert.False(room.State.IsVisible);
        room.RunUntil(() => room.HasStarted, maxWait: 1);
        // Many players search, but nobody else may join the friends.
        var friendsSearcher = CreateSearcher() with { NewFriends = 1 };
        var friendsRoom = new SimulatedRoom(friendsSearcher with { Friends = ["b"] });
        friendsRoom.Join(friendsSearcher, "a", "b");
        friendsRoom.RunUntil(() => friendsRoom.HasStarted, maxWait: 61);
        var ladderRoom = new SimulatedRoom(CreateSearcher(MatchModeType.LadderMatching));
        for (int i = 0; i < 5; i++) ladderRoom.TryJoin(CreateSearcher(MatchModeType.LadderMatching), "cat" + i);
        // The condition ignores HasStarted, so the room really lives through all 600 seconds. An
        // equal maxWait is enough, because RunUntil checks the condition before the limit.
        ladderRoom.RunUntil(() => ladderRoom.Second == 600, maxWait: 600);
        Assert.False(ladderRoom.HasStarted);
    }

    /// <summary>The room is full, but one of two friends has stopped responding.</summary>
    [Fact]
    public void Match_waits_ten_seconds_for_an_absent_player_and_then_starts_without_the_friends()
    {
        var room = new SimulatedRoom(CreateSearcher() with { Friends = ["e"] });
        room.Join(CreateSearcher(), "d", "e");
        Assert.All((string[])["a", "b", "c"], cat => room.Join(CreateSearcher(), cat));
        room.StopResponding("e");
        // The sixth player may join only once e counts as absent. Otherwise the full room could
        // start at its next update, and there would be no wait to measure.
        room.RunUntil(() => !room.State.Find("e")!.IsResponsive(room.Now));
        room.Join(CreateSearcher(), "f");        // six players: the match could start
        Assert.InRange(room.RunUntil(() => room.Players.Length < 6), 10, 12);
        // Although d has responded all the time, d loses the seat together with e, because a team
        // isn't split. The four who stay must then get a match within RunUntil's default limit.
        Assert.Equal(["a", "b", "c", "f"], room.Players);
        room.RunUntil(() => room.HasStarted);
    }

    /// <summary>
    /// From the start time on, players have a minute to enter the match, and can't search for another one. The start
    /// time of a match that has waited for a friend isn't in the past.
    /// </summary>
    [Fact]
    public void Match_begins_when_an_absent_friend_is_back()
    {
        var searcher = CreateSearcher(MatchModeType.AIMatching);
        var room = new SimulatedRoom(searcher with { Friends = ["b"] });
        room.Join(searcher, "a", "b");
        room.StopResponding("b");
        // StopResponding has to accompany the disconnection: RunUntil would otherwise record a
        // contact for b in the next second, and such a contact is what brings b back at second 40.
        room.State.Find("b")!.MarkDisconnected(room.Now);
        room.RunUntil(() => room.Second == 40);
        room.ResumeResponding("b");
        // One update is allowed, so the match starts in second 41 and its time must be 1,041,000,
        // not the second in which the two friends took their seats.
        room.RunUntil(() => room.HasStarted, maxWait: 1);
        Assert.Equal(room.Now, room.State.CreateSummary().DrawnMatch!.Time);
    }

    /// <summary>
    /// The team room learns from the status whether it has lost its seats, and whether the match has started.
    /// </summary>
    [Fact]
    public void Team_can_leave_the_search_until_its_match_has_started()
    {
        var searcher = CreateSearcher(level: 4);
        var room = new SimulatedRoom(searcher);
        room.Join(searcher, "a", "b");
        room.Join(searcher, "c");
        // The leader goes too, although b is the one who leaves: Leave looks up b's TeamRoom,
        // which is "a". GetStatus takes the same name, and its null result means that the team has
        // no seats here any more.
        bool hasLeft = room.Leave("b");
        Assert.True(hasLeft);
        Assert.Equal(["c"], room.Players);
        Assert.Null(room.State.Search!.GetStatus(room.State, "a"));
        room.Join(searcher, "a", "b");
        Assert.All((string[])["d", "e", "f"], cat => room.Join(searcher, cat));
        // With c, the returning pair and three more, six players are seated, so a single update
        // must do.
        room.RunUntil(() => room.HasStarted, maxWait: 1);
        hasLeft = room.Leave("b");
        Assert.False(hasLeft);
        Assert.True(room.State.Search!.GetStatus(room.State, "a")!.HasStarted);
        Assert.Equal(room.GetSide("a"), room.GetSide("b"));
    }

    [Fact]
    public void Search_room_refuses_a_team_whose_player_has_a_seat_in_another_team()
    {
        var room = new SimulatedRoom(CreateSearcher(MatchModeType.AIMatching));
        room.Join(CreateSearcher(MatchModeType.AIMatching), "a");
        // The refusal must be complete: b doesn't get a seat alone, and a keeps the one from the
        // first search. The list of players at the end confirms both.
        Assert.False(room.TryJoin(CreateSearcher(MatchModeType.AIMatching), "b", "a"));
        room.RunUntil(() => room.HasStarted, maxWait: 10);
        Assert.Equal(["a"], room.Players);
    }

    /// <summary>
    /// If the player couldn't return, they would wait alone in another room, and the others would wait for a sixth
    /// player.
    /// </summary>
    [Fact]
    public void Player_who_was_away_can_return_to_a_ladder_room_that_still_waits()
    {
        var room = new SimulatedRoom(CreateSearcher(MatchModeType.LadderMatching));
        var searcher = CreateSearcher(MatchModeType.LadderMatching);
        for (int i = 0; i < 5; i++) room.TryJoin(searcher, "cat" + i);
        room.StopResponding("cat0");
        // The sixth player joins after eight seconds of silence from cat0. If all six were
        // responsive, the match would start, and cat0 would not lose the seat as the next step
        // requires.
        room.RunUntil(() => room.Second == 8);
        room.TryJoin(searcher, "cat5");
        room.RunUntil(() => !room.Players.Contains("cat0"));
        room.ResumeResponding("cat0");
        room.Join(searcher, "cat0");
        room.RunUntil(() => room.HasStarted, maxWait: 1);
    }

    /// <summary>
    /// Many players share few IP addresses. Some search with friends, who may have another address. Players who are
    /// refused by one search room try the next.
    /// </summary>
    [Theory, InlineData(MatchModeType.Qualifying), InlineData(MatchModeType.LadderMatching)]
    public void Ranked_match_puts_all_players_with_the_same_address_on_one_side(MatchModeType mode)
    {
        // The fixed seed repeats the same groups and addresses, so that a failure can be
        // reproduced.
        var random = new Random(5);
        int startedMatches = 0;
        for (int i = 0; i < 500; i++)
        {
            var rooms = new List<SimulatedRoom>();
            var addresses = new Dictionary<string, string>();
            for (int turn = 0; turn < 20; turn++)
            {
                // Ladder players search alone here. Other groups have one to three players,
                // because the upper bound of Next is exclusive.
                int size = mode == MatchModeType.LadderMatching ? 1 : random.Next(1, 4);
                string[] group = [.. Enumerable.Range(0, size).Select(n => $"{turn}.{n}")];
                var searcher = CreateSearcher(mode, level: 4);
                // Round i draws from 1 + i % 8 addresses: in round 0 everybody shares one, and in
                // round 7 there are eight. The entries must exist before TryJoin, which copies
                // them into the searchers.
                foreach (string player in group) addresses[player] = $"address{random.Next(1 + i % 8)}";
                if (rooms.Exists(room => !room.HasStarted && room.TryJoin(searcher, group))) continue;
                rooms.Add(new(searcher with { Friends = group[1..] }, addresses));
                rooms[^1].Join(searcher, group);
            }
            foreach (var room in rooms)
            {
                // A room that still waits in second 31 is skipped, as it has no sides to check.
                room.RunUntil(() => room.HasStarted || room.Second > 30);
                if (!room.HasStarted) continue;
                startedMatches++;
                var seatedPlayers = room.Players.Where(player => room.GetSide(player) >= 0).ToArray();
                // A side has three places, so four players with one address could not be kept
                // together.
                Assert.All(seatedPlayers.GroupBy(player => addresses[player]),
                    static neighbours => Assert.True(neighbours.Count() < 4));
                Assert.All(seatedPlayers.GroupBy(player => addresses[player]),
                    neighbours => Assert.Single(neighbours.DistinctBy(room.GetSide)));
                Assert.All([0, 1],
                    side => Assert.True(seatedPlayers.Count(player => room.GetSide(player) == side) <= 3));
            }
        }
        // Rooms that don't start are skipped, so without this minimum the test would pass even if
        // no match ever started.
        Assert.True(startedMatches > 500, $"only {startedMatches} matches have started");
    }

    [Theory, InlineData(MatchModeType.Matching), InlineData(MatchModeType.Qualifying),
        InlineData(MatchModeType.LadderMatching)]
    public void Two_strongest_players_of_a_match_are_opponents(MatchModeType mode)
    {
        // One number serves as matches played, rank and ladder score, so the same two players are
        // the strongest whichever of these values a mode compares. They join first and third, so
        // the order of arrival isn't the order of strength.
        int[] strengths = [60, 10, 50, 20, 30, 40];
        for (int i = 0; i < 20; i++)                                        // the sides are drawn at random
        {
            var room = new SimulatedRoom(CreateSearcher(mode, MatchLevel.MaxLevel));
            foreach (int strength in strengths)
                room.Join(CreateSearcher(mode, MatchLevel.MaxLevel, played: strength) with
                {
                    Rank = strength, LadderScore = strength
                }, $"{strength}");
            room.RunUntil(() => room.HasStarted, maxWait: 1);
            Assert.NotEqual(room.GetSide("60"), room.GetSide("50"));
        }
    }

    /// <summary>At random, teams join and leave, and players stop responding.</summary>
    [Fact]
    public void Match_never_separates_friends_or_has_too_many_players_on_a_side()
    {
        var random = new Random(11);
        int startedMatches = 0;
        for (int i = 0; i < 3000; i++)
        {
            var mode = random.Next(3) == 0 ? MatchModeType.Qualifying : MatchModeType.Matching;
            SimulatedRoom? room = null;
            var groups = new List<string[]>();
            for (int turn = 0; turn < 40 && room is not { HasStarted: true }; turn++)
            {
                string[] group = [.. Enumerable.Range(0, random.Next(1, 4)).Select(n => $"{turn}.{n}")];
                var searcher = CreateSearcher(mode, level: random.Next(1, 5));
                // The first group shapes the room. A refused group isn't recorded and doesn't come
                // again, because player names contain the turn.
                room ??= new(searcher with { Friends = group[1..] });
                if (room.TryJoin(searcher, group)) groups.Add(group);
                // Without players, there is no random one to pick, and the index below would be
                // out of range. The check after the switch is needed as well, because Leave takes
                // a whole team out.
                if (room.Players.Length == 0) break;
                string randomPlayer = room.Players[random.Next(room.Players.Length)];
                // Draws of 3 and 4 change nothing, so on average two turns in five just let time
                // pass. Resuming has no effect on a player who wasn't silent.
                switch (random.Next(5))
                {
                    case 0: room.Leave(randomPlayer); break;
                    case 1: room.StopResponding(randomPlayer); break;
                    case 2: room.ResumeResponding(randomPlayer); break;
                }
                if (room.Players.Length == 0) break;
                // Between 0 and 14 seconds pass. With 0, the condition holds at once, the room
                // gets no update, and the next group arrives at the same moment.
                int endSecond = room.Second + random.Next(15);
                room.RunUntil(() => room.HasStarted || room.Second >= endSecond);
            }
            if (room is not { HasStarted: true }) continue;
            startedMatches++;
            string[] seatedPlayers = [.. groups.SelectMany(static g => g).Where(player => room.GetSide(player) >= 0)];
            // Side 0 must have at least one player, whereas side 1 may have none, since bots can
            // take its places.
            Assert.InRange(seatedPlayers.Count(player => room.GetSide(player) == 0), 1, 3);
            Assert.InRange(seatedPlayers.Count(player => room.GetSide(player) == 1), 0, 3);
            // This includes teams that left before the start: their members must share one value,
            // too, which is then that of a player without a side.
            Assert.All(groups, group => Assert.Single(group.DistinctBy(room.GetSide)));
        }
        Assert.True(startedMatches > 1000, $"only {startedMatches} matches have started");
    }
}
