using System.Net;
using System.Net.Sockets;
using System.Net.WebSockets;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// An attack that runs until it is stopped. If the server accepts none of its requests or messages, it tests nothing.
/// </summary>
sealed class AttackRun(CancellationToken end)
{
    readonly TaskCompletionSource firstAccepted = new(TaskCreationOptions.RunContinuationsAsynchronously);
    long acceptedCount;

    public CancellationToken End => end;
    public bool IsOver => end.IsCancellationRequested;

    /// <summary>Completes when the server has accepted a request or a message for the first time.</summary>
    public Task FirstAccepted => firstAccepted.Task;
    public long AcceptedCount => Interlocked.Read(ref acceptedCount);

    public void AddAccepted(long count = 1)
    {
        if (count > 0 && Interlocked.Add(ref acceptedCount, count) == count) firstAccepted.TrySetResult();
    }
}

/// <summary>
/// Attacks on a server with ordinary accounts from one IP address. Each attack returns what it has done.
/// </summary>
sealed class Attacks : IAsyncDisposable
{
    const int Accounts = 40, LongRows = 16, JunkAtOnce = 200, JunkPorts = 500, Threads = 3;

    /// <summary>The IP address of the attackers. Honest players use it, too.</summary>
    static readonly IPAddress address = HonestPlayers.Address;

    readonly Uri server;
    readonly int relayPort;
    readonly string victimId;
    readonly List<Connection> attackers = [];
    readonly Mutations mutations = new(seed: 1);
    string chatRoomId = "";

    Attacks(Uri server, int relayPort, string victimId)
    {
        this.server = server;
        this.relayPort = relayPort;
        this.victimId = victimId;
    }

    /// <summary>Malformed requests that the server answered with an internal error.</summary>
    public IReadOnlyCollection<string> Errors => mutations.Errors;

    public static readonly (string Name, Func<Attacks, AttackRun, Task<string>> Begin)[] All =
    [
        ("endless messages to a match", static (attacks, run) =>
            attacks.SendToMatches(10, run, static intruder => intruder.SendUnfinishedMessage(), 1 << 20, "MB")),
        ("unfinished requests over many connections", static (attacks, run) => attacks.BeginRequests(run)),
        ("floods of small messages to a match", static (attacks, run) =>
            attacks.SendToMatches(Accounts, run, static intruder => intruder.SendSmallMessages(100), 1, "messages")),
        ("requests of every kind, filled in wrongly", static (attacks, run) => attacks.SendMutatedRequests(run)),
        ("match messages of every kind, filled in wrongly",
            static (attacks, run) => attacks.SendMutatedMatchMessages(run)),
        ("player records, a hundred at once", static (attacks, run) =>
            attacks.SendToMatches(Accounts, run, static intruder => intruder.SendPlayerRecords(), 1, "times")),
        ("requests that take the database long",
            static (attacks, run) => attacks.RepeatAll(run, attacks.SendSlowQueries, "responses")),
        ("repeated sign-ins", static (attacks, run) => attacks.SignIn(run)),
        ("chat messages from all accounts at once",
            static (attacks, run) => attacks.RepeatAll(run, attacks.SendMessage, "messages")),
        ("responses that the client never reads", static (attacks, run) => attacks.IgnoreResponses(run)),
        ("junk over UDP, from the players' IP address", static (attacks, run) => attacks.SendJunk(run)),
        ("rows that fill the disk", static (attacks, run) => attacks.RepeatAll(run, SaveLongRow, "rows saved")),
        ("a map that is saved in five hundred pieces",
            static (attacks, run) => attacks.RepeatAll(run, WriteInPieces, "maps saved")),
        ("rooms full of text, left and entered again", static (attacks, run) => attacks.FillRooms(run)),
        ("endless new rooms", static (attacks, run) => attacks.RepeatAll(run, OpenRoom, "rooms")),
        ("returns to rooms with unknown rules",
            static (attacks, run) => attacks.RepeatAll(run, RejoinRoom, "returns")),
        ("repeated requests for all player data", static (attacks, run) =>
            attacks.RepeatAll(run, static (connection, _) => connection.Request(new LoadPlayer()), "times")),
        ("status updates among forty friends", static (attacks, run) => attacks.SendStatusUpdates(run)),
        ("short connections, one after the other", static (attacks, run) => attacks.ReconnectRepeatedly(run)),
        ("matches that are filled with messages and left", static (attacks, run) => attacks.LeaveMatches(run)),
        ("idle connections", static (attacks, run) => attacks.OpenIdleConnections(run)),
        ("empty messages at full network speed", static (attacks, run) => attacks.SendEmptyMessages(run)),
        ("endless spectator connections", static (attacks, run) => attacks.WatchMatches(run)),
        ("messages of single letters to a player",
            static (attacks, run) => attacks.RepeatAll(run, attacks.WriteLetters, "messages")),
        // Last, because these accounts can't start other matches afterwards.
        ("matches that nobody plays", static (attacks, run) => attacks.RepeatAll(run, BeginMatch, "matches"))
    ];

