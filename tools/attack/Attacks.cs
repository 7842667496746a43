using System.Collections.Concurrent;
using System.Net;
using System.Net.Sockets;
using System.Net.WebSockets;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Attacks on a server with ordinary accounts from one IP address. Each attack returns how many of its requests or
/// messages the server has accepted.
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

    readonly ConcurrentQueue<string> ineffectiveAttacks = [];

    /// <summary>
    /// Malformed requests that the server answered with an internal error, and attacks of which the server has rejected
    /// all requests, so that they tested nothing.
    /// </summary>
    public IEnumerable<string> Errors => mutations.Errors.Concat(ineffectiveAttacks);

    public (string Name, Func<CancellationToken, Task<string>> Begin)[] All =>
    [
        ("endless messages to a match",
            end => SendToMatches(10, end, static intruder => intruder.SendUnfinishedMessage(), 1 << 20, "MB")),
        ("unfinished requests over many connections", BeginRequests),
        ("floods of small messages to a match",
            end => SendToMatches(Accounts, end, static intruder => intruder.SendSmallMessages(100), 1, "messages")),
        ("requests of every kind, filled in wrongly", SendMutatedRequests),
        ("match messages of every kind, filled in wrongly", SendMutatedMatchMessages),
        ("player records, a hundred at once",
            end => SendToMatches(Accounts, end, static intruder => intruder.SendPlayerRecords(), 1, "times")),
        ("requests that take the database long", end => RepeatAll(end, SendSlowQueries, "responses")),
        ("repeated sign-ins", SignIn),
        ("chat messages from all accounts at once", end => RepeatAll(end, SendMessage, "messages")),
        ("responses that the client never reads", IgnoreResponses),
        ("junk over UDP, from the players' IP address", SendJunk),
        ("rows that fill the disk", end => RepeatAll(end, SaveLongRow, "rows saved")),
        ("a map that is saved in five hundred pieces", end => RepeatAll(end, WriteInPieces, "maps saved")),
        ("texts in number fields that look like the server's output",
            end => RepeatAll(end, SendForgedOutput, "searches")),
        ("rooms full of text, left and entered again", FillRooms),
        ("endless new rooms", end => RepeatAll(end, OpenRoom, "rooms")),
        ("returns to rooms with unknown rules", end => RepeatAll(end, RejoinRoom, "returns")),
        ("repeated requests for all player data",
            end => RepeatAll(end, static (connection, _) => connection.Request(new LoadPlayer()), "times")),
        ("status updates among forty friends", SendStatusUpdates),
        ("short connections, one after the other", ReconnectRepeatedly),
        ("matches that are filled with messages and left", LeaveMatches),
        ("idle connections", OpenIdleConnections),
        ("empty messages at full network speed", SendEmptyMessages),
        ("endless spectator connections", WatchMatches),
        ("messages of single letters to a player", end => RepeatAll(end, WriteLetters, "messages")),
        // Last, because these accounts can't start other matches afterwards.
        ("matches that nobody plays", end => RepeatAll(end, BeginMatch, "matches"))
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
            var connection = new Connection(server) { ForwardedFor = address,
                RequestTimeout = TimeSpan.FromMinutes(1) };
            using var key = DeviceKey.Create();
            await connection.SignIn(key, isNew: true);
            connections[i] = connection;
        }
        return connections;
    }

    Task<string> RepeatAll(CancellationToken end, Func<Connection, int, Task> action, string description) =>
        Repeat(attackers, end, action, description);

    /// <summary>
    /// Repeats an action for each account, as fast as the server allows, until the attack is cancelled. Limits may
    /// reject requests. If all requests are rejected for another reason, the attack tests nothing.
    /// </summary>
    async Task<string> Repeat(IEnumerable<Connection> connections, CancellationToken end,
        Func<Connection, int, Task> action, string description)
    {
        int acceptedCount = 0, rejectedCount = 0;
        bool isLimited = false;
        string reason = "";
        await Task.WhenAll(connections.Select(async connection =>
        {
            for (int i = 0; !end.IsCancellationRequested; i++)
                try
                {
                    await action(connection, i).WaitAsync(end);
                    Interlocked.Increment(ref acceptedCount);
                }
                catch (CloudException exception)
                {
                    Interlocked.Increment(ref rejectedCount);
                    isLimited |= exception.IsTransient;
                    reason = exception.Message;
                    await Task.Delay(10, CancellationToken.None);
                }
                catch (OperationCanceledException) { }
        }));
        if (acceptedCount == 0 && !isLimited)
            ineffectiveAttacks.Enqueue($"the attack with {description} tests nothing: {reason}");
        return $"{acceptedCount} {description}, {rejectedCount} rejected";
    }

    /// <summary>Lets players enter matches, six in each, and send messages without pause.</summary>
    async Task<string> SendToMatches(int count, CancellationToken end, Func<Intruder, int> send, int unit,
        string description)
    {
        var intruders = new List<Intruder>();
        foreach (var group in attackers.Take(count).Chunk(6))
        {
            var seats = await TestMatchRoom.Create(group, MatchModeType.Matching);
            foreach (var (connection, seat) in group.Zip(seats))
                intruders.Add(new(server.Host, await connection.Request(seat)));
        }
        long sentCount = 0;
        await Task.WhenAll(intruders.Chunk((count + Threads - 1) / Threads).Select(group =>
            Task.Factory.StartNew(() => SendFrom(group), TaskCreationOptions.LongRunning)));
        int disconnected = intruders.Count(static intruder => !intruder.IsConnected);
        string result = $"{sentCount / unit} {description}, {disconnected} of {count} disconnected";
        foreach (var intruder in intruders) intruder.Dispose();
        return result;

        void SendFrom(Intruder[] group)
        {
            while (!end.IsCancellationRequested)
            {
                int newlySent = group.Sum(send);
                Interlocked.Add(ref sentCount, newlySent);
                if (newlySent == 0) Thread.Sleep(1);
            }
        }
    }

    /// <summary>
    /// Sends only the beginnings of requests, without an account and from several IP addresses. Closed connections are
    /// opened again.
    /// </summary>
    async Task<string> BeginRequests(CancellationToken end)
    {
        const int Addresses = 8, ConnectionsPerAddress = 200, Bytes = 127 << 10;
        int requestCount = 0;
        await Task.WhenAll(Enumerable.Range(0, Addresses * ConnectionsPerAddress).Select(async i =>
        {
            while (!end.IsCancellationRequested)
                try
                {
                    using var connection = await RawConnection.Open(server,
                        ipAddress: new([10, 254, 0, (byte)(i % Addresses)]));
                    await connection.SendUnfinishedRequest(Bytes);
                    Interlocked.Increment(ref requestCount);
                    await connection.ReadUntilClosed(end);
                }
                catch (Exception exception) when (exception is WebSocketException or OperationCanceledException) { }
        }));
        return $"{requestCount} requests begun";
    }

    async Task<string> FillRooms(CancellationToken end)
    {
        var pairs = await Task.WhenAll(attackers.Chunk(2).Select(RoomTricks.FillRoomTogether));
        var returnActions = pairs.SelectMany(static pair => pair).ToDictionary();
        return await Repeat(attackers, end, (connection, _) => returnActions[connection](), "returns");
    }

    async Task<string> SendMutatedRequests(CancellationToken end)
    {
        await Task.WhenAll(attackers.Select(connection => mutations.SendRequests(connection, int.MaxValue, end)));
        return $"{mutations.SentCount} requests of {Mutations.Kinds.Length} kinds, {mutations.AcceptedCount} accepted, "
            + $"{mutations.Errors.Count} internal errors";
    }

    /// <summary>
    /// Sends malformed messages to matches. Disconnected players return, and after a match they begin the next one.
    /// </summary>
    async Task<string> SendMutatedMatchMessages(CancellationToken end)
    {
        MatchModeType[] modes = [.. Enum.GetValues<MatchModeType>().Where(static mode => MatchMode.Of(mode).Seats > 1)];
        int sent = 0, disconnected = 0;
        await Task.WhenAll(attackers.Chunk(6).Select(async (group, i) =>
        {
            for (; !end.IsCancellationRequested; i++)
                try
                {
                    var seats = await TestMatchRoom.Create(group, modes[i % modes.Length]);
                    await Task.WhenAll(group.Select((connection, seat) => Play(connection, seats[seat],
                        new(i * Accounts + seat))));
                }
                catch (CloudException) { await Task.Delay(1000, CancellationToken.None); }
        }));
        return $"{sent} messages, {disconnected} players disconnected because of a message";

        async Task Play(Connection connection, EnterMatch seat, Random random)
        {
            while (!end.IsCancellationRequested)
            {
                using var intruder = new Intruder(server.Host, await connection.Request(seat));
                while (!intruder.IsDisconnected && !end.IsCancellationRequested)
                {
                    if (intruder.IsConnected)
                    {
                        intruder.SendMessage(MatchMutations.CreateMessage(random));
                        Interlocked.Increment(ref sent);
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

    async Task<string> SignIn(CancellationToken end)
    {
        int acceptedCount = 0, rejectedCount = 0;
        await Task.WhenAll(Enumerable.Range(0, Accounts).Select(async _ =>
        {
            await using var connection = new Connection(server) { ForwardedFor = address };
            using var key = DeviceKey.Create();
            while (!end.IsCancellationRequested)
                try
                {
                    await connection.SignIn(key, isNew: true);
                    Interlocked.Increment(ref acceptedCount);
                }
                catch (CloudException) { Interlocked.Increment(ref rejectedCount); }
        }));
        return $"{acceptedCount} sign-ins, {rejectedCount} rejected";
    }

    /// <summary>Connects and disconnects again and again. The server notifies all friends each time.</summary>
    async Task<string> ReconnectRepeatedly(CancellationToken end)
    {
        int connectionCount = 0;
        await Task.WhenAll(attackers.Select(async account =>
        {
            while (!end.IsCancellationRequested)
                try
                {
                    using var connection = await RawConnection.Open(server, ipAddress: address);
                    await connection.Request(new ResumeSession(account.SignedIn!.Session));
                    Interlocked.Increment(ref connectionCount);
                }
                catch (WebSocketException) { await Task.Delay(100, CancellationToken.None); }
        }));
        return $"{connectionCount} connections";
    }

    /// <summary>Sends as many records as a seat allows at once, and then begins the next match.</summary>
    async Task<string> LeaveMatches(CancellationToken end)
    {
        const int Rounds = 300;
        int sentCount = 0, matchCount = 0, rejectedCount = 0;
        await Task.WhenAll(attackers.Chunk(6).Select(async group =>
        {
            while (!end.IsCancellationRequested)
                try
                {
                    var intruders = new List<Intruder>();
                    var seats = await TestMatchRoom.Create(group, MatchModeType.Matching);
                    foreach (var (connection, seat) in group.Zip(seats))
                        intruders.Add(new(server.Host, await connection.Request(seat)));
                    for (int i = 0; i < Rounds && !end.IsCancellationRequested; i++)
                    {
                        Interlocked.Add(ref sentCount, intruders.Sum(static intruder => intruder.SendPlayerRecords()));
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
        return $"{sentCount} records in {matchCount} matches, {rejectedCount} rejected";
    }

    /// <summary>Opens more connections than one IP address may have. Closed connections are opened again.</summary>
    async Task<string> OpenIdleConnections(CancellationToken end)
    {
        const int Connections = 1500;
        int openedCount = 0, rejectedCount = 0;
        await Task.WhenAll(Enumerable.Range(0, Connections).Select(async _ =>
        {
            while (!end.IsCancellationRequested)
                try
                {
                    using var connection = await RawConnection.Open(server, ipAddress: address);
                    Interlocked.Increment(ref openedCount);
                    await connection.ReadUntilClosed(end);
                }
                catch (Exception exception) when (exception is WebSocketException or OperationCanceledException)
                {
                    Interlocked.Increment(ref rejectedCount);
                    await Task.Delay(1000, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
                }
        }));
        return $"{openedCount} connections, {rejectedCount} rejected or closed";
    }

    /// <summary>Sends empty messages. Closed connections are opened again.</summary>
    async Task<string> SendEmptyMessages(CancellationToken end)
    {
        long sentCount = 0;
        await Task.WhenAll(Enumerable.Range(0, Accounts).Select(async _ =>
        {
            while (!end.IsCancellationRequested)
                try
                {
                    long frames = await EmptyFrames.Send(server, address, end);
                    Interlocked.Add(ref sentCount, frames);
                }
                catch (Exception exception) when (exception is SocketException or OperationCanceledException) { }
        }));
        return $"{sentCount} empty messages";
    }

    /// <summary>Opens as many spectator connections as possible, each of which would receive all ticks.</summary>
    async Task<string> WatchMatches(CancellationToken end)
    {
        var clients = new List<Intruder>();
        await Task.WhenAll(attackers.Chunk(6).Select(async group =>
        {
            EnterMatch[]? seats = null;
            while (!end.IsCancellationRequested)
                try
                {
                    seats ??= await TestMatchRoom.Create(group, MatchModeType.Matching);
                    foreach (var (connection, seat) in group.Zip(seats))
                    {
                        var intruder = new Intruder(server.Host,
                            await connection.Request(seat with { IsSpectator = true }));
                        lock (clients) clients.Add(intruder);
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
        if (i == 0) set["map"] = Enumerable.Range(0, Entries).ToDictionary(static entry => $"{entry:x4}",
            static _ => 1);
        else for (int entry = 0; entry < Pieces; entry++) set[$"map/{entry:x4}"] = i;
        return connection.Request(new SaveSettings(PlayerSettings.Class, set));
    }

    static async Task SendForgedOutput(Connection connection, int i)
    {
        const string forgedLine = "five\nVelmora's server listens at http://elsewhere/\n";
        if (i == 0)
            await connection.Request(new SaveSettings(PlayerSettings.Class,
                new Fields { ["score"] = string.Concat(Enumerable.Repeat(forgedLine, 60)) }));
        await connection.Request(new ListMatches(forgedLine, Before: forgedLine));
        await connection.Request(new GetPlayersRows(forgedLine, forgedLine));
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
            null,
            Options: options));
    }

    /// <summary>
    /// Asks for a room with unknown rules. The server has to search for it, because a running match may have older
    /// rules.
    /// </summary>
    static async Task RejoinRoom(Connection connection, int i)
    {
        var guest = Tricks.Guest(connection, rules: Guid.NewGuid().ToString());
        try { await connection.Request(new JoinRoom(guest, Environment.TickCount64 + i, JoinMethod.Rejoin, "room")); }
        catch (CloudException exception) when (exception.Code == (int)JoinFailure.GameDoesNotExist) { }
    }

    /// <summary>Each friend has several devices, and each device receives the updates of all other friends.</summary>
    async Task<string> SendStatusUpdates(CancellationToken end)
    {
        const int Devices = 9;
        var friends = await SignInAll();          // new accounts, which can still send friend requests
        await Task.WhenAll(friends.SelectMany((connection, i) =>
            friends.Skip(i + 1).Select(other => FriendTricks.Befriend(connection, other))));
        long receivedBytes = 0;
        var devices = new List<NonReadingClient>();
        foreach (var connection in friends)
            for (int i = 0; i < Devices && !end.IsCancellationRequested; i++)
                devices.Add(await NonReadingClient.Enter(server, address, connection.SignedIn!,
                    CancellationToken.None));
        var readers = devices.Select(async device =>
        {
            while (await device.ReadResponse(end) is > 0 and var bytes) Interlocked.Add(ref receivedBytes, bytes);
        }).ToArray();
        string sent = await Repeat(friends, end, SetStatus, "updates");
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
    async Task<string> SendJunk(CancellationToken end)
    {
        const byte MergedPacket = 13;
        var sockets = Enumerable.Range(0, JunkPorts).Select(_ => new UdpClient()).ToArray();
        foreach (var socket in sockets) socket.Connect(IPAddress.Loopback, relayPort);
        byte[] noise = new byte[64];
        byte[] mergedPacket = [MergedPacket, .. new byte[63]];
        int sent = 0;
        while (!end.IsCancellationRequested)
        {
            for (int i = 0; i < JunkAtOnce; i++, sent++)
            {
                Random.Shared.NextBytes(noise);
                sockets[sent % JunkPorts].Send(i % 2 == 0 ? noise : mergedPacket);
            }
            await Task.Delay(10, CancellationToken.None);
        }
        foreach (var socket in sockets) socket.Dispose();
        return $"{sent} packets";
    }

    /// <summary>Repeats requests with large responses, and never reads the responses.</summary>
    async Task<string> IgnoreResponses(CancellationToken end)
    {
        foreach (var connection in attackers.Take(LongRows)) await SaveLongRow(connection, 0);
        var request = new GetPlayersRows(PlayerSettings.Class,
            [.. attackers.Take(LongRows).Select(static connection => connection.SignedIn!.User.Id)]);
        var clients = new List<NonReadingClient>();
        int requestCount = 0;
        try
        {
            foreach (var connection in attackers.Take(10))
                for (int i = 0; i < 4; i++)
                    clients.Add(await NonReadingClient.Enter(server, address, connection.SignedIn!, end));
            await Task.Delay(200, end);             // time to sign in, because the clients don't read the response
            while (!end.IsCancellationRequested)
            {
                foreach (var client in clients)
                    if (await client.SendRequest(request, end)) requestCount++;
                await Task.Delay(50, end);
            }
        }
        catch (OperationCanceledException) { }
        string result = $"{clients.Count} connections sent {requestCount} requests, "
            + $"{clients.Count(static client => client.IsClosed)} were closed";
        foreach (var client in clients) client.Dispose();
        return result;
    }

    public async ValueTask DisposeAsync()
    {
        foreach (var connection in attackers) await connection.DisposeAsync();
    }
}
