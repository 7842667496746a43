/*
 * Runs one match for four simulated players while server processes are disposed, started again and
 * hung, then compares what the clients recorded. Each player gets a chat loop and a purchase loop,
 * which run as tasks until isRunning turns false. Match input moves only while Play polls, since
 * its callback calls Update on the players. ContinueWork stands between the disturbances and
 * demands new ticks and new purchases before the next one. At the end the tick logs, message
 * numbers and vouchers must agree with the players' own counts.
 */
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;
using Velmora.Tools;

namespace Velmora.Server.Tests;

/// <summary>
/// Players play, write and spend while their servers are killed. With PostgreSQL there are two servers, of which one is
/// always running. With SQLite there is one server, which is restarted.
/// </summary>
[Trait("Long", "")]
public sealed class OutageTests
{
    const int Players = 4;

    sealed class ConnectedPlayer(Connection connection, NetworkLink link, ChatClient chat)
    {
        readonly TickInput receivedTick = new();
        /// <summary>
        /// The next tick to send input for. It only grows, so no tick gets input twice.
        /// </summary>
        int tick;

        public readonly List<long> ReceivedMessages = [];
        public readonly List<long> SentMessages = [];
        /// <summary>
        /// PurchaseCount counts finished purchases only. CommandCount also gives each ShopCommand a
        /// different index.
        /// </summary>
        public int PurchaseCount, CommandCount;
        public NetworkLink Link => link;
        public Connection Connection => connection;

        public static async Task<Connection> SignIn(params Uri[] servers)
        {
            var connection = new Connection(servers)
            {
                Clock = FairClock.Read, RequestTimeout = Wait.Timeout, FailoverTimeout = TimeSpan.FromSeconds(1)
            };
            await connection.SignIn(DeviceKey.Create(), isNew: true);
            await connection.Request(new LoadPlayer());
            return connection;
        }

        public static async Task<ConnectedPlayer> Enter(Connection connection, EnterMatch seat)
        {
            var link = await NetworkLink.Enter(connection, seat, new MatchRules());
            var chat = new ChatClient(connection);
            await chat.Open();
            var player = new ConnectedPlayer(connection, link, chat);
            // Numbers are kept as they arrive, repeats included, so the final comparison can show
            // a lost, doubled or swapped message.
            chat.OnMessage = message =>
            {
                player.ReceivedMessages.Add(message.Number);
                return Task.CompletedTask;
            };
            return player;
        }

        public void Update()
        {
            link.Update(.004);
            while (link.Receive(receivedTick)) { }
            // Keeps input up to four ticks ahead. With tick 10 and NextTick 12 it sends 12 to 15
            // and ends at 16; at NextTick 13 the next call sends only 16, and with NextTick
            // unchanged it sends nothing.
            for (tick = Math.Max(tick, link.NextTick); tick < link.NextTick + 4; tick++)
                link.SendInput(link.Ticket.Slot, tick, (UInt128)Random.Shared.Next(5));
            if (Random.Shared.Next(20) == 0)
            {
                CommandCount++;
                link.SendCommand(link.Ticket.Slot, tick: 0, new ShopCommand { CommodityIndex = CommandCount });
            }
            link.Flush();
        }

        public async Task SendMessages(ConnectedPlayer friend, Func<bool> isRunning)
        {
            // A number is recorded only once Send has returned it. The loop asks isRunning before
            // a message, never during one, so the last message is still finished after the stop.
            var conversation = await chat.GetOrCreateConversation(friend.Connection.SignedIn!.User.Id);
            while (isRunning()) SentMessages.Add((await chat.Send(conversation, "miau")).Number);
        }

        public async Task BuyRepeatedly(Func<bool> isRunning)
        {
            // The count rises after both requests have succeeded; if either throws, the loop ends
            // and the error surfaces when the tasks are awaited.
            for (; isRunning(); PurchaseCount++)
            {
                await connection.Request(new BuyInTestShop(Products.Store[0].Key));
                await connection.Request(new CollectPurchases());
            }
        }
    }

    [Fact]
    public Task Nothing_is_lost_or_doubled_when_servers_are_killed() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var servers = await ServerProcesses.Start();
        var serverProcesses = servers.All;
        bool isShared = serverProcesses.Length > 1;