    /// <param name="relayPort">port of a match</param>
    /// <param name="victimId">account ID of an honest player</param>
    public static async Task<Attacks> Prepare(Uri server, int relayPort, string victimId)
    {
        var attacks = new Attacks(server, relayPort, victimId);
        attacks.attackers.AddRange(await attacks.SignInAll());
        attacks.chatRoomId = (await attacks.attackers[0].Request(new CreateChatRoom(ChatRoom.World.Name))).Id;
        return attacks;
    }

    async Task<Connection[]> SignInAll()
    {
        var connections = new Connection[Accounts];
        for (int i = 0; i < Accounts; i++)
        {
            var connection = new Connection(server)
            {
                ForwardedFor = address, RequestTimeout = TimeSpan.FromMinutes(1)
            };
            using var key = DeviceKey.Create();
            await connection.SignIn(key, isNew: true);
            connections[i] = connection;
        }
        return connections;
    }

    Task<string> RepeatAll(AttackRun run, Func<Connection, int, Task> action, string description) =>
        Repeat(attackers, run, action, description);

    /// <summary>
    /// Repeats an action for each account, as fast as the server allows, until the attack is stopped.
    /// </summary>
    static async Task<string> Repeat(IEnumerable<Connection> connections, AttackRun run,
        Func<Connection, int, Task> action, string description)
    {
        int rejectedCount = 0;
        string reason = "";
        await Task.WhenAll(connections.Select(async connection =>
        {
            for (int i = 0; !run.IsOver; i++)
                try
                {
                    await action(connection, i).WaitAsync(run.End);
                    run.AddAccepted();
                }
                catch (CloudException exception)
                {
                    Interlocked.Increment(ref rejectedCount);
                    reason = $" ({exception.Message})";
                    await Task.Delay(10, CancellationToken.None);
                }
                catch (OperationCanceledException) { }
        }));
        return $"{run.AcceptedCount} {description}, {rejectedCount} rejected{reason}";
    }

    /// <summary>Lets players enter matches, six in each, and send messages without pause.</summary>
    /// <param name="send">sends messages, and returns how much was sent</param>
    /// <param name="unit">how much of that makes one unit in the result, such as the bytes of a megabyte</param>
    async Task<string> SendToMatches(int count, AttackRun run, Func<Intruder, int> send, int unit, string description)
    {
        var intruders = new List<Intruder>();
        foreach (var group in attackers.Take(count).Chunk(6))
        {
            var seats = await TestMatchRoom.Create(group, MatchModeType.Matching);
            foreach (var (connection, seat) in group.Zip(seats))
                intruders.Add(new(server.Host, await connection.Request(seat)));
        }
        await Task.WhenAll(intruders.Chunk((count + Threads - 1) / Threads).Select(group =>
            Task.Factory.StartNew(() => SendFrom(group), TaskCreationOptions.LongRunning)));
        int disconnected = intruders.Count(static intruder => !intruder.IsConnected);
        string result = $"{run.AcceptedCount / unit} {description}, {disconnected} of {count} disconnected";
        foreach (var intruder in intruders) intruder.Dispose();
        return result;

        void SendFrom(Intruder[] group)
        {
            while (!run.IsOver)
            {
                int newlySent = group.Sum(send);
                run.AddAccepted(newlySent);
                if (newlySent == 0) Thread.Sleep(1);
            }
        }
    }

