/*
 * Checks what the server records about matches: outcomes, ranks, statistics, suspensions, credit
 * and refunds. Tests with live matches use TestPlayer objects: Enter connects a link while the
 * match time is paused, Play updates the players until a condition holds, and End asks for the
 * outcome until there is one. Players only send inputs and receive ticks while they are updated,
 * so a test that waits for something else has to keep calling Play. Other tests skip the play,
 * insert seats, running matches or results into the server directly, and check what later requests
 * return. One test runs simulations without any server.
 */
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Sim.Tests;
using Velmora.Engine;
using Velmora.Tools;

namespace Velmora.Server.Tests.Matches;

/// <summary>
/// The server simulates matches itself, so their results don't depend on what the clients send, or on whether players
/// stay.
/// </summary>
[Trait("Long", "")]
public sealed class ServerSimulationTests
{
    /// <summary>Seconds of a match per second.</summary>
    const int MatchSpeed = 20;

    /// <summary>Ticks after which the choice of heroes is over and play has begun.</summary>
    const int PlayStartTicks = 60 * 60;

    /// <summary>A player who chooses a hero and can send anything else.</summary>
    internal sealed class TestPlayer(MatchClock matchClock, Connection account, NetworkLink link,
        HeroInfo hero) : IDisposable
    {
        /// <summary>
        /// How many ticks ahead inputs are sent. The relay rejects inputs that are further ahead. This way, the player
        /// is active even if the test hangs for a moment.
        /// </summary>
        const int TicksAhead = 120;

        /// <summary>
        /// Six inputs cover the 120 ticks ahead, which saves traffic at the high speed of these
        /// matches.
        /// </summary>
        const int TicksPerInput = 20;                // ticks from one input to the next

        /// <summary>
        /// The player holds the attack button all the time. Otherwise the player would count as idle.
        /// </summary>
        static readonly UInt128 attack = Unsafe.BitCast<Input, UInt128>(new() { curPressedSkillId = 4 });

        readonly TickInput receivedTick = new();
        /// <summary>
        /// The next tick to send an input for, a multiple of TicksPerInput unless a pause has moved
        /// it to NextTick.
        /// </summary>
        int tick;
        /// <summary>
        /// Tests dispose some players explicitly and again at the end of a using block. Without
        /// this flag, the second call would remove the player from the match clock twice.
        /// </summary>
        bool isOver;

        public Connection Account => account;
        public NetworkLink Link => link;
        public string Id => account.SignedIn!.User.Id;

        /// <summary>
        /// The last record of the player that has reached the match, except for the one in its first tick.
        /// </summary>
        public RuntimePlayer? ReceivedRecord { get; private set; }

        /// <summary>
        /// Connects a player and returns when the link stands. The match time is paused meanwhile,
        /// because at twenty times the normal speed an entry that takes one second would cost the
        /// player twenty seconds of the match.
        /// </summary>
        public static Task<TestPlayer> Enter(TestServer server, Connection account, EnterMatch seat, HeroInfo hero) =>
            server.MatchTime.PauseWhileEntering(async () =>
        {
            var link = await NetworkLink.Enter(account, seat, new MatchRules());
            await Wait.Until(() =>
            {
                link.Update(0);                 // reconnects if the connection has failed
                return !link.IsReconnecting;
            });
            return new TestPlayer(server.MatchTime, account, link, hero);
        });

        /// <summary>
        /// Sends either the confirmation that the player is ready or the lock of the hero, never
        /// both in one record. A player who should do both needs two calls, as in StartMatch.
        /// </summary>
        public void SendRecord(bool isReady) => link.SendRecord(link.Ticket.Slot, new PlayerChoice
        {
            HeroIndex = hero.Index, IsConfirmStartGame = isReady, Lock = !isReady
        });

        /// <summary>
        /// Does one step for the player. The ticks that have arrived are received first, so that
        /// NextTick is current when the inputs are filled up to TicksAhead. Flush comes last, after
        /// the step's inputs.
        /// </summary>
        public void Update()
        {
            matchClock.KeepRunning();
            link.Update(.004);
            while (link.Receive(receivedTick))
                if (link.NextTick > 2 && receivedTick.Slots[link.Ticket.Slot].Record is RuntimePlayer record)
                    ReceivedRecord = record;
            // At first the ticks 0, 20, 40, 60, 80 and 100 get an input, and tick becomes 120.
            // Tick 120 follows when NextTick is 1, and tick 140 when it is 21.
            for (tick = Math.Max(tick, link.NextTick); tick < link.NextTick + TicksAhead; tick += TicksPerInput)
                link.SendInput(link.Ticket.Slot, tick, attack);
            link.Flush();
        }

        public void Dispose()
        {
            if (isOver) return;
            isOver = true;
            link.Dispose();
            matchClock.RemovePlayer();
        }
    }

