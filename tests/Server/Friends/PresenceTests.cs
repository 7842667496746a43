/*
 * Checks when an account counts as online or offline, from the bookkeeping inside one server up to
 * several servers that share a database. One test drives ConnectedPlayers directly, another runs
 * Presences against PostgreSQL under load, and the rest start server processes and connect clients
 * to them. In those, a client reports itself with SetPresence, a connection or a server goes away,
 * and another player's client watches the result through requests or FriendNotification. Changes
 * reach the watcher with a delay, so the tests wait for a condition with Wait.Until instead of
 * reading the state once.
 */
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Logging.Abstractions;

namespace Velmora.Server.Tests.Friends;

public sealed class PresenceTests
{
    [Fact]
    public async Task Player_who_disconnects_during_sign_in_doesnt_stay_online()
    {
        await using var database = Server.Database.Create(Path.Combine(Path.GetTempPath(), "nothing.db"));
        var players = new ConnectedPlayers(new());
        var disconnectedPlayers = new List<string>();
        players.LastConnectionClosed += disconnectedPlayers.Add;
        var mimi = new User("mimi", "Mimi", "", "", "", false);
        ClientConnection CreateConnection(string connection) => new(connection, "", "", static () => { });
        var brokenConnection = CreateConnection("1");
        var nextConnection = CreateConnection("2");
        // The disconnection is reported before the sign-in of the same connection, which is the
        // order that a slow database causes. ConnectedPlayers must remember the ended connection,
        // or the late sign-in would leave the account online with nothing left to end it.
        players.OnDisconnected(brokenConnection);
        players.AddSignedInClient(brokenConnection, mimi, "");           // completes late, because the database is slow
        Assert.False(players.IsConnected("mimi"));
        players.AddSignedInClient(nextConnection, mimi, "");
        players.OnDisconnected(nextConnection);
        // One entry for two ended connections: the broken one neither raised the event for this
        // account a second time nor kept it from being raised when the next connection closed.
        Assert.Equal(["mimi"], disconnectedPlayers);
    }

    /// <summary>
    /// In the database, callers over their quota wait for other callers. The other callers must never wait for them.
    /// </summary>
    [PostgresFact]                                          // SQLite stores all changes one after the other
    public async Task Presence_updates_dont_wait_for_callers_over_their_quota()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        var players = new ConnectedPlayers(new());
        var quotas = new QuotaTracker(TimeProvider.System);
        var endSignal = new TaskCompletionSource();
        // The silo and Presences get the same ConnectedPlayers instance, so both see the same
        // connections.
        await using var silo = new Silo(database, 0, NullLoggerFactory.Instance,
            services => services.AddSingleton(players));
        var presences = new Presences(database, silo, players, TimeProvider.System);
        await silo.Join();
        int startedTransactions = 0;
        var longTransactions = Enumerable.Range(0, PostgresDatabase.MaxOverQuotaChanges)
            .Select(_ => RunAsCaller("greedy", debt: 100, RunLongTransaction)).ToArray();
        // The long transactions must hold their places before the greedy updates start. Otherwise
        // one of those updates could slip in and finish, and the check that none has completed
        // would fail.
        await Wait.Until(() => Volatile.Read(ref startedTransactions) == longTransactions.Length);
        // Twenty different accounts, none of which runs a long transaction itself. They have to
        // wait because callers over their quota share a common number of places.
        var greedyUpdates = Enumerable.Range(0, 20).Select(i => UpdatePresence($"greedy{i}", debt: 100)).ToArray();
        // The end signal is set after this line, so the modest updates can complete only if they
        // don't wait for the long transactions.
        await Task.WhenAll(Enumerable.Range(0, 50).Select(i => UpdatePresence($"modest{i}", debt: 0)));
        Assert.DoesNotContain(greedyUpdates, static update => update.IsCompleted);
        endSignal.SetResult();
        await Task.WhenAll([.. longTransactions, .. greedyUpdates]);

        Task RunLongTransaction() => database.RunTransaction(async _ =>
        {
            Interlocked.Increment(ref startedTransactions);
            await endSignal.Task;
            return true;
        });

