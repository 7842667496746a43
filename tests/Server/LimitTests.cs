/*
 * Checks the limits on size, rate, number and waiting order, and that one caller's excess doesn't
 * shut out the others. Some tests call a limiter or queue directly, others send requests to a
 * TestServer, and many use a Clock that stands still until the test advances it, so that used
 * quotas don't recover meanwhile. A refusal arrives as a CloudException, so typical tests repeat a
 * request until one is thrown and compare the count with the value in Limits. The usual pattern is
 * a greedy crowd first, and then an ordinary player who must still be served.
 */
using System.Buffers;
using System.IO.Pipelines;
using System.Net;
using System.Text;
using System.Text.Json;
using Microsoft.AspNetCore.Connections;
using Microsoft.Extensions.Logging.Abstractions;
using Velmora.Tools;

namespace Velmora.Server.Tests;

/// <summary>Limits that keep the server available to all players, whatever one of them requests.</summary>
public sealed class LimitTests
{
    /// <summary>
    /// The values stay JsonElements, which keep the text of a number as it was written. So a number
    /// that no C# type could hold still reaches the server.
    /// </summary>
    static Dictionary<string, JsonElement> ParseFields(string json) =>
        JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(json)!;

    [Fact]
    public async Task Server_refuses_requests_that_would_harm_others()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        static SaveSettings CreateRequest(string json) => new(PlayerSettings.Class, ParseFields(json));
        await mimi.AssertRefused(CloudError.TooLarge, CreateRequest($$"""{"text":"{{new string('a', 100_000)}}"}"""));
        foreach (string invalidValue in (string[])["[1,1e131071]", "1e-16000", "1e300", "\"\\u0000\""])
            await mimi.AssertRefused(CloudError.BadRequest, CreateRequest($$"""{"value":{{invalidValue}}}"""));
        // These are the extremes that must pass: negative zero, the smallest and the largest
        // float, the largest long, and characters outside the Latin alphabet.
        await mimi.Request(CreateRequest("""{"value":[0,-0.0,1e-45,3.4028235E+38,9223372036854775807,"猫🐈"]}"""));

