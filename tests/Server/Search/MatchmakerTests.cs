using Velmora.Sim;

namespace Velmora.Server.Tests;

/// <summary>The room of a search by itself, second by second.</summary>
public sealed class MatchmakerTests
{
    const int Experienced = 50, Crowd = 1000;

    /// <summary>With made-up programs an account sits in many rooms.</summary>
    [Fact]
    public void About_is_who_searches_for_the_same_and_each_once()
    {
        var (heads, own) = (new SearcherCounter(), Alone());
        RoomSummary Room(int number, Searcher? searcher, params string[] players) => new($"{number}", $"{number}", 1, false, true,
            searcher == null ? null : SearchSummary.From(searcher), 10, [], "",
            [.. players.Select(static one => new RoomSeat(one, default, 1, 1, IsAway: one == "away"))]);
        RoomSummary[] all = [.. Enumerable.Range(0, 5).Select(i => Room(i, null, "liar")), .. Enumerable.Range(5, 5).Select(i => Room(i, own, "liar", "a")),
            Room(10, own, "b", "away"), Room(11, own with { Mode = MatchModeType.Qualifying }, "c"), Room(12, own with { IsLowPriority = true }, "d"),
            Room(13, own with { Played = 0 }, "new")];
        foreach (var room in all) heads.Count(room, isNow: true);
        Assert.Equal((3, 1, 6), (heads.CountSearching(own.Pool), heads.CountSearching(new(MatchModeType.Qualifying, false)), heads.PlayerCount));
        foreach (var room in all[..9]) heads.Count(room, isNow: false);
        Assert.Equal((3, 6), (heads.CountSearching(own.Pool), heads.PlayerCount));
        foreach (var room in all[9..]) heads.Count(room, isNow: false);
        Assert.Equal((0, 0), (heads.CountSearching(own.Pool), heads.PlayerCount));
    }

    /// <summary>Players come, go and fall silent; each second the room looks whether it is time.</summary>
    sealed class SimulatedRoom
    {
        static readonly QuickMatchConfig shipped = QuickMatchConfig.Read(DataFolder.Find());
        readonly QuickStart quick = new(shipped, new(1));
        readonly HashSet<string> silent = [];

        public SimulatedRoom(Searcher first) => Room = new()
        {
            Name = "hall", Rules = "here", Options = new(MatchMode.Of(first.Mode).Seats) { PlayerTtl = 60_000 },
            IsVisible = !first.PlaysBotsOnly, Search = Matchmaker.For(first, new(1))
        };

        public ServerRoom Room { get; }
        public int About { get; init; } = Crowd;
        public int Second { get; private set; }
        long Now => 1_000_000 + Second * 1000L;
        public bool HasBegun => Room.Properties.Get(RoomProperties.HasStarted);
        public string[] Players => [.. Room.Members.Select(m => m.User)];
        public string[] Elsewhere => Room.Properties.Get(RoomProperties.RedirectedPlayers);

        /// <returns>false: it isn't open for the player</returns>
        public bool Come(string user, Searcher searcher)
        {
            var member = Room.Find(user);
            if (member == null && (!Room.HasSeats(user, searcher.Friends) || Room.Members.Count > 0 && !Room.Search!.MayEnter(Room, user, searcher, About)))
                return false;
            member ??= new() { User = user, SeatedAt = Now };
            member.Searcher = searcher;
            member.RecordContact(Now);
            Room.AddMember(member);
            Room.AddFriends(member, Now);
            return true;
        }

        public void Silence(string user) => silent.Add(user);
        public void Return(string user)
        {
            silent.Remove(user);
            if (Room.Find(user) is not { AwaySince: > 0 } back) return;
            back.RecordContact(Now);
            Room.AddMember(back);
        }
        public void Leave(string user) => Room.Remove(Room.Find(user)!, Now);

        /// <returns>how many have passed until it was so</returns>
        public int Until(Func<bool> condition, int max = 300)
        {
            int start = Second;
            while (!condition())
            {
                Assert.True(Second - start < max, $"nothing comes in {max} s, with {string.Join(' ', Players)} there");
                Second++;
                foreach (var member in Room.Members)
                    if (member.AwaySince == 0 && !silent.Contains(member.User)) member.RecordContact(Now);
                Room.RemoveSilentMembers(Now);
                Room.Search!.Update(Room, Now, About, quick);
            }
            return Second - start;
        }