    /// <summary>
    /// Sends only the beginnings of requests, without an account and from several IP addresses. Closed connections are
    /// opened again.
    /// </summary>
    async Task<string> BeginRequests(AttackRun run)
    {
        const int Addresses = 8, ConnectionsPerAddress = 200, Bytes = 127 << 10;
        await Task.WhenAll(Enumerable.Range(0, Addresses * ConnectionsPerAddress).Select(async i =>
        {
            while (!run.IsOver)
                try
                {
                    using var connection = await RawConnection.Open(server,
                        ipAddress: new([10, 254, 0, (byte)(i % Addresses)]));
                    await connection.SendUnfinishedRequest(Bytes);
                    run.AddAccepted();
                    await connection.ReadUntilClosed(run.End);
                }
                catch (Exception exception) when (exception is WebSocketException or OperationCanceledException) { }
        }));
        return $"{run.AcceptedCount} requests begun";
    }

    async Task<string> FillRooms(AttackRun run)
    {
        var pairs = await Task.WhenAll(attackers.Chunk(2).Select(RoomTricks.FillRoomTogether));
        var returnActions = pairs.SelectMany(static pair => pair).ToDictionary();
        return await RepeatAll(run, (connection, _) => returnActions[connection](), "returns");
    }

    async Task<string> SendMutatedRequests(AttackRun run)
    {
        await Task.WhenAll(attackers.Select(connection =>
            mutations.SendRequests(connection, int.MaxValue, run.End, onAccepted: () => run.AddAccepted())));
        return $"{mutations.SentCount} requests of {Mutations.Kinds.Length} kinds, {mutations.AcceptedCount} accepted, "
            + $"{mutations.Errors.Count} internal errors";
    }

    /// <summary>
    /// Sends malformed messages to matches. Disconnected players return, and after a match they begin the next one.
    /// </summary>
    async Task<string> SendMutatedMatchMessages(AttackRun run)
    {
        MatchModeType[] modes = [.. Enum.GetValues<MatchModeType>().Where(static mode => MatchMode.Of(mode).Seats > 1)];
        int disconnected = 0;
        await Task.WhenAll(attackers.Chunk(6).Select(async (group, i) =>
        {
            for (; !run.IsOver; i++)
                try
                {
                    var seats = await TestMatchRoom.Create(group, modes[i % modes.Length]);
                    await Task.WhenAll(group.Select((connection, seat) => Play(connection, seats[seat],
                        new(i * Accounts + seat))));
                }
                catch (CloudException) { await Task.Delay(1000, CancellationToken.None); }
        }));
        return $"{run.AcceptedCount} messages, {disconnected} players disconnected because of a message";

        async Task Play(Connection connection, EnterMatch seat, Random random)
        {
            while (!run.IsOver)
            {
                using var intruder = new Intruder(server.Host, await connection.Request(seat));
                while (!intruder.IsDisconnected && !run.IsOver)
                {
                    if (intruder.IsConnected)
                    {
                        intruder.SendMessage(MatchMutations.CreateMessage(random));
                        run.AddAccepted();
                    }
                    await Task.Delay(10, CancellationToken.None);
                }
                Interlocked.Increment(ref disconnected);
            }
        }
    }