    /// <summary>
    /// Updates the players in turn until the condition holds. The condition is checked before each
    /// round, so nothing is sent once it is true. The compiler passes the source text of the
    /// condition as the description, which tells failed waits apart. The array must not be empty,
    /// because the message reads the first player.
    /// </summary>
    static Task Play(TestPlayer[] players, Func<bool> condition,
        [CallerArgumentExpression(nameof(condition))] string description = "") =>
        Wait.Until(() =>
    {
        if (condition()) return true;
        foreach (var player in players) player.Update();
        return false;
    }, () => $"The match has {players[0].Link.Log.Count} ticks. {players[0].Link.DisconnectReason}", description);

    /// <summary>Starts a match without a time limit for players with 1000 tickets each.</summary>
    /// <param name="unreadyCount">How many of the players aren't ready.</param>
    /// <param name="unreadyPlayersConnect">False if the players who aren't ready don't even connect.</param>
    static async Task<(TestServer, TestPlayer[])> StartMatch(MatchModeType mode, int playerCount, int unreadyCount = 0,
        bool unreadyPlayersConnect = true)
    {
        var server = await TestServer.Start(speed: MatchSpeed);
        var accounts = new List<Connection>();
        for (int i = 0; i < playerCount; i++)
        {
            accounts.Add((await server.Enter()).Connection);
            await server.ChangeRow(accounts[i].SignedIn!.User.Id, (Account account) => account.cash = 1000);
        }
        var content = GameContent.Content;
        // Heroes without a price can be chosen by new accounts, which own nothing yet.
        var heroes = content.Heroes.Where(hero => hero.Price == null).ToArray();
        var seats = await TestMatchRoom.Create(accounts, mode, rules: content.Fingerprint);
        // The players enter at the same time, because they only have a second and a half to be ready.
        int firstIndex = unreadyPlayersConnect ? 0 : unreadyCount;
        // With two players of whom one is unready and doesn't connect, firstIndex is 1. Then only
        // the second account enters, with the second seat, and the returned array has one element.
        var players = await Task.WhenAll(Enumerable.Range(firstIndex, playerCount - firstIndex).Select(i =>
            TestPlayer.Enter(server, accounts[i], seats[i], heroes[i % heroes.Length])));
        for (int i = 0; i < players.Length; i++)
        {
            // The players who aren't ready come first. With two players and one unready, the first
            // sends false and the second true.
            players[i].SendRecord(isReady: firstIndex + i >= unreadyCount);
            if (unreadyCount == 0) players[i].SendRecord(isReady: false);             // locks the hero
        }
        // The caller owns the server and the players and has to dispose them.
        return (server, players);
    }

    /// <summary>
    /// Needs only the account and the ticket, so it also works after the player has been disposed.
    /// </summary>
    static Task<ActionResult<MatchOutcome>> End(TestPlayer player) => End(player.Account, player.Link.Ticket.Match);

    /// <summary>
    /// Asks for the outcome of a match until the server returns one. The players of a match that
    /// still runs must be updated at the same time, so such callers keep the task and await it
    /// after Play.
    /// </summary>
    internal static async Task<ActionResult<MatchOutcome>> End(Connection account, string match)
    {
        ActionResult<MatchOutcome>? outcome = null;
        await Wait.Until(async () =>
        {
            // TryLater means that there is no outcome yet, so the loop asks again. Other errors
            // end the test.
            try { outcome = await account.Request(new GetMatchOutcome(match)); }
            catch (CloudException exception) when (exception.Code == CloudError.TryLater) { }
            return outcome != null;
        });
        return outcome!;
    }