        Task UpdatePresence(string accountId, int debt) =>
            RunAsCaller(accountId, debt, () => presences.Set(accountId, new(Online: true)));

        // A debt of 100 charges 100 seconds of writing to the account, and a debt of 0 leaves it
        // within its quota. The caller is made current right before the action, because the action
        // has no parameter that would tell the database who is calling.
        async Task RunAsCaller(string accountId, int debt, Func<Task> action)
        {
            var caller = new CallerContext(quotas, accountId, "home of " + accountId);
            for (int i = 0; i < debt; i++) caller.Charge(Limits.WriteMilliseconds, TimeSpan.FromSeconds(1));
            caller.MakeCurrent();
            await action();
        }
    }

    /// <summary>
    /// The server that the player leaves publishes the change only once, and the friend's server may miss it. The test
    /// needs two servers.
    /// </summary>
    [PostgresFact]
    public async Task Player_who_leaves_during_a_database_outage_goes_offline_on_all_servers()
    {
        await using var servers = await ServerProcesses.Start();
        await using var mimi = servers.All[0].Connect();
        var user = await mimi.SignIn(DeviceKey.Create(), isNew: true);
        // Whether a notice gets lost is a matter of timing, so there are three rounds, each with a
        // new account that has no state from the round before.
        for (int i = 0; i < 3; i++)
        {
            var tom = servers.All[1].Connect();
            var friend = await tom.SignIn(DeviceKey.Create(), isNew: true);
            await tom.Request(new SetPresence(true));
            // Without this wait, the check for offline below could succeed before the player has
            // ever appeared online.
            await Wait.Until(IsOnline);
            // The connections break just before the player leaves, so the server has to record and
            // publish the departure while its database access is disturbed.
            await servers.BreakDatabaseConnections();
            await tom.DisposeAsync();
            await Wait.Until(async () => !await IsOnline());

            async Task<bool> IsOnline() => (await mimi.Request(new FindPlayers(Id: friend.Id))).Single().Online;
        }
    }

    [Fact, Trait("Long", "")]
    public async Task Player_goes_offline_after_their_server_was_killed()
    {
        await using var servers = await ServerProcesses.Start();
        var tom = servers.All[0].Connect();
        var friend = await tom.SignIn(DeviceKey.Create(), isNew: true);
        await tom.Request(new SetPresence(true));
        // The servers end while the player is still connected, so none of them is left to record
        // the departure when the connection is disposed in the next line.
        foreach (var server in servers.All) server.Dispose();
        await tom.DisposeAsync();

        await servers.All[0].Start();
        await using var mimi = servers.All[0].Connect();
        await mimi.SignIn(DeviceKey.Create(), isNew: true);
        await mimi.Request(new SetPresence(true));
        // The restarted server has never had a connection from this player, and must still stop
        // reporting the online state that was set before.
        await Wait.Until(async () => !(await mimi.Request(new FindPlayers(Id: friend.Id))).Single().Online);
    }

    [Fact]
    public async Task Presence_reaches_all_devices_and_survives_sign_out_on_one_of_them()
    {
        await using var servers = await ServerProcesses.Start();
        await using var mimi = servers.All[0].Connect();
        await using var phone = servers.All[0].Connect();
        await using var computer = servers.All[^1].Connect();
        var user = await mimi.SignIn(DeviceKey.Create(), isNew: true);
        // The key is kept in a variable because two devices sign in with it: the computer creates
        // the account, and the phone then enters the same one.
        using var key = DeviceKey.Create();
        var tom = await computer.SignIn(key, isNew: true);
        await phone.SignIn(key);
        await computer.Befriend(mimi);
        foreach (var device in (Connection[])[mimi, computer, phone]) await device.Request(new SetPresence(true));
        // ToArray makes both subscriptions happen now. Select is lazy, so without it they would
        // start in WhenAll, after the request, and could miss the notice.
        var received = new[] { computer, phone }.Select(device => WaitForKey(device, "status")).ToArray();
        await mimi.Request(new SetPresence(Keys: new() { ["status"] = "plays" }));
        await Task.WhenAll(received);

        var invitation = WaitForKey(computer, "inviteable");
        // The phone reports itself offline and signs out, but the computer still has the account
        // online, so friends must see no change.
        await phone.Request(new SetPresence(false));
        await phone.SignOut();
        await Task.Delay(500);                 // real time: no event says when the server has noticed the disconnection
        await Wait.Until(IsTomOnline);
        await mimi.Request(new SetPresence(Keys: new() { ["inviteable"] = $"room/{tom.Id}/0" }));
        await invitation;
        // The last device leaves, and now the account must go offline.
        await computer.Request(new SetPresence(false));
        await computer.SignOut();
        await Wait.Until(async () => !await IsTomOnline());

        async Task<bool> IsTomOnline() => (await mimi.Request(new ListFriends(0, 10))).Single().Online;

        // The returned task ends at the first notice that contains the key. Later notices may
        // contain it again, hence TrySetResult, since SetResult would throw the second time.
        // RichPresence may be null, which counts as not containing the key.
        static Task WaitForKey(Connection device, string presenceKey)
        {
            var received = new TaskCompletionSource();
            device.Subscribe<FriendNotification>(notice =>
            {
                if (notice.Friend.RichPresence?.ContainsKey(presenceKey) == true) received.TrySetResult();
            });
            return Wait.For(received.Task, $"{presenceKey} is received");
        }
    }

    [Fact]
    public async Task Friend_stays_online_while_moving_between_servers()
    {
        await using var servers = await ServerProcesses.Start();
        var nearServer = servers.All[^1];
        var farServer = servers.All[0];
        await using var mimi = nearServer.Connect();
        await using var tom = nearServer.Connect();
        var user = await mimi.SignIn(DeviceKey.Create(), isNew: true);
        using var key = DeviceKey.Create();
        var firstConnection = farServer.Connect();
        var friend = await firstConnection.SignIn(key, isNew: true);
        await firstConnection.Befriend(mimi);
        await mimi.Request(new SetPresence(true));
        var receivedEvents = new List<FriendEvent>();
        // Other events, such as a changed status, are left out, because the test compares the
        // complete list of events.
        mimi.Subscribe<FriendNotification>(notice =>
        {
            if (notice.Event is FriendEvent.Online or FriendEvent.Offline) receivedEvents.Add(notice.Event);
        });

        await firstConnection.Request(new SetPresence(true));
        await WaitForStatus(true);
        // The player continues over another connection, so the end of the old one changes nothing.
        await tom.SignIn(key);
        await tom.Request(new SetPresence(true));
        await firstConnection.DisposeAsync();
        await Task.Delay(500);                 // real time: no event says when the server has noticed the disconnection
        // A single event shows that neither the second sign-in nor the end of the first connection
        // was announced to the friend.
        Assert.Equal([FriendEvent.Online], receivedEvents);

        // With one server, ending it would also cut off the watching client, so the player just
        // disconnects. With several, the player moves to the far server, which then ends while
        // that connection is still open, and the near server has to find out by itself.
        if (nearServer == farServer) await tom.DisposeAsync();
        else
        {
            await using var lastConnection = farServer.Connect();
            await lastConnection.SignIn(key);
            await lastConnection.Request(new SetPresence(true, new() { ["status"] = "there" }));
            // Wait until Mimi's server has the new status, too.
            await Wait.Until(async () => (await GetFriend()).RichPresence!.ContainsKey("status"));
            await tom.DisposeAsync();
            farServer.Dispose();
        }
        await WaitForStatus(false);
        Assert.Equal([FriendEvent.Online, FriendEvent.Offline], receivedEvents);

        async Task<FriendRecord> GetFriend() => (await mimi.Request(new ListFriends(0, 10))).Single();

        // The friend list and the notices reach the client in different ways, so the wait ends
        // when both agree. The count is checked first because an empty list has no last element.
        Task WaitForStatus(bool isOnline)
        {
            var expectedEvent = isOnline ? FriendEvent.Online : FriendEvent.Offline;
            return Wait.Until(async () =>
            {
                var friend = await GetFriend();
                return friend.Online == isOnline && receivedEvents.Count > 0 && receivedEvents[^1] == expectedEvent;
            }, description: $"online: {isOnline}");
        }
    }
}
