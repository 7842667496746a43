using System.Net;
using System.Net.Sockets;
using System.Text.Json;
using Dapper;

namespace Velmora.Server.Tests;

/// <summary>
/// A server with a database of its own, and players who connect to it. The database is a SQLite file, or
/// on the PostgreSQL server that VELMORA_TEST_DATABASE names. CI runs all tests with each of them.
/// </summary>
sealed class TestServer : IAsyncDisposable
{
    const int PortsPerRun = 500;

    static readonly Lazy<(int FirstPort, FileStream LockFile)> ports = new(ReservePorts);
    static int lastPort;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    readonly int port = FreePort();
    readonly List<Connection> connections = [];
    TimeProvider clock = TimeProvider.System;
    VelmoraServer server = null!;
    double matchSpeed, rateLimitFactor;
    int? maxStepsPerStatement;
    Database? directDatabase;

    /// <summary>The connection string of a PostgreSQL server for tests; null without one.</summary>
    public static string? SharedDatabase => Environment.GetEnvironmentVariable("VELMORA_TEST_DATABASE");

    /// <summary>The database, without going through the server.</summary>
    Database DirectDatabase => directDatabase ??= Server.Database.Create(Database);

    /// <summary>
    /// Returns a port that was never returned before, and that the system doesn't assign to programs. So this port and
    /// the next one are free when the server restarts.
    /// </summary>
    public static int FreePort()
    {
        while (true)
        {
            int port = ports.Value.FirstPort + Interlocked.Add(ref lastPort, 2) % PortsPerRun;
            if (IsFree(port) && IsFree(port + 1)) return port;
        }
    }

    static bool IsFree(int port)
    {
        try
        {
            using Socket tcp = new(AddressFamily.InterNetwork, SocketType.Stream, ProtocolType.Tcp),
                udp = new(AddressFamily.InterNetwork, SocketType.Dgram, ProtocolType.Udp);
            foreach (var socket in (Socket[])[tcp, udp]) socket.Bind(new IPEndPoint(IPAddress.Any, port));
            return true;
        }
        catch (SocketException) { return false; }
    }

    /// <summary>
    /// Reserves ports. Several test runs may be active at the same time. While this run has the file open, the others
    /// don't use these ports.
    /// </summary>
    static (int FirstPort, FileStream LockFile) ReservePorts()
    {
        for (int first = 20_000; first < 30_000; first += PortsPerRun)
            try
            {
                string file = Path.Combine(Path.GetTempPath(), $"velmora-ports-{first}");
                return (first, new(file, FileMode.OpenOrCreate, FileAccess.ReadWrite, FileShare.None));
            }
            catch (Exception exception) when (exception is IOException or UnauthorizedAccessException) { }
        throw new IOException("too many tests run at once: all ports are taken");
    }

    /// <param name="clock">The server's clock, which the test can change.</param>
    /// <param name="speed">Match seconds per second.</param>
    /// <param name="rateLimitFactor">See <see cref="ServerOptions.RateLimitFactor"/>.</param>
    /// <param name="maxStepsPerStatement">See <see cref="ServerOptions.MaxStepsPerStatement"/>.</param>
    public static async Task<TestServer> Start(TimeProvider? clock = null, double speed = 1, double rateLimitFactor = 1,
        int? maxStepsPerStatement = null)
    {
        var test = new TestServer
        {
            maxStepsPerStatement = maxStepsPerStatement,
            clock = clock ?? TimeProvider.System, matchSpeed = speed, rateLimitFactor = rateLimitFactor,
            MatchTime = new(speed)
        };
        test.Database = Path.Combine(test.folder.FullName, "test.db");
        if (SharedDatabase is { } shared)
        {
            string name = "test" + Guid.NewGuid().ToString("N");
            await using var adminDatabase = Server.Database.Create(shared + ";Database=postgres");
            await adminDatabase.Read(c => c.ExecuteAsync("create database " + name));
            test.Database = $"{shared};Database={name}";
        }
        await test.Restart();
        return test;
    }

    /// <summary>The file or connection string of the server's database.</summary>
    public string Database { get; private set; } = "";

    public Uri Address => server.Address;

    /// <summary>The folder with the ticks of running matches.</summary>
    public string MatchFolder => Path.Combine(folder.FullName, "matches");

    /// <summary>The time of matches that run faster than real time.</summary>
    public MatchClock MatchTime { get; private init; } = null!;

    /// <summary>The checksum of the last match that was simulated to its end.</summary>
    public ulong LastChecksum { get; private set; }

    /// <param name="edition">Replaces the edition in the data.</param>
    /// <param name="data">Replaces the game's data.</param>
    /// <param name="program">Replaces the program's version, as an update does.</param>
    public async Task Restart(Edition? edition = null, string? data = null, string? program = null)
    {
        if (server != null) await server.DisposeAsync();
        server = await VelmoraServer.Start(new()
        {
            Database = Database, Matches = MatchFolder, HasStandIns = true,
            StartsRoomsOnDemand = true, Port = port, Edition = edition, Data = data,
            Content = data == null ? static () => Task.Run(static () => Sim.Tests.GameContent.Content) : null,
            Program = program ?? Sim.Content.CodeFingerprint, MaxStepsPerStatement = maxStepsPerStatement,
            Clock = clock, RateLimitFactor = rateLimitFactor, MatchSpeed = matchSpeed,
            MatchClock = matchSpeed == 1 ? null : MatchTime,
            OnMatchSimulated = (_, sum) => LastChecksum = sum
        });
    }