        public int SideOf(string user) => Room.Properties.Get(RoomProperties.GetSideKey(user));
    }

    static Searcher Alone(MatchModeType mode = MatchModeType.Matching, int level = 1, int played = Experienced) =>
        new(mode, "", [], level, played, 5, 0, false, false);
    static Searcher With(string home, params string[] friends) => Alone() with { TeamRoom = home, Friends = friends };

    [Theory]
    [InlineData(MatchModeType.Practice, 1, 1, 0, 1)]
    [InlineData(MatchModeType.AIMatching, 1, 1, 5, 7)]
    [InlineData(MatchModeType.AIMatching, 3, 1, 0, 1)]             // all seats are taken
    [InlineData(MatchModeType.Matching, 1, 1, 5, 9)]
    [InlineData(MatchModeType.Qualifying, 1, 1, 5, 9)]
    [InlineData(MatchModeType.Matching, 4, 2, 26, 31)]
    [InlineData(MatchModeType.Matching, 6, 4, 0, 1)]
    [InlineData(MatchModeType.LadderMatching, 6, 4, 0, 1)]
    public void It_begins_in_its_usual_time(MatchModeType mode, int players, int level, int min, int max)
    {
        var hall = new SimulatedRoom(Alone(mode, level));
        for (int i = 0; i < players; i++) Assert.True(hall.Come("cat" + i, Alone(mode, level)));
        Assert.InRange(hall.Until(() => hall.HasBegun), min, max);
    }

    /// <summary>One group after the other, each some seconds later than the one before.</summary>
    [Theory, InlineData(MatchModeType.Matching), InlineData(MatchModeType.Qualifying)]
    public void Every_search_begins_within_a_minute_while_few_players_search(MatchModeType mode)
    {
        const int Pause = 3, Longest = 61;
        int[] sizes = [1, 2, 3];
        var all = sizes.Select(static size => new[] { size }).ToList();
        for (int i = 0; i < all.Count; i++)
            if (all[i].Sum() < 6) all.AddRange(sizes.Select(size => (int[])[.. all[i], size]));
        foreach (int[] groups in all)
        {
            var halls = new List<SimulatedRoom>();
            foreach (var (i, size) in groups.Index())
            {
                string[] group = [.. Enumerable.Range(0, size).Select(n => $"{i}.{n}")];
                Searcher Of(string one) =>
                    Alone(mode, MatchLevel.MaxLevel) with { TeamRoom = size == 1 ? "" : "room" + i, Friends = [.. group.Where(other => other != one)] };
                if (halls.Find(hall => !hall.HasBegun && hall.Come(group[0], Of(group[0]))) is not { } found)
                {
                    halls.Add(found = new(Of(group[0])) { About = groups.Sum() });
                    found.Come(group[0], Of(group[0]));
                }
                foreach (string friend in group[1..]) Assert.True(found.Come(friend, Of(friend)));
                foreach (var hall in halls)
                    for (int end = hall.Second + Pause; hall.Second < end && !hall.HasBegun;) hall.Until(() => hall.HasBegun || hall.Second >= end);
            }
            foreach (var hall in halls) hall.Until(() => hall.HasBegun, Longest);
        }
    }

    [Fact]
    public void A_newcomer_begins_at_once_and_fewer_than_six_never_begin_a_ladder_match()
    {
        var hall = new SimulatedRoom(Alone(played: 0));
        hall.Come("new", Alone(played: 0));
        Assert.False(hall.Room.IsVisible);
        hall.Until(() => hall.HasBegun, max: 1);
        var friends = new SimulatedRoom(With("home", "b") with { NewFriends = 1 });                      // however many search: none of them may join
        Assert.True(friends.Come("a", With("home", "b") with { NewFriends = 1 }) && friends.Come("b", With("home", "a") with { Played = 0 }));
        friends.Until(() => friends.HasBegun, max: 61);
        var ladder = new SimulatedRoom(Alone(MatchModeType.LadderMatching));
        for (int i = 0; i < 5; i++) ladder.Come("cat" + i, Alone(MatchModeType.LadderMatching));
        ladder.Until(() => ladder.Second == 600, max: 600);
        Assert.False(ladder.HasBegun);
    }

