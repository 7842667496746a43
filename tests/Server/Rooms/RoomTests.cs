/*
 * Checks how rooms seat players, hand out state and close, at three depths. Some tests build a
 * ServerRoom or RoomDirectory in memory and pass the time in themselves; others send requests over
 * a connection to a TestServer, or drive complete clients and compare their logs. Results that
 * arrive over the network are awaited with Until, and the assertions follow once the expected
 * state has come. Time moves by a Clock that the test sets, except where a short real delay is
 * needed. The tests share no state but a constant list of names, so they can run in any order.
 */
using System.Text.Json;
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Logging.Abstractions;
using Velmora.Sim;
using Velmora.Sim.Tests;
using Velmora.Tools;

namespace Velmora.Server.Tests;

public sealed class RoomTests
{
    [Fact]
    public async Task Room_members_never_see_an_older_state_after_a_newer_one()
    {
        // The clients are declared after the server, so they are disposed first and don't lose
        // their server while they are still in a room.
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var (mimi, tom) = await clients.ConnectPair(server.Address);
        mimi.Client.CreateRoom("box", new(6)
        {
            Properties = new() { { "C0", 1 }, { "GAME_START_TIME", 0L } }, PlayerTtl = 60_000
        });
        await clients.Until(() => mimi.Client.InRoom);
        tom.Client.JoinRoom("box");
        await clients.Until(() => tom.Client.InRoom && mimi.Room.PlayerCount == 2);
        // The value is written as a long and must still be one when another member reads it, not
        // only a number that looks the same.
        Assert.Equal(0L, tom.Room.Properties["GAME_START_TIME"]);
        // Both members write their own number in quick succession without waiting for the server,
        // so responses to earlier writes come in while later ones are already visible locally.
        for (int i = 0; i < 50; i++)
        {
            mimi.Room.SetProperties(new() { { "n", i } });
            tom.Client.LocalPlayer.SetProperties(new() { { "n", i } });
            // The writer sees the new value at once, before the server has answered. The same
            // check after DispatchEvents shows that an answer to an earlier write doesn't put the
            // old value back.
            Assert.Equal(i, tom.Client.LocalPlayer.Properties.GetInt("n"));
            await Task.Delay(1);                // real time: a response with an older number may arrive now
            tom.Client.DispatchEvents();
            Assert.Equal(i, tom.Client.LocalPlayer.Properties.GetInt("n"));
        }
        await clients.Until(() => tom.Room.Properties.GetInt("n") == 49 && mimi.Room.Properties.GetInt("n") == 49);
        await clients.Until(() => mimi.Room.FindPlayer(tom.Id)!.Properties.GetInt("n") == 49);
        // Three views are checked: the room as Tom sees it, the room as Mimi sees it, and Tom's
        // own properties as Mimi sees them.
        foreach (string prefix in (string[])["Tom: room n=", "Mimi: room n=", "Mimi: Tom n="])
        {
            int[] loggedNumbers = [.. clients.Log.Where(line => line.StartsWith(prefix))
                .Select(line => int.Parse(line[prefix.Length..]))];
            // Passes only if the logged numbers rise strictly. Gaps are allowed, as a member may
            // skip states: 3, 7, 49 passes. But 3, 7, 5 fails because sorting changes it, and 3,
            // 3, 7 fails because Distinct shortens it.
            Assert.Equal(loggedNumbers.Distinct().Order(), loggedNumbers);
        }
    }

    /// <summary>
    /// 150 names are more than the hundred invitations that a room keeps, so a single list of them
    /// goes beyond the limit.
    /// </summary>
    static readonly string[] madeUpPlayers = [.. Enumerable.Range(0, 150).Select(static i => $"made-up {i}")];

    /// <param name="members">their names, the leader first</param>
    static ServerRoom CreateTeamRoom(string[] members, Properties? properties = null, string[]? invited = null)
    {
        // Builds the room without a server. Invited is filled directly here, not by an update, so
        // a test can begin with more invitations than ApplyUpdate would leave. An empty room may
        // expire after 1000 ms, and the caller's properties come before the room type.
        var room = new ServerRoom
        {
            Name = "team", Rules = "", Options = new(3) { EmptyRoomTtl = 1000 }, Invited = [.. invited ?? []],
            Properties = [.. properties ?? [],
                new(RoomProperties.RoomType.Name, RoomProperties.TeamRoomType)]
        };
        // The order matters: the first member added is the one who leads the room.
        foreach (string name in members) room.AddMember(new() { User = name });
        return room;
    }

    [Fact]
    public void Room_keeps_at_most_a_hundred_invitations_and_guests_cannot_replace_those_of_the_leader()
    {
        // The room begins with 150 invitations, so the leader's update must both add Tom and
        // shorten the list.
        var room = CreateTeamRoom(["Mimi", "guest"], invited: madeUpPlayers);
        Invite("Mimi", "Tom");
        // The guest comes after the leader and brings enough names to fill the list alone. If the
        // newest names simply pushed out the others, Tom would lose his invitation here.
        Invite("guest", madeUpPlayers);
        Assert.Equal(100, room.Invited.Count);
        Assert.True(room.MayEnter("Tom"));

        // Applies the change in the name of the given member, because what an update may do to the
        // invitations depends on who sends it.
        void Invite(string member, params string[] players) => room.ApplyUpdate(room.Find(member)!,
            new(1, new() { { RoomProperties.InvitedPlayers, players } }), now: 0);
    }

    [Fact]
    public void Room_keeps_the_message_of_a_member_while_another_one_writes_without_end()
    {
        var room = CreateTeamRoom(["Mimi", "Tom", "Luna"]);
        // Tom's only message is the oldest one. A plain list of the latest messages would have
        // dropped it long before Luna's hundredth.
        Write("Tom", "miau");
        for (int i = 1; i <= 100; i++) Write("Luna", $"{i}");
        string[] messages = [.. room.CreateState(room.Find("Mimi")!).RecentMessages.Select(static line => line.Text)];
        // Thirty messages remain. Range(72, 29) gives 72 to 100, so Luna's first 71 messages are
        // gone, while Tom's single one still stands in front of hers in the order of writing.
        Assert.Equal(["miau", .. Enumerable.Range(72, 29).Select(static i => $"{i}")], messages);

        // Each update has the number 1, and yet all of them must count. So this test relies on
        // ApplyUpdate itself not taking a repeated number for a repeated message.
        void Write(string member, string text) => room.ApplyUpdate(room.Find(member)!,
            new(1, new() { { PlayerProperties.ChatText, text } }, IsAboutPlayer: true), now: 0);
    }

    /// <summary>Until then, the client leaves by itself, and tells the player why.</summary>
    [Fact]
    public void Kicked_player_is_removed_after_some_seconds_however_long_they_had_the_seat()
    {
        var room = CreateTeamRoom(["Mimi", "Tom"]);
        // The kick happens at 60,000 ms and not at 0. A wait that was counted from time 0 would
        // already be over at the first check, and Tom would be gone too early.
        room.ApplyUpdate(room.Find("Mimi")!, new(1, new() { { RoomProperties.KickedPlayers, ["Tom"] } }), now: 60_000);
        // One second after the kick the seat must still exist, and six seconds after it no longer.
        // The exact wait may lie anywhere between, so it can be changed within these bounds
        // without touching the test.
        room.RemoveKicked(now: 61_000);
        Assert.NotNull(room.Find("Tom"));
        room.RemoveKicked(now: 66_000);
        Assert.Null(room.Find("Tom"));
    }

