using System.Net.NetworkInformation;
using System.Net.Sockets;
using Velmora.Sim;

namespace Velmora.Server.Tests;

/// <summary>Friends search at a server, step by step as their games do it.</summary>
public sealed class MatchSearchTests
{
    static readonly string Home = InRoom.NewName();

    static string[] Ids(IEnumerable<RoomCat> cats) => [.. cats.Select(c => c.Id)];

    [Fact]
    public async Task Without_credit_or_what_the_ladder_asks_for_nobody_is_met_and_the_last_moment_of_waiting_is_forgiven()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        (MatchModeType, int, int, int, int, bool)[] tries =
        [
            (MatchModeType.Qualifying, 0, 79, 0, 0, false), (MatchModeType.Qualifying, 3, 80, 0, 0, true),
            (MatchModeType.LadderMatching, 0, 100, 99, 6, false), (MatchModeType.LadderMatching, 0, 100, 100, 5, false),
            (MatchModeType.LadderMatching, 0, 100, 100, 6, true)
        ];
        foreach (var (i, (mode, seconds, credit, cash, heroes, isIn)) in tries.Index())
        {
            var search = new SeekRoom(new("eu", "", mimi.Id, 1), i + 1, Seeking.Match, Match: new((int)mode));
            await server.Give(user.Id,
                (Account account) => (account.cash, account.unlockHero) =
                    (cash, Enumerable.Range(0, heroes).ToDictionary(static hero => $"{hero}", static _ => true)));
            await server.Give(user.Id, Suspension.Class, new() { ["endSuspensionTime"] = $"{Beijing.Seconds(Beijing.Time(DateTime.UtcNow)) + seconds}" });
            await server.Give(user.Id, (Credit own) => own.creditScore = credit);
            if (isIn) await mimi.Ask(search);
            else Assert.Equal((int)JoinFailure.InvalidOperation, (await Assert.ThrowsAsync<CloudException>(() => mimi.Ask(search))).Code);
        }
    }

    /// <summary>In the room of friends, whose first one says that they search.</summary>
    static async Task<RoomCat[]> Begin(TestServer server, RoomCats cats, int count, MatchModeType mode = MatchModeType.Matching)
    {
        var friends = await cats.Gather(count, _ => [server.Address]);
        // so nobody is dragged along
        var has = new Properties
            { { InRoom.Kind, InRoom.OfFriends }, { InRoom.Mode, mode }, { InRoom.IsSearching, true },
                { InRoom.LineUp, [friends[0].Id, "somebody"] }, { InRoom.Invited, Ids(friends) } };
        foreach (var cat in friends)
        {
            cat.Client.JoinOrCreateRoom(Home, new(3) { PlayerTtl = 1, EmptyRoomTtl = 60_000, Properties = has });
            await cats.Until(() => cat.Client.InRoom);
        }
        friends[1].Room.SetProperties(new() { { InRoom.IsSearching, true } });                         // he doesn't lead them
        friends[0].Room.SetProperties(new() { { InRoom.IsSearching, true }, { InRoom.LineUp, [friends[0].Id, "somebody"] } });
        await cats.Until(() => friends.All(c => c.Room.Properties.Get(InRoom.IsSearching)));
        Assert.All(friends, c => Assert.Equal((friends[0].Id, string.Join(' ', Ids(friends))),
            (c.Room.Properties.Get(InRoom.Leader), string.Join(' ', c.Room.Properties.Get(InRoom.LineUp)))));
        return friends;
    }

    static async Task Leave(RoomCats cats, RoomCat cat)
    {
        cat.Client.LeaveRoom();
        await cats.Until(() => cat.Client.State == RoomClientState.Master);
    }

    static async Task Search(RoomCats cats, RoomCat cat)
    {
        await Leave(cats, cat);
        cat.Client.SearchMatch(new((int)MatchModeType.Matching, Home));
        await cats.Until(() => cat.Client.InRoom);
    }

    [Fact]
    public async Task Friends_get_into_one_match_on_one_side_and_nobody_else_has_a_say()
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        var friends = await Begin(server, cats, 3);
        var stranger = await cats.Enter("stranger", server.Address);
        stranger.Connect();
        await Search(cats, friends[0]);
        string room = friends[0].Room.Name;
        await cats.Until(() => stranger.Client.IsConnected);
        stranger.Client.JoinRoom(room);
        await cats.Until(() => cats.Log.Contains("stranger: can't join, GameClosed"));
        stranger.Client.SearchMatch(new((int)MatchModeType.Matching, Home));
        await cats.Until(() => cats.Log.Contains("stranger: finds no room, GameClosed"));
        await Search(cats, friends[1]);
        friends[1].Client.LocalPlayer.SetProperties(new() { { InPlayer.Hinders, friends[0].Id + "/credit" } });
        friends[1].Room.SetProperties(new() { { InRoom.HasBegun, true }, { InRoom.SideOf(friends[1].Id), 1 }, { InRoom.Elsewhere, [friends[0].Id] } });
        friends[1].Room.Show(false);
        friends[1].Client.LocalPlayer.SetProperties(new() { { "n", 1 } });
        await cats.Until(() => friends[0].Room.Player(friends[1].Id)!.Properties.Int("n") == 1);
        Assert.Empty(friends[0].Room.Said);
        Assert.Equal((false, 0), (friends[0].Room.Properties.Get(InRoom.HasBegun), friends[0].Room.Properties.Get(InRoom.Elsewhere).Length));
        await Leave(cats, friends[2]);
        friends[2].Client.SearchMatch(new((int)MatchModeType.AIMatching, Home));                        // for which everybody is good enough
        await cats.Until(() => cats.Log.Contains("cat2: finds no room, GameClosed"));
        await Search(cats, friends[2]);
        await cats.Until(() => friends.All(c => c.Room.Name == room && c.Room.Properties.Get(InRoom.HasBegun)));
        Assert.All(friends, c => Assert.Equal(0, friends[0].Room.Properties.Get(InRoom.SideOf(c.Id))));

        await Leave(cats, friends[2]);                                                                  // as when his line was away for long
        friends[2].Client.JoinRoom(room);
        await cats.Until(() => friends[2].Client.InRoom && friends[2].Room.Name == room);
    }

    /// <summary>A beginner and his friend, who has played for long, meet nobody; but nobody climbs by that.</summary>
    [Theory, InlineData(MatchModeType.Matching, false), InlineData(MatchModeType.Qualifying, true)]
    public async Task Who_plays_for_his_rank_with_a_new_friend_meets_strangers(MatchModeType mode, bool meets)
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        var friends = await Begin(server, cats, 2, mode);
        var stranger = await cats.Enter("stranger", server.Address);
        foreach (var veteran in (RoomCat[])[friends[0], stranger]) await server.Give(veteran.Id, (Battles own) => own.matchData.totalField = 100);
        stranger.Connect();
        await cats.Until(() => stranger.Client.IsConnected);
        foreach (var cat in friends)
        {
            await Leave(cats, cat);
            cat.Client.SearchMatch(new((int)mode, Home));
            await cats.Until(() => cat.Client.InRoom);
        }
        stranger.Client.SearchMatch(new((int)mode));
        await cats.Until(() => stranger.Client.InRoom);
        Assert.Equal(friends[0].Room.Name, friends[1].Room.Name);
        Assert.Equal(meets, friends[0].Room.Name == stranger.Room.Name);
    }

    [Fact]
    public async Task Players_who_were_let_down_meet_nobody_and_players_who_missed_a_match_meet_everybody_among_few()
    {
        await using var server = await TestServer.Start();
        async Task<string> Search(int? minutesAgo, MatchModeType mode = MatchModeType.Matching, int calledOff = 0, string letDown = "")
        {
            var (player, user) = await server.Enter();
            await player.Ask(new ComeIn());
            await server.Give(user.Id, (Battles own) =>
                (own.matchData.totalField, own.matchData.level, own.calledOff, own.letDown) = (100, 2, calledOff, letDown));
            await server.Give(user.Id, (Account account) => (account.cash, account.unlockHero) =
                (100, "abcdef".ToDictionary(static hero => $"{hero}", static _ => true)));
            if (minutesAgo is { } minutes)
                await server.Give(user.Id, (Suspension own) => (own.suspensionCount, own.endSuspensionTime) =
                    (1, $"{Beijing.Seconds(Beijing.Time(DateTime.UtcNow)) - 60 * minutes}"));
            return (await player.Ask(new SeekRoom(new("eu", "", player.Id, 1), 1, Seeking.Match, Match: new((int)mode)))).Name;
        }

        string honest = await Search(null);
        Assert.Equal([honest, honest], [await Search(5), await Search(null, calledOff: 1)]);
        Assert.NotEqual(honest, await Search(null, calledOff: 2));                                      // he has waited in vain twice
        honest = await Search(null, MatchModeType.Qualifying);
        Assert.NotEqual(honest, await Search(null, MatchModeType.Qualifying, calledOff: 2));
        Assert.Equal(honest, await Search(null, MatchModeType.Qualifying, calledOff: 2, letDown: Beijing.Day(DateTime.UtcNow)));
        Assert.Equal(await Search(null, MatchModeType.LadderMatching), await Search(5, MatchModeType.LadderMatching));          // else he waits for ever
    }

    [Theory, InlineData(OpenSearch.FewPlayers, true), InlineData(OpenSearch.FewPlayers + 1, false)]
    public async Task Players_who_missed_a_match_are_kept_apart_only_in_a_crowd(int searching, bool meets)
    {
        var directory = new RoomDirectory(new(null!, new Clock()));
        Searcher honest = new(MatchModeType.Matching, "", [], MatchLevel.Highest, Played: 100, Rank: 5, LadderScore: 0, IsStreamer: false, IsTester: false);
        for (int i = 0; i < searching; i++)
            await directory.See(new($"full {i}", $"full {i}", 1, IsClosed: false, IsVisible: false, OpenSearch.By(honest), 1, [], "",
                [new($"player {i}", default, 1, 1, IsAway: false)]));
        string room = (await Search("Mimi", honest)).Room;
        var late = await Search("Tom", honest with { IsApart = true });
        Assert.Equal((meets, !meets), (late.Room == room, late.As!.IsApart));
        Assert.Equal(late.Room, (await Search("Luna", honest with { IsApart = true })).Room);

        Task<Way> Search(string who, Searcher searcher) =>
            directory.Seek(who, new(new("eu", "", default, 1), 1, Seeking.Match, Match: new((int)searcher.Mode)), searcher, []);
    }

    /// <summary>
    /// They all sit behind one address: for their ranks three play on a side, and others against them. Through its own address a machine brings to a
    /// container whoever comes, from wherever.
    /// </summary>
    [Theory, InlineData(MatchModeType.Matching, 6), InlineData(MatchModeType.Qualifying, 3), InlineData(MatchModeType.Qualifying, 6, true)]
    public async Task A_school_class_that_searches_at_once_finds_matches(MatchModeType mode, int most, bool isInContainer = false)
    {
        var own = NetworkInterface.GetAllNetworkInterfaces().SelectMany(static network => network.GetIPProperties().UnicastAddresses)
            .Select(static at => at.Address).Last(static at => at.AddressFamily == AddressFamily.InterNetwork);
        const int Class = 40;
        await using var server = await TestServer.Start();
        var (all, other) = (await Task.WhenAll(Enumerable.Range(0, Class).Select(_ => Come(1))), await Come(2));
        string[] rooms = await Task.WhenAll(all.Select(Search));
        Assert.All(rooms.CountBy(static room => room), room => Assert.InRange(room.Value, 1, most));
        Assert.InRange(rooms.Distinct().Count(), Class / most, Class / most + 4);
        Assert.Contains(await Search(other), rooms);
        Assert.Equal(isInContainer ? Class + 1 : 3 + 1, await other.Ask(new CountPlayers()));           // and so few could play on the ladder
        foreach (var one in all.Append(other)) await one.DisposeAsync();

        async Task<Connection> Come(byte house)
        {
            var player = new Connection(server.Address) { Patience = Wait.Patience, From = isInContainer ? own : new([10, 1, 1, house]) };
            string id = (await player.SignIn(DeviceKey.Make(), isNew: true)).Id;
            await player.Ask(new ComeIn());
            await server.Give(id, (Battles own) => (own.matchData.totalField, own.matchData.level) = (100, MatchLevel.Highest));
            return player;
        }

        async Task<string> Search(Connection player) =>
            (await player.Ask(new SeekRoom(new("eu", "", player.Id, 1), 1, Seeking.Match, Match: new((int)mode)))).Name;
    }

    static async Task<RoomCat[]> ForLadder(TestServer server, RoomCats cats, int count = 6)
    {
        var all = await cats.Gather(count, _ => [server.Address]);
        foreach (var cat in all) await MayClimb(server, cat);
        return all;
    }

    static Task MayClimb(TestServer server, RoomCat cat) => server.Give(cat.Id,
        (Account account) => (account.cash, account.unlockHero) = (100, "abcdef".ToDictionary(static hero => $"{hero}", static _ => true)));

    static async Task SearchLadder(RoomCats cats, RoomCat cat)
    {
        cat.Client.SearchMatch(new((int)MatchModeType.LadderMatching));
        await cats.Until(() => cat.Client.InRoom);
    }

    /// <summary>
    /// So he is awaited there, and suspended like anybody who doesn't come. Else the others would play three against two, and until they know that,
    /// he would spoil the next match.
    /// </summary>
    [Fact]
    public async Task Who_leaves_as_the_match_begins_has_his_seat_in_it_and_finds_no_other()
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        var all = await ForLadder(server, cats);
        foreach (var cat in all) await SearchLadder(cats, cat);
        await cats.Until(() => all.All(c => c.Room.Properties.Get(InRoom.HasBegun)));
        string room = all[0].Room.Name;
        await Leave(cats, all[^1]);
        var again = all[^1].Connection.Ask(new SeekRoom(all[^1].Client.Guest!, 1000, Seeking.Match, Match: new((int)MatchModeType.Matching)));
        var (stranger, _) = await server.Enter();
        foreach (var (who, told) in ((Connection, string)[])[(all[^1].Connection, room), (stranger, "")])
            Assert.Equal(told, (await who.Ask(new FindInRooms(new("eu", "", who.Id, 1), [all[0].Id])))[0].Room);
        var tickets = await Task.WhenAll(all.Select(c => c.Connection.Ask(new EnterMatch(c.Client.Guest!, room))));
        Assert.Equal((true, false), (tickets.Select(static t => t.Slot).Order().SequenceEqual(Enumerable.Range(0, 6)), again.IsCompleted));
        string[] match = await server.Sql<string>("select id from record where class = '_Match'");
        await server.Change<RunningMatch>(match.Single(), static match => match with { IsDecided = true });
        Assert.True((await again).IsNew);
    }

    /// <summary>The sixth fills the room, and its match begins at once.</summary>
    [Theory, InlineData(nameof(SeekRoom), false), InlineData(nameof(SeekRoom), true), InlineData(nameof(LeaveRoom), false)]
    public async Task Whose_answer_is_lost_as_his_match_begins_is_led_into_it(string lost, bool comesAnew)
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        bool isLosing = true;
        var others = await ForLadder(server, cats, 5);
        var sixth = await cats.Enter("sixth", DeviceKey.Make(), new(server.Address)
        {
            Patience = comesAnew ? TimeSpan.FromSeconds(3) : Wait.Patience,
            Road = async (asked, send) =>
            {
                var answer = await send();
                if (!isLosing || asked.Name != lost) return answer;
                isLosing = comesAnew;
                throw new IOException("the answer is lost");
            }
        });
        await MayClimb(server, sixth);
        foreach (var cat in others) await SearchLadder(cats, cat);
        await Search();
        if (comesAnew)
        {
            await cats.Until(() => sixth.Client.State == RoomClientState.Disconnected);
            isLosing = false;
            await Search();
        }
        await cats.Until(() => sixth.Client.InRoom || !sixth.Client.IsConnected);
        Assert.Equal(others[0].Room.Name, sixth.Client.CurrentRoom?.Name);
        await Leave(cats, sixth);
        Assert.True(sixth.Client.IsExpected);

        async Task Search()
        {
            await cats.Until(() =>
            {
                if (sixth.Client.State == RoomClientState.Disconnected) sixth.Connect();          // a busy machine may keep him waiting for too long
                return sixth.Client.IsConnected;
            });
            sixth.Client.SearchMatch(new((int)MatchModeType.LadderMatching));
        }
    }

    /// <summary>The first three are away for a moment as the others come, so these open a room of their own.</summary>
    [Fact]
    public async Task Two_halves_of_a_ladder_match_find_each_other()
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        var all = await ForLadder(server, cats);
        Task Search(RoomCat cat) => SearchLadder(cats, cat);
        var first = all[..3];
        foreach (var cat in first) await Search(cat);
        string room = first[0].Room.Name;
        foreach (var cat in first) cat.Client.LeaveRoom(comesBack: true);
        await cats.Until(() => first.All(c => c.Client.State == RoomClientState.Master));
        foreach (var cat in all[3..]) await Search(cat);
        foreach (var cat in first) cat.Client.RejoinRoom(room);
        await cats.Until(() => all.All(c => c.Client.InRoom));
        Assert.Equal(2, all.Select(c => c.Room.Name).Distinct().Count());
        var later = all.Where(c => c.Room.Name != room).ToArray();
        await cats.Until(() => later.All(c => c.Room.Properties.Get(InRoom.Elsewhere).Contains(c.Id)));
        foreach (var cat in later)
        {
            await Leave(cats, cat);
            await Search(cat);
        }
        await cats.Until(() => all.All(c => c.Room.Name == room && c.Room.Properties.Get(InRoom.HasBegun)));
    }

    [Fact]
    public async Task Who_has_to_wait_is_searched_no_strangers()
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        var late = (await cats.Gather(1, _ => [server.Address]))[0];
        await server.Give(late.Id, (Suspension own) =>
            (own.endSuspensionTime, own.suspensionCount) = ($"{Beijing.Seconds(Beijing.Time(DateTime.UtcNow)) + 3600}", 31));
        late.Client.SearchMatch(new((int)MatchModeType.Matching));
        await cats.Until(() => cats.Log.Contains("cat0: finds no room, InvalidOperation"));
        late.Client.SearchMatch(new((int)MatchModeType.AIMatching));
        await cats.Until(() => late.Client.InRoom);
    }

    public enum Stop { InTheSearch, OnHisWayThere, GoesHomeAsItBegins, HasClosedHisGame }

    [Theory, InlineData(Stop.InTheSearch), InlineData(Stop.OnHisWayThere), InlineData(Stop.GoesHomeAsItBegins), InlineData(Stop.HasClosedHisGame)]
    public async Task Who_stops_ends_it_for_his_friends_wherever_he_is(Stop how)
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        var friends = await Begin(server, cats, 2);
        var (stays, stops) = (friends[0], friends[1]);
        long number = stays.Room.Properties.Get(InRoom.SearchNumber);
        await Search(cats, stays);
        if (how == Stop.InTheSearch) await Search(cats, stops);
        if (how == Stop.OnHisWayThere) stops.Room.SetProperties(new() { { InRoom.IsSearching, false }, { InRoom.SearchNumber, number } });
        else stops.Client.LeaveRoom(comesBack: how == Stop.HasClosedHisGame, goesHome: how == Stop.GoesHomeAsItBegins);
        await cats.Until(() => stays.Room.Properties.Get(InRoom.Stopped).Contains(stops.Id));
        await Leave(cats, stays);
        stays.Client.JoinRoom(Home);
        await cats.Until(() => stays.Client.InRoom && !stays.Room.Properties.Get(InRoom.IsSearching));
        await Leave(cats, stays);
        stays.Client.SearchMatch(new((int)MatchModeType.Matching, Home));
        await cats.Until(() => cats.Log.Contains(stays.Name + ": finds no room, GameClosed"));
    }
}