    /// <summary>Three strangers have waited long enough as two friends come, one of whom falls silent.</summary>
    [Fact]
    public void Strangers_wait_ten_seconds_for_who_is_away_and_his_friend_goes_on_with_him_elsewhere()
    {
        var hall = new SimulatedRoom(With("home", "e"));
        Assert.True(hall.Come("d", With("home", "e")) && hall.Come("e", With("home", "d")));
        Assert.All((string[])["a", "b", "c"], cat => Assert.True(hall.Come(cat, Alone())));
        hall.Silence("e");
        hall.Until(() => hall.Room.Members.Count == 5 && !hall.Room.Find("e")!.IsResponsive(1_000_000 + hall.Second * 1000L));
        Assert.True(hall.Come("f", Alone()));                                                           // six: it could begin
        Assert.InRange(hall.Until(() => hall.Elsewhere.Length > 0), 10, 12);
        Assert.Equal(["d", "e"], hall.Elsewhere.Order());
        hall.Until(() => hall.HasBegun);
        Assert.Equal([false, false], new[] { "d", "e" }.Select(cat => hall.SideOf(cat) >= 0));
    }

    [Fact]
    public void Friends_wait_a_minute_and_then_it_is_over_for_them()
    {
        var hall = new SimulatedRoom(With("home", "b"));
        hall.Come("a", With("home", "b"));
        Assert.InRange(hall.Until(() => hall.Room.Properties.Get(RoomProperties.SearchLeavers).Contains("b")), 60, 62);
        Assert.Equal([("home", "b")], hall.Room.StoppedSearches);
        Assert.False(hall.HasBegun);
    }

    /// <summary>A stranger has kept the room open in which one of them stopped.</summary>
    [Fact]
    public void Who_searches_anew_finds_nothing_of_his_last_visit()
    {
        var hall = new SimulatedRoom(With("home", "b"));
        Searcher a = With("home", "b"), b = With("home", "a");
        Assert.True(hall.Come("a", a) && hall.Come("b", b) && hall.Come("stranger", Alone()));
        hall.Leave("b");
        Assert.True(hall.Come("b", b));                                             // before his friend has read it
        Assert.Equal(["stranger", "b", "a"], hall.Players);                        // the friend has a seat, and is expected
        Assert.Empty(hall.Room.Properties.Get(RoomProperties.SearchLeavers));
        Assert.True(hall.Come("a", a));
        Assert.All((string[])["c", "d", "e"], cat => Assert.True(hall.Come(cat, Alone())));
        hall.Until(() => hall.HasBegun, max: 1);
        Assert.Equal(hall.SideOf("a"), hall.SideOf("b"));
        Assert.Equal([("home", "b")], hall.Room.StoppedSearches);                             // nobody has ended the second search
    }

    /// <summary>Else he would wait in a room of his own, and they for a sixth.</summary>
    [Fact]
    public void Who_was_away_comes_back_to_those_who_still_wait_on_the_ladder()
    {
        var (hall, own) = (new SimulatedRoom(Alone(MatchModeType.LadderMatching)), Alone(MatchModeType.LadderMatching));
        for (int i = 0; i < 5; i++) hall.Come("cat" + i, own);
        hall.Silence("cat0");
        hall.Until(() => hall.Second == 8);
        hall.Come("cat5", own);
        hall.Until(() => hall.Elsewhere.Contains("cat0"));
        hall.Leave("cat0");
        hall.Return("cat0");
        Assert.True(hall.Come("cat0", own));
        hall.Until(() => hall.HasBegun, max: 1);
    }