    /// <summary>Otherwise everybody who chooses this mode would wait for a host who has gone away.</summary>
    [Theory]
    [InlineData(MatchModeType.Solo, 1, true), InlineData(MatchModeType.Solo, PlayerProperties.SpectatorSide, false)]
    [InlineData(MatchModeType.Solo, 0, false), InlineData(MatchModeType.CreateRoom, 1, false)]
    public void Opponent_of_the_host_can_start_a_duel_but_no_other_match(MatchModeType mode, int side, bool canStart)
    {
        var room = new ServerRoom
        {
            Name = "room", Rules = "", Options = new(5), Properties = new() { { RoomProperties.Mode, mode } }
        };
        // Mimi is added first and so is the host, on side 0. Tom gets the side of the test case: 1
        // makes him her opponent, while 0 puts him on her own side.
        foreach (var (name, memberSide) in ((string, int)[])[("Mimi", 0), ("Tom", side)])
            room.AddMember(new() { User = name, Properties = new() { { PlayerProperties.Side, memberSide } } });
        room.ApplyUpdate(room.Find("Tom")!, new(1, new() { { RoomProperties.HasStarted, true } }), now: 0);
        // A refused change raises no error. It only shows in the property, which nobody has set
        // before and which then still reads as false.
        Assert.Equal(canStart, room.Properties.Get(RoomProperties.HasStarted));
    }

    /// <summary>Their client shows the results of the match, and doesn't leave the room by itself.</summary>
    [Fact]
    public void Player_who_is_kicked_during_the_match_is_removed_at_once_and_isnt_sent_into_it_again()
    {
        // A running match and Tom's name among the searching players are what make him count as
        // playing. Without them this would be the kick in a waiting room, where he keeps the seat
        // for some seconds.
        var room = CreateTeamRoom(["Mimi", "Tom"], new()
        {
            { RoomProperties.Match, "match" }, { RoomProperties.SearchingPlayers, ["Tom"] }
        });
        room.ApplyUpdate(room.Find("Mimi")!, new(1, new() { { RoomProperties.KickedPlayers, ["Tom"] } }), now: 60_000);
        // The time is the same as that of the kick, so any wait at all would leave Tom in the room
        // and fail the test.
        room.RemoveKicked(now: 60_000);
        Assert.Null(room.Find("Tom"));
        // The seat and the list of playing players are separate. If only the seat were removed,
        // the room would still count him as part of the match.
        Assert.False(room.IsPlaying("Tom"));
    }

    /// <summary>Otherwise a former guest could open a room with the same name before the friends return.</summary>
    [Fact]
    public void Empty_team_room_stays_open_until_its_players_have_returned_from_their_match()
    {
        // The room has no members at all, but still expects Mimi back from the match. At 60,000 ms
        // its 1000 ms for an empty room are long over, so only this expectation can keep it open.
        var room = CreateTeamRoom([], new()
        {
            { RoomProperties.Match, "match" }, { RoomProperties.SearchingPlayers, ["Mimi"] }
        });
        Assert.False(room.IsExpired(now: 60_000));
        room.ReturnFromMatch("Mimi");
        // The time hasn't changed since the first check. Mimi's return alone ends the reason to
        // wait, although she hasn't taken a seat again.
        Assert.True(room.IsExpired(now: 60_000));
    }