    Task SendSlowQueries(Connection connection, int i) => (i % 4) switch
    {
        0 => connection.Request(new ListTopRanks(ListLeaderboard.MaxEntries)),
        1 => connection.Request(new GetPlayersRows(Account.Class,
            [.. attackers.Take(GetPlayersRows.MaxPlayers).Select(static connection => connection.SignedIn!.User.Id)])),
        2 => connection.Request(new FindOnLeaderboard(connection.SignedIn!.User.Id)),
        _ => connection.Request(new FindPlayers(Name: "nobody" + i))
    };

    async Task<string> SignIn(AttackRun run)
    {
        int rejectedCount = 0;
        await Task.WhenAll(Enumerable.Range(0, Accounts).Select(async _ =>
        {
            await using var connection = new Connection(server) { ForwardedFor = address };
            using var key = DeviceKey.Create();
            while (!run.IsOver)
                try
                {
                    await connection.SignIn(key, isNew: true);
                    run.AddAccepted();
                }
                catch (CloudException) { Interlocked.Increment(ref rejectedCount); }
        }));
        return $"{run.AcceptedCount} sign-ins, {rejectedCount} rejected";
    }

    /// <summary>Connects and disconnects again and again. The server notifies all friends each time.</summary>
    async Task<string> ReconnectRepeatedly(AttackRun run)
    {
        await Task.WhenAll(attackers.Select(async account =>
        {
            while (!run.IsOver)
                try
                {
                    using var connection = await RawConnection.Open(server, ipAddress: address);
                    await connection.Request(new ResumeSession(account.SignedIn!.Session));
                    run.AddAccepted();
                }
                catch (WebSocketException) { await Task.Delay(100, CancellationToken.None); }
        }));
        return $"{run.AcceptedCount} connections";
    }

    /// <summary>Sends as many records as a seat allows at once, and then begins the next match.</summary>
    async Task<string> LeaveMatches(AttackRun run)
    {
        const int Rounds = 300;
        int matchCount = 0, rejectedCount = 0;
        await Task.WhenAll(attackers.Chunk(6).Select(async group =>
        {
            while (!run.IsOver)
                try
                {
                    var intruders = new List<Intruder>();
                    var seats = await TestMatchRoom.Create(group, MatchModeType.Matching);
                    foreach (var (connection, seat) in group.Zip(seats))
                        intruders.Add(new(server.Host, await connection.Request(seat)));
                    for (int i = 0; i < Rounds && !run.IsOver; i++)
                    {
                        run.AddAccepted(intruders.Sum(static intruder => intruder.SendPlayerRecords()));
                        await Task.Delay(5, CancellationToken.None);
                    }
                    foreach (var intruder in intruders) intruder.Dispose();
                    Interlocked.Increment(ref matchCount);
                }
                catch (CloudException)
                {
                    Interlocked.Increment(ref rejectedCount);
                    await Task.Delay(1000, CancellationToken.None);
                }
        }));
        return $"{run.AcceptedCount} records in {matchCount} matches, {rejectedCount} rejected";
    }

    /// <summary>Opens more connections than one IP address may have. Closed connections are opened again.</summary>
    async Task<string> OpenIdleConnections(AttackRun run)
    {
        const int Connections = 1500;
        int rejectedCount = 0;
        await Task.WhenAll(Enumerable.Range(0, Connections).Select(async _ =>
        {
            while (!run.IsOver)
                try
                {
                    using var connection = await RawConnection.Open(server, ipAddress: address);
                    run.AddAccepted();
                    await connection.ReadUntilClosed(run.End);
                }
                catch (Exception exception) when (exception is WebSocketException or OperationCanceledException)
                {
                    Interlocked.Increment(ref rejectedCount);
                    await Task.Delay(1000, run.End).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
                }
        }));
        return $"{run.AcceptedCount} connections, {rejectedCount} rejected or closed";
    }

