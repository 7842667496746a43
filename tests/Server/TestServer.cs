using System.Net;
using System.Net.Sockets;
using Dapper;

namespace Velmora.Server.Tests;

/// <summary>
/// A server with a database of its own, and players who come to it. That is a file, or lies on the PostgreSQL server that
/// VELMORA_TEST_DATABASE names: CI tries everything on both.
/// </summary>
sealed class TestServer : IAsyncDisposable
{
    const int PortsOfOne = 500;

    static readonly Lazy<(int First, FileStream Held)> ports = new(Reserve);
    static int lastPort;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    readonly int port = FreePort();
    readonly List<Connection> connections = [];
    TimeProvider clock = TimeProvider.System;
    VelmoraServer server = null!;
    double haste, limitSpeed;
    Database? inside;

    /// <summary>Past the server.</summary>
    Database Inside => inside ??= Server.Database.At(Database);

    /// <summary>
    /// Never the same twice, and none of those that the system gives to whoever wants any: a server that starts again finds its
    /// own still free, and the one behind it.
    /// </summary>
    public static int FreePort()
    {
        int port;
        do port = ports.Value.First + Interlocked.Add(ref lastPort, 2) % PortsOfOne; while (!IsFree(port) || !IsFree(port + 1));
        return port;
    }

    static bool IsFree(int port)
    {
        try
        {
            using Socket line = new(AddressFamily.InterNetwork, SocketType.Stream, ProtocolType.Tcp),
                post = new(AddressFamily.InterNetwork, SocketType.Dgram, ProtocolType.Udp);
            foreach (var socket in (Socket[])[line, post]) socket.Bind(new IPEndPoint(IPAddress.Any, port));
            return true;
        }
        catch (SocketException) { return false; }
    }

    /// <summary>Several runs of tests are under way beside each other: while this one has the file open, these ports are its own.</summary>
    static (int First, FileStream Held) Reserve()
    {
        for (int first = 20_000; first < 30_000; first += PortsOfOne)
            try
            {
                string file = Path.Combine(Path.GetTempPath(), $"velmora-ports-{first}");
                return (first, new(file, FileMode.OpenOrCreate, FileAccess.ReadWrite, FileShare.None));
            }
            catch (Exception fault) when (fault is IOException or UnauthorizedAccessException) { }
        throw new IOException("too many tests run at once: all ports are taken");
    }

    /// <param name="clock">the server's, to be turned</param>
    /// <param name="haste">how many seconds of a match pass in one</param>
    /// <param name="limitSpeed">see <see cref="ServerOptions.LimitSpeed"/></param>
    public static async Task<TestServer> Start(TimeProvider? clock = null, double haste = 1, double limitSpeed = 1)
    {
        var test = new TestServer { clock = clock ?? TimeProvider.System, haste = haste, limitSpeed = limitSpeed, MatchTime = new(haste) };
        test.Database = Path.Combine(test.folder.FullName, "test.db");
        if (Environment.GetEnvironmentVariable("VELMORA_TEST_DATABASE") is { } shared)
        {
            string name = "test" + Guid.NewGuid().ToString("N");
            await using var all = Server.Database.At(shared + ";Database=postgres");
            await all.Read(c => c.ExecuteAsync("create database " + name));
            test.Database = $"{shared};Database={name}";
        }
        await test.Restart();
        return test;
    }

    /// <summary>Where it keeps everything.</summary>
    public string Database { get; private set; } = "";

    public Uri Address => server.Address;

    /// <summary>For those that don't last as long as others.</summary>
    public MatchTime MatchTime { get; private init; } = null!;

    /// <summary>The checksum of the match that it has judged last.</summary>
    public ulong Judged { get; private set; }

