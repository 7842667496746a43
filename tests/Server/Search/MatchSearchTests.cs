/*
 * Plays searches through against a test server and checks who shares a search room, who gets into
 * a match and which message ends a search. The usual path is to sign in connections, prepare the
 * account, statistics or suspension rows with ChangeRow, start a search with TestTeam.Search, and
 * wait for its outcome. FindSearchRoom completes when the player has a seat and returns the room,
 * while FindMatch returns the match, or null if the search ended without one. Rows are prepared
 * before the search that depends on them. Many tests pass a Clock that moves only when they move
 * it, so a change of the clock is a step like any other. One test asks a RoomDirectory directly,
 * without a server.
 */
using System.Net;
using System.Net.NetworkInformation;
using System.Net.Sockets;
using Velmora.Sim;
using Velmora.Tools;

namespace Velmora.Server.Tests;

/// <summary>Players search for matches on a server. They wait in their team rooms, as their clients do.</summary>
public sealed class MatchSearchTests
{
    /// <summary>
    /// The same account goes through all cases one after another, so every case has to set each row
    /// anew and has to end with the player out of the team room.
    /// </summary>
    [Fact]
    public async Task Match_search_checks_suspension_credit_and_the_requirements_of_the_ladder()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        (MatchModeType, int, int, int, int, string?)[] cases =
        [
            (MatchModeType.Qualifying, 0, 79, 0, 0, SearchObstacles.HasLittleCredit),
            (MatchModeType.Qualifying, 50, 80, 0, 0, SearchObstacles.IsSuspended),
            (MatchModeType.Qualifying, 3, 80, 0, 0, null),
            (MatchModeType.LadderMatching, 0, 100, 99, 6, SearchObstacles.IsNotReady),
            (MatchModeType.LadderMatching, 0, 100, 100, 5, SearchObstacles.IsNotReady),
            (MatchModeType.LadderMatching, 0, 100, 100, 6, null),
            (MatchModeType.AIMatching, 50, 0, 0, 0, null)
        ];
        // The numbers are the seconds left of a suspension, the credit score, the cash and the
        // count of heroes. Cases come in neighbours around a limit: credit 79 is refused and 80 is
        // enough, cash 99 and 100 differ likewise, and so do 5 and 6 heroes. A suspension with 3
        // seconds left doesn't end the search, one with 50 does. The last case shows that a match
        // against the AI requires none of this.
        foreach (var (mode, seconds, credit, cash, heroes, obstacle) in cases)
        {
            await server.ChangeRow(user.Id, (Account account) =>
            {
                account.cash = cash;
                // The keys are just numbers, so 6 heroes become "0" to "5", and 0 heroes give an
                // empty dictionary.
                account.unlockHero = Enumerable.Range(0, heroes).ToDictionary(static i => $"{i}", static _ => true);
            });
            // The end of a suspension is stored as text, in seconds of Beijing time. With 0
            // seconds it lies at the present moment, so it is over when the search begins.
            long end = Beijing.ToSeconds(Beijing.FromUtc(DateTime.UtcNow)) + seconds;
            await server.ChangeRow(user.Id, Suspension.Class, new() { ["endSuspensionTime"] = $"{end}" });
            await server.ChangeRow(user.Id, (Credit row) => row.creditScore = credit);
            var team = await TestTeam.Search(mode, mimi);
            // A seat is proof enough that nothing stood in the way. Waiting for a match would take
            // too long here, because a single ladder player has nobody to play with.
            if (obstacle == null) await server.FindSearchRoom(mimi);
            else
            {
                // The search must end without a match and leave exactly one message, which names
                // the player and the obstacle. Only the start is compared, so the message may go
                // on with details.
                Assert.Null(await team.FindMatch());
                var room = await team.Poll();
                Assert.StartsWith($"{user.Id}/{obstacle}", room.RecentMessages.Single().Text);
            }
            await team.Leave(mimi);
        }
    }

    [Fact]
    public async Task Friends_play_on_one_side_and_no_client_can_interfere_with_their_search()
    {
        await using var server = await TestServer.Start();
        // The first three players become a team led by players[0], and the fourth stays outside as
        // the stranger.
        var players = await Task.WhenAll(Enumerable.Range(0, 4).Select(_ => server.Enter()));
        var leader = players[0].Connection;
        var friend = players[1].Connection;
        var stranger = players[3].Connection;
        string[] ids = [.. players[..3].Select(static player => player.User.Id)];
        var friends = await TestTeam.Gather(MatchModeType.Matching, leader, friend, players[2].Connection);
        // Sends a property change under the client's own identity, as a real client would. The
        // request succeeds even if the server ignores the change, so callers have to poll the room
        // to see the effect.
        async Task Write(Connection connection, string room, Properties changes)
        {
            RoomUpdate[] updates = [new(TestMatchRoom.NextNumber(), changes)];
            await connection.Request(new UpdateRoom(Tricks.Guest(connection), room, updates));
        }
        // This is ignored, because the player isn't the leader.
        await Write(friend, friends.Room, new() { { RoomProperties.IsSearching, true } });
        Assert.False((await friends.Poll()).Properties.Get(RoomProperties.IsSearching));
        // The leader's list is wrong on purpose: it omits two friends and names somebody who isn't
        // in the team. The server has to replace it with the real members, so the poll must return
        // all three ids, with the leader first.
        await Write(leader, friends.Room, new()
        {
            { RoomProperties.IsSearching, true }, { RoomProperties.SearchingPlayers, [ids[0], "somebody"] }
        });
        var properties = (await friends.Poll()).Properties;
        Assert.Equal(ids[0], properties.Get(RoomProperties.SearchLeader));
        Assert.Equal(ids, properties.Get(RoomProperties.SearchingPlayers));
        string searchRoom = await server.FindSearchRoom(leader);
        // The friend is refused as well, although this search is their own. The search room is
        // closed to clients, whether or not they take part in the search.
        foreach (var connection in (Connection[])[stranger, friend])
        {
            // An identity that a modified client could claim to have.
            var guest = new RoomClientIdentity("eu", "", default, 0);
            var joinRequest = new JoinRoom(guest, 1, JoinMethod.Join, searchRoom);
            await connection.AssertRefused((int)JoinFailure.GameClosed, joinRequest);
            await connection.AssertRefused(CloudError.Gone, new PollRooms(guest, searchRoom));
            // The request to leave is answered without an error, but it must not cost anybody a
            // seat. The comparison of the seats below would reveal that.
            await connection.Request(new LeaveRoom(guest, searchRoom, KeepsSeat: false));
        }
        string match = (await friends.FindMatch())!;
        // The search room becomes the room of the match and keeps its name.
        Assert.Equal(searchRoom, match);
        foreach (var (player, _) in players[..3]) await player.Request(new EnterMatch(Tricks.Guest(player), match));
        var seats = (await server.GetOnlyRow<RunningMatch>()).Seats;
        // The order of the seats doesn't matter, so both lists are sorted. Their equality also
        // shows that nobody but the three friends has a seat, neither the stranger nor "somebody".
        Assert.Equal(ids.Order(), seats.Select(static seat => seat.Player).Order());
        Assert.Single(seats.DistinctBy(static seat => seat.Side));
    }

    /// <summary>Newcomers and their friends only play with bots, but nobody may climb the ranks that way.</summary>
    [Theory, InlineData(MatchModeType.Matching, false), InlineData(MatchModeType.Qualifying, true)]
    public async Task Experienced_player_with_a_new_friend_only_meets_strangers_in_ranked_matches(
        MatchModeType mode, bool meetsStranger)
    {
        await using var server = await TestServer.Start(new Clock());    // time stands still, so no wait expires
        var (veteran, user) = await server.Enter();
        var (friend, _) = await server.Enter();
        var (stranger, strangerUser) = await server.Enter();
        // 100 played matches make the veteran and the stranger experienced. The friend keeps the
        // statistics of a new account and is therefore the newcomer of the team.
        foreach (string id in (string[])[user.Id, strangerUser.Id])
            await server.ChangeRow(id, (MatchStatistics statistics) => statistics.matchData.totalField = 100);
        await TestTeam.Search(mode, veteran, friend);
        // The team must have its seats before the stranger starts to search. Otherwise the
        // stranger could be seated first, and the test wouldn't show whether they are let into the
        // team's room.
        string room = await server.FindSearchRoom(veteran);
        await TestTeam.Search(mode, stranger);
        // The friend has to be in the veteran's room in both modes. The stranger joins them when
        // ranks are at stake, and gets a different room in the normal mode.
        Assert.Equal(room, await server.FindSearchRoom(friend));
        Assert.Equal(meetsStranger, room == await server.FindSearchRoom(stranger));
    }

    [Fact]
    public async Task Beginners_search_in_other_rooms_than_experts()
    {
        await using var server = await TestServer.Start(new Clock());    // time stands still, so no wait expires
        // Two beginners and two experts search at the same time, in alternation. WhenAll keeps the
        // order of the levels, so rooms 0 and 2 belong to beginners and rooms 1 and 3 to experts,
        // whoever was seated first.
        string[] rooms = await Task.WhenAll(((int[])[1, MatchLevel.MaxLevel, 1, MatchLevel.MaxLevel])
            .Select(async level =>
        {
            var (player, user) = await server.Enter();
            await server.ChangeRow(user.Id, (MatchStatistics statistics) =>
            {
                // With 100 matches, nobody counts as a newcomer, so the level is the only
                // difference between the players.
                statistics.matchData.totalField = 100;
                statistics.matchData.level = level;
            });
            await TestTeam.Search(MatchModeType.Matching, player);
            return await server.FindSearchRoom(player);
        }));
        Assert.Equal((rooms[0], rooms[1]), (rooms[2], rooms[3]));
        Assert.NotEqual(rooms[0], rooms[1]);
    }

    [Fact]
    public async Task Two_called_off_matches_lead_to_bots_and_a_missed_match_has_no_effect_while_few_players_search()
    {
        var clock = new Clock();                                           // time stands still, so no wait expires
        await using var server = await TestServer.Start(clock);
        var today = clock.GetUtcNow().UtcDateTime;
        // Each call brings in a new player with the given history and returns their room. Earlier
        // players go on waiting there, so a later player with an equal standing can join them, and
        // a different room means that the history made a difference.
        async Task<string> Search(int? minutesAgo, MatchModeType mode = MatchModeType.Matching, int calledOff = 0,
            LastDay letDown = default)
        {
            var (player, user) = await server.Enter();
            await player.Request(new LoadPlayer());
            await server.ChangeRow(user.Id, (MatchStatistics statistics) =>
            {
                statistics.matchData.totalField = 100;
                statistics.matchData.level = 2;
                statistics.calledOff = calledOff;
                statistics.letDown = letDown;
            });
            await server.ChangeRow<Account>(user.Id, QualifyForLadder);
            // Without a number of minutes, the player has never been suspended, and the row stays
            // as it is.
            if (minutesAgo is { } minutes)
            {
                // The end is counted back from the time of the test's clock, not from real time.
                // For 5 minutes, it lies 300 seconds in the past, so the suspension is over but
                // recent.
                string end = $"{Beijing.ToSeconds(Beijing.FromUtc(today)) - 60 * minutes}";
                await server.ChangeRow(user.Id, (Suspension suspension) =>
                {
                    suspension.suspensionCount = 1;
                    suspension.endSuspensionTime = end;
                });
            }
            await TestTeam.Search(mode, player);
            return await server.FindSearchRoom(player);
        }

        string normalRoom = await Search(null);
        // The recent suspension makes no difference here, because hardly anybody is searching. One
        // match that was called off makes none either; it takes two.
        Assert.Equal(normalRoom, await Search(5));
        Assert.Equal(normalRoom, await Search(null, calledOff: 1));
        Assert.NotEqual(normalRoom,
            await Search(null, calledOff: 2));               // two matches in a row were called off
        // Ranked searches have rooms of their own, so the comparison needs a new reference room.
        normalRoom = await Search(null, MatchModeType.Qualifying);
        Assert.NotEqual(normalRoom, await Search(null, MatchModeType.Qualifying, calledOff: 2));
        // The player has also let others down today. That cancels the effect of the two called-off
        // matches, and the player is seated with everybody else again.
        Assert.Equal(normalRoom, await Search(null, MatchModeType.Qualifying, calledOff: 2,
            letDown: new LastDay().With(today)));
        // Ladder matches have no bots, so nobody is kept apart.
        Assert.Equal(await Search(null, MatchModeType.LadderMatching), await Search(5, MatchModeType.LadderMatching));
    }

    /// <summary>
    /// The two cases lie directly on both sides of the limit: with SmallCrowd searchers the players
    /// still meet, and with one more they don't.
    /// </summary>
    [Theory, InlineData(SearchSummary.SmallCrowd, true), InlineData(SearchSummary.SmallCrowd + 1, false)]
    public async Task Players_who_missed_a_match_are_kept_apart_only_in_a_crowd(int searcherCount, bool playersMeet)
    {
        var directory = new RoomDirectory(new(null!, new Clock()));
        Searcher normalSearcher = new(MatchModeType.Matching, "", [], MatchLevel.MaxLevel, Played: 100, Rank: 5,
            LadderScore: 0,
            IsStreamer: false, IsTester: false);
        // Fills the directory with open rooms of one player each. They belong to the pool of the
        // normal searcher, because the size of the crowd is what decides the outcome.
        for (int i = 0; i < searcherCount; i++)
            await directory.UpdateRoom(new($"team {i}", $"team {i}", 1, IsClosed: false, IsVisible: false, Search: null,
                1, [], "", [new($"player {i}", default, 1, 1, IsAway: false)], Pool: normalSearcher.Pool));
        string room = (await Search("Mimi", normalSearcher)).Room;
        var lowPriorityRoute = await Search("Tom", normalSearcher with { IsLowPriority = true });
        // The room and the priority must change together. In a small crowd, Tom gets Mimi's room
        // and the route no longer marks him as low priority. In a larger one, he gets another room
        // and keeps the mark.
        Assert.Equal((playersMeet, !playersMeet),
            (lowPriorityRoute.Room == room, lowPriorityRoute.Team[0].Searcher.IsLowPriority));
        // Players with low priority find each other in both cases, so being kept apart doesn't
        // mean being alone.
        Assert.Equal(lowPriorityRoute.Room, (await Search("Luna", normalSearcher with { IsLowPriority = true })).Room);

        // Every account gets a team room named after itself, so the searchers count as strangers
        // and not as friends who have to stay together.
        Task<SearchRoute> Search(string accountId, Searcher searcher) =>
            directory.FindSearchRoom([new(accountId, searcher with { TeamRoom = accountId })], []);
    }

    /// <summary>
    /// In ranked matches, at most three players with the same IP address play together, on one side. In a container,
    /// the address doesn't count, because all players seem to come from the machine that runs it.
    /// </summary>
    [Theory, InlineData(MatchModeType.Matching, 6), InlineData(MatchModeType.Qualifying, 3),
        InlineData(MatchModeType.Qualifying, 6, true)]
    public async Task School_class_with_one_address_finds_matches_when_all_search_at_once(MatchModeType mode,
        int maxPerRoom, bool isInContainer = false)
    {
        // The first address after that of the machine itself. Later ones may belong to containers, and come and go.
        var machineAddress = NetworkInterface.GetAllNetworkInterfaces()
            .SelectMany(static network => network.GetIPProperties().UnicastAddresses)
            .Select(static unicast => unicast.Address)
            .Where(static address => address.AddressFamily == AddressFamily.InterNetwork)
            .OrderBy(IPAddress.IsLoopback).First();
        // 40 is divisible neither by 6 nor by 3, so at least one room can't be filled by the class
        // alone.
        const int ClassSize = 40;
        await using var server = await TestServer.Start(new Clock());    // time stands still, so no wait expires
        // All pupils sign in from the same address, and the stranger from another one, unless the
        // test plays in a container, where they all share the address of the machine.
        var pupils = await Task.WhenAll(Enumerable.Range(0, ClassSize).Select(_ => SignIn(1)));
        var strangerPlayer = await SignIn(2);
        string[] rooms = await Task.WhenAll(pupils.Select(Search));
        // No room may hold more pupils than the mode allows, even though the searches run at the
        // same time and compete for the same seats.
        Assert.All(rooms.CountBy(static room => room), room => Assert.InRange(room.Value, 1, maxPerRoom));
        // The division drops the remainder, so the range is 6 to 10 rooms for six per room, and 13
        // to 17 for three. The leeway of 4 allows for rooms that stay partly empty when many
        // searches arrive at once.
        Assert.InRange(rooms.Distinct().Count(), ClassSize / maxPerRoom, ClassSize / maxPerRoom + 4);
        // The stranger must find a place in one of the class's rooms. With three pupils per room,
        // the limit for one address leaves seats for others. With six, 40 pupils leave a room that
        // isn't full.
        Assert.Contains(await Search(strangerPlayer), rooms);
        // The number of players who could meet in a ladder match.
        Assert.Equal(isInContainer ? ClassSize + 1 : 3 + 1, await strangerPlayer.Request(new CountPlayers()));
        // The test has created these connections itself instead of asking the server for them, so
        // it also disposes of them, while the server is still running.
        foreach (var connection in pupils.Append(strangerPlayer)) await connection.DisposeAsync();

        // Creates the connection by hand, because the address it seems to come from has to be
        // chosen. Everybody gets the same level and number of matches, so that only the address
        // can separate them.
        async Task<Connection> SignIn(byte network)
        {
            var player = new Connection(server.Address)
            {
                Clock = FairClock.Read, RequestTimeout = Wait.Timeout, ForwardedFor = isInContainer
                    ? machineAddress : new([10, 1, 1, network])
            };
            string id = (await player.SignIn(DeviceKey.Create(), isNew: true)).Id;
            await player.Request(new LoadPlayer());
            await server.ChangeRow(id, (MatchStatistics statistics) =>
            {
                statistics.matchData.totalField = 100;
                statistics.matchData.level = MatchLevel.MaxLevel;
            });
            return player;
        }

        async Task<string> Search(Connection player)
        {
            await TestTeam.Search(mode, player);
            return await server.FindSearchRoom(player);
        }
    }

    /// <summary>Gives an account the tickets and the heroes that ladder matches require.</summary>
    static void QualifyForLadder(Account account)
    {
        // These are exactly the limits from the first test: 100 cash and six heroes, "a" to "f".
        account.cash = 100;
        account.unlockHero = "abcdef".ToDictionary(static hero => $"{hero}", static _ => true);
    }

    /// <summary>Signs in players who may play on the ladder, each with an IP address of their own.</summary>
    static Task<Connection[]> GatherForLadder(TestServer server, int count) =>
        Task.WhenAll(Enumerable.Range(1, count).Select(i => EnterLadder(server, (byte)i)));

    /// <summary>
    /// The number becomes the last byte of the address, so 3 stands for 10.1.1.3. Players with the
    /// same number share an address and are subject to the limit for one address. GatherForLadder
    /// starts at 1 on every call, so players from different calls can have equal addresses.
    /// </summary>
    static async Task<Connection> EnterLadder(TestServer server, byte network)
    {
        var player = server.Connect(ipAddress: new([10, 1, 1, network]));
        await player.SignIn(DeviceKey.Create(), isNew: true);
        await player.Request(new LoadPlayer());
        await server.ChangeRow<Account>(player.SignedIn!.User.Id, QualifyForLadder);
        return player;
    }

    /// <summary>
    /// Every player searches alone, in a team of one. The result has the order of the players, so
    /// teams[i] belongs to players[i], which the tests rely on when somebody leaves.
    /// </summary>
    static Task<TestTeam[]> SearchLadder(Connection[] players) =>
        Task.WhenAll(players.Select(static player => TestTeam.Search(MatchModeType.LadderMatching, player)));

    /// <summary>
    /// The match waits for the player who has left, and suspends them if they don't return. Otherwise the others would
    /// play three against two, and the player could spoil another match in the meantime.
    /// </summary>
    [Fact]
    public async Task Player_who_leaves_at_match_start_keeps_the_seat_and_cannot_search_for_another_match()
    {
        await using var server = await TestServer.Start();
        var players = await GatherForLadder(server, 6);
        var teams = await SearchLadder(players);
        string?[] matches = await Task.WhenAll(teams.Select(static team => team.FindMatch()));
        // One distinct value for six searches means that all of them were led into the same match.
        string match = Assert.Single(matches.Distinct())!;
        // The client has sent this before it knew that the match had started.
        string enteredMatch = await teams[^1].Leave(players[^1]);
        Assert.Equal(match, enteredMatch);
        // Now the client names the match, so it knows what it is leaving. The empty answer lets it
        // go, whereas the request without the match was answered with the name of the match to
        // enter.
        enteredMatch = await teams[^1].Leave(players[^1], match);
        Assert.Equal("", enteredMatch);
        // The task isn't awaited yet, because it can't finish before the first match is decided. A
        // search against the AI needs no other players, so nothing else holds it up.
        var nextMatchTask = (await TestTeam.Search(MatchModeType.AIMatching, players[^1])).FindMatch();
        // All six can enter, including the one who has left. Slots 0 to 5, each taken once, show
        // that the seat was kept and not given away.
        var tickets = await Task.WhenAll(players.Select(c => c.Request(new EnterMatch(Tricks.Guest(c), match))));
        Assert.Equal(Enumerable.Range(0, 6), tickets.Select(static ticket => ticket.Slot).Order());
        Assert.False(nextMatchTask.IsCompleted);
        string[] ids = await server.Sql<string>("select id from record where class = '_Match'");
        // Once the match is decided, it no longer binds the player, and the waiting search must
        // find its match.
        await server.Change<RunningMatch>(ids.Single(), static match => match with { IsDecided = true });
        Assert.NotNull(await nextMatchTask);
    }

    /// <summary>The leader's last match was called off, but other players still wait for the friend.</summary>
    [Fact]
    public async Task Team_cannot_search_while_the_last_match_of_any_member_is_undecided()
    {
        await using var server = await TestServer.Start(new Clock());    // time stands still, so no wait expires
        var (leader, decideLeadersMatch) = await LeaveNewMatch();
        var (friend, decideFriendsMatch) = await LeaveNewMatch();
        // From here on, only the friend's match is undecided, so it alone must be what holds the
        // team back.
        await decideLeadersMatch();
        var newPlayers = await GatherForLadder(server, 3);
        // The new player has no earlier match, and waits just because of the team. That is why
        // their seat is the one to watch.
        await TestTeam.Search(MatchModeType.Matching, leader, friend, newPlayers[0]);
        var seatTask = server.FindSearchRoom(newPlayers[0]);
        // These players start later and get seats. The server has therefore handled searches after
        // that of the team, and the missing seat isn't merely a matter of time.
        foreach (var laterPlayer in newPlayers[1..])
        {
            await TestTeam.Search(MatchModeType.Matching, laterPlayer);
            await server.FindSearchRoom(laterPlayer);
        }
        Assert.False(seatTask.IsCompleted);
        await decideFriendsMatch();
        await seatTask;

        // Starts a full ladder match, lets the first player leave it and returns that player with
        // a function that decides the match. The function enters as another player, because the
        // ticket contains the id under which the match is stored.
        async Task<(Connection Player, Func<Task> Decide)> LeaveNewMatch()
        {
            var players = await GatherForLadder(server, 6);
            var teams = await SearchLadder(players);
            string?[] matches = await Task.WhenAll(teams.Select(static team => team.FindMatch()));
            string match = Assert.Single(matches.Distinct())!;
            await teams[0].Leave(players[0], match);
            return (players[0], async () =>
            {
                var ticket = await players[1].Request(new EnterMatch(Tricks.Guest(players[1]), match));
                await server.Change<RunningMatch>(ticket.Match, static match => match with { IsDecided = true });
            });
        }
    }

    /// <summary>
    /// If both searches went on, the player would get two seats, and the other players would wait for the second one.
    /// </summary>
    [Theory, InlineData(MatchModeType.LadderMatching), InlineData(MatchModeType.Matching)]
    public async Task Search_on_a_second_device_replaces_the_search_on_the_first_one(MatchModeType firstMode)
    {
        var clock = new Clock();                                          // time stands still, so no wait expires
        await using var server = await TestServer.Start(clock);
        var computer = server.Connect();
        // Both devices sign in with this key, which makes them two connections of one account.
        using var key = DeviceKey.Create();
        var user = await computer.SignIn(key, isNew: true);
        await computer.Request(new LoadPlayer());
        await server.ChangeRow<Account>(user.Id, QualifyForLadder);
        // A newcomer would only play with bots, and the first search could be over before the
        // second one starts.
        await server.ChangeRow(user.Id, (MatchStatistics statistics) => statistics.matchData.totalField = 100);
        var firstTeam = await TestTeam.Search(firstMode, computer);
        await server.FindSearchRoom(computer);
        var strangers = await GatherForLadder(server, 5);
        // One stranger is held back. Even if the computer's search is also on the ladder, five
        // players aren't enough for a match, so none can start before the laptop arrives.
        var strangerTeams = await SearchLadder(strangers[1..]);
        foreach (var stranger in strangers[1..]) await server.FindSearchRoom(stranger);

        // The clock stands still otherwise, and both searches would begin at the same moment. One
        // millisecond makes the second search the later one.
        clock.ElapsedTime += TimeSpan.FromMilliseconds(1);
        var laptop = server.Connect();
        await laptop.SignIn(key);
        var secondTeam = (await SearchLadder([laptop]))[0];
        Assert.Null(await firstTeam.FindMatch());
        Assert.Equal($"{user.Id}/{SearchObstacles.SearchesElsewhere}",
            (await firstTeam.Poll()).RecentMessages.Single().Text);
        var lastTeam = (await SearchLadder(strangers[..1]))[0];
        // The laptop, the last stranger and the four who were waiting make six players, so the
        // first device can't have kept a seat.
        string?[] matches =
            await Task.WhenAll(((TestTeam[])[secondTeam, lastTeam, .. strangerTeams]).Select(team => team.FindMatch()));
        // Six searches without a match would also yield a single distinct value, so the value
        // itself is checked for null.
        Assert.NotNull(Assert.Single(matches.Distinct()));
    }

    /// <summary>
    /// The player would be suspended for missing the friends' match. If they start a search themselves, they have
    /// agreed to leave the other match.
    /// </summary>
    [Theory, InlineData(true), InlineData(false)]
    public async Task Friend_in_a_match_on_another_device_ends_the_search_of_their_team(bool beganBeforeSearch)
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        clock.Offset = TimeSpan.FromHours(-1);                       // the clock was ahead when the server started
        var (leader, _) = await server.Enter();
        var computer = server.Connect();
        using var key = DeviceKey.Create();
        var user = await computer.SignIn(key, isNew: true);
        string[] friends = [leader.SignedIn!.User.Id, user.Id];
        foreach (string id in friends) await ChangeMatchCount(id, 100);     // newcomers would find a match at once
        // The leader is also in a match, but leaves it when they start the search.
        await leader.Request((await TestMatchRoom.Create([leader], MatchModeType.CreateRoom))[0]);
        // Gathers the team without starting the search, so that the laptop can enter its match
        // before or after the start.
        var team = await TestTeam.Gather(MatchModeType.Matching, leader, computer);
        var laptop = server.Connect();
        await laptop.SignIn(key);
        var customMatch = (await TestMatchRoom.Create([laptop], MatchModeType.CreateRoom))[0];
        if (beganBeforeSearch) await laptop.Request(customMatch);
        await team.StartSearch();
        if (beganBeforeSearch) clock.ElapsedTime += TimeSpan.FromSeconds(16);       // until the match can't be ending
        else
        {
            // The search must be under way before the laptop enters its match. The millisecond
            // then makes the match begin after the search.
            await server.FindSearchRoom(leader);
            clock.ElapsedTime += TimeSpan.FromMilliseconds(1);
            await laptop.Request(customMatch);
        }
        Assert.Null(await team.FindMatch());
        Assert.Equal($"{user.Id}/{SearchObstacles.PlaysElsewhere}", (await team.Poll()).RecentMessages.Single().Text);
        // As a newcomer, the player finds a match at once, without any change of the clock. The
        // laptop hasn't left its match, so this also shows that a search of one's own isn't
        // stopped by it.
        await ChangeMatchCount(user.Id, 0);
        Assert.NotNull(await (await TestTeam.Search(MatchModeType.Matching, computer)).FindMatch());

        Task ChangeMatchCount(string id, int count) =>
            server.ChangeRow(id, (MatchStatistics statistics) => statistics.matchData.totalField = count);
    }

    /// <summary>
    /// Five players wait. In each round, one of them cancels while a sixth player arrives. The cancellation comes a
    /// little later each time, until the match starts first. On a busy machine, that may be in the first round.
    /// </summary>
    [Fact]
    public async Task Search_that_is_cancelled_as_its_match_starts_ends_or_leads_into_the_match()
    {
        await using var server = await TestServer.Start(new Clock());    // time stands still, so no wait expires
        // The queue holds the waiting players in the order of their arrival, and the one who has
        // waited longest is the next to cancel.
        var waitingPlayers = new Queue<(Connection Player, TestTeam Team)>();
        var players = await GatherForLadder(server, 6);
        foreach (var player in players[1..]) await Enqueue(player);
        foreach (var player in players[1..]) await server.FindSearchRoom(player);
        var cancellingPlayer = players[0];
        string match = "";
        // In the first round, player 0 arrives and player 1 cancels. If no match has started,
        // Leave returns an empty string, five players wait again, and player 1 comes back in the
        // next round while player 2 cancels, 100 milliseconds later than before.
        for (int delay = 0; match == ""; delay += 100)
        {
            // Stops the test with a failure if no match ever starts. Without this limit, the loop
            // would go on forever.
            Assert.InRange(delay, 0, 5000);
            await Enqueue(cancellingPlayer);
            await Task.Delay(delay);                           // real time: the server seats the player within a second
            (cancellingPlayer, var team) = waitingPlayers.Dequeue();
            match = await team.Leave(cancellingPlayer);
        }
        // Leave has led the cancelling player into the match. The five others must be in the same
        // one, otherwise they would wait for a seat that nobody takes.
        string?[] matches = await Task.WhenAll(waitingPlayers.Select(static entry => entry.Team.FindMatch()));
        Assert.All(matches, foundMatch => Assert.Equal(match, foundMatch));

        async Task Enqueue(Connection player)
        {
            var teams = await SearchLadder([player]);
            waitingPlayers.Enqueue((player, teams[0]));
        }
    }

    /// <summary>The sixth player fills the room, and its match starts at once.</summary>
    [Theory, InlineData(nameof(JoinRoom)), InlineData(nameof(UpdateRoom)), InlineData(nameof(LeaveRoom))]
    public async Task Player_enters_the_match_even_if_responses_are_lost(string lostRequest)
    {
        await using var server = await TestServer.Start(new Clock());    // time stands still, so no wait expires
        var otherPlayers = await GatherForLadder(server, 5);
        // Remembers which request has lost its response. Add returns true just the first time, so
        // a repeated request gets its response.
        var lostRequests = new HashSet<string>();
        var sixthPlayer = new Connection(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout, FailoverTimeout = TimeSpan.FromMilliseconds(200),
            ForwardedFor = new([10, 1, 1, 6]),
            Interceptor = async (request, send) =>
            {
                // The request is sent before the exception is thrown. The server has already
                // carried it out, and the client's repetition must not do harm or lose the match.
                var response = await send();
                bool isLost = request.Name == lostRequest && lostRequests.Add(lostRequest);
                return isLost ? throw new IOException("the response is lost") : response;
            }
        };
        await sixthPlayer.SignIn(DeviceKey.Create(), isNew: true);
        await sixthPlayer.Request(new LoadPlayer());
        await server.ChangeRow<Account>(sixthPlayer.SignedIn!.User.Id, QualifyForLadder);
        var teams = await SearchLadder([.. otherPlayers, sixthPlayer]);
        string?[] matches = await Task.WhenAll(teams.Select(static team => team.FindMatch()));
        string match = Assert.Single(matches.Distinct())!;
        // If the lost response is that of LeaveRoom, the repeated request still has to name the
        // match.
        string enteredMatch = await teams[^1].Leave(sixthPlayer);
        Assert.Equal(match, enteredMatch);
        // Without this check, the test would also pass if no response had been lost at all.
        Assert.Equal(lostRequest, Assert.Single(lostRequests));
        await sixthPlayer.DisposeAsync();
    }

    /// <summary>
    /// Four players share an IP address, so the fourth needs another room, until one of the others goes home.
    /// </summary>
    [Fact]
    public async Task Players_in_two_half_full_ladder_rooms_get_into_one_match()
    {
        await using var server = await TestServer.Start(new Clock());    // time stands still, so no wait expires
        // All four get the number 1 and thus the address 10.1.1.1.
        var neighbours = await Task.WhenAll(Enumerable.Range(0, 4).Select(_ => EnterLadder(server, 1)));
        var firstTeams = await SearchLadder(neighbours[..3]);
        string room = await server.FindSearchRoom(neighbours[0]);
        var fourthTeam = (await SearchLadder(neighbours[3..]))[0];
        Assert.NotEqual(room, await server.FindSearchRoom(neighbours[3]));
        // The empty answer shows that no match had started. Two neighbours remain in the first
        // room, and one waits in the second.
        string match = await firstTeams[0].Leave(neighbours[0]);
        Assert.Equal("", match);
        var otherPlayers = await GatherForLadder(server, 4);
        // The first of the other players is left out, because GatherForLadder gave them the
        // neighbours' address. Two neighbours from the first room, one from the second and three
        // others make six, just enough for one match if the rooms are brought together.
        var teams = (TestTeam[])[.. firstTeams[1..], fourthTeam, .. await SearchLadder(otherPlayers[1..])];
        string?[] matches = await Task.WhenAll(teams.Select(static team => team.FindMatch()));
        Assert.Single(matches.Distinct());
    }

    /// <summary>If the leader could search earlier, the friend would have a seat in two matches.</summary>
    [Fact]
    public async Task Leader_can_search_again_when_no_friend_is_still_in_the_last_match()
    {
        await using var server = await TestServer.Start();
        var (leader, _) = await server.Enter();
        var (friend, user) = await server.Enter();
        var friends = await TestTeam.Search(MatchModeType.Matching, leader, friend);
        string firstMatch = (await friends.FindMatch())!;
        // Only the leader enters the match. The friend has been given a seat but hasn't returned
        // to the team yet.
        await leader.Request(new EnterMatch(Tricks.Guest(leader), firstMatch));
        string match = (await server.Sql<string>("select id from record where class = '_Match'")).Single();
        await server.Change<RunningMatch>(match, static match => match with { IsDecided = true });
        await friends.ReturnFrom(firstMatch, leader);
        await friends.StartSearch();
        // Although the match is decided and the leader is back, the new start has no effect: the
        // team still refers to the first match, and the list of searching players has shrunk to
        // the friend.
        Assert.Equal(firstMatch, await friends.FindMatch());
        var room = await friends.Poll();
        Assert.Equal([user.Id], room.Properties.Get(RoomProperties.SearchingPlayers));
        await friends.ReturnFrom(firstMatch, friend);
        await friends.StartSearch();
        Assert.NotEqual(firstMatch, await friends.FindMatch());
    }

    [Theory, InlineData("cancels"), InlineData("goes home"), InlineData("closes the client")]
    public async Task Search_ends_for_all_friends_when_one_of_them_stops_it(string scenario)
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        var (remainingPlayer, _) = await server.Enter();
        var (stoppingPlayer, user) = await server.Enter();
        // Newcomers would get a match with bots right away. Both players need experience, so that
        // the search is still running when one of them stops it.
        await server.ChangeRow(remainingPlayer.SignedIn!.User.Id,
            (MatchStatistics statistics) => statistics.matchData.totalField = 100);
        await server.ChangeRow(user.Id, (MatchStatistics statistics) => statistics.matchData.totalField = 100);
        var friends = await TestTeam.Search(MatchModeType.Matching, remainingPlayer, stoppingPlayer);
        await server.FindSearchRoom(stoppingPlayer);
        // A cancellation carries the number of the search it is meant for, so the number has to be
        // read while that search is running.
        long number = (await friends.Poll()).Properties.Get(RoomProperties.SearchNumber);
        var guest = Tricks.Guest(stoppingPlayer);
        if (scenario == "cancels")
        {
            // The player who cancels isn't the leader. Friends can't start a search, but each of
            // them may end it.
            var changes = new Properties
            {
                { RoomProperties.IsSearching, false }, { RoomProperties.SearchNumber, number }
            };
            await stoppingPlayer.Request(new UpdateRoom(guest, friends.Room,
                [new(TestMatchRoom.NextNumber(), changes)]));
        }
        else await friends.Leave(stoppingPlayer, keepsSeat: scenario == "closes the client");
        // A player who closes the client keeps the seat, so nothing tells the server that they are
        // gone. The search ends after they have been silent for long enough, which the clock has
        // to bring about.
        if (scenario == "closes the client") clock.ElapsedTime = TimeSpan.FromSeconds(61);
        RoomState? room = null;
        // The last polled state is kept outside the function, so the checks below look at the very
        // state in which the search had ended.
        await Wait.Until(async () =>
        {
            room = (await remainingPlayer.Request(new PollRooms(Tricks.Guest(remainingPlayer), friends.Room))).Room!;
            return !room.Properties.Get(RoomProperties.IsSearching);
        }, description: "the search has ended");
        Assert.Equal("", room!.Properties.Get(RoomProperties.Match));
        // The reason is the newest message, and it must name the player who stopped the search,
        // whichever way they chose.
        Assert.Equal($"{user.Id}/{SearchObstacles.HasLeft}", room.RecentMessages[^1].Text);
    }
}
