using System.Diagnostics;
using System.Text;

namespace Velmora.Server.Tests;

/// <summary>A server as a program of its own, which can be killed.</summary>
sealed class Machine(string database, int port) : IDisposable
{
    readonly List<string> log = [];
    Process? process;
    TaskCompletionSource<string> complaint = new();

    /// <summary>What it has said first that isn't well.</summary>
    public Task<string> Complaint => complaint.Task;

    /// <summary>The entries of its log, without what belongs to them.</summary>
    public string[] Log
    {
        get
        {
            lock (log) return [.. log.Where(static line => line[0] != ' ')];
        }
    }

    public Uri Address { get; } = new($"http://127.0.0.1:{port}");

    public async Task Start()
    {
        string[] place = database.Contains('=') ? [] : ["--database", database];
        var start = new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "velmora-server"),
            ["--port", $"{port}", "--host", "127.0.0.1", "--stand-ins", .. place])
        {
            RedirectStandardOutput = true, RedirectStandardError = true
        };
        if (place.Length == 0) start.Environment["VELMORA_DATABASE"] = database;
        var (faults, first) = (new StringBuilder(), complaint = new());
        process = Process.Start(start)!;
        process.ErrorDataReceived += (_, line) =>
        {
            faults.AppendLine(line.Data);
            if (line.Data == null) return;
            lock (log) log.Add(line.Data);
            first.TrySetResult(line.Data);
        };
        process.BeginErrorReadLine();
        string? said = await process.StandardOutput.ReadLineAsync();
        if (said == null) await process.WaitForExitAsync();
        Assert.True(said?.Contains("listens"), $"the server doesn't start: {said}{faults}");
    }

    /// <summary>As an operator does it.</summary>
    public async Task End()
    {
        Signal("TERM");
        await Wait.For(process!.WaitForExitAsync());
    }

    public Connection Connect() => new(Address) { Patience = Wait.Patience };

    /// <summary>Its connections stand, and it says nothing.</summary>
    public void Hang(bool hangs) => Signal(hangs ? "STOP" : "CONT");

    void Signal(string name)
    {
        using var kill = Process.Start("kill", ["-" + name, $"{process!.Id}"]);
        kill.WaitForExit();
    }

    public void Dispose()
    {
        process?.Kill();            // like kill -9: it gets no time to say goodbye
        process?.WaitForExit();
        process?.Dispose();
        process = null;
    }
}

/// <summary>The servers of a database: with PostgreSQL two, with a file one.</summary>
sealed class Machines : IAsyncDisposable
{
    TestServer storage = null!;

    public Machine[] All { get; private set; } = [];

    public string Database => storage.Database;

    public static async Task<Machines> Start()
    {
        var machines = new Machines { storage = await TestServer.Start() };
        await machines.storage.Stop();
        machines.All = [.. Enumerable.Range(0, machines.storage.Database.Contains('=') ? 2 : 1)
            .Select(_ => new Machine(machines.storage.Database, TestServer.FreePort()))];
        foreach (var machine in machines.All) await machine.Start();
        return machines;
    }

    /// <summary>All connections to the database break at the same moment.</summary>
    public async Task LoseDatabase()
    {
        try
        {
            await storage.Sql<bool>("select pg_terminate_backend(pid) from pg_stat_activity where datname = current_database() and pid <> pg_backend_pid()");
        }
        catch (Npgsql.NpgsqlException) { }
    }

    /// <summary>All addresses; players with different numbers begin at different ones.</summary>
    public Uri[] From(int player) => [.. Enumerable.Range(0, All.Length).Select(i => All[(player + i) % All.Length].Address)];

    public async ValueTask DisposeAsync()
    {
        Array.ForEach(All, m => m.Dispose());
        await storage.DisposeAsync();
    }
}
