using System.Diagnostics;
using System.Text;

namespace Velmora.Server.Tests;

/// <summary>A server that runs as a separate program, so that it can be killed.</summary>
sealed class ServerProcess(string database, int port) : IDisposable
{
    readonly List<string> log = [];
    Process? process;
    TaskCompletionSource<string> firstErrorSource = new();

    /// <summary>The first line that the server has written to its error output.</summary>
    public Task<string> FirstError => firstErrorSource.Task;

    /// <summary>
    /// The entries of the server's log, without their details and without warnings of libraries about a busy machine.
    /// </summary>
    public string[] Log
    {
        get
        {
            lock (log) return [.. log.Where(static line => line[0] != ' '
                && !line.Contains(" warning Microsoft.") && !line.Contains(" warning Orleans."))];
        }
    }

    public Uri Address { get; } = new($"http://127.0.0.1:{port}");

    public async Task Start()
    {
        string[] databaseOption = database.Contains('=') ? [] : ["--database", database];
        var start = new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "velmora-server"),
            ["--port", $"{port}", "--host", "127.0.0.1", "--stand-ins", .. databaseOption])
        {
            RedirectStandardOutput = true, RedirectStandardError = true
        };
        if (databaseOption.Length == 0) start.Environment["VELMORA_DATABASE"] = database;
        var errors = new StringBuilder();
        var errorSource = firstErrorSource = new();
        process = Process.Start(start)!;
        process.ErrorDataReceived += (_, line) =>
        {
            errors.AppendLine(line.Data);
            if (line.Data == null) return;
            lock (log) log.Add(line.Data);
            errorSource.TrySetResult(line.Data);
        };
        process.BeginErrorReadLine();
        string? output = await process.StandardOutput.ReadLineAsync();
        if (output == null) await process.WaitForExitAsync();
        Assert.True(output?.Contains("listens"), $"the server doesn't start: {output}{errors}");
    }

    /// <summary>Ends the server as an operator does.</summary>
    public async Task End()
    {
        Signal("TERM");
        await Wait.For(process!.WaitForExitAsync());
    }

    public Connection Connect() => new(Address) { Clock = FairClock.Read, RequestTimeout = Wait.Timeout };

    /// <summary>Lets the server hang or continue. Its connections stay open while it hangs.</summary>
    public void Hang(bool hangs) => Signal(hangs ? "STOP" : "CONT");

    void Signal(string name)
    {
        using var kill = Process.Start("kill", ["-" + name, $"{process!.Id}"]);
        kill.WaitForExit();
    }

    public void Dispose()
    {
        process?.Kill();            // like kill -9, without time to shut down
        process?.WaitForExit();
        process?.Dispose();
        process = null;
    }
}

/// <summary>The servers of a database: two with PostgreSQL, one with SQLite.</summary>
sealed class ServerProcesses : IAsyncDisposable
{
    TestServer storage = null!;

    public ServerProcess[] All { get; private set; } = [];

    public string Database => storage.Database;

    /// <param name="prepare">prepares the accounts in the database, on a server that then stops</param>
    public static async Task<ServerProcesses> Start(Func<TestServer, Task>? prepare = null)
    {
        var servers = new ServerProcesses { storage = await TestServer.Start() };
        if (prepare != null) await prepare(servers.storage);
        await servers.storage.Stop();
        string database = servers.storage.Database;
        int count = database.Contains('=') ? 2 : 1;
        servers.All =
            [.. Enumerable.Range(0, count).Select(_ => new ServerProcess(database, TestServer.FreePort()))];
        foreach (var server in servers.All) await server.Start();
        return servers;
    }

    /// <summary>Breaks all connections to the database at the same moment.</summary>
    public async Task BreakDatabaseConnections()
    {
        try
        {
            await storage.Sql<bool>("""
                select pg_terminate_backend(pid) from pg_stat_activity
                where datname = current_database() and pid <> pg_backend_pid()
                """);
        }
        catch (Npgsql.NpgsqlException) { }
    }

    /// <summary>
    /// Returns the addresses of all servers. Players with different numbers get them in a different order.
    /// </summary>
    public Uri[] GetAddressesFor(int player) =>
        [.. Enumerable.Range(0, All.Length).Select(i => All[(player + i) % All.Length].Address)];

    public async ValueTask DisposeAsync()
    {
        Array.ForEach(All, m => m.Dispose());
        await storage.DisposeAsync();
    }
}
