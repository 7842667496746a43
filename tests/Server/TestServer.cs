using Dapper;

namespace Velmora.Server.Tests;

/// <summary>A server with a file of its own, and players who come to it.</summary>
sealed class TestServer : IAsyncDisposable
{
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    readonly List<Connection> connections = [];
    VelmoraServer server = null!;

    public static async Task<TestServer> Start()
    {
        var test = new TestServer();
        await test.Restart();
        return test;
    }

    public string Database => Path.Combine(folder.FullName, "test.db");
    public Uri Address => server.Address;

    public async Task Restart()
    {
        if (server != null) await server.DisposeAsync();
        server = await VelmoraServer.Start(new() { Database = Database, HasStandIns = true, Port = server?.Address.Port ?? 0 });
    }

    public Connection Connect()
    {
        var connection = new Connection(Address);
        connections.Add(connection);
        return connection;
    }

    /// <summary>A new player, signed in.</summary>
    public async Task<(Connection, User)> Enter()
    {
        var connection = Connect();
        return (connection, await connection.SignIn(DeviceKey.Make(), isNew: true));
    }

    /// <summary>Looks into the file, past the server.</summary>
    public async Task<T[]> Sql<T>(string query, object? values = null)
    {
        await using var database = new SqliteDatabase(Database);
        return await database.Read(async c => (await c.QueryAsync<T>(query, values)).ToArray());
    }

    /// <summary>Writes a row as an operator does.</summary>
    public async Task Grant(string className, string owner, object fields)
    {
        string id = new Ids(TimeProvider.System).Next(), data = CloudJson.Write(fields).GetRawText().Replace("'", "''");
        await Sql<int>($"insert into record (class, id, owner, slot, revision, created, updated, data) values (@className, @id, @owner, @id, 1, 1, 1, '{data}') returning 1",
            new { className, id, owner });
    }

    public async ValueTask DisposeAsync()
    {
        foreach (var connection in connections) await connection.DisposeAsync();
        await server.DisposeAsync();
        folder.Delete(true);
    }
}
