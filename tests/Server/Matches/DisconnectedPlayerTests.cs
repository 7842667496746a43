using Velmora.Sim;
using Velmora.Sim.Tests;
using Velmora.Engine;
using Velmora.Tools;
using TestPlayer = Velmora.Server.Tests.Matches.ServerSimulationTests.TestPlayer;

namespace Velmora.Server.Tests.Matches;

/// <summary>
/// Connections break and clients crash at any moment of a match. The players keep their places in it, and get their
/// rewards.
/// </summary>
[Trait("Long", "")]
public sealed class DisconnectedPlayerTests
{
    const int MatchSpeed = 10, SecondsBeforeSurrender = 60, TicksBetweenRecords = 60;

    static readonly Sim.Content content = GameContent.Content;

    /// <summary>
    /// Returns whether a player is away now. Each player is away in another phase, from before the match to its end.
    /// </summary>
    static bool IsAway(int seat, Frame frame) => (seat, frame.Global.Status, (int)frame.Global.GameTime) switch
    {
        (0, GamePlayStatus.Lobby, _) => true,
        (1, GamePlayStatus.Prepare, _) => true,
        (2, GamePlayStatus.Game, < 15) => true,
        (3, GamePlayStatus.Game, >= 15 and < 30) => true,
        (4, GamePlayStatus.Game, >= 30 and < 45) => true,
        (5, GamePlayStatus.Game, >= 50) => true,
        _ => false
    };

    /// <summary>
    /// Every mode that gives rewards, with all its players, and a room in which bots take the other seats.
    /// </summary>
    public static TheoryData<MatchModeType, int> Matches()
    {
        var matches = new TheoryData<MatchModeType, int> { { MatchModeType.CreateRoom, 4 } };
        foreach (var type in Enum.GetValues<MatchModeType>())
        {
            var mode = MatchMode.Of(type);
            if (mode.Rewards.HasFlag(MatchRewards.Match)) matches.Add(type, mode.Seats - mode.SpectatorSeats);
        }
        return matches;
    }

    [Theory, MemberData(nameof(Matches))]
    public Task Player_who_was_away_keeps_side_name_heirlooms_and_reward(MatchModeType mode, int playerCount) =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(speed: MatchSpeed);
        var heroes = content.Heroes.Where(static hero => hero.CanBeRandom).ToArray();
        var piece = content.Assets.All<InheritInfoAsset>().First();
        var accounts = new Connection[playerCount];
        for (int i = 0; i < playerCount; i++)
        {
            (accounts[i], var user) = await server.Enter();
            await accounts[i].Request(new LoadPlayer());
            await server.ChangeRow(user.Id, "UserForm", new()
            {
                ["userName"] = "cat " + i, ["cash"] = 1000,
                ["unlockHero"] = new Fields { [heroes[i].HeroName] = true }
            });
            await server.ChangeRow<HeirloomInventory>(user.Id, inventory =>
            {
                inventory.infos = [new() { id = piece.PieceId, level = i + 1 }];
                inventory.inheritPageInfos = [new() { ids = [piece.PieceId] }];
            });
        }
        var seats = await TestMatchRoom.Create(accounts, mode);
        using var match = new TestedMatch(server, accounts, seats, heroes);
        await match.Play(hasReadyCheck: MatchMode.Of(mode).Opponents == Opponents.Strangers);