    /// <summary>Nobody is ready, so the match is called off.</summary>
    [Fact]
    public Task Match_ends_some_minutes_after_it_was_decided_even_if_players_stay() =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        const int Minute = 60 * RelayPackets.TicksPerSecond;
        await using var server = await TestServer.Start(speed: 5 * MatchSpeed);
        var (account, _) = await server.Enter();
        var content = GameContent.Content;
        var seat = (await TestMatchRoom.Create([account], MatchModeType.Matching, rules: content.Fingerprint))[0];
        using var player = await TestPlayer.Enter(server, account, seat, content.Heroes[0]);
        // The player never sends a record, so isn't ready, but stays connected and active. Only
        // the server can end this wait, by closing the connection.
        await Play([player], () => player.Link.DisconnectReason != null);
        // The log counts ticks of the match, so the limits don't depend on the speed of the server
        // or the machine.
        Assert.InRange(player.Link.Log.Count, 5 * Minute, 8 * Minute);
    }));

    /// <param name="playersReturn">The players return and then leave for good. Otherwise nobody returns.</param>
    [Theory]
    [InlineData(false, true)]
    [InlineData(true, true)]
    [InlineData(true, false)]
    public Task Match_gets_a_result_after_all_players_have_left_even_across_a_restart(bool serverRestarts,
        bool playersReturn) =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        var (server, players) = await StartMatch(MatchModeType.Qualifying, 2);
        await using var _ = server;
        // The ranks must be known before the match ends, because the check at the end compares the
        // stars with these two.
        foreach (var player in players)
            await server.ChangeRow(player.Id, PlayerRank.Class, new() { ["level"] = 1, ["stars"] = 2 });
        await Play(players, () => players.All(p => p.Link.Log.Count > PlayStartTicks));
        // The change is made in a copy, so other tests keep their data. It puts a 1 in front of
        // the hero's health, so 600 would become 1600, and a match simulated with the new data
        // would take another course.
        using var data = new DataCopy(DataFolder.Find());
        // The game data are updated after the match has begun.
        data.Replace("heroes/dianmao/hero.json", "\"Health\": { \"Value\": ", "\"Health\": { \"Value\": 1");
        // The restart isn't awaited yet, because the players have to be updated while the server
        // stops.
        var restart = serverRestarts ? server.Restart(data: data.Root) : Task.CompletedTask;
        if (!playersReturn)
        {
            // They play until the server has stopped, however long that takes, because a minute of the match passes in
            // three seconds.
            var disconnectedPlayers = new HashSet<TestPlayer>();
            // The links may notice the stop at different times and needn't be reconnecting in the
            // same step, so the set remembers each player who has been seen without a connection.
            // This wait needs a restart, and the only case without returning players has one.
            await Play(players, () =>
            {
                disconnectedPlayers.UnionWith(players.Where(static p => p.Link.IsReconnecting));
                return disconnectedPlayers.Count == players.Length;
            });
            foreach (var player in players)
            {
                // Reserving the seat before the link closes makes this a lost client and not a
                // player who has left. The expected stars below depend on this difference.
                player.Link.ReserveSeat();
                player.Dispose();
            }
        }
        await restart;
        if (playersReturn)
        {
            // The log must grow to 7200 ticks, which is twice the length at which the restart
            // began to be possible. This shows that the new server continues the match.
            if (serverRestarts) await Play(players, () => players.All(p => p.Link.Log.Count > 2 * PlayStartTicks));
            foreach (var player in players) player.Dispose();
        }
        foreach (var player in players)
        {
            // The second request must return the same result as the first, so reading an outcome
            // doesn't change it.
            var firstOutcome = await End(player);
            Assert.Equal(firstOutcome.Result, (await End(player)).Result);
        }

        // One player has lost a star. The other player gets one, unless both had left by themselves.
        var stars = new List<int>();
        foreach (var player in players)
        {
            var ranks = await server.GetRows<PlayerRank>(player.Id);
            stars.Add(ranks.Single().stars);
        }
        // Both began with two stars. The loser has one, and the other has three after winning or
        // still two if both left. The stars are sorted, because either player may be the one who
        // lost.
        Assert.Equal([1, playersReturn ? 2 : 3], stars.Order());
    }));

    /// <summary>The player was offline when play began, and all other seats belong to bots.</summary>
    /// <param name="isPaid">
    /// False if a bot has played for the player for some minutes. The server can't know why the player was away, so the
    /// player counts as idle.
    /// </param>
    [Theory]
    [InlineData(MatchModeType.Solo, 1, true)]
    [InlineData(MatchModeType.CreateRoom, 1, true)]
    [InlineData(MatchModeType.Solo, 3, false)]
    public Task Late_player_keeps_side_and_name_and_the_match_counts(MatchModeType mode, int minutes, bool isPaid) =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(speed: MatchSpeed);
        var accounts = new Connection[2];
        for (int i = 0; i < accounts.Length; i++)
        {
            (accounts[i], _) = await server.Enter();
            await accounts[i].Request(new LoadPlayer());
        }
        var seats = await TestMatchRoom.Create(accounts, mode);
        var heroes = GameContent.Content.Heroes.Where(hero => hero.Price == null).ToArray();
        using var earlyPlayer = await TestPlayer.Enter(server, accounts[0], seats[0], heroes[0]);
        earlyPlayer.SendRecord(isReady: false);
        // The second seat stays empty for 3600 or 10800 ticks, so the match begins without its
        // player.
        await Play([earlyPlayer], () => earlyPlayer.Link.Log.Count > minutes * PlayStartTicks);
        using var latePlayer = await TestPlayer.Enter(server, accounts[1], seats[1], heroes[1]);
        latePlayer.SendRecord(isReady: false);
        // The late player's log also contains the ticks from before the entry. In the case of one
        // minute it must exceed 3600 + 2400 = 6000 ticks, so the player takes part for up to 40
        // seconds of the match.
        await Play([earlyPlayer, latePlayer],
            () => latePlayer.Link.Log.Count > minutes * PlayStartTicks + PlayStartTicks * 2 / 3);
        // The early player gives up, so the late one must win. This also ends the match at a known
        // point.
        earlyPlayer.Link.SendCommand(earlyPlayer.Link.Ticket.Slot, tick: 0,
            new SurrenderCommand { IsSurrender = true, IsAgree = true });
        // The request is only started here, because the match needs updates from both players
        // until it has ended.
        var outcomeTask = End(latePlayer);
        await Play([earlyPlayer, latePlayer], () => outcomeTask.IsCompleted);
        var (outcome, rows) = await outcomeTask;
        Assert.Equal((isPaid, isPaid), (outcome.Coin > 0, outcome.Xp > 0));
        var statistics = new Row(rows.Single(static row => row.Class == MatchStatistics.Class)).As<MatchStatistics>();
        // The match counts in the statistics in all three cases, even if the player gets no coins
        // or experience.
        Assert.Equal(1, statistics.totalField);
        Assert.True((await server.GetRows<MatchHistoryEntry>(latePlayer.Id)).Single().isWin);
        var result = await server.GetOnlyRow<MatchResult>();
        var playerHeroes = result.Heroes.Where(static hero => hero.UserId != LobbySystem.BotUserId)
            .OrderBy(static hero => hero.Team);
        // The teams follow the order of the seats. Entering late must neither move the player to
        // the other side nor leave the seat to a bot in the result.
        Assert.Equal([(earlyPlayer.Id, 0), (latePlayer.Id, 1)],
            playerHeroes.Select(static hero => (hero.UserId, hero.Team)));
    }));

    /// <summary>
    /// Two IP addresses have started many matches at once. Nobody is ready in any match, so each ends after half a
    /// minute of play. One match has players from two addresses.
    /// </summary>
    [Theory, InlineData(false), InlineData(true)]
    public async Task Results_dont_wait_for_the_many_matches_of_other_addresses(bool haveAllLeft)
    {
        // The crowd has eight matches from each of two addresses. The forty seconds of ticks are
        // long enough for the half minute after which such a match is called off.
        const int Crowd = 16, Seconds = 40;
        var content = GameContent.Content;
        var config = content.NewConfig();
        config.MatchModeType = MatchModeType.Matching;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        var ticks = new TickLog(new MatchRules());
        // If all have left, the log stays empty and bots play the whole match. Otherwise all
        // simulations share the same ticks without inputs.
        for (int i = 0; !haveAllLeft && i < Seconds * RelayPackets.TicksPerSecond; i++) ticks.Add(new TickInput());
        var schedulers = new SimulationSchedulers(cores: 1);
        var finishedMatches = new List<string>();
        var startSignal = new ManualResetEventSlim();
        // This job occupies the only core until the signal is set, so all 18 simulations are
        // queued before the first can run. Without it, matches of the crowd could finish before
        // the other two were even added. It has to wait in the same queue that the simulations
        // will use.
        _ = (haveAllLeft ? schedulers.Background : schedulers.Urgent).Run(["start"], startSignal.Wait);
        var simulations = new List<Task>();
        for (int i = 0; i < Crowd; i++) simulations.Add(Simulate($"crowd{i % 2}"));
        simulations.Add(Simulate("mimi"));
        // This match shares an address with the crowd, but must not wait for it, because its other
        // address has no other match.
        simulations.Add(Simulate("crowd0", "tom"));
        startSignal.Set();
        await Wait.For(Task.WhenAll(simulations));
        // The two matches may finish in either order, so their names are sorted. The crowd was
        // added first, so plain order of arrival would fail here.
        Assert.Equal(["mimi", "tom"], finishedMatches.Take(2).Order());

        // Queues one match and returns a task that completes when the match is called off. A
        // victory or an error in the simulation makes the task fail, so the test can't pass with
        // matches that ended in another way.
        Task Simulate(params string[] addresses)
        {
            var endSignal = new TaskCompletionSource();
            var simulation = new ServerSimulation(schedulers, addresses, () => content.NewMatch(config),
                (_, _) => endSignal.SetException(new InvalidOperationException("a team has won")), _ => End(),
                endSignal.SetException) { ProfanityFilter = new("") };
            if (haveAllLeft) simulation.FinishWithBots(ticks);
            else simulation.AddTicks(ticks);
            return endSignal.Task;

            void End()
            {
                // The last address identifies the match: "tom" for the match with two addresses,
                // and the only address for the others.
                finishedMatches.Add(addresses[^1]);
                endSignal.SetResult();
            }
        }
    }

    /// <summary>The restarted client doesn't know yet what the player has chosen.</summary>
    [Fact]
    public Task Player_keeps_hero_and_heirlooms_after_a_client_crash() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(speed: MatchSpeed);
        var (account, user) = await server.Enter();
        var content = GameContent.Content;
        var hero = content.Heroes[0];
        var piece = content.Assets.All<InheritInfoAsset>().First();
        InheritInfo[] heirlooms = [new() { id = piece.PieceId, level = 2 }];
        // The piece is on the second page, and the player chooses Page = 1. If the choice were
        // lost, the first page would apply, which is empty.
        InheritPage[] pages = [new(), new() { ids = [piece.PieceId] }];
        await server.ChangeRow(user.Id, HeirloomInventory.Class,
            new() { ["infos"] = heirlooms, ["inheritPageInfos"] = pages });
        // Calculates the attributes that the piece gives at level 2, for the comparison at the
        // end.
        Heirlooms.SumAttributes([piece.PieceId], heirlooms,
            new Dictionary<int, InheritInfoAsset> { [piece.PieceId] = piece }, out var attributes);
        var seat = (await TestMatchRoom.Create([account], MatchModeType.AIMatching))[0];
        using (var crashedClient = await TestPlayer.Enter(server, account, seat, hero))
        {
            crashedClient.Link.SendRecord(0, new PlayerChoice { HeroIndex = hero.Index, Page = 1, Lock = true });
            await Play([crashedClient], () => crashedClient.Link.Log.Count > PlayStartTicks);
            // The seat is kept, so that the same account can enter the match again.
            crashedClient.Link.ReserveSeat();
        }
        using var restartedClient = await TestPlayer.Enter(server, account, seat, hero);
        // This record has default values for hero and page. It must not replace what the player
        // chose before the crash.
        restartedClient.Link.SendRecord(0, new PlayerChoice());
        // The wait ends after the new record has come back in a tick and the log has more than
        // 4500 ticks, so the replay below includes the effect of that record.
        await Play([restartedClient], () => restartedClient.ReceivedRecord != null
            && restartedClient.Link.Log.Count > PlayStartTicks * 5 / 4);

        // Replays the match from the client's own log: the first frame comes from the
        // configuration of the link, and each tick is applied in order. A skipped tick would lead
        // to another state.
        using var frame = content.NewMatch(restartedClient.Link.Config).FirstFrame();
        var tick = new TickInput();
        for (int i = 0; i < restartedClient.Link.Log.Count; i++)
        {
            restartedClient.Link.Log.Read(restartedClient.Link.Log[i], tick);
            frame.Step(tick, verified: true);
        }
        var record = frame.GetPlayerData(0)!;
        Assert.Equal((GamePlayStatus.Game, hero.Index), (frame.Global.Status, record.HeroIndex));
        // Applying the attributes again changes nothing, so the record already contains them.
        Assert.Equal(Heirlooms.ApplyTo(record, attributes), record);
    }));

    /// <summary>The restarted client receives the match from its first tick, and isn't ready before the end.</summary>
    [Fact]
    public Task Player_whose_client_restarts_shortly_before_the_end_counts_as_present() =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(speed: MatchSpeed);
        Connection[] accounts = [(await server.Enter()).Connection, (await server.Enter()).Connection];
        foreach (var account in accounts) await account.Request(new LoadPlayer());
        var seats = await TestMatchRoom.Create(accounts, MatchModeType.Solo);
        var hero = GameContent.Content.Heroes.First(static hero => hero.Price == null);
        using var opponent = await TestPlayer.Enter(server, accounts[0], seats[0], hero);
        using (var crashedClient = await TestPlayer.Enter(server, accounts[1], seats[1], hero))
        {
            TestPlayer[] players = [opponent, crashedClient];
            foreach (var player in players) player.SendRecord(isReady: false);
            // Both play for more than 10800 ticks, so the crash happens when play has long begun.
            await Play(players, () => crashedClient.Link.Log.Count > 3 * PlayStartTicks);
            crashedClient.Link.ReserveSeat();
        }
        using var restartedClient = await TestPlayer.Enter(server, accounts[1], seats[1], hero);
        // One tick is enough to show that the connection works. The client sends no record, and
        // isn't updated any more after this, so it never catches up with the match.
        await Play([restartedClient], () => restartedClient.Link.Log.Count > 0);
        opponent.Link.SendCommand(opponent.Link.Ticket.Slot, tick: 0,
            new SurrenderCommand { IsSurrender = true, IsAgree = true });
        var outcomeTask = End(restartedClient);
        // Only the opponent is updated, so that the surrender is sent and the match can end.
        await Play([opponent], () => outcomeTask.IsCompleted);
        Assert.False((await outcomeTask).Result.HasLeft);
    }));

    [Fact]
    public Task Hero_selection_works_while_accounts_cannot_be_read() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var (account, _) = await server.Enter();
        await account.Request(new LoadPlayer());
        var hero = GameContent.Content.Heroes.First(static hero => hero.Price == null);
        var seat = (await TestMatchRoom.Create([account], MatchModeType.AIMatching))[0];
        using var player = await TestPlayer.Enter(server, account, seat, hero);
        int tickCount = 0;
        // A round that ends with a broken connection proves nothing and is repeated. The loop ends
        // when the player's record has come back in a tick.
        while (player.ReceivedRecord == null)
        {
            // The connection has to stand before the table is renamed, because entering reads the
            // accounts.
            await Play([player], () => !player.Link.IsReconnecting);
            // Without this table, whatever the server reads from or writes to it fails, until the
            // name is restored below.
            await server.Sql<int>("alter table record rename to away");
            player.Update();                            // handles the ticks that have arrived
            // Counted after the update, so that ticks which had already arrived don't add to the
            // time until the answer.
            tickCount = player.Link.Log.Count;
            player.SendRecord(isReady: false);
            // On a busy machine the connection may break, and a new one needs the accounts.
            await Play([player], () => player.ReceivedRecord != null || player.Link.IsReconnecting);
            await server.Sql<int>("alter table away rename to record");
        }
        Assert.Equal((hero.Index, true), (player.ReceivedRecord.HeroIndex, player.ReceivedRecord.Lock));
        // The answer must come within ten seconds of the match. A server that waited for the
        // accounts would take longer.
        Assert.InRange(player.Link.Log.Count - tickCount, 1, 10 * RelayPackets.TicksPerSecond);
    }));

    /// <summary>
    /// Players can't avoid the suspension by closing the client. If one player refuses before another has responded,
    /// only the first is suspended.
    /// </summary>
    [Theory]
    [InlineData("says no")]
    [InlineData("waits")]
    [InlineData("leaves")]
    [InlineData("never comes")]
    public Task Player_who_wasnt_ready_for_a_match_is_suspended(string behavior) =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        // If a player says no, the other isn't ready either but hasn't had to respond yet. In the
        // other cases only the first player is unready, and in the last one this player has no
        // TestPlayer at all.
        var (server, players) = await StartMatch(MatchModeType.Matching, 2, unreadyCount: behavior == "says no" ? 2 : 1,
            unreadyPlayersConnect: behavior != "never comes");
        await using var _ = server;
        if (behavior == "says no")
        {
            var link = players[0].Link;
            link.SendCommand(link.Ticket.Slot, tick: 0, new SurrenderCommand { IsRefuse = true });
        }
        // The records must have come back, so the server knows the choices. If the player leaves,
        // the clients close right after that. Otherwise they stay for more than 1860 ticks, which
        // is 31 seconds of the match.
        await Play(players,
            () => players.All(p => p.ReceivedRecord != null && (behavior == "leaves" || p.Link.Log.Count > 31 * 60)));
        foreach (var player in players) player.Dispose();
        StoredRow[] suspensions = [];
        // The suspension is recorded some time after the players have gone, so the table is read
        // until it has a row.
        await Wait.Until(async () =>
        {
            suspensions = await server.Sql<StoredRow>(StoredRow.SelectFrom<Suspension>());
            return suspensions.Length > 0;
        });
        var row = suspensions.Single();
        // The last player is the one who was ready or hadn't responded yet. If the first never
        // came, the array contains only this player.
        Assert.NotEqual(players[^1].Id, row.Owner);
        var suspension = row.As<Suspension>();
        Assert.Equal(1, suspension.suspensionCount);
        // The remaining time is calculated for the moment when the row was written, so a slow test
        // doesn't change it. The suspension counts in Beijing time, but the row has a UTC
        // timestamp.
        var suspendedAt = Beijing.FromUtc(DateTimeOffset.FromUnixTimeMilliseconds(row.Updated).UtcDateTime);
        Assert.InRange(suspension.SecondsLeft(suspendedAt), 1, 60);
        var battles = await server.Sql<StoredRow>($"{StoredRow.SelectFrom<MatchStatistics>()} order by owner");
        // The match is counted as called off for the innocent player only, not for the one who
        // caused it.
        Assert.All(battles, battle =>
            Assert.Equal(battle.Owner == row.Owner ? 0 : 1, battle.As<MatchStatistics>().calledOff));
    }));

    /// <summary>
    /// The server has a minute to restart. Without this delay, players would read that a match was lost, although its
    /// result is recorded a moment later.
    /// </summary>
    [Fact]
    public async Task Match_that_was_lost_with_its_server_is_settled_after_a_minute()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        var (mimi, user) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        // Both matches have a seat of the player. Match "m" seems to be running still, while "n"
        // is already marked as lost.
        foreach (string match in (string[])["m", "n"]) await server.InsertSeat(match, user.Id);
        var runningMatch = new RunningMatch("gone", "", 0, [], [], [], Mode: MatchModeType.CreateRoom);
        await server.InsertRow("m", runningMatch);
        await server.InsertRow("n", runningMatch with { IsDecided = true, IsLost = true });
        // The request isn't awaited, because it stays open until the minute has passed.
        var pendingOutcome = mimi.Request(new GetMatchOutcome("m"));
        // The lost match is answered at once with an empty outcome, also when asked again. The two
        // answers also give the other request time to finish too early, which the next check would
        // notice.
        for (int i = 0; i < 2; i++)
        {
            var outcome = await mimi.Request(new GetMatchOutcome("n"));
            Assert.Equal(new(), outcome.Result);
        }
        Assert.False(pendingOutcome.IsCompleted);
        // Moves the server's clock forward, so the test doesn't have to wait for a minute.
        clock.ElapsedTime = TimeSpan.FromMinutes(1);
        Assert.Equal(new(), (await pendingOutcome).Result);
        Assert.Equal([false, false], await ReadFinishedFlags());

        // Another server has continued the match and recorded its result.
        await server.End(new("m", MatchModeType.CreateRoom, 600, 0, [1, 0],
            [new(new(0, 1), 0, "", user.Id, 0, 0, 1, default, 0, 0, [], IsRemote: true)],
            [new(user.Id, true, true, false, 0, 0)]));
        // The late result still marks "m" as finished, although the player has already read an
        // empty outcome. Match "n" stays unfinished.
        Assert.Equal([false, true], await ReadFinishedFlags());

        async Task<IEnumerable<bool>> ReadFinishedFlags() =>
            (await server.GetRows<MatchHistoryEntry>(user.Id)).Select(static match => match.isFinish).Order();
    }

    /// <summary>
    /// The first matches cost no credit, because players are learning. Leaving these matches must not extend that time.
    /// </summary>
    [Fact]
    public async Task Player_who_leaves_every_match_loses_credit_after_the_first_ones()
    {
        const int BeginnerMatches = 6;
        await using var server = await TestServer.Start();
        var (stayingPlayer, stayingUser) = await server.Enter();
        var (leavingPlayer, leavingUser) = await server.Enter();
        foreach (var connection in (Connection[])[stayingPlayer, leavingPlayer])
            await connection.Request(new LoadPlayer());
        string[] ids = [stayingUser.Id, leavingUser.Id, "", "", "", ""];
        // Runs seven times. The credit is checked before each match, so it must still be full
        // after six, and only the seventh may reduce it.
        for (int i = 0; i <= BeginnerMatches; i++)
        {
            Assert.Equal(FairPlay.FullCredit, await GetCredit());
            // The six heroes form two teams, because n / 3 is 0 for the first three and 1 for the
            // rest. Both players are on the first team, and only the one who leaves has time as
            // idle.
            HeroResult[] heroes = [.. ids.Select((id, n) => new HeroResult(new(n, 1), n / 3, "", id, 0, 0, 1,
                new Score { HangUpTime = id == leavingUser.Id ? 500 : 0 }, 0, 0, [], IsRemote: true))];
            await server.End(new($"m{i}", MatchModeType.Matching, 600, 0, [15, 6], heroes,
                [new(stayingUser.Id, true, true, false, 0, 0), new(leavingUser.Id, true, false, false, 0, 0)]));
        }
        // The credit must have fallen, but one match must not use it up.
        Assert.InRange(await GetCredit(), 1, FairPlay.FullCredit - 1);

        async Task<int> GetCredit() => (await server.GetRows<Credit>(leavingUser.Id)).Single().creditScore;
    }

    /// <summary>
    /// The player's connection may have failed before the match. The others then played without them.
    /// </summary>
    [Fact]
    public async Task Player_who_never_came_to_a_match_can_enter_the_game()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        await server.InsertSeat("m", user.Id);
        // The result names no heroes and no players, so it has nothing about the player whose seat
        // refers to this match. Loading the player must succeed nevertheless.
        await server.End(new("m", MatchModeType.CreateRoom, 600, 0, [1, 0], [], []));
        await mimi.Request(new LoadPlayer());
    }

    [Fact]
    public async Task Stake_in_a_lost_match_is_refunded_once()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        // Only this match has a row. The seat in "lost" therefore refers to a match that no longer
        // exists.
        await server.InsertRow("runs", new("", "", 0, [], [], []));
        foreach (string match in (string[])["lost", "runs"]) await server.InsertSeat(match, user.Id, paid: 100);
        // The first request refunds the 100 paid for the lost match. The second must not pay
        // again, and the stake in the running match stays where it is, so the cash is 100 both
        // times.
        for (int i = 0; i < 2; i++)
        {
            var snapshot = await mimi.Request(new LoadPlayer());
            var account = new Row(snapshot.Own.Single(static row => row.Class == Account.Class)).As<Account>();
            Assert.Equal(100, account.cash);
        }
    }

    /// <summary>The player has paid 500, but a raise of only 200 has reached the match.</summary>
    [Fact]
    public async Task Stake_that_reached_the_match_too_late_is_refunded()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        await server.ChangeRow(user.Id, (Account account) => account.cash = 1000);
        await server.InsertSeat("m", user.Id);
        await mimi.Request(new Raise("m", 500));
        // The player has the first of six seats, and only this hero has a raise, of 200 and not
        // the 500 that were paid.
        HeroResult[] heroes = [.. Enumerable.Range(0, 6).Select(i => new HeroResult(new(i, 1), i / 3, "",
            i == 0 ? user.Id : "-1", 0, 0, 1, default, 0, i == 0 ? 200 : 0, [], IsRemote: true))];
        await server.End(new("m", MatchModeType.LadderMatching, 600, 0, [1, 0], heroes,
            [new(user.Id, true, true, false, 0, 0)]));
        var (outcome, rows) = await mimi.Request(new GetMatchOutcome("m"));
        // The player gets 480 out of the pot and has paid 200 into it.
        var account = new Row(rows.Single(static row => row.Class == Account.Class)).As<Account>();
        // The account has 1000 - 500 = 500 after the raise. The 300 that never reached the match
        // come back, and 480 come from the pot, which makes 1280. The outcome shows only 480 - 200
        // = 280.
        Assert.Equal((280, 1000 + 280), (outcome.Cash, account.cash));
    }

    /// <summary>The player keeps changing the hero, and also pays into the pot.</summary>
    [Fact]
    public Task No_choice_or_raise_is_lost_when_a_client_sends_many_at_once() => Task.Run(() => MainLoop.Run(async () =>
    {
        const int Choices = 150, Stake = 200;
        var (server, players) = await StartMatch(MatchModeType.LadderMatching, 1);
        await using var runningServer = server;
        using var player = players[0];
        // The raise has to be paid by a request before the command, because the match only accepts
        // what has been paid.
        await player.Account.Request(new Raise(player.Link.Ticket.Match, Stake));
        // A tick has room for one record per slot, so these records can't all go into the next
        // tick. The server has to spread them over many ticks without dropping any.
        for (int i = 0; i < Choices; i++) player.SendRecord(isReady: false);
        player.Link.SendCommand(player.Link.Ticket.Slot, tick: 0, new RaiseCommand { RaiseCount = Stake });
        await Play(players, () => player.Link.Log.Count > PlayStartTicks);
        var tick = new TickInput();
        int choiceCount = 0;
        int totalRaise = 0;
        // The first tick is skipped, because it contains the record with which the player begins
        // and not a choice.
        for (int i = 1; i < player.Link.Log.Count; i++)
        {
            player.Link.Log.Read(player.Link.Log[i], tick);
            if (tick.Slots[0].Record != null) choiceCount++;
            if (tick.Slots[0].Command is RaiseCommand raise) totalRaise += raise.RaiseCount.FloorToInt;
        }
        // StartMatch has already sent two records, the confirmation and the lock, so 152 are
        // expected.
        Assert.Equal((Choices + 2, Stake), (choiceCount, totalRaise));
    }));

    /// <summary>
    /// Some commands make heroes invincible, end a match or give gold. The pot must only contain what players have
    /// paid.
    /// </summary>
    [Fact]
    public Task Forged_commands_dont_change_how_a_match_ends() => Task.Run(() => MainLoop.Run(async () =>
    {
        var (server, players) = await StartMatch(MatchModeType.LadderMatching, 6);
        await using var runningServer = server;
        var liar = players[0];
        var honest = players[1];
        int sentCount = 0;
        INetworkMessage[] forgedCommands =
        [
            new PracticeSettingCommand
            {
                IsInvincible = true, IsAddCoins = true, IsLevelUp = true, IsCooling = true, IsAiDisable = true
            },
            new NoviceGuidanceCommand(), new StartImmediately(),
            new RaiseCommand { RaiseCount = 500 }, new RaiseCommand { RaiseCount = 1000 }
        ];
        // Only this raise of 200 is paid. The liar sends raises too, but has paid nothing for
        // them.
        await honest.Account.Request(new Raise(honest.Link.Ticket.Match, 200));
        await Play(players, () =>
        {
            // Sends one forged command every 300 ticks: the first at once, the second at 300, and
            // the sixth, at 1500, starts the list again. A step that misses some ticks catches up
            // in the next ones.
            if (liar.Link.Log.Count / 300 >= sentCount)
            {
                liar.Link.SendCommand(liar.Link.Ticket.Slot, tick: 0,
                    forgedCommands[sentCount % forgedCommands.Length]);
                // The honest player repeats the command, but has paid once, so only 200 may count.
                honest.Link.SendCommand(honest.Link.Ticket.Slot, tick: 0, new RaiseCommand { RaiseCount = 200 });
                sentCount++;
            }
            return players.All(p => p.Link.Log.Count > 3 * PlayStartTicks);
        });
        await Assert.ThrowsAsync<CloudException>(() => liar.Account.Request(new Raise(liar.Link.Ticket.Match, -500)));
        var (stranger, _) = await server.Enter();
        await Assert.ThrowsAsync<CloudException>(() => stranger.Request(new GetMatchOutcome(liar.Link.Ticket.Match)));
        // The players leave, so that the server can finish the match without them.
        foreach (var player in players) player.Dispose();
        await End(honest);
        var result = await server.GetOnlyRow<MatchResult>();
        // The players stayed for more than 10800 ticks, which is 180 seconds, so a shorter time
        // would mean that a command had ended the match.
        Assert.True(result.GameTime > 180, $"it ended after {result.GameTime}");
        Assert.All(result.Heroes, hero => Assert.Equal(hero.UserId == honest.Id ? 200 : 0, hero.Raise));
        // Each hero has a stake of 100 without any raise, and the honest player's paid 200 make it
        // 300.
        Assert.All(result.GetScoresFor("").Heroes,
            hero => Assert.Equal(hero.UserId == honest.Id ? 300 : 100, hero.Stake));
    }));
}