    /// <summary>Sends empty messages. Closed connections are opened again.</summary>
    async Task<string> SendEmptyMessages(AttackRun run)
    {
        await Task.WhenAll(Enumerable.Range(0, Accounts).Select(async _ =>
        {
            while (!run.IsOver)
                try
                {
                    await EmptyFrames.Send(server, address, run);
                }
                catch (Exception exception) when (exception is SocketException or OperationCanceledException) { }
        }));
        return $"{run.AcceptedCount} empty messages";
    }

    /// <summary>Opens as many spectator connections as possible, each of which would receive all ticks.</summary>
    async Task<string> WatchMatches(AttackRun run)
    {
        var clients = new List<Intruder>();
        await Task.WhenAll(attackers.Chunk(6).Select(async group =>
        {
            EnterMatch[]? seats = null;
            while (!run.IsOver)
                try
                {
                    seats ??= await TestMatchRoom.Create(group, MatchModeType.Matching);
                    foreach (var (connection, seat) in group.Zip(seats))
                    {
                        var intruder = new Intruder(server.Host,
                            await connection.Request(seat with { IsSpectator = true }));
                        lock (clients) clients.Add(intruder);
                        run.AddAccepted();
                    }
                }
                catch (CloudException) { await Task.Delay(100, CancellationToken.None); }
        }));
        string result =
            $"{clients.Count} connections, {clients.Count(static intruder => intruder.IsConnected)} of them still open";
        foreach (var intruder in clients) intruder.Dispose();
        return result;
    }

    Task WriteLetters(Connection connection, int i)
    {
        string letters = string.Join(' ', Enumerable.Repeat('a', ChatMessage.MaxLength / 2));
        return connection.Request(new WriteTo(victimId, IsRoom: false, letters));
    }

    static async Task BeginMatch(Connection connection, int i)
    {
        var seats = await TestMatchRoom.Create([connection], MatchModeType.Matching);
        await connection.Request(seats[0]);
    }

    static Task SaveLongRow(Connection connection, int i) =>
        connection.Request(new SaveSettings(PlayerSettings.Class,
            new Fields { ["text"] = new string((char)('a' + i % 26), 60_000) }));

    /// <summary>
    /// Saves a map with thousands of entries, and then changes hundreds of them with each request. The server must not
    /// read and write the whole map for each entry, because that would block all other saves.
    /// </summary>
    static Task WriteInPieces(Connection connection, int i)
    {
        const int Entries = 4500, Pieces = 490;
        var set = new Fields();
        if (i == 0)
        {
            var entries = Enumerable.Range(0, Entries);
            set["map"] = entries.ToDictionary(static entry => $"{entry:x4}", static _ => 1);
        }
        for (int entry = 0; i > 0 && entry < Pieces; entry++) set[$"map/{entry:x4}"] = i;
        return connection.Request(new SaveSettings(PlayerSettings.Class, set));
    }

    Task SendMessage(Connection connection, int i) =>
        connection.Request(new SendMessage(chatRoomId, new string('m', ChatMessage.MaxLength)));

    static Task OpenRoom(Connection connection, int i)
    {
        var options = new RoomOptions(6)
        {
            Properties = new() { { "text", new string('r', Properties.MaxCharacters / 2) } },
            PlayerTtl = 600_000,
            EmptyRoomTtl = 600_000,
        };
        return connection.Request(new JoinRoom(Tricks.Guest(connection), Environment.TickCount64 + i, JoinMethod.Create,
            Name: null, Options: options));
    }

    /// <summary>
    /// Asks for a room with unknown rules. The server has to search for it, because a running match may have older
    /// rules.
    /// </summary>
    static async Task RejoinRoom(Connection connection, int i)
    {
        var guest = Tricks.Guest(connection, rules: Guid.NewGuid().ToString());
        try { await connection.Request(new JoinRoom(guest, Environment.TickCount64 + i, JoinMethod.Rejoin, "room")); }
        catch (CloudException exception) when (exception.Code == CloudError.Outdated) { }
    }

