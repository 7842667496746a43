/*
 * Checks how matches are hosted, from entering a seat to the tick logs that players receive. Most
 * tests start a TestServer, create a room with CreateMatch, connect an InputSender for each player
 * and let time pass with Play, which updates the listed players until a condition holds. They then
 * compare tick logs, or read back the numbered commands, which must appear as 1, 2, 3 and so on.
 * The others work below the server: on RelayPorts with RawRelayClient and tickets from
 * WriteTicket, on a PacketFilter, or on a Relay whose ticks are closed by hand.
 */
using System.Diagnostics;
using System.Runtime.CompilerServices;
using LiteNetLib;
using Velmora.Sim;
using Velmora.Sim.Tests;
using Velmora.Engine;
using Velmora.Tools;

namespace Velmora.Server.Tests.Matches;

/// <summary>Tests that all players of a match get the same ticks, without simulating the match itself.</summary>
public sealed class MatchTests
{
    const int Players = 3, UpdateMilliseconds = 4;       // milliseconds between updates

    /// <summary>
    /// A player who presses a button in each tick, and now and then sends a command with the next number.
    /// </summary>
    sealed class InputSender(NetworkLink link) : IDisposable
    {
        // How many ticks ahead inputs are sent, so that the test may hang for half a second.
        const int TicksAhead = 30;

        /// <summary>
        /// Only a buffer that Receive fills again and again. Its content is ignored, because the
        /// tests read Link.Log instead.
        /// </summary>
        readonly TickInput receivedTick = new();
        /// <summary>
        /// The first tick for which no input has been sent yet. It is kept between updates, so that
        /// this sender doesn't send a tick's input twice.
        /// </summary>
        int tick;

        public NetworkLink Link => link;
        /// <summary>
        /// Both the count of commands and the number of the last one, since numbering begins at 1.
        /// A log that has everything therefore reads 1 to SentCommands.
        /// </summary>
        public int SentCommands { get; private set; }

        /// <summary>Whether the player sends no new commands.</summary>
        public bool IsQuiet;

        /// <summary>
        /// Receives before it sends, so that inputs are based on the newest NextTick. A player
        /// makes no progress unless a test keeps calling this through Play.
        /// </summary>
        public void Update()
        {
            // The link expects seconds: 4 / 1000.0 is 0.004. With an integer divisor the result
            // would be 0 and no time would pass.
            link.Update(UpdateMilliseconds / 1000.0);
            while (link.Receive(receivedTick)) { }
            int slot = link.Ticket.Slot;
            // A spectator has slot -1 and sends neither inputs nor commands, but still receives
            // and flushes.
            if (slot >= 0)
            {
                // Tops up the inputs to 30 ticks ahead. With NextTick 100 and tick 120, it sends
                // 120 to 129. If NextTick has meanwhile jumped to 200, Math.Max skips the ticks
                // that are over and it sends 200 to 229. The input is the tick's own number, so a
                // test can tell whether an input has ended up in the wrong tick.
                for (tick = Math.Max(tick, link.NextTick); tick < link.NextTick + TicksAhead; tick++)
                    link.SendInput(slot, tick, (UInt128)tick);
                // One update in 60 on average sends a command. Tests therefore wait for a number
                // of commands in the log, not for a fixed time.
                if (!IsQuiet && Random.Shared.Next(60) == 0)
                {
                    // Counted before sending, so the first command has number 1 and can't be
                    // confused with the default CommodityIndex of 0.
                    SentCommands++;
                    link.SendCommand(slot, tick: 0, new ShopCommand { CommodityIndex = SentCommands });
                }
            }
            link.Flush();
        }

        public void Dispose() => link.Dispose();
    }

    /// <summary>
    /// The returned sender owns the link and disposes it. Each player gets separate MatchRules, so
    /// players share no rules object.
    /// </summary>
    static async Task<InputSender> Enter(Connection connection, EnterMatch seat) =>
        new(await NetworkLink.Enter(connection, seat, new MatchRules()));

    /// <summary>Returns players whose room has begun, and their requests to enter its match.</summary>
    /// <param name="mode">
    /// By default a match among members of a room. A match of strangers would be called off after half a minute in
    /// which nobody is ready.
    /// </param>
    static async Task<(Connection Account, EnterMatch Seat)[]> CreateMatch(TestServer server, int players,
        MatchModeType mode = MatchModeType.CreateRoom)
    {
        // Accounts enter one after the other, and Zip pairs each with the seat at the same index.
        // Tests rely on this order when they use members[0] and members[1] for slots 0 and 1.
        var accounts = new List<Connection>();
        for (int i = 0; i < players; i++) accounts.Add((await server.Enter()).Connection);
        return [.. accounts.Zip(await TestMatchRoom.Create(accounts, mode))];
    }

    /// <summary>
    /// Lets only the given players take part. A player who is left out stays connected but isn't
    /// updated, which some tests use on purpose. An empty list just waits. The source text of the
    /// condition becomes the description of the wait.
    /// </summary>
    static Task Play(IEnumerable<InputSender> players, Func<bool> condition,
        [CallerArgumentExpression(nameof(condition))] string description = "") => Wait.Until(() =>
    {
        // Checked before the players are updated, so nothing more is sent once the condition
        // holds. It runs again on each attempt and may have side effects, such as polling a client
        // or storing a count.
        if (condition()) return true;
        foreach (var player in players) player.Update();
        return false;
    }, description: description);