        for (int i = 0; i < playerCount; i++)
        {
            var outcome = (await match.RequestReward(i)).Result;
            if (!(outcome.Coin > 0))
                Assert.Fail($"player {i} has got {outcome}: {await server.GetOnlyRow<MatchResult>()}");
        }
        Assert.Equal(match.Frame.Checksum(), server.LastChecksum);
        var result = await server.GetOnlyRow<MatchResult>();
        for (int i = 0; i < playerCount; i++)
        {
            var hero = result.Heroes.Single(hero => hero.UserId == accounts[i].SignedIn!.User.Id);
            Assert.Equal(("cat " + i, MatchMode.Of(mode).Opponents == Opponents.Bots ? 0 : i % 2),
                (hero.Nickname, hero.Team));
            Heirlooms.SumAttributes([piece.PieceId], [new() { id = piece.PieceId, level = i + 1 }],
                new Dictionary<int, InheritInfoAsset> { [piece.PieceId] = piece }, out var attributes);
            var record = match.Frame.GetPlayerData(i)!;
            Assert.Equal(Heirlooms.ApplyTo(record, attributes), record);
            Assert.Contains(record.HeroIndex, record.UnLockHero!);
            // The first player was away during hero selection.
            if (i > 0) Assert.Equal(heroes[i].Index, record.HeroIndex);
        }
    }));

    /// <summary>A match as its players play it, and as its ticks describe it.</summary>
    sealed class TestedMatch(TestServer server, Connection[] accounts, EnterMatch[] seats,
        HeroInfo[] heroes) : IDisposable
    {
        readonly TestPlayer?[] players = new TestPlayer?[accounts.Length];
        readonly Task<TestPlayer>?[] entryTasks = new Task<TestPlayer>?[accounts.Length];
        readonly RuntimePlayer?[] initialRecords = new RuntimePlayer?[accounts.Length];
        readonly int[] lastSendTicks = new int[accounts.Length];
        readonly TickInput tick = new();
        string match = "";

        public Frame Frame { get; private set; } = null!;

        Task<TestPlayer> Enter(int seat) => TestPlayer.Enter(server, accounts[seat], seats[seat], heroes[seat]);

        /// <param name="hasReadyCheck">
        /// Whether the match asks all players if they are ready. If not, the first player only comes later.
        /// </param>
        public async Task Play(bool hasReadyCheck)
        {
            int firstSeat = hasReadyCheck ? 0 : 1;
            var enteredPlayers =
                await Task.WhenAll(Enumerable.Range(firstSeat, accounts.Length - firstSeat).Select(Enter));
            enteredPlayers.CopyTo(players, firstSeat);
            foreach (var player in players) player?.SendRecord(isReady: true);
            match = players[1]!.Link.Ticket.Match;
            Frame = content.NewMatch(players[1]!.Link.Config).FirstFrame();
            await Wait.Until(() =>
            {
                for (int seat = 0; seat < players.Length; seat++) UpdatePlayer(seat);
                SimulateNewTicks();
                return Frame.Global.Status == GamePlayStatus.Finished;
            }, () => $"{Frame.Global.Status}, {Frame.Global.GameTime} s", "the match ends");
        }

        /// <summary>
        /// Plays for a player, or keeps them away: some lose the connection for a while, the clients of others crash.
        /// </summary>
        void UpdatePlayer(int seat)
        {
            bool isAway = IsAway(seat, Frame);
            if (isAway && seat % 2 == 1 && players[seat] is { } lostPlayer)
            {
                lostPlayer.Link.ReserveSeat();
                lostPlayer.Dispose();
                players[seat] = null;
                entryTasks[seat] = null;
            }
            if (isAway) return;
            if (players[seat] == null)
            {
                var entry = entryTasks[seat] ??= Enter(seat);
                if (entry.IsCompleted) players[seat] = entry.GetAwaiter().GetResult();
            }
            if (players[seat] is not { } player) return;
            player.Update();
            if (Frame.Tick < lastSendTicks[seat] + TicksBetweenRecords) return;
            lastSendTicks[seat] = Frame.Tick;
            var status = Frame.Global.Status;
            var time = Frame.Global.GameTime;
            if (status == GamePlayStatus.Lobby && Frame.GetPlayerData(seat) is { Lock: false } ownRecord
                && (ownRecord.IsBanPick || !Frame.Global.isBanPick))
                player.SendRecord(isReady: false);
            if (status == GamePlayStatus.Game && time > SecondsBeforeSurrender
                && Frame.GetPlayerData(seat)!.TeamID == 0)
                player.Link.SendCommand(seat, tick: 0, new SurrenderCommand { IsSurrender = true, IsAgree = true });
        }

        void SimulateNewTicks()
        {
            // If no player is connected, there are no new ticks.
            if (players.OfType<TestPlayer>().MaxBy(static player => player.Link.Log.Count) is not { Link.Log: var log })
                return;
            while (Frame.Tick < log.Count && Frame.Global.Status != GamePlayStatus.Finished)
            {
                log.Read(log[Frame.Tick], tick);
                Frame.Step(tick, verified: true);
                for (int seat = 0; seat < initialRecords.Length && Frame.Global.Status == GamePlayStatus.Game; seat++)
                    // No player's record changes during play.
                    Assert.Equal(initialRecords[seat] ??= Frame.GetPlayerData(seat), Frame.GetPlayerData(seat));
            }
        }

        /// <summary>
        /// Requests a player's reward, as the client does once the player is back. The other players stay connected and
        /// watch the end of the match.
        /// </summary>
        public async Task<ActionResult<MatchOutcome>> RequestReward(int seat)
        {
            var reward = ServerSimulationTests.End(accounts[seat], match);
            await Wait.Until(() =>
            {
                foreach (var player in players) player?.Update();
                return reward.IsCompleted;
            });
            return await reward;
        }

        public void Dispose()
        {
            foreach (var player in players) player?.Dispose();
            Frame?.Dispose();
        }
    }
}
