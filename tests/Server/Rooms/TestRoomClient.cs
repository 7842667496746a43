/*
 * Drives players' room clients against test servers and records what they are told. A player signs
 * in over a connection and gets a room client that reports back to it; the player turns those
 * reports into lines of one shared log, each starting with the player's name. Until dispatches the
 * waiting events of all players while it waits, so a test acts, waits with Until and then compares
 * the log. Generated room names become numbers on the way, which keeps expected logs the same from
 * run to run.
 */
using System.Runtime.CompilerServices;

namespace Velmora.Server.Tests;

/// <summary>Players in rooms. Their clients write all events into one log.</summary>
sealed class TestRoomClients : IAsyncDisposable
{
    /// <summary>
    /// Adding takes a lock, because ConnectMany lets several players enter at once. Restart leaves
    /// the old client in the list, so that one is still dispatched and disposed.
    /// </summary>
    readonly List<TestRoomClient> clients = [];

    public List<string> Log { get; } = [];

    /// <summary>
    /// Rooms with generated names. The log shows the number of a room in this list instead of its name.
    /// </summary>
    public List<string> Rooms { get; } = [];

    /// <summary>
    /// Makes a new key per call, so entering twice with one name means two keys; Restart passes the
    /// old key on instead.
    /// </summary>
    public Task<TestRoomClient> Enter(string name, params Uri[] servers) =>
        Enter(name, DeviceKey.Create(), Connect(servers));

    /// <summary>Signs in and connects two players.</summary>
    public async Task<(TestRoomClient Mimi, TestRoomClient Tom)> ConnectPair(Uri server)
    {
        var mimi = await Enter("Mimi", server);
        var tom = await Enter("Tom", server);
        mimi.Connect();
        tom.Connect();
        // Waiting dispatches the events of both, so callers get a pair that is already connected.
        await Until(() => mimi.Client.IsConnected && tom.Client.IsConnected);
        return (mimi, tom);
    }

    /// <summary>Signs in and connects several players at once.</summary>
    /// <param name="servers">returns the addresses that a player gets, by the player's number</param>
    public async Task<TestRoomClient[]> ConnectMany(int count, Func<int, Uri[]> servers)
    {
        // Numbers start at 0: a count of 3 gives cat0, cat1 and cat2. WhenAll keeps that order, so
        // an index in the result is the player's number, whichever sign-in ends first.
        var newClients = await Task.WhenAll(Enumerable.Range(0, count).Select(i => Enter("cat" + i, servers(i))));
        foreach (var client in newClients) client.Connect();
        await Until(() => newClients.All(c => c.Client.IsConnected));
        return newClients;
    }

    /// <summary>Replaces a player's client, as after a crash.</summary>
    public Task<TestRoomClient> Restart(TestRoomClient client, params Uri[] servers) =>
        Enter(client.Name, client.Key, Connect(servers));

    static Connection Connect(Uri[] servers) =>
        new(servers)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout, FailoverTimeout = TimeSpan.FromMinutes(1)
        };

    public async Task<TestRoomClient> Enter(string name, DeviceKey key, Connection connection)
    {
        // The name also serves as openid. The Id for the room client comes from the answer, so
        // signing in has to be finished before the client is made.
        var user = (await connection.SignIn(key, "test", new() { ["openid"] = name }, name)).User;
        await connection.Request(new LoadPlayer());
        var client = new TestRoomClient(this, name, connection, user.Id) { Key = key };
        lock (clients) clients.Add(client);
        return client;
    }

    /// <summary>Updates all clients until the condition is true.</summary>
    public Task Until(Func<bool> condition, [CallerArgumentExpression(nameof(condition))] string description = "") =>
        Wait.Until(() =>
    {
        // Tested before dispatching: if the condition already holds, waiting events stay where
        // they are until a later call.
        if (condition()) return true;
        foreach (var client in clients.ToArray()) client.Client.DispatchEvents();
        return false;
    }, () => string.Join('\n', Log), description);

    public async ValueTask DisposeAsync()
    {
        // The connection closes before its key goes, so the key still exists while the connection
        // shuts down.
        foreach (var client in clients)
        {
            await client.Connection.DisposeAsync();
            client.Key.Dispose();
        }
    }
}

/// <summary>A player's client for rooms. It writes all events into the log.</summary>
sealed class TestRoomClient : IRoomListener
{
    readonly TestRoomClients clients;

    public TestRoomClient(TestRoomClients clients, string name, Connection connection, string id)
    {
        this.clients = clients;
        Name = name;
        Connection = connection;
        Id = id;
        // Comes last, because the room client gets this object as its listener and the callbacks
        // need Name and the log.
        Client = new(connection, this);
    }