        var accounts = new List<Connection>();
        for (int i = 0; i < Players; i++) accounts.Add(await ConnectedPlayer.SignIn(servers.GetAddressesFor(i)));
        var players = new List<ConnectedPlayer>();
        // Play a match among members of a room. A match of strangers would be called off after half a minute in which
        // nobody is ready.
        var seats = await TestMatchRoom.Create(accounts, MatchModeType.CreateRoom);
        foreach (var (account, seat) in accounts.Zip(seats))
            players.Add(await ConnectedPlayer.Enter(account, seat));
        bool isRunning = true;
        // Flipping the lowest bit pairs 0 with 1 and 2 with 3, so friendship is mutual. This needs
        // an even number of players.
        ConnectedPlayer GetFriend(int i) => players[i ^ 1];
        var tasks = new List<Task>();
        for (int i = 0; i < Players; i++)
        {
            tasks.Add(players[i].SendMessages(GetFriend(i), () => isRunning));
            tasks.Add(players[i].BuyRepeatedly(() => isRunning));
        }

        await ContinueWork();
        foreach (var serverProcess in serverProcesses)
        {
            serverProcess.Dispose();
            // With a single server nobody could make progress here, and the wait would not be met.
            if (isShared) await ContinueWork();
            await PlayDuring(serverProcess.Start());
            await ContinueWork();
        }
        if (isShared)
        {
            await servers.BreakDatabaseConnections();
            await ContinueWork();
            foreach (var serverProcess in serverProcesses)
            {
                serverProcess.Hang(true);
                await ContinueWork();
                serverProcess.Hang(false);
                await ContinueWork();
            }
        }
        // The order matters: stop the loops, let their last requests finish while the match goes
        // on, and only then wait for the messages still under way.
        isRunning = false;
        var allTasks = Task.WhenAll(tasks);
        await PlayDuring(allTasks);
        // At least as many, not exactly as many: a doubled message must end the wait and fail in
        // the comparison below.
        await Play(() => players.Index().All(p =>
            p.Item.ReceivedMessages.Count >= GetFriend(p.Index).SentMessages.Count));

        // The clients need not have reached the same tick, so only the stretch that the shortest
        // log covers is compared.
        int tickCount = CountTicks();
        Assert.All(players, p => Assert.True(players[0].Link.Log.Between(0, tickCount)
            .SequenceEqual(p.Link.Log.Between(0, tickCount)), "the players' matches differ"));

        for (int i = 0; i < Players; i++)
        {
            Assert.Equal(players[i].SentMessages, GetFriend(i).ReceivedMessages);
            // Both directions share one numbering. Sent 1, 3 and received 2, 4 give 1, 2, 3, 4; a
            // gap or a repeat breaks the row.
            long[] numbers = [.. players[i].SentMessages.Concat(players[i].ReceivedMessages).Order()];
            Assert.Equal(Enumerable.Range(1, numbers.Length).Select(static n => (long)n), numbers);
        }

        foreach (var player in players)
        {
            string id = player.Connection.SignedIn!.User.Id;
            var row = await player.Connection.Request(new GetPlayersRows(Account.Class, id));
            // Equality catches both a purchase that was paid out twice and one that was lost.
            Assert.Equal(Products.Store[0].Vouchers * player.PurchaseCount,
                new Row(row.Single()).As<Account>().voucher);
            player.Link.Dispose();
            await player.Connection.DisposeAsync();
        }

        int CountTicks() => players.Min(p => p.Link.Log.Count);

        async Task ContinueWork()
        {
            // CountTicks takes the minimum, so a single stalled client holds up the wait. If the
            // shortest log has 500 ticks, all must reach 620, and each player must also complete
            // at least one more purchase.
            int initialTicks = CountTicks();
            int[] lastPurchaseCounts = [.. players.Select(p => p.PurchaseCount)];
            bool Pays(int i) => players[i].PurchaseCount > lastPurchaseCounts[i];
            await Play(() => CountTicks() >= initialTicks + 120 && Enumerable.Range(0, Players).All(Pays),
                () => $"the match stands at {CountTicks()} after {initialTicks}, "
                    + $"{Enumerable.Range(0, Players).Count(Pays)} of {Players} can pay");
        }

        async Task PlayDuring(Task task)
        {
            // Awaiting the task alone would leave the players without updates. IsCompleted is also
            // true for a failed task, so the await that follows is what rethrows its error.
            await Play(() => task.IsCompleted);
            await task;
        }

        // The compiler fills description with the source text of the caller's condition, so a
        // caller should leave it out.
        Task Play(Func<bool> condition, Func<string>? describeState = null,
            [CallerArgumentExpression(nameof(condition))] string description = "") => Wait.Until(() =>
        {
            foreach (var player in players) player.Update();
            return condition();
        }, describeState, description);
    }));
}
