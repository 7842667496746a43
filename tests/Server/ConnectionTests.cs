/*
 * Runs real Connection clients against a TestServer and checks how they fail over, repeat
 * requests, resume sessions and sign in. Faults come from two places: an Interceptor around the
 * client's send delays, counts or loses messages, and a TcpListener acts as a proxy whose CopyData
 * loops go silent or aren't started. Tests about stored sessions and responses change the rows
 * with SQL and then restart the server, so that clients meet the changed state. Signals and
 * counters, often polled with Wait.Until, tell a test when the other side has got far enough.
 */
using System.Collections.Concurrent;
using System.Net;
using System.Net.Sockets;

namespace Velmora.Server.Tests;

public sealed class ConnectionTests
{
    [Fact]
    public async Task Clients_spread_over_known_servers_and_stay_on_one_that_responds()
    {
        await using var server = await TestServer.Start();
        // The second address reaches the same port under the name localhost, so one running server
        // looks like two to the client.
        Uri[] addresses = [server.Address, new($"http://localhost:{server.Address.Port}")];
        var startAddresses =
            await Task.WhenAll(Enumerable.Range(0, 40).Select(_ => new Connection(addresses).GetAddress()));
        // If the clients choose evenly at random, 40 equal choices have a chance of 2 / 2^40,
        // about one in 550 billion, so luck practically can't break this.
        Assert.Equal(2, startAddresses.Distinct().Count());

        // The failover time of 50 ms runs out long before the delayed request is sent, while the
        // unlimited probe time keeps a slow probe from counting as a failure.
        await using var mimi = new Connection(addresses)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            FailoverTimeout = TimeSpan.FromMilliseconds(50), ProbeTimeout = Timeout.InfiniteTimeSpan,
            Interceptor = async (envelope, send) =>
            {
                if (envelope.Name == nameof(FindPlayers))
                    await Task.Delay(500);        // real time: this request takes ten times the timeout
                return await send();
            }
        };
        await mimi.SignIn(DeviceKey.Create(), isNew: true);
        var firstAddress = await mimi.GetAddress();
        bool hasReconnected = false;
        mimi.Reconnected += () => hasReconnected = true;
        await mimi.Request(new FindPlayers("nobody"));
        Assert.Equal(firstAddress, await mimi.GetAddress());
        Assert.False(hasReconnected);
    }

    [Fact]
    public async Task Lost_or_duplicated_requests_take_effect_once()
    {
        await using var server = await TestServer.Start();
        // Numbers the attempts, repetitions included, because the interceptor surrounds the
        // sending and not the whole request. Attempts may overlap, so the increment is atomic.
        int sentCount = 0;
        await using var mimi = new Connection(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout, FailoverTimeout = TimeSpan.FromMilliseconds(50),
            Interceptor = (_, send) => UnreliableNetwork.Send(Interlocked.Increment(ref sentCount), oneIn: 2, send)
        };
        await mimi.SignIn(DeviceKey.Create(), isNew: true);
        for (int i = 0; i < 20; i++)
            await mimi.Request(new BuyInTestShop(Products.Store[0].Key));
        // Fewer than 20 would mean that a lost purchase was given up, more than 20 that a repeated
        // one was carried out again.
        Assert.Equal(20, (await mimi.Request(new ListUndeliveredPurchases())).Length);
    }

    /// <summary>
    /// When a laptop changes its network, nobody closes the old connection, and the system keeps retrying on it for a
    /// long time.
    /// </summary>
    [Fact]
    public async Task Client_replaces_a_dead_connection_within_seconds()
    {
        const int MaxSeconds = 20;
        await using var server = await TestServer.Start();
        using var proxy = new TcpListener(IPAddress.Loopback, 0);
        proxy.Start();
        // Holds one signal for each connection through the proxy, so a higher count also tells the
        // test that the client has opened another connection.
        var cuts = new ConcurrentQueue<TaskCompletionSource>();
        _ = SendResponses();
        await using var player = new Connection(new Uri($"http://{proxy.LocalEndpoint}"))
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout
        };
        await player.SignIn(DeviceKey.Create(), isNew: true);
        // The test measures time by the heartbeats that the server sends every second over a good connection. On a slow
        // machine, these seconds are longer as well.
        int seconds = 0;
        await using var healthyConnection = new Connection(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            ReceivesHeartbeats = () => Interlocked.Increment(ref seconds) > 0
        };
        await healthyConnection.SignIn(DeviceKey.Create(), isNew: true);
        int lastCount = cuts.Count;
        // Set back right before the cut, because the heartbeats received until now would count
        // towards the limit.
        seconds = 0;
        // A completed cut makes both copy loops drop their data while the sockets stay open, so
        // the player gets no error and has to notice the silence. The loop runs over a snapshot of
        // the queue, so a connection opened later isn't cut.
        foreach (var cut in cuts) cut.SetResult();
        await Wait.Until(() => cuts.Count > lastCount);
        Assert.InRange(seconds, 0, MaxSeconds);
        Assert.NotNull(await player.Request(new AskRegions()));

        async Task SendResponses()
        {
            while (true)
            {
                var playerEnd = await proxy.AcceptTcpClientAsync();
                var serverEnd = new TcpClient();
                var cut = new TaskCompletionSource();
                await serverEnd.ConnectAsync(IPAddress.Loopback, server.Address.Port);
                cuts.Enqueue(cut);
                _ = CopyData(playerEnd.GetStream(), serverEnd.GetStream(), cut.Task);
                _ = CopyData(serverEnd.GetStream(), playerEnd.GetStream(), cut.Task);
            }
        }
    }

    /// <summary>
    /// Forwards bytes in one direction until the sender closes its end and the read returns 0.
    /// After the cut it goes on reading but drops the data, so the sender can still write and sees
    /// no closed connection.
    /// </summary>
    static async Task CopyData(NetworkStream from, NetworkStream to, Task cut)
    {
        var bytes = new byte[4096];
        while (await from.ReadAsync(bytes) is > 0 and var count)
            if (!cut.IsCompleted) await to.WriteAsync(bytes.AsMemory(0, count));
    }

    /// <summary>
    /// The proxy answers only one of every two connections. If <paramref name="isFirstAlive"/> is true, it answers the
    /// first one after the client has opened the second.
    /// </summary>
    [Theory, InlineData(2, true), InlineData(2, false), InlineData(1, false)]
    public async Task Client_waits_for_a_slow_server_and_replaces_a_dead_one(int serverCount, bool isFirstAlive)
    {
        await using var server = await TestServer.Start();
        using var proxy = new TcpListener(IPAddress.Loopback, 0);
        proxy.Start();
        _ = AcceptConnections();
        var address = new Uri($"http://{proxy.LocalEndpoint}");
        // With two servers, the list holds the proxy's address twice. With one, the client has to
        // open its second connection to the same address that didn't answer.
        await using var player = new Connection([.. Enumerable.Repeat(address, serverCount)])
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout
        };
        Assert.NotEmpty(await player.Request(new AskRegions()));

        async Task AcceptConnections()
        {
            // Dead connections must stay open, so the garbage collector mustn't find them.
            for (var connections = new List<TcpClient>(); ;)
            {
                connections.Add(await proxy.AcceptTcpClientAsync());
                // Completes only when the client opens another connection. Until then nothing is
                // forwarded, so a client that just kept waiting would get no answer.
                connections.Add(await proxy.AcceptTcpClientAsync());
                // Of the last two connections, ^2 was accepted first and ^1 second. What the
                // client has already sent waits in the socket's buffer and is forwarded when the
                // copying begins.
                var playerStream = connections[isFirstAlive ? ^2 : ^1].GetStream();
                var serverEnd = new TcpClient();
                await serverEnd.ConnectAsync(IPAddress.Loopback, server.Address.Port);
                _ = CopyData(playerStream, serverEnd.GetStream(), cut: new TaskCompletionSource().Task);
                _ = CopyData(serverEnd.GetStream(), playerStream, cut: new TaskCompletionSource().Task);
            }
        }
    }

    [Fact]
    public async Task Long_series_of_searches_doesnt_delay_a_purchase()
    {
        await using var server = await TestServer.Start();
        var purchaseSignal = new TaskCompletionSource();
        await using var mimi = new Connection(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            Interceptor = async (envelope, send) =>
            {
                // Searches are held back until the purchase has its response. If they took up what
                // the purchase needs, it couldn't finish, because the signal is set only after it.
                if (envelope.Name == nameof(GetPlayersRows)) await purchaseSignal.Task;
                return await send();
            }
        };
        await mimi.SignIn(DeviceKey.Create(), isNew: true);
        // ToArray starts the 100 requests now. A lazy query would start them only in WhenAll,
        // after the purchase, and the test would show nothing.
        var searches = Enumerable.Range(0, 100).Select(i =>
            mimi.Request(new GetPlayersRows(PlayerSettings.Class, $"{i}"))).ToArray();
        await mimi.Request(new BuyInTestShop(Products.Store[0].Key));
        purchaseSignal.SetResult();
        await Task.WhenAll(searches);
    }

    [Fact]
    public async Task Change_is_repeated_until_its_outcome_is_known()
    {
        await using var server = await TestServer.Start();
        bool isSilent = false;
        int requestCount = 0;
        await using var mimi = new Connection(server.Address)
        {
            RequestTimeout = TimeSpan.FromSeconds(4),
            Interceptor = async (envelope, send) =>
            {
                if (envelope.Name == nameof(BuyInTestShop)) Interlocked.Increment(ref requestCount);
                var response = await send();
                // By now the server has answered, so the purchase has taken effect and only the
                // client doesn't know. A repetition must then be answered but not carried out
                // again.
                return isSilent ? throw new IOException("the response is lost") : response;
            }
        };
        await Wait.Until(async () =>                // a busy server may need longer than the timeout
        {
            try { await mimi.SignIn(DeviceKey.Create(), isNew: true); }
            catch (CloudException exception) when (exception.Code == CloudError.NoResponse) { }
            return mimi.SignedIn != null;
        });
        isSilent = true;
        var purchase = mimi.Request(new BuyInTestShop(Products.Store[0].Key));
        // The mail query begins after the purchase, so when it is given up, the purchase has been
        // open even longer. Reading can be given up because it changes nothing.
        await mimi.AssertRefused(CloudError.NoResponse, new ListMail(IsNew: false));
        int earlierCount = Volatile.Read(ref requestCount);
        await Wait.Until(() => Volatile.Read(ref requestCount) > earlierCount + 1);
        Assert.False(purchase.IsCompleted);
        isSilent = false;
        Assert.NotEmpty(await purchase);
        int[] receipts = await server.Sql<int>($"select count(*) from record where class = '{Receipt.Class}'");
        // The count is the query's only row. One receipt after several attempts shows that the
        // purchase was carried out once.
        Assert.Equal([1], receipts);

        await server.Stop();
        // The first request makes the client notice that the connection is dead. Before that, it might send the
        // purchase.
        await Assert.ThrowsAsync<CloudException>(() => mimi.Request(new ListMail(IsNew: false)));
        // This purchase hasn't reached a server, so its outcome is known and the client may give
        // it up, unlike the one above.
        await mimi.AssertRefused(CloudError.NoResponse, new BuyInTestShop(Products.Store[0].Key));
    }

    [Fact]
    public async Task Session_survives_a_restart_and_ends_at_sign_out()
    {
        await using var server = await TestServer.Start();
        var connection = server.Connect();
        using var key = DeviceKey.Create();
        await Assert.ThrowsAsync<CloudException>(() => connection.SignIn(key));
        var user = await connection.SignIn(key, isNew: true);
        await server.Restart();
        // No SignIn precedes this request, so the client has to take up its session with the
        // restarted server by itself.
        Assert.Empty(await connection.Request(new ListMail(IsNew: false)));
        // Read before SignOut, so that the attempt to resume it can prove that the server has
        // ended the session, and not only the client.
        string session = connection.SignedIn!.Session;
        await connection.SignOut();
        await connection.AssertRefused(CloudError.NotSignedIn, new ListMail(IsNew: false));
        await Assert.ThrowsAsync<CloudException>(() => connection.Request(new ResumeSession(session)));
        Assert.Equal(user, await connection.SignIn(key));
    }

    [Fact]
    public async Task Players_stay_signed_in_when_the_database_fails_briefly()
    {
        await using var server = await TestServer.Start();
        int tries = 0;
        Connection Enter() => new(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            Interceptor = (_, send) =>
            {
                Interlocked.Increment(ref tries);
                return send();
            }
        };
        await using var mimi = Enter();
        await using var tom = Enter();
        Connection[] players = [mimi, tom];
        foreach (var player in players) await player.SignIn(DeviceKey.Create(), isNew: true);
        // From now on only one session can be resumed: the database refuses the others.
        long now = DateTimeOffset.UtcNow.ToUnixTimeMilliseconds();
        // Existing rows are too old for the partial index, so creating it succeeds. Its rows have
        // the same class, so there is room for only one: the first session that is updated takes
        // it, and updating the second violates the index.
        await server.Sql<int>(
            $"create unique index trouble on record (class) where class = '_Session' and updated > {now}");
        await server.Restart();
        var requests = players.Select(p => p.Request(new ListMail(IsNew: false))).ToArray();
        await Task.WhenAny(requests);
        int earlierTries = tries;
        await Wait.Until(() => tries > earlierTries + 1);                 // the other client keeps trying
        _ = Assert.Single(requests, a => a.IsCompletedSuccessfully);
        await server.Sql<int>("drop index trouble");
        await Task.WhenAll(requests);
    }

    [Fact]
    public async Task Device_signs_in_again_when_its_session_has_expired()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        // Without its row the session can't be resumed after the restart, so only the device key
        // can lead the client back to the same user.
        await server.Sql<int>("delete from record where class = '_Session' returning 1");
        await server.Restart();
        await mimi.Request(new BuyInTestShop(Products.Store[0].Key));
        Assert.Equal(user, mimi.SignedIn!.User);
        Assert.Single(await mimi.Request(new ListUndeliveredPurchases()));
    }

    [Fact]
    public async Task Old_sessions_and_responses_are_deleted_at_the_next_start()
    {
        await using var server = await TestServer.Start();
        for (int i = 0; i < 2; i++)
        {
            await using var connection = (await server.Enter()).Connection;
            await connection.Request(new BuyInTestShop(Products.Store[0].Key));
        }
        // Ages one of the two sessions. 30 * 86400000 is 2,592,000,000 milliseconds, more than a
        // 32-bit integer holds, so the cast to bigint keeps PostgreSQL from failing with an
        // overflow.
        await server.Sql<int>("""
            update record set updated = updated - 30 * cast(86400000 as bigint)
            where class = '_Session' and id = (select min(id) from record where class = '_Session') returning 1
            """);
        // Responses to payments are kept for 30 days, and for two weeks longer after a start.
        await server.Sql<int>("""
            update answer set at = at - 44 * cast(86400000 as bigint)
            where account = (select min(account) from answer) returning 1
            """);
        await server.Restart();
        // Of two sessions and two responses, one each is aged, so two rows remain. The wait also
        // accepts fewer, and the next line then fails if too much was deleted.
        await Wait.Until(async () => await CountRows() <= 2);
        Assert.Equal(2, await CountRows());

        async Task<long> CountRows()
        {
            long[] rows = await server.Sql<long>("""
                select (select count(*) from record where class = '_Session') + (select count(*) from answer)
                """);
            return rows.Single();
        }
    }

    [Fact]
    public async Task Sign_in_signature_is_valid_once_and_only_for_the_called_address()
    {
        await using var server = await TestServer.Start();
        var connection = server.Connect();
        using var key = DeviceKey.Create();
        string challenge = await connection.Request(new GetChallenge());
        // The signature covers the address too, so this one is made for the right challenge but
        // doesn't fit this server.
        byte[] otherSignature = key.Sign(challenge, new("http://friend:1"));
        byte[] serverSignature = key.Sign(challenge, server.Address);
        await Assert.ThrowsAsync<CloudException>(() =>
            connection.Request(new SignInWithKey(key.PublicKey, otherSignature, true)));
        // This signature fits the server, but the refused attempt before it has already used up
        // the challenge.
        await Assert.ThrowsAsync<CloudException>(() =>
            connection.Request(new SignInWithKey(key.PublicKey, serverSignature, true)));
        await Assert.ThrowsAsync<CloudException>(() => connection.Request(new SignInWithKey([1, 2], [], true)));
    }

    [Fact]
    public async Task Repeated_challenge_request_leaves_the_first_challenge_valid()
    {
        await using var server = await TestServer.Start();
        var connection = server.Connect();
        using var key = DeviceKey.Create();
        string challenge = await connection.Request(new GetChallenge());
        // A client that missed the first response asks again, and may then sign the challenge from
        // either response.
        await connection.Request(new GetChallenge());
        await connection.Request(new SignInWithKey(key.PublicKey, key.Sign(challenge, server.Address), true));
        Assert.NotEqual(challenge, await connection.Request(new GetChallenge()));
        var repeated = new SignInWithKey(key.PublicKey, key.Sign(challenge, server.Address), true);
        var exception = await Assert.ThrowsAsync<CloudException>(() => connection.Request(repeated));
        Assert.Equal(CloudError.StaleChallenge, exception.Code);           // the client then signs the new challenge
    }

    [Fact]
    public async Task Platform_user_has_the_same_account_on_every_device()
    {
        await using var server = await TestServer.Start();
        var users = new List<User>();
        foreach (var name in (string[])["咪咪", "咪咪", "Tom"])
        {
            var device = server.Connect();
            // A new key for each device, so that only the openid can connect the two devices of
            // 咪咪. After this sign-in, the key alone leads to the same user.
            using var key = DeviceKey.Create();
            var user = (await device.SignIn(key, "tap", new() { ["openid"] = name })).User;
            users.Add(user);
            Assert.Equal(user, await device.SignIn(key));
        }
        Assert.Equal(users[0], users[1]);
        Assert.False(users[1].IsAnonymous);
        Assert.NotEqual(users[0].Id, users[2].Id);
    }
}