    public string Name { get; }
    public required DeviceKey Key { get; init; }
    public Connection Connection { get; }
    public string Id { get; }
    public RoomClient Client { get; }
    /// <summary>
    /// Null outside a room in spite of its type, so read it only while the player is in one.
    /// </summary>
    public Room Room => Client.CurrentRoom!;
    public IReadOnlyList<RoomEntry> ListedRooms { get; private set; } = [];
    public int TotalPlayerCount { get; private set; }

    public void Connect(string region = "eu", string rules = "")
    {
        // A refused attempt fails the test here, before the Id from the sign-in is handed over.
        Assert.True(Client.Connect(new("velmora", "web", rules, region)));
        Client.UserId = Id;
    }

    void Log(string text) => clients.Log.Add($"{Name}: {text}");

    string Describe(string room)
    {
        // Only names that parse as a GUID are replaced; others appear as they are. The first GUID
        // mentioned becomes "room 1", the next new one "room 2", and a repeated one keeps its
        // number.
        if (!Guid.TryParse(room, out _)) return room;
        if (!clients.Rooms.Contains(room)) clients.Rooms.Add(room);
        return "room " + (clients.Rooms.IndexOf(room) + 1);
    }

    /// <summary>
    /// Sorted by key, so the order of insertion doesn't show: b=2 and a=1 give "a=1 b=2".
    /// </summary>
    static string Format(Properties properties) =>
        string.Join(' ', properties.OrderBy(p => p.Key, StringComparer.Ordinal).Select(p => $"{p.Key}={p.Value}"));

    public void OnConnected() { }
    public void OnConnectedToMaster() => Log("ready");
    public void OnDisconnected(DisconnectCause cause) => Log("disconnected, " + cause);
    public void OnRegionListReceived(IReadOnlyList<Region> regions) =>
        Log("regions " + string.Join(' ', regions.Select(r => r.Code)));
    public void OnJoinedLobby() => Log("enters the lobby");
    public void OnLeftLobby() => Log("leaves the lobby");
    public void OnRoomListUpdate(IReadOnlyList<RoomEntry> rooms)
    {
        // Holds just the latest update, removed rooms included; nothing is merged with the list
        // before.
        ListedRooms = rooms;
        foreach (var room in rooms)
        {
            string state = $"{room.PlayerCount}/{room.MaxPlayers} {Format(room.Properties)}";
            Log($"list: {Describe(room.Name)} {(room.IsRemoved ? "is gone" : state)}");
        }
    }
    /// <summary>
    /// Kept as a number without a log line, so a change of statistics doesn't disturb an expected
    /// log.
    /// </summary>
    public void OnLobbyStatisticsUpdate(IReadOnlyList<LobbyStatistics> lobbies) =>
        TotalPlayerCount = lobbies.Sum(l => l.PlayerCount);
    public void OnCreatedRoom() => Log("creates the room");
    /// <summary>
    /// The cast makes the log show the failure's name instead of its number.
    /// </summary>
    public void OnCreateRoomFailed(int code, string message) => Log("can't create the room, " + (JoinFailure)code);
    public void OnJoinedRoom()
    {
        // "?" marks an inactive player and "!" the master, as in "Mimi: is in room 1 with Mimi!
        // Tom?".
        var players = Room.Players.Select(static player =>
            player.NickName + (player.IsInactive ? "?" : "") + (player.IsMasterClient ? "!" : ""));
        Log($"is in {Describe(Room.Name)} with {string.Join(' ', players)}");
    }
    public void OnJoinRoomFailed(JoinFailure code, string message) => Log("can't join, " + code);
    public void OnJoinRandomFailed(int code, string message) => Log("finds no room, " + (JoinFailure)code);
    public void OnLeftRoom() => Log("has left");
    public void OnPlayerEnteredRoom(RoomPlayer player) => Log($"{player.NickName} joins");
    /// <summary>
    /// A player is only away if he is inactive and still listed in the room; an inactive one who is
    /// no longer listed has left.
    /// </summary>
    public void OnPlayerLeftRoom(RoomPlayer player) =>
        Log($"{player.NickName} {(player.IsInactive && Room.Players.Contains(player) ? "is away" : "leaves")}");
    public void OnMasterClientSwitched(RoomPlayer master) => Log($"{master.NickName} is master");
    public void OnRoomPropertiesUpdate(Properties changed) => Log("room " + Format(changed));
    public void OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) =>
        Log($"{player.NickName} {Format(changed)}");
}