    /// <summary>
    /// Many live in few houses, some search with friends, and a friend may sit elsewhere. Whoever finds no place in one room looks for it in the next.
    /// </summary>
    [Theory, InlineData(MatchModeType.Qualifying), InlineData(MatchModeType.LadderMatching)]
    public void For_a_rank_nobody_plays_against_his_own_house(MatchModeType mode)
    {
        var (random, begun) = (new Random(5), 0);
        for (int i = 0; i < 500; i++)
        {
            var (halls, houses) = (new List<SimulatedRoom>(), new Dictionary<string, string>());
            for (int turn = 0; turn < 20; turn++)
            {
                string[] group = [.. Enumerable.Range(0, mode == MatchModeType.LadderMatching ? 1 : random.Next(1, 4)).Select(n => $"{turn}.{n}")];
                Searcher Of(string one) => Alone(mode, level: 4) with
                    { TeamRoom = group.Length == 1 ? "" : "room" + turn, Friends = [.. group.Where(other => other != one)], IpAddress = houses[one] };
                foreach (string one in group) houses[one] = $"house{random.Next(1 + i % 8)}";
                if (halls.Find(hall => !hall.HasBegun && hall.Come(group[0], Of(group[0]))) is not { } found)
                {
                    halls.Add(found = new(Of(group[0])));
                    Assert.True(found.Come(group[0], Of(group[0])));
                }
                foreach (string friend in group[1..]) found.Come(friend, Of(friend));
            }
            foreach (var hall in halls)
            {
                hall.Until(() => hall.HasBegun || hall.Second > 30);
                if (!hall.HasBegun) continue;
                begun++;
                var seated = hall.Players.Where(one => hall.SideOf(one) >= 0).ToArray();
                Assert.All(seated.GroupBy(one => houses[one]), static house => Assert.True(house.Count() < 4));
                Assert.All(seated.GroupBy(one => houses[one]), house => Assert.Single(house.DistinctBy(hall.SideOf)));
                Assert.All([0, 1], side => Assert.True(seated.Count(one => hall.SideOf(one) == side) <= 3));
            }
        }
        Assert.True(begun > 500, $"only {begun} matches have begun");
    }

    /// <summary>Whoever comes, stops, falls silent or never shows up: what begins is always a whole match.</summary>
    [Fact]
    public void No_match_parts_friends_or_has_too_many_on_a_side()
    {
        var random = new Random(11);
        for (int i = 0; i < 3000; i++)
        {
            var mode = random.Next(3) == 0 ? MatchModeType.Qualifying : MatchModeType.Matching;
            SimulatedRoom? hall = null;
            var groups = new List<string[]>();
            for (int turn = 0; turn < 40 && hall is not { HasBegun: true }; turn++)
            {
                string[] group = [.. Enumerable.Range(0, random.Next(1, 4)).Select(n => $"{turn}.{n}")];
                Searcher Of(string one) =>
                    Alone(mode, level: random.Next(1, 5)) with { TeamRoom = group.Length == 1 ? "" : "room" + turn,
                        Friends = [.. group.Where(other => other != one)] };
                hall ??= new(Of(group[0]));
                int come = random.Next(4) == 0 ? group.Length - 1 : group.Length;
                bool isIn = group[..come].Count(one => hall.Come(one, Of(one))) > 0;
                if (isIn) groups.Add(group);
                if (hall.Room.Members.Count == 0) break;
                string any = hall.Players[random.Next(hall.Players.Length)];
                switch (random.Next(5)) { case 0: hall.Leave(any); break; case 1: hall.Silence(any); break; case 2: hall.Return(any); break; }
                if (hall.Room.Members.Count == 0) break;
                int until = hall.Second + random.Next(15);
                hall.Until(() => hall.HasBegun || hall.Second >= until);
            }
            if (hall is not { HasBegun: true }) continue;
            string[] seated = [.. groups.SelectMany(static g => g).Where(one => hall.SideOf(one) >= 0)];
            Assert.InRange(seated.Count(one => hall.SideOf(one) == 0), 1, 3);
            Assert.InRange(seated.Count(one => hall.SideOf(one) == 1), 0, 3);
            Assert.All(groups, group =>
                Assert.True(group.Select(one => hall.SideOf(one)).Distinct().Count() == 1
                    || group.Any(one => hall.Room.Properties.Get(RoomProperties.SearchLeavers).Contains(one)),
                    string.Join(' ', group.Select(one => $"{one}:{hall.SideOf(one)}"))));
        }
    }
}
