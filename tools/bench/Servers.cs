using System.Diagnostics;
using Dapper;
using Npgsql;

namespace Velmora.Tools;

/// <summary>Several servers that work together, with a PostgreSQL database of their own.</summary>
sealed class Servers : IDisposable
{
    readonly Process? postgres;
    readonly List<ChildProcess> processes = [];
    readonly string connectionString;
    readonly CpuReservation? cores;

    /// <summary>Uses the database server in VELMORA_TEST_DATABASE, or starts one.</summary>
    /// <param name="areMeasured">whether each server gets a core of its own, if there are enough</param>
    public Servers(int count, bool areMeasured = false)
    {
        if (areMeasured) cores = CpuReservation.Reserve(count);
        string? databaseServer = Environment.GetEnvironmentVariable("VELMORA_TEST_DATABASE");
        if (databaseServer == null)
        {
            string[] words = ["sh", "-c", "echo \"$VELMORA_TEST_DATABASE\"; read end"];
            var start = new ProcessStartInfo(".ci/postgres", words)
            {
                RedirectStandardInput = true,
                RedirectStandardOutput = true,
            };
            postgres = Process.Start(start)!;
            databaseServer = postgres.StandardOutput.ReadLine() ?? throw new IOException("PostgreSQL didn't start");
        }
        string name = "bench" + Guid.NewGuid().ToString("N");
        using (var database = new NpgsqlConnection(databaseServer + ";Database=postgres"))
            database.Execute("create database " + name);
        connectionString = $"{databaseServer};Database={name}";
        Addresses = [.. Enumerable.Range(0, count).Select(_ => Start())];
    }

    public Uri[] Addresses { get; }

    /// <summary>Whether each server has a core of its own.</summary>
    public bool HaveCores => cores != null;

    Uri Start()
    {
        System.Range? core = HaveCores ? processes.Count..(processes.Count + 1) : null;
        processes.Add(ServerBench.Start(connectionString, out var address, cores: core));
        return address;
    }

    /// <summary>Pauses or continues a server. Its connections stay open, but it sends nothing.</summary>
    public void SetPaused(int server, bool isPaused)
    {
        using var kill = Process.Start("kill", [isPaused ? "-STOP" : "-CONT", $"{processes[server].Process.Id}"]);
        kill.WaitForExit();
    }

    public void Dispose()
    {
        processes.ForEach(server => server.Dispose());
        postgres?.StandardInput.Close();            // the script then stops PostgreSQL and deletes its files
        postgres?.WaitForExit();
        postgres?.Dispose();
        cores?.Dispose();
    }
}
