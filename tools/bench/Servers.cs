using System.Diagnostics;
using Dapper;
using Npgsql;

namespace Velmora.Tools;

/// <summary>Several servers that belong together, on a PostgreSQL that is there for them alone.</summary>
sealed class Servers : IDisposable
{
    readonly Process? postgres;
    readonly List<Child> all = [];
    readonly string place;
    readonly Cores? cores;

    /// <summary>Uses the one that VELMORA_TEST_DATABASE names, or starts one.</summary>
    /// <param name="areMeasured">so that each gets a core of its own, if there are enough</param>
    public Servers(int count, bool areMeasured = false)
    {
        if (areMeasured) cores = Cores.For(count);
        string? running = Environment.GetEnvironmentVariable("VELMORA_TEST_DATABASE");
        if (running == null)
        {
            postgres = Process.Start(new ProcessStartInfo(".ci/postgres", ["sh", "-c", "echo \"$VELMORA_TEST_DATABASE\"; read end"])
                { RedirectStandardInput = true, RedirectStandardOutput = true })!;
            running = postgres.StandardOutput.ReadLine() ?? throw new IOException("PostgreSQL doesn't start");
        }
        string name = "bench" + Guid.NewGuid().ToString("N");
        using (var database = new NpgsqlConnection(running + ";Database=postgres")) database.Execute("create database " + name);
        place = $"{running};Database={name}";
        Addresses = [.. Enumerable.Range(0, count).Select(_ => Start())];
    }

    public Uri[] Addresses { get; }

    /// <summary>Each has a core of its own.</summary>
    public bool HaveCores => cores != null;

    Uri Start()
    {
        all.Add(ServerBench.Start(place, out var address, cores: HaveCores ? all.Count..(all.Count + 1) : null));
        return address;
    }

    /// <summary>Its connections stand, and it says nothing.</summary>
    public void Hang(int server, bool hangs)
    {
        using var kill = Process.Start("kill", [hangs ? "-STOP" : "-CONT", $"{all[server].Process.Id}"]);
        kill.WaitForExit();
    }

    public void Dispose()
    {
        all.ForEach(server => server.Dispose());
        postgres?.StandardInput.Close();            // it clears up behind itself
        postgres?.WaitForExit();
        postgres?.Dispose();
        cores?.Dispose();
    }
}