    [Fact]
    public Task All_players_have_the_same_ticks_after_a_match_has_moved() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, Players + 1);
        var players = new List<InputSender>();
        // players.Count is the index of the member who enters now. It is 0, 1 and 2 for the
        // playing members and 3, which equals Players, for the last one, who becomes the spectator
        // with slot -1.
        foreach (var (account, seat) in members)
            players.Add(await Enter(account, seat with { IsSpectator = players.Count == Players }));
        Assert.Equal([0, 1, 2, -1], players.Select(p => p.Link.Ticket.Slot));
        Assert.All(players, p => Assert.Equal(players[0].Link.Config, p.Link.Config));
        // Also wait for early inputs, because there are none right after the test has hung for a moment.
        await Play(players, () => players.All(p => p.Link.Log.Count > 60) && players[0].Link.EarlyInputs.Count > 0);
        // Update sends each tick's number as its input, so an early input must carry the number of
        // the tick it is meant for.
        Assert.All(players[0].Link.EarlyInputs, static e => Assert.Equal((UInt128)e.Tick, e.Input));

        // Copied before the restart and compared at the end of the test, to show that neither the
        // restart nor the later ticks change the history.
        byte[] firstTicks = players[0].Link.Log.Between(0, 60).ToArray();
        await server.Restart();
        // The same links are used after the restart, without entering again, so they have to
        // reconnect by themselves for their logs to grow.
        await Play(players, () => players.All(p => p.Link.Log.Count > 180));

        // A player who restarts the client gets the same seat and catches up.
        players[1].Dispose();
        // The new link is a new object that has to get the earlier ticks again. The wait below
        // includes its log, so it can't end before this player has caught up with the others.
        players[1] = await Enter(members[1].Account, members[1].Seat);
        Assert.Equal(1, players[1].Link.Ticket.Slot);
        int tickCount = players[0].Link.Log.Count;
        await Play(players, () => players.All(p => p.Link.Log.Count > tickCount + 60));

        // Every command gets a tick in the end, once and in the right order.
        players[0].IsQuiet = true;
        // The player must be quiet before this wait. Otherwise SentCommands could grow as fast as
        // the log and the comparison below would have no fixed end.
        await Play(players, () => ReadCommands(players[0].Link.Log, 0).Count >= players[0].SentCommands);
        // Comparing with the complete range finds a lost command, a repeated one and a wrong order
        // alike.
        Assert.Equal(Enumerable.Range(1, players[0].SentCommands), ReadCommands(players[0].Link.Log, 0));
        // Players receive the last ticks at different moments, so their logs may differ in length.
        // Only the part that all of them have is compared.
        int count = players.Min(p => p.Link.Log.Count);
        Assert.All(players,
            p => Assert.True(players[0].Link.Log.Between(0, count).SequenceEqual(p.Link.Log.Between(0, count))));
        Assert.True(players[0].Link.Log.Between(0, 60).SequenceEqual(firstTicks));
        foreach (var player in players) player.Dispose();
    }));

    /// <summary>After a reboot, the clock may be some hours ahead until a time server corrects it.</summary>
    [Theory, InlineData(true), InlineData(false)]
    public Task Match_that_seems_old_after_a_restart_continues_only_if_the_clock_is_corrected(bool isCorrected) =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        var (account, seat) = (await CreateMatch(server, 1, MatchModeType.AIMatching))[0];
        using var player = await Enter(account, seat);
        await Play([player], () => player.Link.Log.Count > 120);
        await server.Stop();
        // The test has a single match, so there must be exactly one file. Single throws if there
        // are none or several.
        string file = Directory.GetFiles(server.MatchFolder).Single();
        // Makes the match look two hours old. This has to happen between Stop and Restart, so that
        // the server finds the old time when it starts.
        File.SetLastWriteTimeUtc(file, DateTime.UtcNow.AddHours(-2));
        await server.Restart();
        // Not awaited here, because the request is supposed to stay open while the server can't
        // decide. The task is awaited at the end, where it either succeeds or throws.
        var ticket = account.Request(seat with { KnownTicks = 1 });             // repeated until the server is certain
        // The player also receives ticks that the server sent before it stopped.
        var waitTime = Stopwatch.StartNew();                    // real time: the request must still wait
        // Ends early if the request is answered too soon, which the next assertion then reports.
        // Otherwise it ends after 1.5 seconds with the request still open.
        await Play([player], () => ticket.IsCompleted || waitTime.Elapsed > TimeSpan.FromSeconds(1.5));
        Assert.False(ticket.IsCompleted);
        // A current file time has the same effect as a corrected clock: the match no longer seems
        // old. In the other case the file stays old and the server's clock moves on by a minute,
        // after which the match is given up.
        if (isCorrected) File.SetLastWriteTimeUtc(file, DateTime.UtcNow);
        else clock.ElapsedTime = TimeSpan.FromMinutes(1);
        int tickCount = player.Link.Log.Count;
        await Play([player], () => player.Link.DisconnectReason != null || player.Link.Log.Count > tickCount + 60);
        // Both cases in one comparison: a corrected clock must leave the player connected, and an
        // uncorrected one must give a reason for disconnecting.
        Assert.Equal(isCorrected, player.Link.DisconnectReason == null);
        if (isCorrected) await ticket;
        else Assert.Equal(CloudError.NotFound, (await Assert.ThrowsAsync<CloudException>(() => ticket)).Code);
    }));

    [Fact]
    public Task Commands_that_only_one_player_knew_are_sent_again_after_a_restart() =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2);
        using var informedPlayer = await Enter(members[0].Account, members[0].Seat);
        // Only the first member has connected so far, so no other player can have these commands
        // when the server restarts.
        await Play([informedPlayer], () => ReadCommands(informedPlayer.Link.Log, 0).Count > 2);
        informedPlayer.IsQuiet = true;
        await Play([informedPlayer],
            () => ReadCommands(informedPlayer.Link.Log, 0).Count >= informedPlayer.SentCommands);
        await server.Restart();
        using var newPlayer = await Enter(members[1].Account, members[1].Seat);
        // Only the new player is updated here. The match therefore goes on for more than 10 ticks
        // before the informed player takes part again, and the missing commands have to come
        // later.
        await Play([newPlayer], () => newPlayer.Link.Log.Count > 10);
        await Play([informedPlayer, newPlayer],
            () => ReadCommands(newPlayer.Link.Log, 0).Count >= informedPlayer.SentCommands);
        Assert.Equal(Enumerable.Range(1, informedPlayer.SentCommands), ReadCommands(newPlayer.Link.Log, 0));
    }));

    [Fact]
    public Task Server_restores_ticks_that_no_player_has_any_more() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (account, seat) = (await CreateMatch(server, 1, MatchModeType.AIMatching))[0];
        // Declared outside the using block, because the count is still needed after the first
        // player and the log have been disposed.
        int commandCount = 0;
        using (var player = await Enter(account, seat))
        {
            await Play([player], () =>
            {
                commandCount = ReadCommands(player.Link.Log, 0).Count;
                return commandCount > 2;
            });
            int tickCount = player.Link.Log.Count;
            // Commands sent during these 60 ticks aren't in commandCount. If 3 were counted and 5
            // are restored, only 1, 2 and 3 are compared below, hence the >= and the Take.
            await Play([player], () => player.Link.Log.Count > tickCount + 60);
            player.Link.ReserveSeat();                       // the client ends, but the player hasn't left the match
        }
        await server.Restart();
        using var restartedPlayer = await Enter(account, seat);
        // Set before the first update. This new sender counts from 1 again, so its commands would
        // mix with the restored ones.
        restartedPlayer.IsQuiet = true;
        await Play([restartedPlayer], () => ReadCommands(restartedPlayer.Link.Log, 0).Count >= commandCount);
        Assert.Equal(Enumerable.Range(1, commandCount), ReadCommands(restartedPlayer.Link.Log, 0).Take(commandCount));
    }));

    [Fact]
    public Task Match_waits_only_once_for_a_player_who_claims_to_have_more_ticks() =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        const int MaxConnections = 20, ClaimedTicks = 900_000;
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2);
        using var player = await Enter(members[0].Account, members[0].Seat);
        using (var liar = await Enter(members[1].Account, members[1].Seat))
        {
            await Play([player, liar], () => player.Link.Log.Count > 60);
            liar.Link.ReserveSeat();
        }
        await server.Restart();
        int tickCount = player.Link.Log.Count;
        var connections = new List<RawRelayClient>();                                    // each one replaces the last
        // Ends when the match has moved 60 ticks past the restart. If each new connection made the
        // match wait again, the loop would reach MaxConnections instead and fail.
        while (player.Link.Log.Count < tickCount + 60)
        {
            Assert.True(connections.Count < MaxConnections, "the match waits each time that the player connects");
            var ticket = await members[1].Account.Request(members[1].Seat with { KnownTicks = 1 });
            // Claims 900,000 ticks on arrival but never delivers any, so a match that waited for
            // them would not go on.
            connections.Add(new(ticket, ticksOnArrival: ClaimedTicks));
            var stopwatch = Stopwatch.StartNew();                         // real time: the match also waits by it
            await Play([player], () => connections[^1].IsConnected & stopwatch.Elapsed.TotalSeconds > 1);
        }
        foreach (var connection in connections) connection.Dispose();
    }));

    /// <summary>The match has begun without the second player, because it only waits for half a second.</summary>
    [Theory, InlineData(false), InlineData(true)]
    public Task Match_stays_open_for_a_player_who_connects_after_the_others_have_left(bool isSpectator) =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2);
        // The using statement disposes the first player before the last one enters, so for a
        // moment nobody is connected to the match.
        using (var firstPlayer = await Enter(members[0].Account, members[0].Seat with { IsSpectator = isSpectator }))
            await Play([firstPlayer], () => firstPlayer.Link.Log.Count > 30);
        using var lastPlayer = await Enter(members[1].Account, members[1].Seat);
        await Play([lastPlayer], () => lastPlayer.Link.Log.Count > 60);
    }));

    [Fact]
    public async Task Large_player_records_dont_delay_ticks()
    {
        byte[] key = [1, 2, 3];
        string match = new('a', 24);
        var errors = new List<string>();
        using var relays = new RelayPorts(0, TimeProvider.System, speed: 1, new(TimeProvider.System),
            LogTests.CreateListLogger(errors));
        var relay = relays.GetByPort(relays.ChoosePort());
        var largePlayer = new RuntimePlayer { AvatrUrl = new('x',
            1000) };            // two of them don't fit into a packet
        // Two records of 1000 characters each are part of the match from its start, so they have
        // to reach the player along with the ticks. The ApplyChoices stub throws, so that a call
        // can't go unnoticed.
        relay.AddMatch(new(match, key, Players, startDelay: 0, isMoved: false, relay.Enqueue,
            LogTests.CreateListLogger(errors))
        {
            InitialPlayers = [largePlayer, largePlayer],
            ApplyChoices = static (_, _) => throw new InvalidOperationException(),
            GetPaidStake = static _ => Task.FromResult(0)
        });
        // The player is far away and hasn't confirmed any tick yet.
        using var distantPlayer = new RawRelayClient(WriteTicket(relay, new(match, match, 0, long.MaxValue), key));
        // There are no players to update, but reading IsConnected polls the client's events.
        // Without this, TickPacketCount would never rise.
        await Play([], () => distantPlayer.IsConnected && distantPlayer.TickPacketCount > 10);
        Assert.Empty(errors);
    }

    /// <summary>
    /// Players often don't return to a match from before a restart. That says nothing about the port.
    /// </summary>
    [Theory, InlineData(false, 1), InlineData(true, 0)]
    public async Task Server_warns_of_a_closed_port_if_nobody_reaches_a_new_match(bool isMoved, int expectedWarnings)
    {
        var warnings = new List<string>();
        using var relays = new RelayPorts(0, TimeProvider.System, speed: 1000, new(TimeProvider.System),
            LogTests.CreateListLogger(warnings));
        var end = new TaskCompletionSource();
        // SetResult throws if it is called twice, which suits this test because it has just one
        // match that can end.
        relays.Ended += _ => end.SetResult();
        var relay = relays.GetByPort(relays.ChoosePort());
        relay.AddMatch(new("match", [1, 2, 3], Players, startDelay: 0, isMoved, relay.Enqueue,
            LogTests.CreateListLogger(warnings))
        {
            ApplyChoices = static (_, _) => throw new InvalidOperationException(),
            GetPaidStake = static _ => Task.FromResult(0)
        });
        // No client ever connects. Warnings are counted only after the match has ended, when the
        // relay has had its chance to write one.
        await Wait.For(end.Task);
        Assert.Equal(expectedWarnings, warnings.Count);
    }

    /// <summary>
    /// With SQLite there is one server. With PostgreSQL there is another one, which is updated later.
    /// </summary>
    [Fact]
    public Task Match_ends_when_no_server_has_its_program_any_more() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        // Only a database text with a '=', as in a connection string, can be shared by two
        // servers. Otherwise secondServer is null and the steps that need it are skipped.
        var secondServer = !server.Database.Contains('=') ? null : await VelmoraServer.Start(new()
        {
            Database = server.Database, Port = TestServer.FreePort(), Host = "127.0.0.1",
            Matches = Directory.CreateTempSubdirectory("velmora").FullName
        });
        var members = await CreateMatch(server, 2);
        using var firstPlayer = await Enter(members[0].Account, members[0].Seat);
        using var secondPlayer = await Enter(members[1].Account, members[1].Seat);
        await Play([firstPlayer, secondPlayer], () => firstPlayer.Link.Log.Count > 30);
        // From here on the first server has another program, while the second one, if there is
        // one, still has the program of the match.
        await server.Restart(program: "the next one");
        if (secondServer != null)
        {
            // With a second server the match must go on for both players. Disposing that server
            // afterwards leaves none that has the program.
            int tickCount = firstPlayer.Link.Log.Count;
            await Play([firstPlayer, secondPlayer],
                () => Math.Min(firstPlayer.Link.Log.Count, secondPlayer.Link.Log.Count) > tickCount + 30);
            await secondServer.DisposeAsync();
        }
        await Play([firstPlayer, secondPlayer],
            () => firstPlayer.Link.DisconnectReason != null && secondPlayer.Link.DisconnectReason != null);
        Assert.Equal(EnterMatch.OutdatedMatchMessage, firstPlayer.Link.DisconnectReason);
        Assert.Equal(EnterMatch.OutdatedMatchMessage, secondPlayer.Link.DisconnectReason);
        // The next program may be unable to read the settings, and older servers haven't stored the mode separately.
        string match = firstPlayer.Link.Ticket.Match;
        await server.Change<RunningMatch>(match, static match => match with { Config = [], Mode = null });
        // The answer isn't checked. It is enough that the request doesn't throw although the
        // stored match has no settings.
        await members[0].Account.Request(new LoadPlayer());
        var outcome = await members[0].Account.Request(new GetMatchOutcome(match));
        Assert.Equal(new(), outcome.Result);
    }));

    [Fact]
    public Task A_player_who_has_left_a_match_has_no_seat_until_they_enter_it_again() =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (account, seat) = (await CreateMatch(server, 2))[0];
        string match = (await account.Request(seat)).Match;
        Assert.Equal(match, await account.Request(new GetCurrentMatch()));
        await account.Request(new LeaveMatch(match));
        // An empty string means that the account has no current match.
        Assert.Equal("", await account.Request(new GetCurrentMatch()));
        // The same seat leads back to the same match, so leaving gives up the seat only until the
        // next request for it.
        await account.Request(seat);
        Assert.Equal(match, await account.Request(new GetCurrentMatch()));
        await account.Request(new LeaveMatch(match));
        var nextSeat = (await TestMatchRoom.Create([account], MatchModeType.CreateRoom))[0];
        // The player has left the first match, so the server doesn't ask whether to give up its seat.
        var ticket = await account.Request(nextSeat with { AbandonedMatch = "" });
        Assert.NotEqual(match, ticket.Match);
    }));

    [Fact]
    public Task Only_room_members_get_a_seat_and_clients_cannot_choose_the_rules() =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2, MatchModeType.Qualifying);
        // The second player has a gold rank. This rank determines the level of the match, although a beginner has
        // entered first.
        string goldPlayerId = members[1].Account.SignedIn!.User.Id;
        await server.ChangeRow(goldPlayerId, (PlayerRank rank) => rank.level = 11);
        await server.ChangeRow(goldPlayerId, (MatchStatistics statistics) => statistics.matchData.totalField = 50);
        var (stranger, _) = await server.Enter();
        var seat = members[0].Seat;
        // Refused before any member has entered. The same request is repeated further down, once
        // the members have their tickets, because an existing match must not let strangers in
        // either.
        await stranger.AssertRefused(CloudError.NotFound, seat);
        var outdatedSeat = seat with { Guest = seat.Guest with { Rules = "of last year" } };
        await members[0].Account.AssertRefused(CloudError.Outdated, outdatedSeat);
        var tickets = new List<MatchTicket>();
        foreach (var (account, memberSeat) in members)
        {
            var guest = memberSeat.Guest with { Rules = GameContent.Content.Fingerprint };
            tickets.Add(await account.Request(memberSeat with { Language = "de", Guest = guest }));
        }
        await stranger.AssertRefused(CloudError.NotFound, seat);
        await stranger.AssertRefused(CloudError.NotFound, seat with { IsSpectator = true });
        Assert.Equal([0, 1], tickets.Select(t => t.Slot));
        var config = RuntimeConfig.FromByteArray(tickets[1].Config);
        // Read from the second player's ticket. The 50 is the value written to that player's
        // statistics above, and "de" is the language from the requests.
        Assert.Equal((MatchModeType.Qualifying, 4, 50, "de"),
            (config.MatchModeType, config.MatchLevel, (int)config.TotalField, config.LanguagesCode));
        // Two teams of 3 make 6 players. The room has 2 members, so 4 places are left for the AI.
        Assert.Equal((3, 6, 4), (config.TeamSize, (int)config.PlayersCount, (int)config.AiPlayerCount));
        var practiceSeat = (await TestMatchRoom.Create([stranger], MatchModeType.Practice))[0];
        await stranger.AssertRefused(CloudError.Forbidden, practiceSeat);
        var botMatchSeat = (await TestMatchRoom.Create([stranger], MatchModeType.AIMatching))[0];
        // A room that was created for a match against the AI must not become a ranked one through
        // a later change of its properties.
        var modeChange = new UpdateRoom(botMatchSeat.Guest, botMatchSeat.Room,
            [new(long.MaxValue, new() { { RoomProperties.Mode, MatchModeType.Qualifying } })]);
        await stranger.AssertRefused(CloudError.Forbidden, modeChange);
    }));

    [Theory, InlineData(null), InlineData("123456")]
    public Task Spectator_can_reconnect_any_number_of_times(string? key) => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (account, _) = await server.Enter();
        string? room = key == null ? null : RoomProperties.GetNameForCode(key);
        var seat = (await TestMatchRoom.Create([account], MatchModeType.CreateRoom, room: room))[0];
        // Twice the number of new matches that an account may start at once. If the burst were 5,
        // there would be 10 requests, so the test fails if returning to a match counts as starting
        // one.
        for (int i = 0; i < 2 * Limits.NewMatches.PerAccount!.Value.Burst; i++)
        {
            var ticket = await account.Request(seat with { IsSpectator = true });
            Assert.Equal(-1, ticket.Slot);
        }
    }));

    [Fact]
    public Task Account_leaves_its_match_when_it_enters_another_one() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2);
        using var firstMatchPlayer = await Enter(members[0].Account, members[0].Seat);
        using var otherPlayer = await Enter(members[1].Account, members[1].Seat);
        await Play([firstMatchPlayer, otherPlayer], () => otherPlayer.Link.Log.Count > 30);
        var nextSeat = (await TestMatchRoom.Create([members[0].Account], MatchModeType.AIMatching))[0];
        using var nextMatchPlayer = await Enter(members[0].Account, nextSeat);
        // The first link is still updated, so that it can notice that it has been disconnected.
        await Play([firstMatchPlayer, otherPlayer, nextMatchPlayer],
            () => firstMatchPlayer.Link.DisconnectReason != null && nextMatchPlayer.Link.Log.Count > 10);
        // The other player has to get further ticks in the first match, although its only
        // companion has moved to another one.
        int tickCount = otherPlayer.Link.Log.Count;
        await Play([otherPlayer, nextMatchPlayer], () => otherPlayer.Link.Log.Count > tickCount + 30);
    }));

    [Fact]
    public Task Match_starts_although_a_player_left_before_it_began() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2);
        // The match would begin half a second later.
        using (var leavingPlayer = await Enter(members[0].Account, members[0].Seat))
            await Play([leavingPlayer], () => !leavingPlayer.Link.IsReconnecting);
        using var otherPlayer = await Enter(members[1].Account, members[1].Seat);
        await Play([otherPlayer], () => otherPlayer.Link.Log.Count > 10);
    }));

    [Fact]
    public Task Invalid_packets_dont_disturb_a_match() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2);
        using var player = await Enter(members[0].Account, members[0].Seat);
        await Play([player], () => player.Link.Log.Count > 30);

        // Strangers without an account connect with random passes.
        var random = new Random(1);
        // ToArray creates the clients once. A lazy sequence would connect 200 new ones when the
        // loop at the end disposes them.
        var strangers = Enumerable.Range(0, 200)
            .Select(_ => new RawRelayClient(player.Link.Ticket with { Pass = Noise(MatchPass.Length) })).ToArray();
        byte[] Noise(int count)
        {
            byte[] noise = new byte[count];
            random.NextBytes(noise);
            return noise;
        }

        // A player with a seat sends all kinds of invalid packets.
        byte[][] invalidPackets = [[0], [0, 1], [1], [1, 200], [2], [2, 0], [99], [1, 0, .. Noise(2900)],
            [2, 0, .. Noise(2900)]];
        // Each packet gets a connection and a ticket of its own, because the server is expected to
        // disconnect the sender. If it doesn't, the wait below fails.
        foreach (var invalidPacket in invalidPackets)
        {
            using var hostileClient = new RawRelayClient(await members[1].Account.Request(members[1].Seat));
            bool isDisconnected = false;
            hostileClient.Listener.PeerDisconnectedEvent += (_, _) => isDisconnected = true;
            // Sent only after the welcome, so that the packet comes from an accepted player and
            // not from an unknown address.
            hostileClient.Welcome += peer => peer.Send(invalidPacket, DeliveryMethod.ReliableOrdered);
            await Play([player], () =>
            {
                // The client raises its events only while it is polled, so without this call
                // neither the welcome nor the disconnection would be noticed.
                hostileClient.Net.PollEvents();
                return isDisconnected;
            });
        }
        await Play([player], () => CountRecentInputs(player) >= 20);                    // this player isn't affected
        foreach (var stranger in strangers) stranger.Dispose();

        // Returns how many of the last 60 ticks contain the player's input.
        static int CountRecentInputs(InputSender player)
        {
            var tick = new TickInput();
            var log = player.Link.Log;
            int inputCount = 0;
            for (int i = 0; i < log.Count; i++)
            {
                log.Read(log[i], tick);
                // With 100 ticks in the log, only those from 40 to 99 count. Slot 0 is fixed, so
                // the player must be the first member of the room.
                if (i >= log.Count - 60 && tick.Slots[0].Flags == 0) inputCount++;
            }
            return inputCount;
        }
    }));

    [Fact]
    public Task Oversized_player_record_doesnt_end_the_match() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var members = await CreateMatch(server, 2);
        string id = members[0].Account.SignedIn!.User.Id;
        // Changed before the players enter, so that the match starts with the large record.
        await server.ChangeRow(id, (Account account) => account.userAvatar = new string('x', 20_000));
        using var largePlayer = await Enter(members[0].Account, members[0].Seat);
        using var otherPlayer = await Enter(members[1].Account, members[1].Seat);
        await Play([largePlayer, otherPlayer], () => otherPlayer.Link.Log.Count > 30);
        largePlayer.Link.SendRecord(0, new PlayerChoice());
        int tickCount = otherPlayer.Link.Log.Count;
        // The match continues, because the record is sent without the avatar.
        await Play([largePlayer, otherPlayer],
            () => Math.Min(largePlayer.Link.Log.Count, otherPlayer.Link.Log.Count) > tickCount + 120);
    }));

    [Fact]
    public void Packet_filter_drops_a_flood_but_not_the_packets_of_neighbours()
    {
        byte[] key = new byte[PacketCipher.KeyBytes];
        var filter = new PacketFilter(static _ => null);
        // One client for each port from 0 to 5, and for each the filter gets a cipher of the
        // relay's side. All endpoints have the same IP address and differ only in the port, like
        // neighbours behind one router.
        PacketCipher[] clients = [.. Enumerable.Range(0, 6).Select(_ => new PacketCipher(key, isRelay: false))];
        for (int port = 0; port < clients.Length; port++)
            filter.Add(new System.Net.IPEndPoint(1, port), "", new(key, isRelay: true));
        // Encrypts and filters packets one by one and counts those that come out with their 20
        // bytes again. A dropped packet has another length, as the forged ones below show with 0.
        int CountAccepted(int port, int packets, params byte[] header) => Enumerable.Range(0, packets).Count(_ =>
        {
            var from = new System.Net.IPEndPoint(1, port);
            // Only the first 20 bytes are encrypted. The header replaces the first zeros: a header
            // of 13 gives 13 and 19 zeros.
            var data = (byte[])[.. header, .. new byte[20]];
            int length = 20;
            clients[port].Encrypt(ref data, 0, ref length);
            filter.ProcessInboundPacket(ref from, ref data, ref length);
            return length == 20;
        });
        Assert.InRange(CountAccepted(port: 1, 10_000), 1, 1000);
        // All 100 pass right after the flood from port 1, so the limit applies to each endpoint by
        // itself.
        Assert.Equal(100, CountAccepted(port: 2, 100));
        filter.Tick();
        // One tick gives back only a small part of the limit, so at most 10 of 100 packets pass on
        // the port that has used it up.
        Assert.InRange(CountAccepted(port: 1, 100), 2, 10);
        // Packets with many messages each use up the limit sooner.
        Assert.InRange(CountAccepted(port: 3, 1000, 13), 30, 80);
        Assert.InRange(CountAccepted(port: 4, 1000, 2, 0, 0, 0), 30, 80);
        // Attackers can't use up a player's limit by forging the player's address.
        for (int i = 0; i < 10_000; i++)
        {
            var from = new System.Net.IPEndPoint(1, 5);
            // Random bytes don't decrypt with the key of port 5, so the filter drops them. They
            // must not count against that port, which the 100 packets after the loop show.
            var data = new byte[44];
            int length = 44;
            Random.Shared.NextBytes(data);
            filter.ProcessInboundPacket(ref from, ref data, ref length);
            Assert.Equal(0, length);
        }
        Assert.Equal(100, CountAccepted(port: 5, 100));
    }

    /// <summary>A server has one port for each core.</summary>
    sealed class SecondPortFactAttribute : FactAttribute
    {
        public SecondPortFactAttribute()
        {
            // With a single core there is only one port, so the test could never find a second
            // one. Setting Skip makes xUnit report it as skipped.
            if (Environment.ProcessorCount == 1) Skip = "needs a machine with two cores";
        }
    }

    [SecondPortFact]
    public async Task Match_on_a_second_port_can_move_away_and_spectators_watch_only_one()
    {
        byte[] key = [1, 2, 3];
        string match = new('a', 24);
        var errors = new List<string>();
        using var relays = new RelayPorts(0, TimeProvider.System, speed: 1, new(TimeProvider.System),
            LogTests.CreateListLogger(errors));
        var firstRelay = relays.GetByPort(relays.ChoosePort());
        // Fills the first port to its limit, so that ChoosePort has to return another one. The ids
        // are numbers with 24 hexadecimal digits.
        for (int i = 0; i < RelayPorts.MatchesPerPort; i++) Host(firstRelay, $"{i:x24}");
        await Wait.Until(() => relays.MatchCount >= RelayPorts.MatchesPerPort);
        var secondRelay = relays.GetByPort(relays.ChoosePort());
        Assert.NotEqual(firstRelay.Port, secondRelay.Port);         // the second port uses another core
        Host(secondRelay, match);
        var guests = Enumerable.Range(0, Players).Select(slot => Enter(secondRelay, match, slot, $"{slot:x24}"))
            .ToArray();
        await Play([], () => guests.All(g => g.IsConnected));
        // Both spectators enter as the same player, whose id is the text in match, but on
        // different ports. The second connection must therefore end the first one.
        using var firstSpectator = Enter(firstRelay, $"{0:x24}", -1, match);
        await Play([], () => firstSpectator.IsConnected);
        using var secondSpectator = Enter(secondRelay, match, -1, match);
        await Play([], () => secondSpectator.IsConnected && !firstSpectator.IsConnected);
        // Host gives the match a Moves of 1, so an event with 1 is no news and must change
        // nothing. An event with 2 tells of a later move and closes the match.
        relays.CloseMovedMatch(match, moves: 1);              // a late event about the move to this server
        Assert.Contains(match, await relays.GetRunning());
        relays.CloseMovedMatch(match, moves: 2);
        await Play([], () => !guests.Any(g => g.IsConnected));
        Assert.DoesNotContain(match, await relays.GetRunning());
        Assert.Empty(errors);
        foreach (var guest in guests) guest.Dispose();

        RawRelayClient Enter(RelayPort relay, string match, int slot, string player) =>
            new(WriteTicket(relay, new(match, player, slot, long.MaxValue), key));

        void Host(RelayPort relay, string id) =>
            relay.AddMatch(new(id, key, Players, startDelay: 0, isMoved: false, relay.Enqueue,
                LogTests.CreateListLogger(errors))
            {
                Moves = 1,
                ApplyChoices = static (_, _) => Task.FromResult<RuntimePlayer[]>([new()]),
                GetPaidStake = static _ => Task.FromResult(0)
            });
    }

    static MatchTicket WriteTicket(RelayPort relay, MatchPass pass, byte[] key)
    {
        // The key must be the one that the match was added with. The packet key is derived from
        // the same bytes that the ticket carries, so that both sides can arrive at the same key.
        byte[] passBytes = pass.Write(key);
        return new(pass.Match, "127.0.0.1", relay.Port, passBytes, pass.Slot, [],
            MatchPass.DerivePacketKey(passBytes, key));
    }

    /// <summary>A client that can also send invalid packets to a relay.</summary>
    sealed class RawRelayClient : IDisposable
    {
        /// <summary>
        /// The last challenge from the relay, kept so that the answer can be repeated.
        /// </summary>
        ulong challenge;
        bool isWelcome;

        public RawRelayClient(MatchTicket ticket, int ticksOnArrival = 0)
        {
            // These handlers run only while events are polled. A test that stops reading
            // IsConnected or calling PollEvents also stops answering the relay.
            Listener.NetworkReceiveEvent += (relay, packet, _) =>
            {
                var kind = (FromRelay)packet.GetByte();
                if (kind == FromRelay.AddressChallenge)
                {
                    challenge = packet.GetULong();
                    relay.Send(RelayPackets.BuildAddressProof(challenge), DeliveryMethod.Unreliable);
                }
                if (kind == FromRelay.Welcome)
                {
                    // Ends the repeated answers below.
                    isWelcome = true;
                    Welcome?.Invoke(relay);
                }
                if (kind == FromRelay.Ticks) TickPacketCount++;
            };
            // The response is repeated once a second, because the challenge or the response may be lost.
            Listener.NetworkLatencyUpdateEvent += (relay, _) =>
            {
                if (!isWelcome) relay.Send(RelayPackets.BuildAddressProof(challenge), DeliveryMethod.Unreliable);
            };
            Net = new(Listener, new PacketEncryption(ticket));
            Net.Start();
            // The hello is the claimed number of ticks in 4 bytes, followed by SignatureBytes
            // zeros.
            byte[] hello = [.. BitConverter.GetBytes(ticksOnArrival), .. new byte[RelayPackets.SignatureBytes]];
            Net.Connect("127.0.0.1", ticket.Port, LiteNetLib.Utils.NetDataWriter.FromBytes(hello, copy: false));
        }

        public event Action<LiteNetPeer>? Welcome;

        /// <summary>The number of packets with ticks.</summary>
        public int TickPacketCount { get; private set; }

        public EventBasedLiteNetListener Listener { get; } = new();
        public LiteNetManager Net { get; }

        /// <summary>
        /// Reading this has a side effect: it polls the events, and so drives the whole client.
        /// Waiting for it is enough to answer the challenge and to count ticks.
        /// </summary>
        public bool IsConnected
        {
            get
            {
                Net.PollEvents();
                return Net.ConnectedPeersCount > 0;
            }
        }

        public void Dispose() => Net.Stop();
    }

    [Fact]
    public void Relay_limits_commands_and_records_of_each_seat()
    {
        var relay = new Relay(new MatchRules());
        // Seats 0 and 1 send in each of 600 ticks, seat 2 only once. Of the 600 commands from seat
        // 0, only 50 to 80 may get into the log, while the single one from seat 2 must arrive
        // despite the flood. The last assertion allows about 33 bytes per tick on average, so the
        // repeated records must be limited too.
        for (int tick = 0; tick < 600; tick++)
        {
            relay.ReceiveCommand(0, new ShopCommand { CommodityIndex = tick });
            relay.ReceiveRecord(0, new RuntimePlayer());
            relay.ReceiveCommand(1, new ShopCommand());
            if (tick == 0) relay.ReceiveCommand(2, new ShopCommand());
            relay.CloseTick();
        }
        Assert.InRange(ReadCommands(relay.Log, 0).Count, 50, 80);
        Assert.Equal([0], ReadCommands(relay.Log, 2));
        Assert.InRange(relay.Log.Between(0, 600).Length, 1, 20_000);
    }

    [Fact]
    public void Relay_keeps_the_last_of_many_quick_hero_choices()
    {
        var relay = new Relay(new MatchRules());
        for (int tick = 0; tick < 240; tick++)
        {
            // A new choice every 12 ticks: hero 0 at tick 0, hero 1 at tick 12 and finally hero 19
            // at tick 228. Choices in between may be missing from the log, but the last one must
            // get there within the remaining ticks.
            if (tick % 12 == 0) relay.ReceiveRecord(0, new RuntimePlayer { HeroIndex = tick / 12 });
            relay.CloseTick();
        }
        var heroes = ReadValues(relay.Log, 0, static slotTick => (slotTick.Record as RuntimePlayer)?.HeroIndex);
        Assert.Equal(19, heroes[^1]);
    }

    /// <summary>
    /// Returns the numbers of the slot's shop commands in the order of their ticks. A tick without
    /// such a command gives null and is left out.
    /// </summary>
    static List<int> ReadCommands(TickLog log, int slot) =>
        ReadValues(log, slot, static slotTick => (slotTick.Command as ShopCommand)?.CommodityIndex);

    static List<int> ReadValues(TickLog log, int slot, Func<SlotTick, int?> read)
    {
        var values = new List<int>();
        // One object is used for all ticks, so the read function must return a plain value and not
        // hold on to the slot.
        var tick = new TickInput();
        for (int i = 0; i < log.Count; i++)
        {
            log.Read(log[i], tick);
            // The pattern leaves out null but keeps 0, which is a valid number: the test of the
            // limits expects a list with a single 0.
            if (read(tick.Slots[slot]) is { } number) values.Add(number);
        }
        return values;
    }
}