    [Fact]
    public async Task Room_members_stay_connected_when_one_of_them_sends_much_data()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var members = await clients.ConnectMany(3, _ => [server.Address]);
        foreach (var client in members) client.Client.JoinOrCreateRoom("box", new(6));
        await clients.Until(() => members.All(c => c.Client.InRoom));
        // The text stays just below the limit of characters, so that the number behind it still
        // fits. Twenty of these writes are then sent without waiting in between.
        string text = new('x', Properties.MaxCharacters - 100);
        for (int i = 0; i < 20; i++) members[2].Client.LocalPlayer.SetProperties(new() { { "n", text + i } });
        // The comparison with false is intended: without a room or a player the expression is
        // null, which ends the wait too. A member who loses the connection therefore doesn't make
        // the test hang here, and is found by the check of the log at the end.
        await clients.Until(() =>
            members.All(c => c.Room?.FindPlayer(members[2].Id)?.Properties.GetText("n").EndsWith("x19") != false));
        // After the large writes a small one must still reach all members. Its value is 1 because
        // the wait below takes 0 as not yet arrived.
        members[0].Client.LocalPlayer.SetProperties(new() { { "n", 1 } });
        await clients.Until(() => members.All(c => c.Room?.FindPlayer(members[0].Id)?.Properties.GetInt("n") != 0));
        Assert.DoesNotContain(clients.Log, static line => line.Contains("disconnected"));
    }

    [Fact]
    public async Task Players_who_search_for_any_room_at_once_share_rooms()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var players = await Task.WhenAll(Enumerable.Range(0, 12).Select(i => clients.Enter("cat" + i, server.Address)));
        // The first player has rules that the server doesn't know. The second one's rules also
        // differ from those of the ten others, but this player must be accepted and share rooms
        // with them.
        players[0].Connect(rules: "modified");
        players[1].Connect(rules: "");
        foreach (var client in players[2..]) client.Connect(rules: GameContent.Content.Fingerprint);
        await clients.Until(() => players.All(c => c.Client.IsConnected));
        var outdatedPlayer = players[0];
        outdatedPlayer.Client.JoinRandomOrCreateRoom(new(6, []), new(6));
        // The outdated player gets an error instead of an empty room of their own, where nobody
        // could ever join them.
        await clients.Until(() => clients.Log.Contains($"cat0: finds no room, {CloudError.Outdated}"));
        players = players[1..];
        // Whoever finds no room creates one with the same property that the others search for, and
        // lists it in the lobby properties. All eleven send their search before any answer is
        // awaited.
        foreach (var client in players)
            client.Client.JoinRandomOrCreateRoom(new(6, Expected: new() { { "C0", 5 } }),
                new(6) { Properties = new() { { "C0", 5 } }, LobbyProperties = ["C0"] });
        await clients.Until(() => players.All(c => c.Client.InRoom));
        // Eleven players fill one room of six and leave five for a second. If two of them opened
        // rooms at the same moment without finding each other, there would be three groups, such
        // as 1, 4 and 6.
        Assert.Equal([5, 6], players.GroupBy(c => c.Room.Name).Select(r => r.Count()).Order());
    }

    [Fact]
    public async Task Directory_sends_nobody_to_a_closed_room_that_a_player_was_about_to_enter()
    {
        // The directory is tested alone, without a server around it. Its dependency gets a clock
        // but null for the other argument, so the calls below have to do without that.
        var directory = new RoomDirectory(new(null!, new Clock()));
        // No room has reported itself yet. The directory has only chosen a name for Mimi, and must
        // send Tom to the same one, because it remembers whom it has sent where.
        string room = await FindRoom(directory, "Mimi");
        Assert.Equal(room, await FindRoom(directory, "Tom"));
        // The first report names only Mimi, so Tom is still on his way when the second one closes
        // the room.
        var summary = new RoomSummary(room, room, 1, IsClosed: false, IsVisible: true, null, 6, [], "",
            [new("Mimi", default, 1, 1, IsAway: false)]);
        await directory.UpdateRoom(summary);
        await directory.UpdateRoom(summary with { StateNumber = 2, IsClosed = true, Seats = [] });
        // Tom's own earlier place must not lead him back. Otherwise he would be sent to the closed
        // room again and again, as long as the directory expects him there.
        Assert.NotEqual(room, await FindRoom(directory, "Tom"));
    }

    /// <summary>Sends a player to any open room for six players.</summary>
    static async Task<string> FindRoom(RoomDirectory directory, string accountId)
    {
        // Every call takes a new request number, so that it counts as a new search and not as a
        // repetition of an earlier one.
        var request = new JoinRoom(new("eu", "", default, 1), TestMatchRoom.NextNumber(), JoinMethod.JoinRandomOrCreate,
            Search: new(6, []), Options: new(6));
        return (await directory.FindRoom(accountId, request, [])).Room;
    }

    [Fact]
    public async Task Seat_of_a_player_who_never_arrives_is_free_again_after_some_seconds()
    {
        var clock = new Clock();
        var directory = new RoomDirectory(new(null!, clock));
        // Five of six seats are taken, so a single player on the way is enough to fill the room.
        await AddRoom(directory, "box", playerCount: 5, maxPlayers: 6);
        Assert.Equal("box", await FindRoom(directory, "Tom"));
        // Luna must not be sent to the seat that is kept for Tom, although the room itself has
        // reported only five players.
        Assert.NotEqual("box", await FindRoom(directory, "Luna"));
        // Six seconds are longer than a seat is kept for a player on the way, but far less than
        // the 90 seconds after which the directory would forget the room itself.
        clock.ElapsedTime = TimeSpan.FromSeconds(6);
        // No server runs in this test, so the cleanup that would otherwise happen regularly has to
        // be called by hand.
        await directory.RemoveExpired();
        Assert.Equal("box", await FindRoom(directory, "Flora"));
    }

    static Task AddRoom(RoomDirectory directory, string name, int playerCount = 1, int maxPlayers = 2,
        bool hasStarted = false, string ipAddress = "")
    {
        // The players are named after their room, so nobody sits in two rooms at once. With the
        // default values the room has one player and one free seat; with playerCount: 2 it is
        // full.
        RoomSeat[] seats = [.. Enumerable.Range(0, playerCount)
            .Select(i => new RoomSeat(name + i, default, 1, 1, IsAway: false))];
        return directory.UpdateRoom(new(name, name, 1, IsClosed: false, IsVisible: true, null, maxPlayers,
            new() { { RoomProperties.HasStarted, hasStarted } }, ipAddress, seats));
    }

    /// <summary>The friends have been sent to the search room, but haven't arrived yet.</summary>
    [Fact]
    public async Task Stranger_joins_the_new_search_of_two_friends_who_share_an_address()
    {
        var directory = new RoomDirectory(new(null!, new Clock()));
        // The friends search as one team from one address. The room hasn't reported any seats when
        // Flora comes, so the directory must judge by the searchers it has sent there itself.
        string room = await Search("home", "Mimi", "Tom");
        Assert.Equal(room, await Search("elsewhere", "Flora"));

        async Task<string> Search(string ipAddress, params string[] team)
        {
            // The team room is named after the first player, so Flora's differs from that of the
            // friends. Level, rank and the other values are equal for everybody and give no reason
            // to keep them apart.
            var searcher = new Searcher(MatchModeType.Qualifying, TeamRoom: team[0], [], Level: 4, Played: 50,
                Rank: 1, LadderScore: 0, IsStreamer: false, IsTester: false) { IpAddress = ipAddress };
            // Each player names the others of the team as friends, but not themselves. Someone who
            // searches alone gets an empty list.
            SearchingPlayer[] players = [.. team.Select(player => new SearchingPlayer(player,
                searcher with { Friends = [.. team.Where(other => other != player)] }))];
            return (await directory.FindSearchRoom(players, [])).Room;
        }
    }

    [Fact]
    public async Task Room_list_begins_with_rooms_that_players_can_enter()
    {
        var directory = new RoomDirectory(new(null!, new Clock()));
        // The room that can be entered is added last, so a list in the order of arrival would
        // fail. The first one has a free seat but has started, and the second one hasn't started
        // but is full.
        await AddRoom(directory, "plays", hasStarted: true);
        await AddRoom(directory, "is full", playerCount: 2);
        await AddRoom(directory, "waits");
        Assert.Equal("waits", (await directory.GetListing()).Rooms[0].Name);
    }

    [Fact]
    public async Task Room_list_has_a_place_for_every_address_however_many_rooms_another_one_has()
    {
        var directory = new RoomDirectory(new(null!, new Clock()));
        // These 200 rooms can all be entered and would fill the list alone. The room of the other
        // address comes last, when a list without regard to addresses would have no place left.
        for (int i = 0; i < 200; i++) await AddRoom(directory, $"crowd {i}", ipAddress: "crowded");
        await AddRoom(directory, "other", ipAddress: "elsewhere");
        var listedRooms = (await directory.GetListing()).Rooms;
        // The list stays full: one of the 201 rooms is left out, and it has to be one of the
        // crowded address.
        Assert.Equal(200, listedRooms.Length);
        Assert.Contains(listedRooms, static room => room.Name == "other");
    }

    /// <summary>The directory forgets rooms that send no updates for 90 seconds.</summary>
    [Fact]
    public async Task Room_stays_in_the_list_while_its_player_waits_for_others()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        var (mimi, _) = await server.Enter();
        var client = new RoomClientIdentity("eu", "", mimi.Id, 1);
        await mimi.Request(new JoinRoom(client, 1, JoinMethod.Create, "box", Options: new(2)));
        // Three rounds of three polls, 14 seconds apart, make 126 seconds, more than the 90 after
        // which a silent room is forgotten. Nothing about the room changes in that time except
        // that Mimi keeps asking.
        for (int i = 0; i < 3; i++)
        {
            long lastChange = await GetLastChange();
            for (int poll = 0; poll < 3; poll++)
            {
                clock.ElapsedTime += TimeSpan.FromSeconds(14);
                await mimi.Request(new PollRooms(client, "box"));
            }
            // The room must be stored again in each round of 42 seconds. Without this wait the
            // clock could run on before the server has done its part, and the test would fail by
            // chance.
            await Wait.Until(async () => await GetLastChange() > lastChange, description: "the room is stored again");
        }
        // The delay is longer than one second, so that at least one check has run after the clock
        // was last moved. Without it the list could still contain a room that is about to be
        // removed.
        await Task.Delay(1500);                         // real time: the directory checks its rooms once a second
        var listedRooms = (await mimi.Request(new PollRooms(client, List: 0))).Rooms!;
        Assert.Equal("box", Assert.Single(listedRooms).Name);

        // Single also makes sure that exactly one room is stored.
        async Task<long> GetLastChange() => (await server.Sql<long>("select changed from room")).Single();
    }

    /// <summary>
    /// With several servers, the old one may report the lost connection after the player has reconnected to another.
    /// </summary>
    [Fact]
    public async Task Player_counts_as_away_only_if_their_current_server_reports_a_lost_connection()
    {
        // This server only provides the storage. The room itself runs in the silo below, so that
        // the test can call it directly and choose the server address that each call claims to
        // come from.
        await using var storage = await TestServer.Start();
        await using var database = Database.Create(storage.Database);
        var players = new ConnectedPlayers(new());
        var store = new RoomStore(database, TimeProvider.System);
        using var end = new CancellationTokenSource();
        // Runs in the background until the token is cancelled at the end, so its task isn't
        // awaited here.
        _ = store.Run(end.Token);
        await using var silo = new Silo(database, 0, NullLoggerFactory.Instance, services =>
            services.AddSingleton(players).AddSingleton(store).AddSingleton(new QuickStart(null, new(1)))
                .AddSingleton(new Blocks(database, players.Events))
                .AddSingleton(new SearcherReader(database, "", new() { Database = storage.Database })));
        await silo.Join();
        string currentServer = await silo.GetAddress();
        var firstClient = new RoomClientIdentity("eu", "", Guid.NewGuid(), 1);
        // The same account with another program, as if the player had started the game a second
        // time.
        var secondClient = firstClient with { Program = Guid.NewGuid() };
        var options = new RoomOptions(2) { PlayerTtl = 60_000 };
        // The player enters through the old server and then polls through the current one. The
        // poll is what tells the room that the connection has moved.
        await CallRoom(room => room.Enter(CreateCaller(firstClient, "old server"),
            new(firstClient, 1, JoinMethod.Create, "box", Options: options), options));
        await CallRoom(room => room.Poll(CreateCaller(firstClient, currentServer), 0));
        // The order of these two checks matters. The late report of the old server must change
        // nothing, so the second client is refused. The report of the current server then frees
        // the seat, and the second client takes it over.
        Assert.Equal((int)JoinFailure.JoinFailedFoundActiveJoiner, await ReportAndTakeSeat("old server"));
        Assert.Null(await ReportAndTakeSeat(currentServer));
        await end.CancelAsync();

        static RoomCaller CreateCaller(RoomClientIdentity client, string serverAddress) =>
            new("Mimi", "Mimi", "", client, serverAddress);
        // The room is looked up by its key for every call, so that all calls reach the same one.
        Task<T> CallRoom<T>(Func<IRoomHost, Task<T>> call) => silo.CallGrain(ServerRoom.GetKey("rules", "box"), call);

        // A second client of the player only gets the seat if the first one is gone.
        async Task<int?> ReportAndTakeSeat(string reportingServer)
        {
            await CallRoom(async room =>
            {
                await room.ReportDisconnect(CreateCaller(firstClient, reportingServer));
                return true;
            });
            var response = await CallRoom(room => room.Enter(CreateCaller(secondClient, currentServer),
                new(secondClient, 1, JoinMethod.Rejoin, "box"), null));
            // Null means that the second client has got the seat. PlayerTtl keeps it reserved for
            // a minute, so a rejoin finds it after the player has been reported as away.
            return response.Error?.Code;
        }
    }

    [Fact]
    public async Task Room_assigns_no_side_or_seat_twice_when_many_players_ask_at_once()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var members = await clients.ConnectMany(5, _ => [server.Address]);
        var duel = new RoomOptions(5) { Properties = new() { { RoomProperties.Mode, MatchModeType.Solo } } };
        foreach (var client in members) client.Client.JoinOrCreateRoom("duel", duel);
        await clients.Until(() => members.All(c => c.Client.InRoom));
        // The fixed seed gives the same wishes in every run. The order in which the requests reach
        // the server still varies.
        var random = new Random(7);
        for (int i = 0; i < 40; i++)
        {
            var entrance = i == 0 ? TeamSelectEntrance.OnJoin : TeamSelectEntrance.SwitchTeam;
            int[] sides = await RequestSeats(i, entrance, () => random.Next(3));
            // Sides 0 and 1 have one seat each, while any number of players may be on side 2. The
            // message lists all sides, which helps when only a rare order of requests fails.
            Assert.True(sides.Count(s => s == 0) <= 1 && sides.Count(s => s == 1) <= 1, string.Join(' ', sides));
            // On joining, both seats of the duel are filled whatever the players have asked for,
            // and the other three watch. In later rounds a seat may stay empty if nobody wants it.
            if (i == 0) Assert.Equal([0, 1, 2, 2, 2], sides.Order());
        }
        // First everybody leaves sides 0 and 1. Both are then free when the match starts, so the
        // late requests for side 0 are refused because of the start and not because the seat is
        // taken.
        await RequestSeats(40, TeamSelectEntrance.SwitchTeam, static () => PlayerProperties.SpectatorSide);
        // All of them send the change, so the test needn't know who of them may start the match.
        foreach (var client in members) client.Room.SetProperties(new() { { RoomProperties.HasStarted, true } });
        await clients.Until(() => members.All(static c => c.Room.Properties.Get(RoomProperties.HasStarted)));
        int[] lateSides = await RequestSeats(41, TeamSelectEntrance.OnJoin, static () => 0);
        Assert.All(lateSides, static side => Assert.Equal(PlayerProperties.SpectatorSide, side));

        foreach (var client in members) client.Client.LeaveRoom();
        await clients.Until(() => members.All(c => c.Room == null));
        var friends = members[..3];
        var team = new Properties
        {
            { RoomProperties.RoomType, RoomProperties.TeamRoomType },
            { RoomProperties.InvitedPlayers, [.. friends.Select(f => f.Id)] }
        };
        string teamRoom = RoomProperties.CreatePrivateName();
        // The name "team" is refused, because anybody could have taken it first.
        friends[0].Client.JoinOrCreateRoom("team", new(3) { Properties = team });
        await clients.Until(() => clients.Log.Contains("cat0: can't join, 426"));
        foreach (var client in friends) client.Client.JoinOrCreateRoom(teamRoom, new(3) { Properties = team });
        // Everybody sees all three friends in the seats. The order is left open, because it
        // depends on whose request came first.
        await clients.Until(() =>
            friends.All(c => c.Client.InRoom && GetSeats(c).Order().SequenceEqual(friends.Select(f => f.Id).Order())));
        string[] lastSeats = GetSeats(friends[0]);
        // One friend tries to take two seats by writing the seat properties directly. Nothing
        // signals the refusal, so the next real change of the seats is used to see what has become
        // of it.
        friends[2].Room.SetProperties(new()
        {
            { RoomProperties.FriendSeats[0], friends[2].Id }, { RoomProperties.FriendSeats[1], friends[2].Id }
        });
        friends[1].Client.LeaveRoom();
        await clients.Until(() => GetSeats(friends[0]).Contains("") && GetSeats(friends[2]).Contains(""));
        // Only the seat of the friend who left is empty, and the others haven't moved. The view of
        // the one who wrote the seats is compared, as a wrong local value would remain there
        // longest.
        Assert.Equal(lastSeats.Select(id => id == friends[1].Id ? "" : id), GetSeats(friends[2]));

        static string[] GetSeats(TestRoomClient client) =>
            [.. RoomProperties.FriendSeats.Select(client.Room.Properties.Get)];

        async Task<int[]> RequestSeats(int round, TeamSelectEntrance entrance, Func<int> side)
        {
            // All members send their wishes before any answer is awaited, so the server has to
            // decide between requests that compete for the same seat.
            foreach (var client in members)
                client.Client.LocalPlayer.SetProperties(new()
                {
                    { PlayerProperties.RequestedSide, side() }, { PlayerProperties.Entrance, entrance },
                    { "round", round }
                });
            // Waits until every member sees the answers for all players, not just their own. Only
            // then does the view of a single member stand for the whole room.
            await clients.Until(() => members.All(client => client.Room.Players.All(HasSeat)));
            return [.. members[0].Room.Players.Select(static p => p.Properties.Get(PlayerProperties.Side))];

            // The server answers by setting the entrance to SetTeam. That value remains from the
            // round before, so the round number is needed to tell a new answer from an old one.
            // The default of -1 keeps a missing number from passing as round 0.
            bool HasSeat(RoomPlayer player) => player.Properties.GetInt("round", -1) == round
                && player.Properties.Get(PlayerProperties.Entrance) == TeamSelectEntrance.SetTeam;
        }
    }

    [Fact]
    public async Task Locked_room_can_only_be_entered_with_its_access_code()
    {
        const string key = "271828";
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var (mimi, tom) = await clients.ConnectPair(server.Address);
        // The name is derived from the code, so whoever knows the code can work out the name and
        // needs no list to find the room.
        mimi.Client.CreateRoom(RoomProperties.GetNameForCode(key), new(10)
        {
            Properties = new() { { RoomProperties.AccessCode, key } },
            LobbyProperties = RoomProperties.ListedProperties
        });
        await clients.Until(() => mimi.Client.InRoom);
        tom.Client.JoinLobby();
        await clients.Until(() => tom.ListedRooms.Count > 0);
        var listedRoom = tom.ListedRooms[0];
        Assert.True(RoomProperties.IsLocked(listedRoom.Properties));
        // The whole entry is searched as text, so the code may not appear in any field, be it the
        // name or a property. That the room is locked is still shown.
        Assert.DoesNotContain(key, CloudJson.Write(listedRoom).GetRawText());

        // Searches with exactly the properties that the list shows for the locked room. Even this
        // perfect match must not lead into it, so Tom gets a new room of his own.
        tom.Client.JoinRandomOrCreateRoom(new(0, Expected: listedRoom.Properties), new(10));
        await clients.Until(() => tom.Client.InRoom);
        Assert.NotEqual(mimi.Room.Name, tom.Room.Name);
        tom.Client.LeaveRoom();
        await clients.Until(() => tom.Room == null);
        // The listed name isn't the real one. With it the room can't be entered, and the answer is
        // the same as for a room that doesn't exist.
        tom.Client.JoinRoom(listedRoom.Name);
        await clients.Until(() => clients.Log.Contains("Tom: can't join, GameDoesNotExist"));
        // The code is already in use, so the same name can't be created a second time. Joining by
        // that name then works, because it proves that Tom knows the code.
        tom.Client.CreateRoom(RoomProperties.GetNameForCode(key), new(10));
        await clients.Until(() => clients.Log.Contains("Tom: can't create the room, GameIdAlreadyExists"));
        tom.Client.JoinRoom(RoomProperties.GetNameForCode(key));
        await clients.Until(() => tom.Client.InRoom && mimi.Room.PlayerCount == 2);
    }

    [Fact]
    public async Task Visible_rooms_can_be_found_by_others()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var mimi = await clients.Enter("Mimi", server.Address);
        var tom = await clients.Enter("Tom", server.Address);
        // The two clients ask for different regions and must still meet in the same list.
        mimi.Connect("");
        tom.Connect("asia");
        await clients.Until(() => mimi.Client.IsConnected && tom.Client.IsConnected);
        Assert.Contains("Mimi: regions asia eu us sa cn", clients.Log);
        tom.Client.JoinLobby();
        // Only C0 is meant for the lobby. The list entry below shows it without the seed, although
        // the room has both.
        var options = new RoomOptions(10)
        {
            Properties = new() { { "C0", 1 }, { "seed", 3 } }, LobbyProperties = ["C0"]
        };
        mimi.Client.CreateRoom("garden", options);
        await clients.Until(() => clients.Log.Contains("Tom: list: garden 1/10 C0=1"));
        await clients.Until(() => tom.TotalPlayerCount == 1);
        // An invisible room disappears from the list but isn't closed: whoever knows its name can
        // still enter.
        mimi.Room.SetVisible(false);
        await clients.Until(() => clients.Log.Contains("Tom: list: garden is gone"));
        tom.Client.JoinRoom("garden");
        await clients.Until(() => tom.Client.InRoom);
        Assert.Equal([mimi.Id, tom.Id], tom.Room.Players.Select(p => p.UserId));
        Assert.Contains("Tom: leaves the lobby", clients.Log);
    }

    [Fact]
    public async Task Room_reserves_the_seat_of_an_absent_player_for_a_while()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        var (mimi, tom) = await clients.ConnectPair(server.Address);
        // The creator's options count for the room, so Tom's seat is reserved for only 100 ms,
        // although his own request says nothing about it. That is short enough to wait for in real
        // time.
        mimi.Client.JoinOrCreateRoom("team", new(3) { PlayerTtl = 100 });
        await clients.Until(() => mimi.Client.InRoom);
        tom.Client.JoinOrCreateRoom("team", new(3));
        await clients.Until(() => tom.Client.InRoom);
        tom.Client.LocalPlayer.SetProperties(new() { { "lock", true } });
        await clients.Until(() => clients.Log.Contains("Mimi: Tom lock=True"));
        tom.Client.LeaveRoom(keepsSeat: true);
        // Mimi first sees Tom as away and then, when the 100 ms are over, as gone. The test waits
        // for the second message and finds the first one in the log afterwards.
        await clients.Until(() => tom.Room == null && clients.Log.Contains("Mimi: Tom leaves"));
        Assert.Contains("Mimi: Tom is away", clients.Log);
        // Outside a room the local player has no properties, and a change is refused with false
        // instead of being kept for the next room.
        Assert.Equal(0, tom.Client.LocalPlayer.Properties.Count);
        Assert.False(tom.Client.LocalPlayer.SetProperties(new() { { "team", 1 } }));
        // The reservation has run out, so there is no seat to return to. Tom can still join as a
        // new player, but without the properties of his former seat.
        tom.Client.RejoinRoom("team");
        await clients.Until(() => clients.Log.Contains("Tom: can't join, JoinFailedWithRejoinerNotFound"));
        tom.Client.JoinRoom("team");
        await clients.Until(() => tom.Client.InRoom);
        Assert.False(tom.Client.LocalPlayer.Properties.Has("lock"));
        // Both leave without keeping their seats. The room is then gone at once, since nothing is
        // reserved in it any more.
        mimi.Client.LeaveRoom();
        tom.Client.LeaveRoom();
        await clients.Until(() => mimi.Room == null && tom.Room == null);
        tom.Client.JoinRoom("team");
        await clients.Until(() => clients.Log.Contains("Tom: can't join, GameDoesNotExist"));
    }

    /// <summary>
    /// The response was lost with the connection, and the player counted as away before the client had reconnected.
    /// </summary>
    [Fact]
    public async Task Player_who_created_a_room_is_in_it_however_late_the_response_arrives()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        var (mimi, _) = await server.Enter();
        var client = new RoomClientIdentity("eu", "", mimi.Id, 1);
        // The request is kept in a variable, because the same one with the same number is sent
        // three times. The number is how the server can recognise a repetition.
        var createRequest = new JoinRoom(client, 1, JoinMethod.Create, "box", Options: new(2) { PlayerTtl = 60_000 });
        int seat = (await mimi.Request(createRequest)).Players.Single().Number;
        // Twenty seconds without a request are enough to count as away, while the seat stays
        // reserved for sixty.
        clock.ElapsedTime = TimeSpan.FromSeconds(20);
        await Wait.Until(async () =>
        {
            // Reads the stored room instead of asking the server, because a request by Mimi would
            // show that she is present and spoil the test.
            string data = (await server.Sql<string>("select data from room")).Single();
            var room = JsonSerializer.Deserialize<ServerRoom>(data, CloudJson.Options)!;
            return room.Members.Single().AwaySince > 0;
        }, description: "the player counts as away");
        // The repetition must give the seat from the first time. If it were handled as new, it
        // would fail because the player's own room already has this name.
        var repeatedResponse = await mimi.Request(createRequest);
        Assert.Equal(seat, repeatedResponse.Players.Single().Number);
        await mimi.Request(new LeaveRoom(client, "box", KeepsSeat: true));
        // The player has left, so the server handles the same request as a new one.
        await mimi.AssertRefused((int)JoinFailure.GameIdAlreadyExists, createRequest);
    }

    /// <summary>Its clock is ahead, and a room of another server whose clock was ahead is still stored.</summary>
    [PostgresFact]
    public async Task New_server_deletes_no_rooms_of_other_servers_because_of_wrong_clocks()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        long now = DateTimeOffset.UtcNow.ToUnixTimeMilliseconds();
        // One room seems to have changed an hour in the future, the other just now. Neither the
        // newest stored time nor the server's own clock is therefore a measure for the age of the
        // second one.
        await server.Sql<string>($"""
            insert into room (id, changed, data) values ('wrong', {now + 3_600_000}, ''), ('right', {now}, '')
            returning id
            """);
        // By this clock the second room would be an hour old. SetTime has to come before the
        // deletion, so that the store goes by the time of the database instead.
        var store = new RoomStore(database, new Clock(runs: true) { Offset = TimeSpan.FromHours(1) });
        await store.SetTime();
        await database.RunTransaction(store.DeleteOldRooms);
        Assert.NotNull(await store.Load("right"));
    }

    /// <summary>Servers that start after the correction use the new time, and rooms move between all servers.</summary>
    [Theory, InlineData(-30), InlineData(30)]
    public void Running_server_follows_the_corrected_clock_of_a_shared_database_in_small_steps(int seconds)
    {
        var clock = new Clock();
        var store = new RoomStore(null!, clock);
        // The clock itself stands still in this test, so any movement of store.Now comes from
        // FollowTime.
        var correctedTime = clock.GetUtcNow().AddSeconds(seconds);
        // At most one second per step needs at least 30 steps for the 30 seconds. The other ten
        // show that the time stays at the goal and doesn't run past it.
        for (int minute = 0; minute < 40; minute++)
        {
            long lastTime = store.Now;
            store.FollowTime(correctedTime.UtcDateTime);
            // The absolute value covers both directions, as a clock that was ahead has to be
            // followed backwards too.
            Assert.InRange(Math.Abs(store.Now - lastTime), 0, 1000);
        }
        Assert.Equal(correctedTime.ToUnixTimeMilliseconds(), store.Now);
    }

    [SqliteFact]                                            // servers that share a database take its time
    public async Task Player_who_stays_away_loses_their_seat_although_the_clock_was_ahead_before_a_restart()
    {
        var clock = new Clock { Offset = TimeSpan.FromDays(365) };
        await using var server = await TestServer.Start(clock);
        var (mimi, _) = await server.Enter();
        var (tom, _) = await server.Enter();
        var client = new RoomClientIdentity("eu", "", mimi.Id, 1);
        var otherClient = new RoomClientIdentity("eu", "", tom.Id, 1);
        await mimi.Request(new JoinRoom(client, 1, JoinMethod.Create, "box", Options: new(2) { PlayerTtl = 60_000 }));
        await tom.Request(new JoinRoom(otherClient, 1, JoinMethod.Join, "box"));
        await tom.Request(new LeaveRoom(otherClient, "box", KeepsSeat: true));
        // The clock falls back by a year while Tom's absence is stored with the old time. Compared
        // with the new time, it would begin a year from now, and the seat would stay taken until
        // then.
        clock.Offset = default;
        await server.Restart();
        Assert.Equal(2, await CountPlayers());
        // Five polls, 14 seconds apart, make 70 seconds, more than the 60 for which the seat is
        // reserved. The small steps keep Mimi present, who would count as away herself after a
        // single long one.
        for (int poll = 0; poll < 5; poll++)
        {
            clock.ElapsedTime += TimeSpan.FromSeconds(14);
            await CountPlayers();
        }
        await Wait.Until(async () => await CountPlayers() == 1, description: "Tom's seat is free");

        async Task<int> CountPlayers() => (await mimi.Request(new PollRooms(client, "box"))).Room!.Players.Length;
    }

    /// <summary>The response was lost, and the client repeats the request over a new connection.</summary>
    [Fact]
    public async Task Player_can_rejoin_a_created_room_after_a_lost_response()
    {
        await using var server = await TestServer.Start();
        var (mimi, _) = await server.Enter();
        // The run serves as the number of the client's run and of the request, so each call looks
        // like a client that has started anew and not like a repetition.
        JoinRoom CreateRequest(int run, JoinMethod method) =>
            new(new("eu", "", mimi.Id, run), run, method, "box", Options: new(2) { PlayerTtl = 60_000 });
        await mimi.Request(CreateRequest(1, JoinMethod.Create));
        // A new run can't create the room again, but the error says that the player has a seat in
        // it. That is the sign to rejoin, which then gives access to the existing room.
        await mimi.AssertRefused((int)JoinFailure.JoinFailedFoundInactiveJoiner, CreateRequest(2, JoinMethod.Create));
        var ownRoom = await mimi.Request(CreateRequest(3, JoinMethod.Rejoin));
        Assert.False(ownRoom.IsNew);
        // A search for any room has no name that could collide. The second run must still come to
        // the room of the first one, or a lost response would leave an abandoned room behind.
        var firstRoom = await mimi.Request(CreateRandomRequest(4));
        var secondRoom = await mimi.Request(CreateRandomRequest(5));
        Assert.Equal(firstRoom.Name, secondRoom.Name);

        JoinRoom CreateRandomRequest(int run) =>
            CreateRequest(run, JoinMethod.JoinRandomOrCreate) with { Name = null, Search = new(2, []) };
    }

    /// <summary>
    /// Friends chat while their leader reconnects. A leader who has given up the seat no longer leads them.
    /// </summary>
    [Theory, InlineData("away"), InlineData("has left")]
    public async Task Returning_leader_leads_the_friends_again_and_reads_their_messages(string leaderStatus)
    {
        await using var server = await TestServer.Start();
        var (mimi, leader) = await server.Enter();
        var (tom, user) = await server.Enter();
        string room = RoomProperties.CreatePrivateName();
        await JoinRoom(mimi, JoinMethod.Create);
        await JoinRoom(tom, JoinMethod.Join);
        // Only a player who keeps the seat is away. Otherwise the seat is given up, and with it
        // the lead.
        await mimi.Request(new LeaveRoom(Guest(mimi), room, KeepsSeat: leaderStatus == "away"));
        // The same text is sent twice on purpose. The two updates have different numbers, so they
        // are two messages, and neither may be dropped as a duplicate.
        foreach (string line in (string[])["miau", "miau"])
        {
            var message = new Properties { { PlayerProperties.ChatText, line } };
            await Write(tom, new(TestMatchRoom.NextNumber(), message, IsAboutPlayer: true));
        }
        bool isBack = leaderStatus != "has left";
        for (int i = 0; i < 2; i++)                                    // the first response is lost with the connection
        {
            // Whoever has given up the seat has to join anew the first time. By the second time
            // there is a reserved seat in both cases, because the loop ends by leaving with
            // KeepsSeat.
            var state = await JoinRoom(mimi, i == 1 || leaderStatus == "away" ? JoinMethod.Rejoin : JoinMethod.Join);
            // The messages must be in the second response as well, since the first one counts as
            // lost. A leader who had left gets none of them, in either round.
            Assert.Equal(isBack ? ["miau", "miau"] : [], state.RecentMessages.Select(static message => message.Text));
            Assert.Equal(isBack, state.Master == state.FindMember(leader.Id)!.Number);
            await mimi.Request(new LeaveRoom(Guest(mimi), room, KeepsSeat: true));
        }

        static RoomClientIdentity Guest(Connection connection) => new("eu", "", connection.Id, 1);
        Task Write(Connection connection, RoomUpdate write) =>
            connection.Request(new UpdateRoom(Guest(connection), room, [write]));
        Task<RoomState> JoinRoom(Connection connection, JoinMethod method) => connection.Request(
            new JoinRoom(Guest(connection), TestMatchRoom.NextNumber(), method, room, Options: TeamOptions(user.Id)));
    }

    /// <summary>Returns the options of a team room to which these players are invited.</summary>
    static RoomOptions TeamOptions(params string[] invited) => new(3)
    {
        IsVisible = false, PlayerTtl = 60_000,
        Properties = new()
        {
            { RoomProperties.RoomType, RoomProperties.TeamRoomType },
            { RoomProperties.Mode, MatchModeType.Matching },
            { RoomProperties.InvitedPlayers, invited }
        }
    };

    /// <summary>The leader has left after the last match, and the friends go on playing.</summary>
    [Fact]
    public async Task Friends_can_invite_a_player_who_was_blocked_by_a_leader_who_has_left()
    {
        await using var server = await TestServer.Start();
        var (mimi, _) = await server.Enter();
        var (tom, _) = await server.Enter();
        var (luna, user) = await server.Enter();
        await mimi.Request(new BlockPlayer(user.Id, true));
        string room = RoomProperties.CreatePrivateName();
        await JoinRoom(mimi, JoinMethod.Create);
        await JoinRoom(tom, JoinMethod.Join);
        for (int i = 0; i < 2; i++)                                        // each change of the block list takes effect
        {
            // Luna is invited and the room has a free seat, so only the leader's block can be the
            // reason for the refusal.
            var exception = await Assert.ThrowsAsync<CloudException>(() => JoinRoom(luna, JoinMethod.Join));
            Assert.Equal((int)JoinFailure.GameClosed, exception.Code);
            await mimi.Request(new BlockPlayer(user.Id, false));
            await JoinRoom(luna, JoinMethod.Join);
            await luna.Request(new LeaveRoom(Guest(luna), room, KeepsSeat: false));
            await mimi.Request(new BlockPlayer(user.Id, true));
        }
        // The leader starts a search and then gives up the seat. The block list isn't changed any
        // more: Mimi still blocks Luna, but no longer decides for the room.
        await mimi.Request(new UpdateRoom(Guest(mimi), room,
            [new(TestMatchRoom.NextNumber(), new() { { RoomProperties.IsSearching, true } })]));
        await mimi.Request(new LeaveRoom(Guest(mimi), room, KeepsSeat: false));
        await JoinRoom(luna, JoinMethod.Join);
        await luna.Request(new UpdateRoom(Guest(luna), room,
            [new(TestMatchRoom.NextNumber(), new() { { PlayerProperties.ChatText, "miau" } }, IsAboutPlayer: true)]));
        // Entering isn't enough: what Luna writes must also reach the friend who has stayed.
        var pollResult = await tom.Request(new PollRooms(Guest(tom), room));
        Assert.Single(pollResult.Room!.RecentMessages, static message => message.Text == "miau");

        static RoomClientIdentity Guest(Connection connection) => new("eu", "", connection.Id, 1);
        Task<RoomState> JoinRoom(Connection connection, JoinMethod method) => connection.Request(
            new JoinRoom(Guest(connection), TestMatchRoom.NextNumber(), method, room,
                Options: TeamOptions(tom.SignedIn!.User.Id, user.Id)));
    }

    /// <summary>
    /// After the match, some players look at the result, or have disconnected without leaving the room.
    /// </summary>
    [Fact]
    public async Task Access_code_opens_a_new_room_once_the_match_has_ended()
    {
        await using var server = await TestServer.Start();
        var (mimi, _) = await server.Enter();
        var (tom, _) = await server.Enter();
        string room = RoomProperties.GetNameForCode("314159");
        var seat = (await TestMatchRoom.Create([mimi], MatchModeType.CreateRoom, room: room))[0];
        await mimi.Request(seat);
        // The same request is sent again after the match. The earlier refusal must not be
        // remembered as its answer.
        var createRequest = new JoinRoom(new("eu", "", tom.Id, 1), 1, JoinMethod.Create, room, Options: new(10));
        await tom.AssertRefused((int)JoinFailure.GameIdAlreadyExists, createRequest);
        string[] match = await server.Sql<string>("select id from record where class = '_Match'");
        // Ends the match in the database only. The room has to notice this by itself, although
        // Mimi hasn't left it.
        await server.Change<RunningMatch>(match.Single(), static match => match with { IsDecided = true });
        // Mimi's own polls are refused once the room is closed. Before that, the name would still
        // be taken, and the request below would fail by chance.
        await Wait.Until(async () => !await Tricks.IsAccepted(mimi, new PollRooms(seat.Guest, room)),
            description: "the room is closed");
        var newRoom = await tom.Request(createRequest);
        Assert.True(newRoom.IsNew);
    }

    /// <summary>
    /// Nobody with the new rules would meet these players, so their clients tell them to update. But first the clients
    /// look for a server that hasn't been updated yet.
    /// </summary>
    [Fact]
    public async Task Outdated_players_can_only_stay_on_a_server_without_the_update_unless_their_match_runs()
    {
        const string OldRules = "of last year";
        await using var server = await TestServer.Start();
        var (waiting, _) = await server.Enter();
        var (playing, _) = await server.Enter();
        var (host, _) = await server.Enter();
        // Three situations are prepared: a team that only waits, a team whose search has led to a
        // match, and a match in a custom room.
        var waitingTeam = await TestTeam.Gather(MatchModeType.Matching, waiting);
        var playingTeam = await TestTeam.Search(MatchModeType.Matching, playing);
        string match = (await playingTeam.FindMatch())!;
        string customRoom = (await TestMatchRoom.Create([host], MatchModeType.CreateRoom))[0].Room;
        string currentRules = GameContent.Content.Fingerprint;
        // From here on the server has other rules than the clients to whom the stored rooms
        // belong.
        await RestartWithRules(currentRules, OldRules);

        await waiting.AssertRefused(CloudError.Gone, new PollRooms(Guest(waiting), waitingTeam.Room));
        await waiting.AssertRefused(CloudError.Outdated, Rejoin(waiting, waitingTeam.Room));
        // This room is still needed for a running match, so it goes on answering in spite of its
        // old rules.
        await host.Request(new PollRooms(Guest(host), customRoom));
        var hasReturned = new Properties { { RoomProperties.Match, match } };
        // The playing team's room accepts this last update, with which its player reports the
        // return from the match. After that nothing keeps the room open, and the next poll is
        // refused like that of the waiting team.
        await playing.Request(new UpdateRoom(Guest(playing), playingTeam.Room,
            [new(TestMatchRoom.NextNumber(), hasReturned)]));
        await playing.AssertRefused(CloudError.Gone, new PollRooms(Guest(playing), playingTeam.Room));

        // Gives the stored rooms the server's own rules again. That both players can rejoin shows
        // that their rooms were only refused before, and not deleted.
        await RestartWithRules(OldRules, currentRules);
        await waiting.Request(Rejoin(waiting, waitingTeam.Room, rules: ""));
        await playing.Request(Rejoin(playing, playingTeam.Room, rules: ""));

        // The rooms then belong to clients with other rules than before.
        async Task RestartWithRules(string before, string after)
        {
            // The server must be stopped during the change, as a running one could still have the
            // rooms in memory with their old rules. They are part of both the id and the data, so
            // both are replaced.
            await server.Stop();
            await server.Sql<int>("""
                update room set id = replace(id, @before, @after), data = replace(data, @before, @after) returning 1
                """, new { before, after });
            await server.Restart();
        }

        static RoomClientIdentity Guest(Connection connection, string rules = OldRules) =>
            new("eu", rules, connection.Id, 1);
        static JoinRoom Rejoin(Connection connection, string room, string rules = OldRules) =>
            new(Guest(connection, rules) with { Run = 2 }, TestMatchRoom.NextNumber(), JoinMethod.Rejoin, room);
    }

    [PostgresFact]                                          // SQLite never blocks readers
    public async Task Room_of_a_running_match_responds_while_the_database_hangs()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        var (mimi, _) = await server.Enter();
        var seat = (await TestMatchRoom.Create([mimi], MatchModeType.CreateRoom, room: "room"))[0];
        var endSignal = new TaskCompletionSource();
        // The task isn't awaited yet: its transaction holds the lock on the table until endSignal
        // is set. The time limit is removed first, or the database could end the transaction
        // before the test is done.
        var lockTask = database.RunTransaction(async transaction =>
        {
            await database.RemoveTimeLimit(transaction);
            await transaction.Execute("lock table record in access exclusive mode");
            await endSignal.Task;
            return true;
        });
        await Wait.Until(async () =>
        {
            // Finds queries that wait for a lock and contain IsDecided. This query contains that
            // word too, but it doesn't read the locked table and so isn't counted itself.
            long[] waitingQueries = await server.Sql<long>($"""
                select count(*) from pg_stat_activity
                where wait_event_type = 'Lock' and query like '%{nameof(RunningMatch.IsDecided)}%'
                """);
            return waitingQueries.Single() > 0;
        }, description: "the room checks whether its match has ended");
        // Polls while the room's own query is known to hang. The signal is set even if the poll
        // fails, because the transaction would otherwise wait for it without end.
        try { await mimi.Request(new PollRooms(seat.Guest, "room")); }
        finally { endSignal.SetResult(); }
        await lockTask;
    }

    [Fact]
    public async Task Lost_or_duplicated_room_requests_take_effect_once()
    {
        await using var server = await TestServer.Start();
        await using var clients = new TestRoomClients();
        int sentCount = 0;
        var mimi = await clients.Enter("Mimi", server.Address);
        // Tom's connection goes through a network that disturbs his requests, while Mimi's is
        // reliable and shows what really took effect. The failover timeout of 200 ms lets him
        // repeat lost requests soon, well before the request itself is given up.
        var tom = await clients.Enter("Tom", DeviceKey.Create(), new Connection(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout, FailoverTimeout = TimeSpan.FromMilliseconds(200),
            Interceptor = (_, send) => UnreliableNetwork.Send(Interlocked.Increment(ref sentCount), oneIn: 2, send)
        });
        mimi.Connect();
        tom.Connect();
        await clients.Until(() => mimi.Client.IsConnected && tom.Client.IsConnected);
        mimi.Client.CreateRoom("box", new(2));
        await clients.Until(() => mimi.Client.InRoom);
        for (int i = 0; i < 10; i++)
        {
            tom.Client.JoinRoom("box");
            await clients.Until(() => tom.Client.InRoom && mimi.Room.PlayerCount == 2);
            tom.Client.LocalPlayer.SetProperties(new() { { "n", i } });
            // The default of -1 matters in the first round: a missing number would otherwise pass
            // as 0 before Tom's change has arrived.
            await clients.Until(() => mimi.Room.FindPlayer(tom.Id)!.Properties.GetInt("n", -1) == i);
            tom.Client.LeaveRoom();
            await clients.Until(() => tom.Room == null && mimi.Room.PlayerCount == 1);
        }
        // Compares the complete list of 30 messages in their order. A request that took effect
        // twice would add a line, and a lost one would leave a gap.
        Assert.Equal(Enumerable.Range(0, 10)
            .SelectMany(i => (string[])["Mimi: Tom joins", $"Mimi: Tom n={i}", "Mimi: Tom leaves"]),
            clients.Log.Where(static l => l.StartsWith("Mimi: Tom")));
    }
}