    /// <summary>Stops the server, but keeps its database.</summary>
    public async Task Stop() => await server.DisposeAsync();

    /// <param name="ipAddress">the player's IP address; null for this machine's</param>
    public Connection Connect(IPAddress? ipAddress = null)
    {
        var connection = new Connection(Address)
        {
            Clock = FairClock.Read,
            RequestTimeout = Wait.Timeout,
            ForwardedFor = ipAddress,
        };
        connections.Add(connection);
        return connection;
    }

    /// <summary>Signs in a new player.</summary>
    public async Task<(Connection Connection, User User)> Enter()
    {
        var connection = Connect();
        var user = await connection.SignIn(DeviceKey.Create(), isNew: true);
        return (connection, user);
    }

    /// <summary>Runs a query without going through the server.</summary>
    public Task<T[]> Sql<T>(string query, object? values = null) =>
        DirectDatabase.Read(async c => (await c.QueryAsync<T>(query, values)).ToArray());

    /// <summary>Runs an operator's command.</summary>
    public Task<string> RunCommand(params string[] arguments) => OperatorCommands.Run(arguments, Database);

    /// <summary>Ends a match with this result and records it for its players.</summary>
    public Task End(Rules.MatchResult result) => server.RecordResult(result);

    /// <summary>
    /// Overwrites fields of a player's row, whatever the rules say. The player's client gets a notification, which may
    /// arrive before or after its next request.
    /// </summary>
    public Task<string> ChangeRow(string account, string className, Fields fields) =>
        server.OverwriteRow(account, className, fields);

    public Task<string> ChangeRow<T>(string account, Action<T> change) where T : class, IRow, new() =>
        server.OverwriteRow(account, change);

    /// <summary>Adds a row without going through the server.</summary>
    public Task InsertRow(string className, string owner, object fields, string? id = null) =>
        InsertRow([(className, owner, fields, id)]);

    /// <summary>Adds many rows at once.</summary>
    public Task InsertRow(IEnumerable<(string Class, string Owner, object Fields, string? Id)> rows)
    {
        var ids = new IdGenerator(TimeProvider.System);
        var values = rows.Select(row =>
        {
            string id = row.Id ?? ids.Next();
            string data = CloudJson.Write(row.Fields).GetRawText().Replace("'", "''");
            return $"('{row.Class}', '{id}', '{row.Owner}', '{id}', 1, 1, 1, '{data}')";
        });
        return Sql<int>($"""
            insert into record (class, id, owner, slot, revision, created, updated, data)
            values {string.Join(", ", values)} returning 1
            """);
    }

    /// <summary>Adds a match as the server that runs it does.</summary>
    public Task InsertRow(string id, RunningMatch match) => Add(id, match, id);

    /// <summary>Gives a player a seat in a match, with a payment into its pot.</summary>
    public Task InsertSeat(string match, string player, int? paid = null) =>
        Add(player, new StoredSeat(match, paid: paid), StoredSeat.GetRowId(match, player));

    Task Add<T>(string owner, T row, string id) where T : class, IRow
    {
        var store = new RowStore(DirectDatabase, new(clock), clock);
        return DirectDatabase.RunTransaction(transaction => store.Add(transaction, owner, row, id));
    }

    /// <summary>
    /// Returns a player's rows of a class, the oldest first. Without a player, returns the rows that all players share.
    /// </summary>
    public async Task<T[]> GetRows<T>(string player = "") where T : class, IRow, new()
    {
        var rows = await Sql<StoredRow>($"{StoredRow.SelectFrom<T>()} and owner = @player order by id", new { player });
        return Array.ConvertAll(rows, static row => row.As<T>());
    }

    /// <summary>
    /// Waits until the player has a seat in a search room. Returns the name of that room, which clients don't know.
    /// </summary>
    public Task<string> FindSearchRoom(Connection player) => FindSearchRoom(player.SignedIn!.User.Id);

    public async Task<string> FindSearchRoom(string player)
    {
        string? roomName = null;
        await Wait.Until(async () =>
        {
            string[] rooms = await Sql<string>("select data from room where data is not null");
            roomName = rooms.Select(static data => JsonSerializer.Deserialize<ServerRoom>(data, CloudJson.Options)!)
                .FirstOrDefault(room => room.Search != null && room.Find(player) != null)?.Name;
            return roomName != null;
        }, description: "the player has a seat in a search room");
        return roomName!;
    }

    /// <summary>Returns the only row of a class.</summary>
    public async Task<T> GetOnlyRow<T>() where T : class, IRow =>
        (await Sql<StoredRow>(StoredRow.SelectFrom<T>())).Single().Read<T>();

    /// <summary>Changes a row that only the server uses.</summary>
    public Task Change<T>(string id, Func<T, T> change) where T : class, IRow =>
        DirectDatabase.RunTransaction(async transaction =>
        {
            var store = new RowStore(DirectDatabase, new(clock), clock);
            var row = (await store.Lock<T>(transaction, id))!;
            return await store.Replace(transaction, row, change(row.Read<T>()));
        });

    public async ValueTask DisposeAsync()
    {
        foreach (var connection in connections) await connection.DisposeAsync();
        await server.DisposeAsync();
        if (directDatabase != null) await directDatabase.DisposeAsync();
        folder.Delete(true);
    }
}