        foreach (string name in (string[])["", " ", "a\nb", new('a', 19), "\u3164", "Mimi\u200B", "\u202Eimim",
            "e\u0301\u0301\u0301", " mimi", "…", "Shit",
            "Mіmi", "猫сара", "сара 1", "Ｍimi", "\uD835\uDC0Cimi", "\u1D0Dimi", "ti\u0261er",
            .. "\uFE0F\uFE00\u034F\u17B4\u17B5\uFFFC\u180B\u2028".Select(static hidden => "Mimi" + hidden),
            "Mimi\uDB40\uDD00"])
            await mimi.AssertRefused(CloudError.BadRequest, new Rename(name, 0));
        await mimi.Request(new LoadPlayer());
        // Nine free changes are more than the five names below need.
        await server.ChangeRow(user.Id, (Account account) => account.freeChangeNameCount = 9);
        // Joiners and variation selectors are allowed here because they belong to an emoji, while
        // after plain letters they were refused above. The last name is the original one, since
        // the user is compared with its first state at the end.
        foreach (string name in (string[])["Señor Çat", "猫🐈\u200D⬛", "猫❤\uFE0F", "DJ Саша", user.Nickname])
            await mimi.Request(new Rename(name, 0));
        await mimi.AssertRefused(CloudError.TooLarge, new SetAvatar(new('a', 1000)));
        await mimi.AssertRefused(CloudError.TooLarge,
            new SaveSettings(Account.Class, new Fields { ["userAvatar"] = new string('a', 20_000) }));
        await mimi.AssertRefused(CloudError.TooLarge, new SetPresence(true, new() { ["status"] = new('a', 1000) }));
        await mimi.AssertRefused(CloudError.NotFound, new JoinChatRoom("no such room"));
        await mimi.AssertRefused(CloudError.NotFound, new CreateConversation("nobody"));
        await mimi.AssertRefused(CloudError.BadRequest, new GetPlayersRows(MatchHistoryEntry.Class, user.Id, "tom"));
        // The array has one element too many, and its elements are null. The expected error is
        // TooLarge, so the length counts before the content.
        await mimi.AssertRefused(CloudError.TooLarge,
            new GetPlayersRows(PlayerRank.Class, new string[GetPlayersRows.MaxPlayers + 1]));
        // The typed request can't express a number or a boolean in place of the names, so the body
        // is written by hand and sent as a raw message.
        foreach (string players in (string[])["7", "null", "[\"a\",null]", "[\"a\",false]"])
        {
            var body = JsonDocument.Parse($$"""{"Class":"QualifyingForm","Players":{{players}}}""").RootElement;
            var exception = await Assert.ThrowsAsync<CloudException>(() =>
                mimi.Send(new(user.Id, nameof(GetPlayersRows), Guid.NewGuid(), body, 0, 0, "")));
            Assert.Equal(CloudError.BadRequest, exception.Code);
        }
        var updatedUser = await mimi.Request(new SetAvatar(""));
        // The user is the same as after sign-in, so none of the refused requests has left a trace
        // in it.
        Assert.Equal(user, updatedUser);
    }

    [Fact]
    public void README_lists_the_current_limits()
    {
        const string startMark = "<!-- limits -->\n", endMark = "\n<!-- end -->", Renew = "VELMORA_RENEW";
        string file = Path.Combine(Sim.DataFolder.Find(), "..", "server", "README.md");
        // The marks contain \n, so a file with Windows line endings must be converted before they
        // can be found.
        string text = File.ReadAllText(file).ReplaceLineEndings("\n");
        int start = text.IndexOf(startMark) + startMark.Length, end = text.IndexOf(endMark);
        // The text before and after the marks is kept, and just the table between them is
        // replaced.
        string expectedText = text[..start] + Limits.FormatTable() + text[end..];
        // With the variable set, the test writes the file and compares nothing. Otherwise it
        // leaves the file alone and fails if the table is out of date.
        if (Environment.GetEnvironmentVariable(Renew) != null) File.WriteAllText(file, expectedText);
        else Assert.True(text == expectedText,
            $"The table in server/README.md differs from Limits.cs. Run this test with {Renew}=1 to update it.");
    }

    /// <summary>
    /// Parts and Part.Long lack a MaxSize, and each must be reported when its type is registered.
    /// Short has one, so it isn't the cause of the error.
    /// </summary>
    sealed record UnlimitedRequest([MaxSize(5)] string Short, UnlimitedRequest.Part[] Parts)
    {
        public sealed record Part(string Long);
    }

    /// <summary>
    /// Each string and collection has a limit here. For the dictionary, MaxSize limits the number
    /// of entries, and Each limits the size of a value.
    /// </summary>
    sealed record LimitedRequest([MaxSize(5)] string Short, [MaxSize(2)] LimitedRequest.Part[] Parts,
        [MaxSize(3, Each = 10)] Dictionary<string, int>? Counts = null)
    {
        public sealed record Part([MaxSize(3)] string? Word);
    }

    [Fact]
    public void Request_types_must_declare_their_maximum_sizes()
    {
        AssertUndeclared("UnlimitedRequest.Parts", typeof(UnlimitedRequest));
        AssertUndeclared("Part.Long", typeof(UnlimitedRequest.Part));
        // Everything is exactly at its limit: 5 characters, 2 parts, 3 characters in a word, and a
        // value of -10 with Each = 10. A null word is accepted, while a null part is a bad request
        // in the next line.
        SizeValidator.Check(new LimitedRequest("12345", [new("123"), new(null)], new() { ["a"] = -10 }));
        AssertInvalid(CloudError.BadRequest, new("", [null!]));
        AssertInvalid(CloudError.TooLarge, new("123456", []));
        AssertInvalid(CloudError.TooLarge, new("", [new(""), new(""), new("")]));
        AssertInvalid(CloudError.TooLarge, new("", [new("1234")]));
        // The sign doesn't matter: -11 is too large for Each = 10, just as 11 would be.
        AssertInvalid(CloudError.TooLarge, new("", [], new() { ["a"] = -11 }));

        static void AssertUndeclared(string field, Type request)
        {
            // The mistake must show up at registration, before a request of this type has arrived,
            // and the message must name the field.
            var exception = Assert.Throws<InvalidOperationException>(() => SizeValidator.Register(request));
            Assert.Contains(field, exception.Message);
        }

        static void AssertInvalid(int code, LimitedRequest request)
        {
            var exception = Assert.Throws<CloudException>(() => SizeValidator.Check(request));
            Assert.Equal(code, exception.Code);
        }
    }

    /// <summary>
    /// A crowd at one IP address tries access codes, with every request that reveals whether a room exists.
    /// </summary>
    [Theory, InlineData(JoinMethod.Join), InlineData(JoinMethod.Rejoin), InlineData(JoinMethod.Create),
        InlineData(JoinMethod.JoinOrCreate)]
    public async Task Private_room_keys_cannot_be_guessed(JoinMethod method)
    {
        await using var server = await TestServer.Start(new Clock());
        var crowd = await Task.WhenAll(Enumerable.Range(0, 10).Select(_ => server.Enter()));
        int attempts = 0;
        // The accounts take turns, so attempt 23 is sent by the account with index 3. The counter
        // also serves as the number of the request, so no two attempts have the same.
        Task<RoomState> JoinRoom(JoinMethod method, string room)
        {
            var (connection, _) = crowd[attempts % crowd.Length];
            attempts++;
            var client = new RoomClientIdentity("eu", "", connection.Id, 1);
            return connection.Request(new JoinRoom(client, attempts, method, room, Options: new(10)));
        }
        var rejection = await Assert.ThrowsAsync<CloudException>(async () =>
        {
            // A wrong code is expected to fail with GameDoesNotExist, and the loop goes on.
            // Methods that create a missing room succeed instead, and count as attempts as well.
            // The bound of 200 ends the loop if the limit never applies, and then the assertion
            // fails.
            while (attempts < 200)
                try { await JoinRoom(method, RoomProperties.GetNameForCode($"{attempts:D6}")); }
                catch (CloudException exception) when ((JoinFailure)exception.Code is JoinFailure.GameDoesNotExist) { }
        });
        Assert.Equal(CloudError.RateLimited, rejection.Code);
        int max = Limits.RoomKeyAttempts.PerAddress!.Value.Burst;
        // The counter is raised before the request is sent, so it includes the refused one. Ten
        // accounts together may make at most five attempts more than the burst of their address.
        Assert.InRange(attempts, max, max + 5);
        // The name isn't made from a code, so the account can still enter this room after the
        // limit for codes has been reached.
        await JoinRoom(JoinMethod.JoinOrCreate, "open to all");
        // Another player at the same IP address, who hasn't tried any codes, can enter a private room, lose the
        // connection and return.
        var (mimi, _) = await server.Enter();
        // The first run creates the room, and the next two rejoin it under a new run number
        // without having left. PlayerTtl keeps the seat for a minute.
        for (int run = 1; run <= 3; run++)
        {
            var client = new RoomClientIdentity("eu", "", mimi.Id, run);
            var joinMethod = run == 1 ? JoinMethod.JoinOrCreate : JoinMethod.Rejoin;
            await mimi.Request(new JoinRoom(client, run, joinMethod, RoomProperties.GetNameForCode("999999"),
                Options: new(10) { PlayerTtl = 60_000 }));
        }
    }

    [Fact]
    public async Task Player_over_the_room_limit_can_still_join_rooms_and_search()
    {
        await using var server = await TestServer.Start(new Clock());
        var (mimi, _) = await server.Enter();
        var client = new RoomClientIdentity("eu", "", mimi.Id, 1);
        int openedRooms = 0;
        Task<RoomState> JoinRoom(JoinMethod method, string room) =>
            mimi.Request(new JoinRoom(client, TestMatchRoom.NextNumber(), method, room,
                Options: new(10) { EmptyRoomTtl = 60_000 }));
        var exception = await Assert.ThrowsAsync<CloudException>(async () =>
        {
            // Only rooms that were really opened are counted, because the refused request throws
            // before the increment.
            for (; openedRooms < 100; openedRooms++) await JoinRoom(JoinMethod.Create, "room" + openedRooms);
        });
        Assert.Equal(CloudError.RateLimited, exception.Code);
        Assert.True(openedRooms >= Limits.NewRooms.PerAccount!.Value.Burst);
        // The number of the method is used as the number of a room that was opened above. IsNew
        // must be false, which shows that the room still exists and the request hasn't opened
        // another.
        foreach (var method in (JoinMethod[])[JoinMethod.Join, JoinMethod.JoinOrCreate])
        {
            var room = await JoinRoom(method, "room" + (int)method);
            Assert.False(room.IsNew);
        }
        // A search needs a room too, and must work although this player may open no more of them.
        await TestTeam.Search(Sim.MatchModeType.AIMatching, mimi);
        await server.FindSearchRoom(mimi);
    }

    [Theory, InlineData("player rejoins"), InlineData("update is rejected")]
    public async Task Storing_a_full_room_counts_towards_the_callers_quota(string scenario)
    {
        const int PlayerCount = 10, Rounds = 25;
        await using var server =
            await TestServer.Start(rateLimitFactor: .001);     // used quota practically doesn't recover
        var crowd = await Task.WhenAll(Enumerable.Range(0, PlayerCount).Select(_ => server.Enter()));
        // The text almost fills the limit for properties, with 100 characters to spare for names
        // and small values.
        var text = new Properties { { "text", new string('r', Properties.MaxCharacters - 100) } };
        // Each player stores such a text about themselves. The room then holds ten of them, so
        // storing it is expensive whoever causes it.
        foreach (var (connection, _) in crowd)
        {
            await JoinRoom(connection, JoinMethod.JoinOrCreate);
            await connection.Request(new UpdateRoom(GetIdentity(connection), "box",
                [new(TestMatchRoom.NextNumber(), text, IsAboutPlayer: true)]));
        }
        var mimi = crowd[0].Connection;
        int completedRounds = 0;
        try
        {
            // A round is either one departure and return, or three updates that are refused for
            // their size.
            for (; completedRounds < Rounds; completedRounds++)
                if (scenario == "player rejoins")
                {
                    await mimi.Request(new LeaveRoom(GetIdentity(mimi), "box", KeepsSeat: true));
                    await JoinRoom(mimi, JoinMethod.Rejoin);
                }
                else for (int i = 0; i < 3; i++) await WriteTooMuch(i);
        }
        catch (Exception exception)
            when (exception is CloudException { Code: CloudError.RateLimited } or Xunit.Sdk.XunitException) { }
        // At least five rounds must be possible, so normal use isn't hampered, and the quota must
        // stop the caller before the last round.
        Assert.InRange(completedRounds, 5, Rounds - 1);

        Task WriteTooMuch(int number)
        {
            // The second update fits, but the third stores the same text under another name.
            // Together they have nearly twice the permitted characters, so the server refuses the
            // message after it has dealt with its first parts.
            RoomUpdate[] updates =
            [
                new(TestMatchRoom.NextNumber(), new() { { "n", number } }),
                new(TestMatchRoom.NextNumber(), text),
                new(TestMatchRoom.NextNumber(), new() { { "more", text.GetText("text") } })
            ];
            return mimi.AssertRefused(CloudError.TooLarge, new UpdateRoom(GetIdentity(mimi), "box", updates));
        }

        static RoomClientIdentity GetIdentity(Connection connection) => new("eu", "", connection.Id, 1);
        Task<RoomState> JoinRoom(Connection connection, JoinMethod method) =>
            connection.Request(new JoinRoom(GetIdentity(connection), TestMatchRoom.NextNumber(), method, "box",
                Options: new(PlayerCount) { PlayerTtl = 60_000 }));
    }

    [Fact]
    public async Task Admission_queue_lets_running_work_continue_before_a_waiting_crowd()
    {
        const int Crowd = 2000;
        var admissionQueue = new AdmissionQueue();
        int completed = 0;
        // Task.Run moves the work to the thread pool, away from the synchronization context of the
        // test. There, the code after Yield queues up with the crowd's work.
        int completedDuringYield = await Task.Run(async () =>
        {
            for (int i = 0; i < Crowd; i++) _ = Enter();
            int completedBeforeYield = completed;
            await Task.Yield();
            return completed - completedBeforeYield;
        });
        await Wait.Until(() => completed == Crowd);
        // While the yielding code waits to continue, at most 500 of the 2000 entrants may be
        // served. If the queue released the whole crowd at once, the running work would come back
        // after most of them.
        Assert.InRange(completedDuringYield, 0, Crowd / 4);

        async Task Enter()
        {
            await admissionQueue.WaitForTurn("address");
            // Each turn costs some processor time, so the order of the work makes a difference.
            Thread.SpinWait(10_000);
            Interlocked.Increment(ref completed);
        }
    }

    [Fact]
    public async Task Admission_queue_skips_clients_that_have_disconnected()
    {
        // One turn an hour, one at once, and a wait of at most two hours. A few waiting clients
        // would fill this queue if the disconnected ones kept their places.
        var admissionQueue = new AdmissionQueue(new(new(1 / Rate.Hour, 1, MaxWait: 2 * Rate.Hour),
            TimeProvider.System));
        // This takes the one turn that is available at once.
        await admissionQueue.WaitForTurn("address");
        for (int i = 0; i < 100; i++)
            // A client that is still connected would wait for an hour.
            await Wait.For(admissionQueue.WaitForTurn("address", new(canceled: true)));
    }

    /// <summary>The number of connections is limited, and each counts before the client has sent anything.</summary>
    [Fact]
    public void Silent_connections_make_room_for_new_ones_from_the_same_address()
    {
        var limiter = new ConnectionLimiter(new(TimeProvider.System));
        // The signal is never set, so each accepted connection stays open during the test.
        var endSignal = new TaskCompletionSource();
        var handler = limiter.TrackConnections(_ => endSignal.Task);
        ObservedConnection Open(string from)
        {
            var connection = new ObservedConnection
            {
                ConnectionId = $"{Guid.NewGuid()}", RemoteEndPoint = new IPEndPoint(IPAddress.Parse(from), 1)
            };
            // The task isn't awaited, as it lasts as long as the connection.
            _ = handler(connection);
            return connection;
        }

        // A household has any number of IPv6 addresses.
        var player = Open("2001:db8:1:100::1");
        // Together with the player, these fill the limit exactly. The fourth group runs from 100
        // to 1ff, so the addresses differ in the last eight bits of a common /56 network and count
        // as one household.
        var silentConnections = Enumerable.Range(0, (int)Limits.AnonymousConnections.PerAddress - 1)
            .Select(i => Open($"2001:db8:1:1{i % 256:x2}::{i + 2:x}")).ToArray();
        // The limiter leaves a callback in the connection's Items, under its own type. Calling it
        // reports the sign-in, and the player then no longer counts as anonymous.
        var onSignedIn = (Action<string?>)player.Items[typeof(ConnectionLimiter)]!;
        onSignedIn("mimi");
        // The fourth group is 200, so this connection is outside the household and has a limit of
        // its own.
        var otherConnection = Open("2001:db8:1:200::1");
        Assert.DoesNotContain(silentConnections.Append(otherConnection).Append(player),
            static connection => connection.IsAborted);
        var newConnections = Enumerable.Range(0, 3).Select(i => Open($"2001:db8:1:1ff::{i + 1:x}")).ToArray();
        ObservedConnection[] connections = [.. silentConnections, otherConnection, .. newConnections, player];
        // The first new connection takes the place that the player's sign-in has freed. The other
        // two push out the two oldest silent ones, and the player stays although that connection
        // is older still.
        Assert.Equal(silentConnections[..2], connections.Where(static connection => connection.IsAborted));
    }

    /// <summary>
    /// A crowd of fake accounts with a few connections each mustn't keep everybody else out.
    /// </summary>
    [Fact]
    public void Full_server_closes_connections_of_the_account_with_the_most()
    {
        // The numbers are the limits per account, per address and for the server. The 0 means no
        // limit for an address, or the crowd at the school would be stopped earlier.
        var limiter = new CapacityLimiter(new("", 10, 0, 100));
        var closedAccounts = new List<string>();
        void Open(string accountId, string ipAddress)
        {
            var client = new ClientConnection(accountId, "", ipAddress, () => closedAccounts.Add(accountId))
            {
                Account = accountId
            };
            limiter.SetSize(new(client), 1);
        }
        Open("neighbour", "school");
        Open("mimi", "home");
        // Twenty accounts with ten connections each stay exactly within the limit per account, so
        // only the limit of the server can stop them.
        for (int i = 0; i < 200; i++) Open($"crowd{i / 10}", "school");
        // 202 connections were opened and 100 may stay, so 102 are closed. The neighbour at the
        // crowd's address isn't among them.
        Assert.Equal(102, closedAccounts.Count);
        Assert.All(closedAccounts, static accountId => Assert.StartsWith("crowd", accountId));
        for (int i = 0; i < 11; i++) Open("tom", "garden");                    // an account has its own limit
        Assert.Equal(1, closedAccounts.Count(static accountId => accountId == "tom"));
    }

    /// <summary>
    /// All waiting callers except Tom are over their quota, so he goes first. Then each of the others has one turn
    /// before anybody has a second one.
    /// </summary>
    [Fact]
    public async Task Caller_over_the_quota_waits_for_one_turn_of_each_other_caller()
    {
        const int Greedy = 40;
        var semaphore = new FairSemaphore(1);
        // This permit occupies the one place, so the requests below have to wait.
        var permit = await semaphore.Acquire("first", isAccountOverQuota: true);
        var requests = new List<(string Caller, Task<FairSemaphore.Permit?> Turn)>();
        // Forty callers have ten requests each, and they are queued in rounds. Mimi comes after
        // all 400 of them.
        for (int i = 0; i < 10 * Greedy; i++) Acquire($"greedy{i % Greedy}", isOverQuota: true);
        Acquire("mimi", isOverQuota: true);
        Acquire("tom", isOverQuota: false);
        var order = new List<string>();
        while (requests.Count > 0)
        {
            permit!.Dispose();
            // Single also checks that releasing one permit lets exactly one request proceed, and
            // that this has happened by the time Dispose returns.
            var nextRequest = requests.Single(static request => request.Turn.IsCompleted);
            requests.Remove(nextRequest);
            order.Add(nextRequest.Caller);
            permit = await nextRequest.Turn;
        }
        // Tom is at 0, the greedy callers have one turn each from 1 to 40, and Mimi follows at 41.
        // In order of arrival she would have waited for 400 turns.
        Assert.Equal((0, Greedy + 1), (order.IndexOf("tom"), order.IndexOf("mimi")));

        void Acquire(string caller, bool isOverQuota) => requests.Add((caller, semaphore.Acquire(caller, isOverQuota)));
    }

    [Fact]
    public async Task Hanging_call_doesnt_block_the_next_turn()
    {
        var semaphore = new FairSemaphore(1);
        var hangingCall = new TaskCompletionSource<int>();
        var timeout = TimeSpan.FromMilliseconds(50);
        // The call outlasts its timeout of 50 milliseconds, and the semaphore then has to pass the
        // one place on.
        var firstTask = semaphore.Run("first", timeout, () => hangingCall.Task);
        var nextTask = semaphore.Run("next", timeout, static () => Task.FromResult(2));
        Assert.Equal(2, await Wait.For(nextTask));
        hangingCall.SetResult(1);
        // The timeout ended the turn but not the call, whose own result still arrives.
        Assert.Equal(1, await firstTask);
    }

    /// <summary>The other callers send expensive requests, or cheap ones without a pause.</summary>
    [Theory, InlineData(1, 4), InlineData(50, 1)]
    public void Occasional_caller_goes_before_constant_ones(int milliseconds, int rounds)
    {
        var queue = new FairQueue<string>();
        var crowd = Enumerable.Range(0, 40).Select(static i => $"crowd{i}").ToArray();
        foreach (string player in crowd) Enqueue(player);
        // Each of the crowd gets one turn first, so that the queue knows their costs when Mimi
        // arrives.
        RunTurns(crowd.Length);
        for (int i = 0; i < 5; i++)
        {
            // Forty others are already waiting, yet Mimi must come next. Her own turns add no
            // cost.
            Enqueue("mimi");
            Assert.Equal("mimi", Next());
            // Between her visits each of the crowd uses 4 turns of 1 millisecond, or 1 turn of 50.
            // Both must be enough to put them behind her.
            RunTurns(rounds * crowd.Length);
        }

        void RunTurns(int count)
        {
            // A caller queues again right after the turn, so the crowd keeps all its places in the
            // queue filled.
            for (; count > 0; count--)
            {
                string player = Next();
                queue.AddCost(player, TimeSpan.FromMilliseconds(milliseconds));
                Enqueue(player);
            }
        }
        void Enqueue(string accountId) => queue.Add(accountId, isAccountOverQuota: false, accountId);
        // An empty queue gives "nobody", which makes the comparison with "mimi" fail with a clear
        // message.
        string Next() => queue.TryNext(out _, out string? next) ? next : "nobody";
    }

    /// <summary>
    /// Stands in for a network connection. Abort is just noted, so the test can see which
    /// connections the limiter has chosen.
    /// </summary>
    sealed class ObservedConnection : DefaultConnectionContext
    {
        public bool IsAborted { get; private set; }

        public override void Abort(ConnectionAbortedException exception) => IsAborted = true;
    }

    /// <summary>A school, a café and a mobile network each have a single IP address.</summary>
    [Fact]
    public void Rate_limit_spares_neighbours_at_the_same_address()
    {
        var clock = new Clock();
        // An account has 10 calls a second and 100 at once, and an address 50 a second and 500 at
        // once.
        var calls = new RateQuota("calls", new(10, 100), new(50, 500));
        var quotas = new QuotaTracker(clock);
        // Returns how many calls were accepted before the first refusal, or the full number if
        // there was none.
        int CountAccepted(string accountId, int times)
        {
            for (int i = 0; i < times; i++)
                try { quotas.Reserve(calls, accountId, "school"); }
                catch (CloudException) { return i; }
            return times;
        }

        int crowd = Enumerable.Range(0, 20).Sum(i => CountAccepted($"crowd{i}", 1000));
        // The limit of the IP address, and a small part for each account.
        Assert.InRange(crowd, 500, 500 + 5 * 50 + 20 * 10);
        // The crowd has used up the address, but an account that has asked for nothing so far
        // still gets its small part.
        Assert.Equal(10, CountAccepted("mimi", 10));
        Assert.Equal(TimeSpan.Zero, quotas.GetDelay(calls, "tom", "school"));
        clock.ElapsedTime += TimeSpan.FromSeconds(1);
        // One second later, both a modest account and the last of the crowd can call again, so
        // nobody is locked out for long.
        Assert.Equal((1, 1), (CountAccepted("mimi", 1), CountAccepted("crowd19", 1)));
    }

    /// <summary>One person has created hundreds of accounts. Each of them requests little, but all the time.</summary>
    [Fact]
    public void Many_new_accounts_stay_below_the_limit_of_their_address_and_leave_others_their_share()
    {
        const int Crowd = 300, Seconds = 120, Pause = 10;
        var clock = new Clock();
        var calls = new RateQuota("calls", new(10, 100), new(50, 500));
        var quotas = new QuotaTracker(clock);
        string[] crowd = [.. Enumerable.Range(0, Crowd).Select(static i => $"crowd{i}")];
        // The crowd and the newcomer are registered as new players of this address. The account
        // "has played" isn't, and has a better claim.
        foreach (string player in crowd.Append("newcomer")) quotas.NewPlayers.Add(player, "school");
        bool IsAccepted(string accountId)
        {
            try { quotas.Reserve(calls, accountId, "school"); }
            catch (CloudException) { return false; }
            return true;
        }

        int acceptedRequests = 0;
        // The clock advances after each round, so in every simulated second the crowd asks first,
        // and the two others must get through after it.
        for (int second = 0; second < Seconds; second++, clock.ElapsedTime += TimeSpan.FromSeconds(1))
        {
            acceptedRequests += crowd.Count(IsAccepted);
            Assert.True(IsAccepted("has played"));
            if (second % Pause == 0) Assert.True(IsAccepted("newcomer"), $"second {second}");
        }
        // The crowd asks 36,000 times. The address allows 50 a second for 120 seconds, which is
        // 6000, and up to 1000 more for bursts.
        Assert.InRange(acceptedRequests, 50 * Seconds, 50 * Seconds + 2 * 500);
    }

    /// <summary>Each account starts matches and stays in them without playing.</summary>
    [Fact]
    public void Running_matches_count_for_their_account_and_address()
    {
        const int Crowd = 300;
        var players = new ConnectedPlayers(new());
        var limiter = new MatchLimiter(players);
        var runningMatches = new List<NetworkMatch>();
        // Starts matches for the account until the limiter refuses, and returns how many were
        // started. The account is signed in on the first call, with its address and whether it has
        // played, which is where the limiter can find both.
        int Start(string account, bool hasPlayed, string ipAddress = "school")
        {
            if (!players.IsConnected(account))
            {
                var client = new ClientConnection(account, "", ipAddress, static () => { });
                players.AddSignedInClient(client, new(account, "", "", "", "", false), "", hasPlayed);
            }
            for (int count = 0; ; count++)
            {
                try { limiter.Check(account); }
                catch (CloudException) { return count; }
                // The match isn't played. It just has to exist and remain open, so that it counts.
                var match = new NetworkMatch("", [], 1, 0, false, static _ => { }, NullLogger.Instance)
                {
                    ApplyChoices = static (_, _) => null!, GetPaidStake = static _ => null!
                };
                runningMatches.Add(match);
                limiter.Add(match, account);
            }
        }

        Assert.Equal(Limits.RunningMatches.PerAccount, Start("newcomer", hasPlayed: false, "home"));
        // Three hundred accounts could start many more matches, but together they reach exactly
        // the limit of their address.
        int crowdMatches = Enumerable.Range(0, Crowd).Sum(i => Start($"crowd{i}", hasPlayed: false));
        Assert.Equal(Limits.RunningMatches.PerAddress, crowdMatches);
        // The last match of the crowd is remembered now, because the next call appends more
        // matches to the list.
        var lastMatch = runningMatches[^1];
        // At a full address, an account that has played still gets a guaranteed number of matches,
        // and one that hasn't gets none.
        Assert.Equal(MatchLimiter.GuaranteedMatches, Start("mimi", hasPlayed: true));
        Assert.Equal(0, Start("another", hasPlayed: false));
        lastMatch.Close();
        // One closed match makes room for exactly one new match, so Mimi's guaranteed matches
        // haven't taken that place.
        Assert.Equal(1, Start("another", hasPlayed: false));
    }

    /// <summary>
    /// One person has created all accounts that an IP address may have at once, over a few connections, and tries to
    /// create more.
    /// </summary>
    [Fact]
    public void New_accounts_at_a_busy_address_wait_their_turn_and_clients_that_created_many_come_last()
    {
        var clock = new Clock();
        var accountQueue = new NewAccountQueue(new(clock), clock);
        ClientConnection CreateClient(string name, string ipAddress = "school") =>
            new(name, "", ipAddress, static () => { });
        bool IsAccepted(ClientConnection client)
        {
            // Only a refusal by the rate limit means "not yet". Other errors go through and fail
            // the test.
            try { accountQueue.RequireTurn(client); }
            catch (CloudException exception) when (exception.Code == CloudError.RateLimited) { return false; }
            return true;
        }

        ClientConnection[] greedy = [.. Enumerable.Range(0, 20).Select(i => CreateClient($"greedy{i}"))];
        // The clock stands still, so this repeats until a whole round of the twenty clients gets
        // nothing. Then the address has no accounts left to give.
        while (greedy.Count(IsAccepted) > 0) { }
        ClientConnection[] pupils = [.. Enumerable.Range(0, 9).Select(i => CreateClient($"pupil{i}"))];
        Assert.True(IsAccepted(CreateClient("from elsewhere", "home")));
        // The pupils have created nothing yet, but the limit of their address applies to them as
        // well.
        Assert.DoesNotContain(pupils, IsAccepted);
        var acceptedClients = new List<string>();
        for (int second = 0; second < 60; second++)
        {
            var waitingClients = pupils.Where(client => !acceptedClients.Contains(client.ConnectionId));
            // The greedy clients ask first in each second, so the pupils can't win by the order of
            // the calls. A pupil who has an account stops asking.
            ClientConnection[] callers = [.. greedy, .. waitingClients];
            acceptedClients.AddRange(callers.Where(IsAccepted).Select(static client => client.ConnectionId));
            clock.ElapsedTime += TimeSpan.FromSeconds(1);
        }
        // The nine pupils are served first, in the order in which they first asked. Only then does
        // a greedy client get another account.
        Assert.Equal(pupils.Select(static client => client.ConnectionId), acceptedClients.Take(pupils.Length));
        Assert.StartsWith("greedy", acceptedClients[pupils.Length]);
    }

    [Fact]
    public void Hourly_rate_limit_is_counted_and_displayed_correctly()
    {
        var clock = new Clock();
        var rooms = new RateQuota("rooms", new(3 / Rate.Hour, 3));
        var quotas = new QuotaTracker(clock);
        void Open() => quotas.Reserve(rooms, "mimi", "");
        for (int i = 0; i < 3; i++) Open();
        Assert.Throws<CloudException>(Open);
        // At 3 an hour, 20 minutes bring back exactly one room. The next call succeeds, and the
        // one after it fails.
        clock.ElapsedTime += TimeSpan.FromMinutes(20);
        Open();
        Assert.Throws<CloudException>(Open);
        Assert.Equal("3 an hour, 3 at once", Limits.FormatRate(rooms.PerAccount));
    }

    /// <summary>
    /// The longest message that the client can send of each type. The test fails if a new type with lists isn't listed
    /// here.
    /// </summary>
    [Fact]
    public async Task Longest_message_of_the_real_client_is_accepted()
    {
        const string Id = "0123456789abcdef01234567";
        string text = new('猫', ChatMessage.MaxLength);
        // These are all levels of a season, claimed in a single message.
        int[] levels = [.. Enumerable.Range(1, SeasonPass.maxLevel)];
        int[] places = [.. Enumerable.Range(1, Heirlooms.SlotCount)];
        // A piece is encoded as 100 times its place plus its quality, so quality 3 at place 2 is
        // 203. Skip leaves out the first value of the enumeration.
        int[] pieces = [.. Enum.GetValues<Sim.InheritQuality>().Skip(1)
            .SelectMany(kind => places.Select(place => 100 * place + (int)kind))];
        var page = new InheritPage { name = new('猫', 40), ids = [.. pieces.Take(Heirlooms.SlotCount)] };
        object[] messages =
        [
            new ClaimSeasonRewards(1, levels, levels),
            new UpgradeHeirlooms([.. pieces.Select(static piece => new HeirloomUpgrade(piece, 1, 2))],
                WithVouchers: false, 1_000_000),
            new UpdateHeirloomSets(BuyHeirloomSet.Prices.Index().ToDictionary(static place => place.Index, _ => page)),
            new ClaimTaskRewards("2026-12-26", [.. Enumerable.Repeat(Id, 50)]),
            new DrawCard(new bool[5]),
            new Accuse(Id, Id, [.. Enumerable.Range(0, FairPlay.Reasons.Length)],
                new('猫', Accuse.MaxExplanationLength)),
            new WriteTo(Id, IsRoom: false, text), new SendMessage(Id, text)
        ];
        // Looks for message types whose constructor takes an array, list or dictionary, all of
        // which implement ICollection. A string doesn't, so types with nothing but text aren't
        // found.
        var lists = Tools.Mutations.Kinds.Where(static kind => kind.Assembly == typeof(ActionContext).Assembly
            && kind.GetConstructors()[0].GetParameters()
                .Any(static field => field.ParameterType.IsAssignableTo(typeof(System.Collections.ICollection))));
        // A type that was found but has no example above makes the test fail, so its longest
        // message must be added there.
        Assert.Empty(lists.Except(messages.Select(static message => message.GetType())));

        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        foreach (object message in messages)
            try
            {
                var body = JsonSerializer.SerializeToElement(message, CloudJson.Options);
                await mimi.Send(new(user.Id, message.GetType().Name, Guid.NewGuid(), body, 0, 0, ""));
            }
            catch (CloudException exception)
            {
                // The player lacks much of what these messages need, so other refusals are
                // expected. What matters is that the size is accepted and nothing breaks inside
                // the server.
                Assert.False(exception.Code is CloudError.TooLarge or CloudError.InternalError, exception.Message);
            }
    }

    [Fact]
    public async Task Server_refuses_to_negotiate_a_session_before_a_connection()
    {
        await using var server = await TestServer.Start();
        using var http = new HttpClient();
        // This is the request by which a SignalR client may ask for a connection ID in advance.
        // The server must answer that there is no such address.
        var address = new Uri(server.Address, "players/negotiate?negotiateVersion=1");
        using var response = await http.PostAsync(address, null);
        Assert.Equal(HttpStatusCode.NotFound, response.StatusCode);
    }

    /// <summary>The requests of several evenings, as fast as the clients can send them.</summary>
    [Fact]
    public async Task Forty_players_at_one_address_are_never_refused()
    {
        const int Household = 40, Evenings = 3;
        await using var server = await TestServer.Start();
        var players = await Task.WhenAll(Enumerable.Range(0, Household).Select(_ => server.Enter()));
        for (int i = 0; i < Evenings; i++)
        {
            await server.Restart();                 // so all clients reconnect at once
            await Task.WhenAll(players.Select(player => Play(player.Connection, player.User.Id)));
        }

        // Nothing is asserted here, because a refused request throws, and WhenAll passes the
        // exception on to the test.
        static async Task Play(Connection connection, string id)
        {
            await connection.Request(new LoadPlayer());
            await connection.Request(new OpenChat());
            await connection.Request(new SetPresence(true, new() { ["status"] = "here" }));
            await connection.Request(new ListTopRanks(100));
            await connection.Request(new FindOnLeaderboard(id));
            await connection.Request(new WriteTo(ChatRoom.World.Name, IsRoom: true, "miau"));
            var team = await TestTeam.Gather(Sim.MatchModeType.Matching, connection);
            for (int search = 1; search <= 5; search++)
            {
                await team.StartSearch();
                string match = (await team.FindMatch())!;
                // Five searches with five polls make 25 polls for each player, or 1000 an evening
                // from this address.
                for (int poll = 0; poll < 5; poll++) await team.Poll();
                if (search == 5) await connection.Request(new EnterMatch(Tricks.Guest(connection), match));
                await team.ReturnFrom(match, connection);
            }
            // Leaving the team lets the next evening start with a new one.
            await team.Leave(connection);
        }
    }

    /// <summary>A mobile network has few IP addresses.</summary>
    [Fact]
    public async Task Three_hundred_players_at_one_address_can_reconnect_at_once()
    {
        const int Crowd = 300;
        await using var server = await TestServer.Start();
        var players = await Task.WhenAll(Enumerable.Range(0, Crowd).Select(_ => server.Enter()));
        await server.Restart();
        // The restart has ended the connections, so each request first needs a new connection and
        // a sign-in. A single refusal would throw and fail the test.
        await Task.WhenAll(players.Select(static player => player.Connection.Request(new LoadPlayer())));
    }

    [Fact]
    public async Task Repeated_sign_ins_keep_few_sessions()
    {
        await using var server = await TestServer.Start();
        var (mimi, _) = await server.Enter();
        using var key = DeviceKey.Create();
        string account = (await mimi.SignIn(key, isNew: true)).Id;
        // With the sign-in above, this is more than twice the permitted number of sessions, so old
        // ones must have been removed by the end.
        for (int i = 0; i < 2 * Limits.Sessions.PerAccount; i++) await mimi.SignIn(key);
        string[] sessions = await server.Sql<string>(
            "select id from record where class = '_Session' and owner = @account", new { account });
        Assert.InRange(sessions.Length, 1, Limits.Sessions.PerAccount + 1);
        // The newest session must have survived the removal. The returned user shows that the
        // connection still belongs to this account.
        var user = await mimi.Request(new SetAvatar(""));
        Assert.Equal(account, user.Id);
    }

    /// <summary>
    /// With SQLite, all other changes wait for the merge. The allocated memory shows how much work the merge is.
    /// </summary>
    [Fact]
    public void Row_merge_writes_a_map_once_for_many_entries()
    {
        const int Entries = 4500, Changes = 490;
        const long MaxBytes = 20 << 20;
        var map = Enumerable.Range(0, Entries).ToDictionary(static i => $"{i:x4}", static _ => 1);
        var row = ParseFields($$"""{"map":{{JsonSerializer.Serialize(map)}}}""");
        // A path such as map/0007 changes one entry of the map and not the whole field. The
        // changed keys, 0 to 489, exist in the map already.
        var changes = Enumerable.Range(0, Changes).ToDictionary(static i => $"map/{i:x4}",
            static i => CloudJson.Write(i));
        // The count covers just this thread, so tests that run at the same time don't add to it.
        long lastAllocatedBytes = GC.GetAllocatedBytesForCurrentThread();
        var mergedRow = RowStore.Merge(row, changes);
        // The map has about 40 KB as JSON. Writing it anew for each of the 490 changes would take
        // nearly 20 MB for the text alone, with the parsed entries on top.
        Assert.InRange(GC.GetAllocatedBytesForCurrentThread() - lastAllocatedBytes, 0, MaxBytes);
        var mergedMap = CloudJson.Read<Dictionary<string, int>>(mergedRow["map"]);
        // No entry was added, "0007" has its new value 7, and the first key after the changed ones
        // still has 1.
        Assert.Equal((Entries, 7, 1), (mergedMap.Count, mergedMap["0007"], mergedMap[$"{Changes:x4}"]));
    }

    [Fact]
    public async Task Stored_data_is_limited_per_player()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        var (mimi, _) = await server.Enter();
        int savedCount = 0;
        var exception = await Assert.ThrowsAsync<CloudException>(async () =>
        {
            for (; savedCount < 200; savedCount++)
            {
                // The letter differs from that of the previous save, so each request really
                // changes the stored text.
                var saveTask = mimi.Request(new SaveSettings(PlayerSettings.Class,
                    new Fields { ["text"] = new string((char)('a' + savedCount % 26), 60_000) }));
                // If the server was busy once, the client waits in real time, and repeats the change until the limit
                // allows it.
                while (await Task.WhenAny(saveTask, Task.Delay(20_000)) != saveTask)    // real time: see above
                    clock.ElapsedTime += TimeSpan.FromMinutes(1);
                // WhenAny doesn't throw if the save was refused. This await does, which ends the
                // loop.
                await saveTask;
            }
        });
        Assert.Equal(CloudError.RateLimited, exception.Code);
        // With 60,000 characters each, this means that a player can store between 0.6 and 6
        // million characters before the limit applies.
        Assert.InRange(savedCount, 10, 100);
        Assert.Empty(await mimi.Request(new ListMail(IsNew: false)));
    }

    [Fact]
    public void Backlog_disconnects_the_client_with_the_most_pending_data()
    {
        const int MaxPerAccount = 4, MaxPerAddress = 10, MaxTotal = 21;
        var backlog = new CapacityLimiter(new("", MaxPerAccount, MaxPerAddress, MaxTotal));
        var closedClients = new List<string>();
        CapacityLimiter.Usage Begin(string name, string ipAddress, long size)
        {
            // The size passed to SetSize is the client's current total and replaces the previous
            // one.
            var usage =
                new CapacityLimiter.Usage(new(name, "", ipAddress, () => closedClients.Add(name)) { Account = name });
            backlog.SetSize(usage, size);
            return usage;
        }
        // The list is cleared after the comparison, so each check covers what was closed since the
        // last one.
        void AssertClosed(params string[] names)
        {
            Assert.Equal(names, closedClients);
            closedClients.Clear();
        }

        var slowUsage = Begin("slow", "a", MaxPerAccount);
        var endlessUsage = Begin("endless", "a", 1);
        // The size grows up to the limit of 4, which is still allowed. The next step to 5 is one
        // too many.
        for (int size = 2; size <= MaxPerAccount; size++) backlog.SetSize(endlessUsage, size);
        AssertClosed();
        backlog.SetSize(endlessUsage, MaxPerAccount + 1);
        AssertClosed("endless");
        backlog.SetSize(endlessUsage, 0);                                            // the connection has ended
        // With "slow" and "tom" the address holds 8, and "kim" makes it 12, above the limit of 10.
        foreach (string player in (string[])["tom", "kim"]) Begin(player, "a", MaxPerAccount);
        AssertClosed("slow");                                               // "slow" has waited longest at this address
        backlog.SetSize(slowUsage, 0);
        Begin("mia", "b", 3);
        Begin("leo", "c", MaxPerAccount);
        Begin("ann", "c", MaxPerAccount);
        AssertClosed();
        // The total was 19, and this makes it 22, above 21. The addresses "a" and "c" hold 8 each
        // and "b" holds 6.
        Begin("ben", "b", 3);
        AssertClosed("tom");                                                    // this client is at the busiest address
        var lastUsage = Begin("eve", "d", 2);
        // Setting the size to 0 gives the space back. The total is 18 without "tom", so "eva" fits
        // in with 20, but "eva" and "eve" together would make 22.
        backlog.SetSize(lastUsage, 0);
        Begin("eva", "d", 2);
        AssertClosed();
    }

    [Fact]
    public async Task Unfinished_request_counts_until_it_is_complete()
    {
        var calls = new CapacityLimiter(new("", 0, PerAddress: 10, PerServer: 100));
        var closedClients = new List<string>();
        var mimi = Enter("mimi");
        var endless = Enter("endless");
        // After each dot the count starts again, so many parts are no problem. The last part ends
        // two requests and leaves nothing unfinished.
        foreach (string part in (string[])["1234", "567.", "1", "2", ".1234", ".123456789."]) await mimi(part);
        await endless("12345");
        await mimi("1234.");
        Assert.Empty(closedClients);
        // The unfinished request grows from 5 to 11 bytes, above the 10 for the address. Mimi's
        // requests are complete and no longer count.
        await endless("678901");
        Assert.Equal(["endless"], closedClients);

        // In this test, a dot ends a request.
        Func<string, Task> Enter(string name)
        {
            var pipe = new Pipe();
            var reader =
                new RequestReader(pipe.Reader, new(name, "", "address", () => closedClients.Add(name)), calls, new(),
                new(), CancellationToken.None);
            return async text =>
            {
                await pipe.Writer.WriteAsync(Encoding.UTF8.GetBytes(text));
                var received = (await reader.ReadAsync()).Buffer;
                while (received.PositionOf((byte)'.') is { } end)
                    received = received.Slice(received.GetPosition(1, end));
                // The unfinished rest isn't consumed, so it stays in the pipe and keeps counting.
                // It is marked as examined, so the next read waits for more data.
                reader.AdvanceTo(received.Start, received.End);
            };
        }
    }

    /// <summary>The client repeats a rejected message until it succeeds, and later messages wait for it.</summary>
    [Fact]
    public async Task Queued_change_that_was_rejected_by_a_rate_limit_succeeds_later()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        var (mimi, user) = await server.Enter();
        var message = CloudJson.Write(new WriteTo(ChatRoom.World.Name, IsRoom: true, "miau"));
        QueuedChange lastChange = null!;
        var exception = await Assert.ThrowsAsync<CloudException>(async () =>
        {
            while (true)
            {
                // Each message has a new ID. The variable is declared outside, so that the refused
                // one can be sent again below.
                lastChange = new(user.Id, nameof(WriteTo), Guid.NewGuid(), message, 0, 0, "");
                await mimi.Send(lastChange);
            }
        });
        Assert.Equal(CloudError.RateLimited, exception.Code);
        clock.ElapsedTime += TimeSpan.FromMinutes(1);
        // The same message with the same ID must now pass. If the refusal had been stored as its
        // final result, the client's queue would be stuck.
        await mimi.Send(lastChange);
    }

    /// <summary>The longest proof of a platform account, and a request that is longer.</summary>
    [Fact]
    public async Task Request_before_sign_in_may_be_no_longer_than_a_sign_in()
    {
        await using var server = await TestServer.Start();
        // Ten values of 4000 characters get through. The error about the challenge shows that the
        // server has read the request and examined it.
        Assert.Equal(CloudError.StaleChallenge, await SendRequest(4000, Wait.Timeout));
        // With 100,000 characters there is no answer at all, so the client gives up after its own
        // timeout, which is short here to save time.
        Assert.Equal(CloudError.NoResponse, await SendRequest(10_000, TimeSpan.FromSeconds(1)));

        async Task<int> SendRequest(int length, TimeSpan timeout)
        {
            await using var stranger = new Connection(server.Address) { RequestTimeout = timeout };
            var credentials = Enumerable.Range(0, 10).ToDictionary(static i => $"{i}", _ => new string('a', length));
            var exception = await Assert.ThrowsAsync<CloudException>(() =>
                stranger.Request(new SignInWithPlatform("any", credentials, [], [])));
            return exception.Code;
        }
    }

    [Fact]
    public async Task Muted_player_cannot_write_until_the_mute_ends()
    {
        await using var server = await TestServer.Start();
        var (mimi, user) = await server.Enter();
        var room = await mimi.Request(new CreateChatRoom(ChatRoom.World.Name));
        // The stored time is eight hours ahead of UTC, so this mute ended a second ago.
        await server.InsertRow(Mute.Class, user.Id, new { endTime = DateTime.UtcNow.AddHours(8).AddSeconds(-1) });
        await server.Sql<int>("update record set slot = '' where class = 'ChatBannedForm' returning 1");
        await mimi.Request(new SendMessage(room.Id, "miau"));
        // Nine hours ahead of UTC leaves one hour of the mute. The raw text includes the quotation
        // marks, so it can be put into the JSON as it is.
        string until = CloudJson.Write(DateTime.UtcNow.AddHours(9)).GetRawText();
        await server.Sql<int>($$"""
            update record set data = '{"endTime":{{until}}}' where class = 'ChatBannedForm' returning 1
            """);
        await mimi.AssertRefused(CloudError.Forbidden, new SendMessage(room.Id, "miau"));
        // The server's clock was half an hour ahead when the player was muted.
        await server.ChangeRow(user.Id, static (Mute mute) => mute.endTime = DateTime.UtcNow.AddHours(8 + 2.5));
        // A mute with two and a half hours left doesn't stop the message, although one with a
        // single hour left did.
        await mimi.Request(new SendMessage(room.Id, "miau"));
    }

    [Fact]
    public void Rate_limit_delays_requests_before_it_refuses_them()
    {
        var clock = new Clock();
        var limit = new RateLimit(new(PerSecond: 2, Burst: 4, MaxWait: 1), clock);
        // Four calls pass at once. At two a second, the fifth waits half a second and the sixth a
        // whole one, which is the longest permitted wait.
        double[] waits = [.. Enumerable.Range(0, 6).Select(_ => limit.Reserve("mimi").TotalSeconds)];
        Assert.Equal([0, 0, 0, 0, 0.5, 1], waits);
        // A seventh call would have to wait 1.5 seconds, so it is refused.
        for (int i = 0; i < 2; i++)
            Assert.Equal(CloudError.RateLimited, Assert.Throws<CloudException>(() => limit.Reserve("mimi")).Code);
        Assert.Equal(0, limit.Reserve("tom").TotalSeconds);
        clock.ElapsedTime += TimeSpan.FromSeconds(1.5);
        // The six accepted calls are 2 above the burst, and 1.5 seconds bring back 3, so one is
        // free. If the two refused calls had counted as well, this one would have to wait.
        Assert.Equal(0, limit.Reserve("mimi").TotalSeconds);
    }
}
