using System.Net.NetworkInformation;
using System.Net.Sockets;
using Velmora.Sim;

namespace Velmora.Server.Tests;

/// <summary>Players search for matches on a server, in the same steps as their clients.</summary>
public sealed class MatchSearchTests
{
    static readonly string Home = RoomProperties.NewName();

    static string[] Ids(IEnumerable<TestRoomClient> cats) => [.. cats.Select(c => c.Id)];

    [Fact]
    public async Task Match_search_checks_suspension_credit_and_the_requirements_of_the_ladder()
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
            var search = new JoinRoom(new("eu", "", mimi.Id, 1), i + 1, JoinMethod.Match, Match: new((int)mode));
            await server.ChangeRow(user.Id,
                (Account account) => (account.cash, account.unlockHero) =
                    (cash, Enumerable.Range(0, heroes).ToDictionary(static hero => $"{hero}", static _ => true)));
            await server.ChangeRow(user.Id, Suspension.Class,
                new() { ["endSuspensionTime"] = $"{Beijing.ToSeconds(Beijing.FromUtc(DateTime.UtcNow)) + seconds}" });
            await server.ChangeRow(user.Id, (Credit row) => row.creditScore = credit);
            if (isIn) await mimi.Request(search);
            else Assert.Equal((int)JoinFailure.InvalidOperation,
                (await Assert.ThrowsAsync<CloudException>(() => mimi.Request(search))).Code);
        }
    }

    /// <summary>Creates a team room whose leader has started a search.</summary>
    static async Task<TestRoomClient[]> Begin(TestServer server, TestRoomClients clients, int count,
        MatchModeType mode = MatchModeType.Matching)
    {
        var friends = await clients.ConnectMany(count, _ => [server.Address]);
        // The server must ignore these values, or a client could make others search.
        var properties = new Properties
            { { RoomProperties.RoomType, RoomProperties.TeamRoomType }, { RoomProperties.Mode, mode },
                { RoomProperties.IsSearching, true },
                { RoomProperties.SearchingPlayers, [friends[0].Id, "somebody"] },
                { RoomProperties.Invited, Ids(friends) } };
        foreach (var client in friends)
        {
            client.Client.JoinOrCreateRoom(Home, new(3) { PlayerTtl = 1, EmptyRoomTtl = 60_000,
                Properties = properties });
            await clients.Until(() => client.Client.InRoom);
        }
        // Ignored, because this player isn't the leader.
        friends[1].Room.SetProperties(new() { { RoomProperties.IsSearching, true } });
        friends[0].Room.SetProperties(new() { { RoomProperties.IsSearching, true },
            { RoomProperties.SearchingPlayers, [friends[0].Id, "somebody"] } });
        await clients.Until(() => friends.All(c => c.Room.Properties.Get(RoomProperties.IsSearching)));
        Assert.All(friends, c => Assert.Equal((friends[0].Id, string.Join(' ', Ids(friends))),
            (c.Room.Properties.Get(RoomProperties.SearchLeader),
                string.Join(' ', c.Room.Properties.Get(RoomProperties.SearchingPlayers)))));
        return friends;
    }

    static async Task Leave(TestRoomClients clients, TestRoomClient client)
    {
        client.Client.LeaveRoom();
        await clients.Until(() => client.Client.State == RoomClientState.Master);
    }

    static async Task Search(TestRoomClients clients, TestRoomClient client)
    {
        await Leave(clients, client);
        client.Client.SearchMatch(new((int)MatchModeType.Matching, Home));
        await clients.Until(() => client.Client.InRoom);
    }

    [Fact]
    public async Task Friends_play_on_one_side_and_no_client_can_interfere_with_their_search()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var friends = await Begin(server, clients, 3);
        var stranger = await clients.Enter("stranger", server.Address);
        stranger.Connect();
        await Search(clients, friends[0]);
        string room = friends[0].Room.Name;
        await clients.Until(() => stranger.Client.IsConnected);
        stranger.Client.JoinRoom(room);
        await clients.Until(() => clients.Log.Contains("stranger: can't join, GameClosed"));
        stranger.Client.SearchMatch(new((int)MatchModeType.Matching, Home));
        await clients.Until(() => clients.Log.Contains("stranger: finds no room, GameClosed"));
        await Search(clients, friends[1]);
        friends[1].Client.LocalPlayer.SetProperties(new() { { PlayerProperties.SearchObstacle,
            friends[0].Id + "/credit" } });
        friends[1].Room.SetProperties(new() { { RoomProperties.HasStarted, true },
            { RoomProperties.GetSideKey(friends[1].Id), 1 },
            { RoomProperties.RedirectedPlayers, [friends[0].Id] } });
        friends[1].Room.SetVisible(false);
        friends[1].Client.LocalPlayer.SetProperties(new() { { "n", 1 } });
        await clients.Until(() => friends[0].Room.FindPlayer(friends[1].Id)!.Properties.Int("n") == 1);
        Assert.Empty(friends[0].Room.RecentMessages);
        Assert.Equal((false, 0), (friends[0].Room.Properties.Get(RoomProperties.HasStarted),
            friends[0].Room.Properties.Get(RoomProperties.RedirectedPlayers).Length));
        await Leave(clients, friends[2]);
        friends[2].Client.SearchMatch(new((int)MatchModeType.AIMatching, Home));  // the friends search for another mode
        await clients.Until(() => clients.Log.Contains("cat2: finds no room, GameClosed"));
        await Search(clients, friends[2]);
        await clients.Until(() =>
            friends.All(c => c.Room.Name == room && c.Room.Properties.Get(RoomProperties.HasStarted)));
        Assert.All(friends, c => Assert.Equal(0, friends[0].Room.Properties.Get(RoomProperties.GetSideKey(c.Id))));

        await Leave(clients, friends[2]);                                               // as after a long disconnection
        friends[2].Client.JoinRoom(room);
        await clients.Until(() => friends[2].Client.InRoom && friends[2].Room.Name == room);
    }

    /// <summary>Newcomers and their friends only play with bots, but nobody may climb the ranks that way.</summary>
    [Theory, InlineData(MatchModeType.Matching, false), InlineData(MatchModeType.Qualifying, true)]
    public async Task Experienced_player_with_a_new_friend_only_meets_strangers_in_ranked_matches(MatchModeType mode,
        bool meets)
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var friends = await Begin(server, clients, 2, mode);
        var stranger = await clients.Enter("stranger", server.Address);
        foreach (var veteran in (TestRoomClient[])[friends[0], stranger])
            await server.ChangeRow(veteran.Id, (MatchStatistics statistics) => statistics.matchData.totalField = 100);
        stranger.Connect();
        await clients.Until(() => stranger.Client.IsConnected);
        foreach (var client in friends)
        {
            await Leave(clients, client);
            client.Client.SearchMatch(new((int)mode, Home));
            await clients.Until(() => client.Client.InRoom);
        }
        stranger.Client.SearchMatch(new((int)mode));
        await clients.Until(() => stranger.Client.InRoom);
        Assert.Equal(friends[0].Room.Name, friends[1].Room.Name);
        Assert.Equal(meets, friends[0].Room.Name == stranger.Room.Name);
    }

    [Fact]
    public async Task Players_get_bots_after_two_called_off_matches_and_a_missed_match_has_no_effect_among_few()
    {
        await using var server = await TestServer.Start();
        async Task<string> Search(int? minutesAgo, MatchModeType mode = MatchModeType.Matching, int calledOff = 0,
            string letDown = "")
        {
            var (player, user) = await server.Enter();
            await player.Request(new LoadPlayer());
            await server.ChangeRow(user.Id, (MatchStatistics statistics) =>
                (statistics.matchData.totalField, statistics.matchData.level, statistics.calledOff,
                    statistics.letDown) =
                    (100, 2, calledOff, letDown));
            await server.ChangeRow(user.Id, (Account account) => (account.cash, account.unlockHero) =
                (100, "abcdef".ToDictionary(static hero => $"{hero}", static _ => true)));
            if (minutesAgo is { } minutes)
                await server.ChangeRow(user.Id,
                    (Suspension suspension) => (suspension.suspensionCount, suspension.endSuspensionTime) =
                    (1, $"{Beijing.ToSeconds(Beijing.FromUtc(DateTime.UtcNow)) - 60 * minutes}"));
            return (await player.Request(new JoinRoom(new("eu", "", player.Id, 1), 1, JoinMethod.Match,
                Match: new((int)mode)))).Name;
        }

        string honest = await Search(null);
        Assert.Equal([honest, honest], [await Search(5), await Search(null, calledOff: 1)]);
        Assert.NotEqual(honest, await Search(null, calledOff: 2));               // two matches in a row were called off
        honest = await Search(null, MatchModeType.Qualifying);
        Assert.NotEqual(honest, await Search(null, MatchModeType.Qualifying, calledOff: 2));
        Assert.Equal(honest, await Search(null, MatchModeType.Qualifying, calledOff: 2,
            letDown: Beijing.FormatDay(DateTime.UtcNow)));
        // Ladder matches have no bots, so nobody is kept apart.
        Assert.Equal(await Search(null, MatchModeType.LadderMatching), await Search(5, MatchModeType.LadderMatching));
    }

    [Theory, InlineData(SearchSummary.SmallCrowd, true), InlineData(SearchSummary.SmallCrowd + 1, false)]
    public async Task Players_who_missed_a_match_are_kept_apart_only_in_a_crowd(int searching, bool meets)
    {
        var directory = new RoomDirectory(new(null!, new Clock()));
        Searcher honest = new(MatchModeType.Matching, "", [], MatchLevel.MaxLevel, Played: 100, Rank: 5, LadderScore: 0,
            IsStreamer: false, IsTester: false);
        for (int i = 0; i < searching; i++)
            await directory.UpdateRoom(new($"full {i}", $"full {i}", 1, IsClosed: false, IsVisible: false,
                SearchSummary.From(honest), 1, [], "",
                [new($"player {i}", default, 1, 1, IsAway: false)]));
        string room = (await Search("Mimi", honest)).Room;
        var late = await Search("Tom", honest with { IsLowPriority = true });
        Assert.Equal((meets, !meets), (late.Room == room, late.Searcher!.IsLowPriority));
        Assert.Equal(late.Room, (await Search("Luna", honest with { IsLowPriority = true })).Room);

        Task<RoomRoute> Search(string accountId, Searcher searcher) =>
            directory.FindRoom(accountId, new(new("eu", "", default, 1), 1, JoinMethod.Match,
                Match: new((int)searcher.Mode)), searcher, []);
    }

    /// <summary>
    /// In ranked matches, at most three players with the same IP address play together, on one side. In a container,
    /// the address doesn't count, because all players seem to come from the machine that runs it.
    /// </summary>
    [Theory, InlineData(MatchModeType.Matching, 6), InlineData(MatchModeType.Qualifying, 3),
        InlineData(MatchModeType.Qualifying, 6, true)]
    public async Task School_class_with_one_address_finds_matches_when_all_search_at_once(MatchModeType mode, int max,
        bool isInContainer = false)
    {
        var own = NetworkInterface.GetAllNetworkInterfaces()
            .SelectMany(static network => network.GetIPProperties().UnicastAddresses)
            .Select(static at => at.Address).Last(static at => at.AddressFamily == AddressFamily.InterNetwork);
        const int Class = 40;
        await using var server = await TestServer.Start();
        var (all, other) = (await Task.WhenAll(Enumerable.Range(0, Class).Select(_ => SignIn(1))), await SignIn(2));
        string[] rooms = await Task.WhenAll(all.Select(Search));
        Assert.All(rooms.CountBy(static room => room), room => Assert.InRange(room.Value, 1, max));
        Assert.InRange(rooms.Distinct().Count(), Class / max, Class / max + 4);
        Assert.Contains(await Search(other), rooms);
        // Players who could meet in a ladder match.
        Assert.Equal(isInContainer ? Class + 1 : 3 + 1, await other.Request(new CountPlayers()));
        foreach (var connection in all.Append(other)) await connection.DisposeAsync();

        async Task<Connection> SignIn(byte network)
        {
            var player = new Connection(server.Address) { RequestTimeout = Wait.Timeout,
                ForwardedFor = isInContainer ? own : new([10, 1, 1, network]) };
            string id = (await player.SignIn(DeviceKey.Create(), isNew: true)).Id;
            await player.Request(new LoadPlayer());
            await server.ChangeRow(id, (MatchStatistics statistics) =>
                (statistics.matchData.totalField, statistics.matchData.level) =
                (100, MatchLevel.MaxLevel));
            return player;
        }

        async Task<string> Search(Connection player) =>
            (await player.Request(new JoinRoom(new("eu", "", player.Id, 1), 1, JoinMethod.Match,
                Match: new((int)mode)))).Name;
    }

    static async Task<TestRoomClient[]> GatherForLadder(TestServer server, TestRoomClients clients, int count = 6)
    {
        var all = await clients.ConnectMany(count, _ => [server.Address]);
        foreach (var client in all) await MeetLadderRequirements(server, client);
        return all;
    }

    static Task MeetLadderRequirements(TestServer server, TestRoomClient client) => server.ChangeRow(client.Id,
        (Account account) => (account.cash, account.unlockHero) = (100,
            "abcdef".ToDictionary(static hero => $"{hero}", static _ => true)));

    static async Task SearchLadder(TestRoomClients clients, TestRoomClient client)
    {
        client.Client.SearchMatch(new((int)MatchModeType.LadderMatching));
        await clients.Until(() => client.Client.InRoom);
    }

    /// <summary>
    /// The others wait for the player, who is suspended after missing the match. Otherwise they would play three
    /// against two, and the player could spoil another match in the meantime.
    /// </summary>
    [Fact]
    public async Task Player_who_leaves_at_match_start_keeps_the_seat_and_cannot_search_for_another_match()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var all = await GatherForLadder(server, clients);
        foreach (var client in all) await SearchLadder(clients, client);
        await clients.Until(() => all.All(c => c.Room.Properties.Get(RoomProperties.HasStarted)));
        string room = all[0].Room.Name;
        await Leave(clients, all[^1]);
        var again = all[^1].Connection.Request(new JoinRoom(all[^1].Client.Guest!, 1000, JoinMethod.Match,
            Match: new((int)MatchModeType.Matching)));
        var (stranger, _) = await server.Enter();
        foreach (var (connection, told) in ((Connection, string)[])[(all[^1].Connection, room), (stranger, "")])
            Assert.Equal(told,
                (await connection.Request(new FindInRooms(new("eu", "", connection.Id, 1), [all[0].Id])))[0].Room);
        var tickets = await Task.WhenAll(all.Select(c => c.Connection.Request(new EnterMatch(c.Client.Guest!, room))));
        Assert.Equal((true, false), (tickets.Select(static t => t.Slot).Order().SequenceEqual(Enumerable.Range(0, 6)),
            again.IsCompleted));
        string[] match = await server.Sql<string>("select id from record where class = '_Match'");
        await server.Change<RunningMatch>(match.Single(), static match => match with { IsDecided = true });
        Assert.True((await again).IsNew);
    }

    /// <summary>The sixth player fills the room, and its match starts at once.</summary>
    [Theory, InlineData(nameof(JoinRoom), false), InlineData(nameof(JoinRoom), true), InlineData(nameof(LeaveRoom),
        false)]
    public async Task Player_enters_the_match_even_if_a_response_was_lost_when_it_started(string lost, bool reconnects)
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        bool isLosing = true;
        var others = await GatherForLadder(server, clients, 5);
        var sixth = await clients.Enter("sixth", DeviceKey.Create(), new(server.Address)
        {
            RequestTimeout = reconnects ? TimeSpan.FromSeconds(3) : Wait.Timeout,
            Interceptor = async (request, send) =>
            {
                var response = await send();
                if (!isLosing || request.Name != lost) return response;
                isLosing = reconnects;
                throw new IOException("the response is lost");
            }
        });
        await MeetLadderRequirements(server, sixth);
        foreach (var client in others) await SearchLadder(clients, client);
        await Search();
        if (reconnects)
        {
            await clients.Until(() => sixth.Client.State == RoomClientState.Disconnected);
            isLosing = false;
            await Search();
        }
        await clients.Until(() => sixth.Client.InRoom || !sixth.Client.IsConnected);
        Assert.Equal(others[0].Room.Name, sixth.Client.CurrentRoom?.Name);
        await Leave(clients, sixth);
        Assert.True(sixth.Client.IsAwaitedInMatch);

        async Task Search()
        {
            await clients.Until(() =>
            {
                // On a busy machine, the connection may time out.
                if (sixth.Client.State == RoomClientState.Disconnected) sixth.Connect();
                return sixth.Client.IsConnected;
            });
            sixth.Client.SearchMatch(new((int)MatchModeType.LadderMatching));
        }
    }

    /// <summary>
    /// The first three players are briefly away when the others arrive, so the others create a second room.
    /// </summary>
    [Fact]
    public async Task Players_in_two_half_full_ladder_rooms_get_into_one_match()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var all = await GatherForLadder(server, clients);
        Task Search(TestRoomClient client) => SearchLadder(clients, client);
        var first = all[..3];
        foreach (var client in first) await Search(client);
        string room = first[0].Room.Name;
        foreach (var client in first) client.Client.LeaveRoom(comesBack: true);
        await clients.Until(() => first.All(c => c.Client.State == RoomClientState.Master));
        foreach (var client in all[3..]) await Search(client);
        foreach (var client in first) client.Client.RejoinRoom(room);
        await clients.Until(() => all.All(c => c.Client.InRoom));
        Assert.Equal(2, all.Select(c => c.Room.Name).Distinct().Count());
        var later = all.Where(c => c.Room.Name != room).ToArray();
        await clients.Until(() =>
            later.All(c => c.Room.Properties.Get(RoomProperties.RedirectedPlayers).Contains(c.Id)));
        foreach (var client in later)
        {
            await Leave(clients, client);
            await Search(client);
        }
        await clients.Until(() =>
            all.All(c => c.Room.Name == room && c.Room.Properties.Get(RoomProperties.HasStarted)));
    }

    [Fact]
    public async Task Suspended_player_can_only_search_for_matches_against_bots()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var late = (await clients.ConnectMany(1, _ => [server.Address]))[0];
        await server.ChangeRow(late.Id, (Suspension suspension) =>
            (suspension.endSuspensionTime, suspension.suspensionCount) =
                ($"{Beijing.ToSeconds(Beijing.FromUtc(DateTime.UtcNow)) + 3600}", 31));
        late.Client.SearchMatch(new((int)MatchModeType.Matching));
        await clients.Until(() => clients.Log.Contains("cat0: finds no room, InvalidOperation"));
        late.Client.SearchMatch(new((int)MatchModeType.AIMatching));
        await clients.Until(() => late.Client.InRoom);
    }

    public enum SearchLeft { DuringSearch, OnTheWayToSearch, AtMatchStart, AfterClosingClient }

    [Theory, InlineData(SearchLeft.DuringSearch), InlineData(SearchLeft.OnTheWayToSearch),
        InlineData(SearchLeft.AtMatchStart),
        InlineData(SearchLeft.AfterClosingClient)]
    public async Task Search_ends_for_all_friends_when_one_of_them_stops_it(SearchLeft how)
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var friends = await Begin(server, clients, 2);
        var (stays, stops) = (friends[0], friends[1]);
        long number = stays.Room.Properties.Get(RoomProperties.SearchNumber);
        await Search(clients, stays);
        if (how == SearchLeft.DuringSearch) await Search(clients, stops);
        if (how == SearchLeft.OnTheWayToSearch)
            stops.Room.SetProperties(new() { { RoomProperties.IsSearching, false },
                { RoomProperties.SearchNumber, number } });
        else stops.Client.LeaveRoom(comesBack: how == SearchLeft.AfterClosingClient,
            goesHome: how == SearchLeft.AtMatchStart);
        await clients.Until(() => stays.Room.Properties.Get(RoomProperties.SearchLeavers).Contains(stops.Id));
        await Leave(clients, stays);
        stays.Client.JoinRoom(Home);
        await clients.Until(() => stays.Client.InRoom && !stays.Room.Properties.Get(RoomProperties.IsSearching));
        await Leave(clients, stays);
        stays.Client.SearchMatch(new((int)MatchModeType.Matching, Home));
        await clients.Until(() => clients.Log.Contains(stays.Name + ": finds no room, GameClosed"));
    }
}