    /// <param name="edition">another than the data's</param>
    /// <param name="data">others than the game's</param>
    /// <param name="program">another than this one, as after an update</param>
    public async Task Restart(Edition? edition = null, string? data = null, string? program = null)
    {
        if (server != null) await server.DisposeAsync();
        server = await VelmoraServer.Start(new()
        {
            Database = Database, Matches = Path.Combine(folder.FullName, "matches"), HasStandIns = true, AwaitsRooms = true,
            Port = port, Edition = edition, Data = data,
            Content = data == null ? static () => Task.Run(static () => Sim.Tests.Shipped.Content) : null,
            Program = program ?? Sim.Content.Program,
            Clock = clock, LimitSpeed = limitSpeed, MatchSpeed = haste, MatchClock = haste == 1 ? null : MatchTime, Judged = (_, sum) => Judged = sum
        });
    }

    /// <summary>Leaves only the database.</summary>
    public async Task Stop() => await server.DisposeAsync();

    public Connection Connect()
    {
        var connection = new Connection(Address) { Patience = Wait.Patience };
        connections.Add(connection);
        return connection;
    }

    /// <summary>A new player, signed in.</summary>
    public async Task<(Connection, User)> Enter()
    {
        var connection = Connect();
        return (connection, await connection.SignIn(DeviceKey.Make(), isNew: true));
    }

    /// <summary>Looks into the database, past the server.</summary>
    public Task<T[]> Sql<T>(string query, object? values = null) => Inside.Read(async c => (await c.QueryAsync<T>(query, values)).ToArray());

    /// <summary>What who runs the server does by hand.</summary>
    public Task<string> Operate(params string[] words) => Operator.Run(words, Database);

    /// <summary>A match has ended so, and is booked for its players.</summary>
    public Task End(Rules.MatchResult result) => server.End(result);

    /// <summary>Gives a player what he hasn't earned. His own game hears of it when it reads that row anew.</summary>
    public Task<string> Give(string account, string className, Fields fields) => server.Give(account, className, fields);

    public Task<string> Give<T>(string account, Action<T> change) where T : class, IRow, new() => server.Give(account, change);

    /// <summary>Writes a row past the server.</summary>
    public Task Grant(string className, string owner, object fields, string? id = null) => Grant([(className, owner, fields, id)]);

    /// <summary>Writes many at once.</summary>
    public Task Grant(IEnumerable<(string Class, string Owner, object Fields, string? Id)> rows)
    {
        var ids = new Ids(TimeProvider.System);
        var values = rows.Select(row => (row.Class, Id: row.Id ?? ids.Next(), row.Owner, Data: CloudJson.Write(row.Fields).GetRawText().Replace("'", "''")))
            .Select(static row => $"('{row.Class}', '{row.Id}', '{row.Owner}', '{row.Id}', 1, 1, 1, '{row.Data}')");
        return Sql<int>($"insert into record (class, id, owner, slot, revision, created, updated, data) values {string.Join(", ", values)} returning 1");
    }

    /// <summary>Writes down a match as the server that runs it does.</summary>
    public Task Grant(string id, RunningMatch match) => Add(id, match, id);

    /// <summary>Somebody plays in a match, and has paid so much into its pot.</summary>
    public Task Seat(string match, string player, int? paid = null) => Add(player, new TakenSeat(match, paid: paid), TakenSeat.Id(match, player));

    Task Add<T>(string owner, T row, string id) where T : class, IRow =>
        Inside.Change(work => new RowStore(Inside, new(clock), clock).Add(work, owner, row, id));

    /// <summary>The only row of a kind that there is.</summary>
    public async Task<T> Only<T>() where T : class, IRow => (await Sql<Stored>(Stored.Any<T>())).Single().Read<T>();

    /// <summary>Changes what the server keeps for itself.</summary>
    public Task Change<T>(string id, Func<T, T> change) where T : class, IRow => Inside.Change(async work =>
    {
        var store = new RowStore(Inside, new(clock), clock);
        var row = (await store.Lock<T>(work, id))!;
        return await store.Replace(work, row, change(row.Read<T>()));
    });

    public async ValueTask DisposeAsync()
    {
        foreach (var connection in connections) await connection.DisposeAsync();
        await server.DisposeAsync();
        if (inside != null) await inside.DisposeAsync();
        folder.Delete(true);
    }
}