    /// <summary>Each friend has several devices, and each device receives the updates of all other friends.</summary>
    async Task<string> SendStatusUpdates(AttackRun run)
    {
        const int Devices = 9;
        var friends = await SignInAll();          // new accounts, which can still send friend requests
        await Task.WhenAll(friends.SelectMany((connection, i) =>
            friends.Skip(i + 1).Select(other => FriendTricks.Befriend(connection, other))));
        long receivedBytes = 0;
        var devices = new List<NonReadingClient>();
        foreach (var connection in friends)
            for (int i = 0; i < Devices && !run.IsOver; i++)
                devices.Add(await NonReadingClient.Enter(server, address, connection.SignedIn!,
                    CancellationToken.None));
        var readers = devices.Select(async device =>
        {
            while (await device.ReadResponse(run.End) is > 0 and var bytes) Interlocked.Add(ref receivedBytes, bytes);
        }).ToArray();
        string sent = await Repeat(friends, run, SetStatus, "updates");
        await Task.WhenAll(readers);
        foreach (var device in devices) device.Dispose();
        foreach (var connection in friends) await connection.DisposeAsync();
        return $"{sent}, {receivedBytes >> 20} MB received";

        static Task SetStatus(Connection connection, int i)
        {
            string text = new((char)('a' + i % 26), 190);
            var status = Enumerable.Range(0, 10).ToDictionary(static key => $"{key}", string? (_) => text);
            return connection.Request(new SetPresence(true, status));
        }
    }

    /// <summary>Half of the packets are random. The others look like many messages in one packet.</summary>
    async Task<string> SendJunk(AttackRun run)
    {
        const byte MergedPacket = 13;
        var sockets = Enumerable.Range(0, JunkPorts).Select(_ => new UdpClient()).ToArray();
        foreach (var socket in sockets) socket.Connect(IPAddress.Loopback, relayPort);
        byte[] noise = new byte[64];
        byte[] mergedPacket = [MergedPacket, .. new byte[63]];
        while (!run.IsOver)
        {
            for (int i = 0; i < JunkAtOnce; i++)
            {
                Random.Shared.NextBytes(noise);
                sockets[run.AcceptedCount % JunkPorts].Send(i % 2 == 0 ? noise : mergedPacket);
                run.AddAccepted();
            }
            await Task.Delay(10, CancellationToken.None);
        }
        foreach (var socket in sockets) socket.Dispose();
        return $"{run.AcceptedCount} packets";
    }

    /// <summary>Repeats requests with large responses, and never reads the responses.</summary>
    async Task<string> IgnoreResponses(AttackRun run)
    {
        foreach (var connection in attackers.Take(LongRows)) await SaveLongRow(connection, 0);
        var request = new GetPlayersRows(PlayerSettings.Class,
            [.. attackers.Take(LongRows).Select(static connection => connection.SignedIn!.User.Id)]);
        var clients = new List<NonReadingClient>();
        try
        {
            foreach (var connection in attackers.Take(10))
                for (int i = 0; i < 4; i++)
                    clients.Add(await NonReadingClient.Enter(server, address, connection.SignedIn!, run.End));
            await Task.Delay(200, run.End);             // time to sign in, because the clients don't read the response
            while (!run.IsOver)
            {
                foreach (var client in clients)
                    if (await client.SendRequest(request, run.End)) run.AddAccepted();
                await Task.Delay(50, run.End);
            }
        }
        catch (OperationCanceledException) { }
        string result = $"{clients.Count} connections sent {run.AcceptedCount} requests, "
            + $"{clients.Count(static client => client.IsClosed)} were closed";
        foreach (var client in clients) client.Dispose();
        return result;
    }

    public async ValueTask DisposeAsync()
    {
        foreach (var connection in attackers) await connection.DisposeAsync();
    }
}
