using System.Diagnostics;
using System.Text.RegularExpressions;
using Velmora.Client.Core;
using Velmora.Server;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Measures the server: its start inside the client, how many matches a core can run, and whether busy players slow
/// down others.
/// </summary>
static class ServerBench
{
    const int PlayersOfMatch = 6, Cores = 4, BusyPlayers = 20, MatchesAtOnce = 20;

    /// <summary>Timeout of requests. It is long because the machine may be busy.</summary>
    static readonly TimeSpan timeout = TimeSpan.FromMinutes(2);

    /// <summary>How long a match has run when its players have chosen heroes and met opponents.</summary>
    static readonly TimeSpan timeToFight = TimeSpan.FromSeconds(30);

    /// <param name="PerCore">The number of matches that a core can run.</param>
    /// <param name="Megabytes">The memory that each match needs.</param>
    /// <param name="Ticks">Ticks per second that reached the player who got the fewest.</param>
    readonly record struct MatchCosts(double PerCore, double Megabytes, double Ticks);

    static int addressCount;

    public static IEnumerable<Measurement> Run(bool isOnce)
    {
        double[] startTimes = MeasureStartInNewProcess();
        yield return new("server inside the client: time to the first saved row", startTimes[0], 0.8, " s");
        yield return new("server inside the client: time to the first room", startTimes[1], 1.2, " s");
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        using (var server = Start(Path.Combine(folder, "bench.db"), out var address))
        {
            double settlingTime = MainLoop.Run(() => DuelBench.Run(address));
            yield return new("from the last tick of a match to its settled result", settlingTime, 2, " s");
            double slowdown = MainLoop.Run(() => MeasureSlowdown(address, TimeSpan.FromSeconds(isOnce ? 1 : 6)));
            yield return new("response time beside 20 busy players, relative to alone", slowdown, 1.5, "x");
        }
        int matches = isOnce ? 3 : 50;
        MatchCosts single;
        using (var core = CpuReservation.Reserve(1))
            single = MeasureMatches(matches, core == null ? null : 0..1);
        var busy = MeasureMatches(Cores * matches);
        yield return new($"matches that a core can run, with {PlayersOfMatch} players each", single.PerCore, 150, "",
            IsMinimum: true);
        yield return new($"lowest ticks per second of a player, {matches} matches on one core", single.Ticks, 59, "",
            IsMinimum: true);
        yield return new("server memory per match", busy.Megabytes, 2, " MB");
        double gain = Cores * busy.PerCore / single.PerCore;
        yield return new($"matches on {Cores} cores, relative to one core", gain, .75 * Cores, "x", IsMinimum: true);
        Directory.Delete(folder, true);
    }

    /// <summary>Measures in a new process, because compiling the code takes most of the time.</summary>
    static double[] MeasureStartInNewProcess()
    {
        string[] words = ["bench", "--first"];
        var start = new ProcessStartInfo(Environment.ProcessPath!, words) { RedirectStandardOutput = true };
        using var child = new ChildProcess(start);
        string[] seconds = child.Process.StandardOutput.ReadToEnd().Split(' ');
        return [.. seconds.Select(text => double.Parse(text, System.Globalization.CultureInfo.InvariantCulture))];
    }

    /// <summary>
    /// The main function of the new process: starts a server, signs in a new player, saves a row and opens a room.
    /// </summary>
    public static async Task<string> MeasureStart()
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        _ = await GameData.ContentTask;          // the client reads the data before it starts a server
        long start = Stopwatch.GetTimestamp();
        var options = new ServerOptions
        {
            Database = Path.Combine(folder, "bench.db"),
            Content = static () => GameData.ContentTask
        };
        var serverTask = Task.Run(() => VelmoraServer.StartListening(options));
        var player = new Connection(GetAddress()) { RequestTimeout = TimeSpan.FromMinutes(5) };
        using var key = DeviceKey.Create();
        await player.SignIn(key, isNew: true);
        await player.Request(new SaveSettings(PlayerSettings.Class, []));
        double secondsToRow = Stopwatch.GetElapsedTime(start).TotalSeconds;
        await player.Request(new JoinRoom(new("eu", "", player.Id, 1), 1, JoinMethod.Create, "room",
            Options: new(PlayersOfMatch)));
        double secondsToRoom = Stopwatch.GetElapsedTime(start).TotalSeconds;
        await player.DisposeAsync();
        await (await serverTask).DisposeAsync();
        Directory.Delete(folder, true);
        return string.Create(System.Globalization.CultureInfo.InvariantCulture, $"{secondsToRow} {secondsToRoom}");

        async Task<Uri[]> GetAddress() => [(await serverTask).Address];
    }

    /// <param name="maxHeapBytes">memory limit for managed objects, in bytes; 0 for none</param>
    /// <param name="cores">cores reserved for the server; null for all</param>
    /// <param name="port">0 for any free port</param>
    public static ChildProcess Start(string database, out Uri address, bool readsErrors = false, long maxHeapBytes = 0,
        System.Range? cores = null, int port = 0)
    {
        string name = OperatingSystem.IsWindows() ? "velmora-server.exe" : "velmora-server";
        string program = Path.Combine(AppContext.BaseDirectory, name);
        var start = new ProcessStartInfo(program, ["--port", $"{port}", "--database", database, "--stand-ins"])
        {
            RedirectStandardOutput = true,
            RedirectStandardError = readsErrors,
        };
        if (maxHeapBytes > 0) start.Environment["DOTNET_GCHeapHardLimit"] = $"{maxHeapBytes:x}";
        var server = new ChildProcess(cores is { } reservedCores ? CpuReservation.PinTo(reservedCores, start) : start);
        string line = server.Process.StandardOutput.ReadLine() ?? throw new IOException("the server didn't start");
        address = new("http://127.0.0.1:" + Regex.Match(line, @"port (\d+)").Groups[1].Value);
        return server;
    }

    /// <summary>Signs in a new player with an IP address of their own, because each address has a quota.</summary>
    public static async Task<Connection> Enter(Uri server)
    {
        int addressNumber = Interlocked.Increment(ref addressCount);
        var ipAddress = new System.Net.IPAddress([10, (byte)(addressNumber >> 16), (byte)(addressNumber >> 8),
            (byte)addressNumber]);
        var connection = new Connection(server) { ForwardedFor = ipAddress, RequestTimeout = timeout };
        using var key = DeviceKey.Create();
        await connection.SignIn(key, isNew: true);
        return connection;
    }

    /// <summary>Signs in many players, a few at a time. All at once would only wait for each other.</summary>
    public static async Task<Connection[]> Enter(Uri server, int count)
    {
        var players = new List<Connection>();
        foreach (int[] some in Enumerable.Range(0, count).Chunk(50))
            players.AddRange(await Task.WhenAll(some.Select(_ => Enter(server))));
        return [.. players];
    }

    /// <summary>
    /// Returns how much longer a player waits for responses while others send requests without pause.
    /// </summary>
    static async Task<double> MeasureSlowdown(Uri server, TimeSpan time)
    {
        await using var player = await Enter(server);
        await MeasureMedianDelay(player, time);
        double normalDelay = await MeasureMedianDelay(player, time);
        var others = await Enter(server, BusyPlayers);
        bool isRunning = true;
        var calls = others.Select(async other =>
        {
            while (isRunning) await Save(other);
        }).ToArray();
        await Task.Delay(2000);              // until the others have used up the requests that are allowed at once
        double busyDelay = await MeasureMedianDelay(player, time);
        isRunning = false;
        await Task.WhenAll(calls);
        foreach (var other in others) await other.DisposeAsync();
        return busyDelay / normalDelay;
    }

    /// <summary>Saves a small change, as players often do.</summary>
    public static Task Save(Connection connection) =>
        connection.Request(new SaveSettings(PlayerSettings.Class, new Fields { ["coin"] = 1 }));

    /// <summary>Returns the median response time in milliseconds.</summary>
    static async Task<double> MeasureMedianDelay(Connection connection, TimeSpan time)
    {
        var delays = await MeasureDelays(connection, Task.Delay(time));
        return delays[delays.Count / 2];
    }

    /// <summary>Returns all response times in milliseconds, sorted.</summary>
    public static async Task<List<double>> MeasureDelays(Connection connection, Task endTask)
    {
        var delays = new List<double>();
        do
        {
            long start = Stopwatch.GetTimestamp();
            await Save(connection);
            delays.Add(Stopwatch.GetElapsedTime(start).TotalMilliseconds);
            await Task.Delay(40);
        }
        while (!endTask.IsCompleted);
        delays.Sort();
        return delays;
    }

    /// <summary>Runs this number of matches on a server.</summary>
    /// <param name="cores">the server's cores; null for all</param>
    static MatchCosts MeasureMatches(int matches, System.Range? cores = null)
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        MatchCosts result;
        using (var server = Start(Path.Combine(folder, "bench.db"), out var address, cores: cores))
            result = MainLoop.Run(() => MeasureMatches(server.Process, address, matches));
        Directory.Delete(folder, true);
        return result;
    }

    /// <summary>Returns the number of cores that the server keeps busy.</summary>
    static async Task<double> MeasureCpu(Process server)
    {
        server.Refresh();
        var initialTime = server.TotalProcessorTime;
        var watch = Stopwatch.StartNew();
        await Task.Delay(4000);
        server.Refresh();
        return (server.TotalProcessorTime - initialTime) / watch.Elapsed;
    }

    /// <summary>Starts the matches, and measures the server's CPU time.</summary>
    static async Task<MatchCosts> MeasureMatches(Process server, Uri address, int matches)
    {
        var content = Sim.Content.Load();
        int[] heroes = [.. content.Heroes.Where(static hero => hero.Price == null).Select(static hero => hero.Index)];
        var players = await Enter(address, matches * PlayersOfMatch);
        server.Refresh();
        long initialMemory = server.WorkingSet64;
        var tickets = new List<MatchTicket>();
        // Many matches begin at the same time, because a ticket soon expires.
        foreach (var groups in players.Chunk(PlayersOfMatch).Chunk(MatchesAtOnce))
            foreach (var group in await Task.WhenAll(groups.Select(GetTickets))) tickets.AddRange(group);
        double cores, ticks;
        long memoryInMatches;
        TickLog firstMatch;
        using (var crowd = new RelayLoad(address.Host, tickets, heroes))
        {
            for (var watch = Stopwatch.StartNew(); !crowd.HasRunFor(timeToFight); await Task.Delay(100))
                if (watch.Elapsed > timeToFight + timeout)
                    throw new TimeoutException("some players don't receive the ticks of their matches");
            crowd.TakeMeasurement();
            cores = await MeasureCpu(server);
            for (int stableRuns = 0; stableRuns < 2;)           // until the server has compiled its code
            {
                double next = await MeasureCpu(server);
                stableRuns = next < cores * 0.95 ? 0 : stableRuns + 1;
                cores = Math.Min(cores, next);
            }
            (ticks, _) = crowd.TakeMeasurement();
            memoryInMatches = server.WorkingSet64;              // at the end of the last CPU measurement
            firstMatch = crowd.FirstMatch;
        }
        RequireFight(content, tickets[0], firstMatch);
        foreach (var player in players) await player.DisposeAsync();
        return new(matches / cores, (memoryInMatches - initialMemory) / 1e6 / matches, ticks);
    }

    static async Task<MatchTicket[]> GetTickets(Connection[] players)
    {
        var seats = await TestMatchRoom.Create(players, MatchModeType.Matching);
        return await Task.WhenAll(seats.Select((seat, i) => players[i].Request(seat)));
    }

    /// <summary>Throws if the players of a match don't fight, because its costs would then mean nothing.</summary>
    static void RequireFight(Sim.Content content, MatchTicket ticket, TickLog ticks)
    {
        using var frame = content.NewMatch(ticket.Config).FirstFrame();
        var tick = new TickInput();
        for (int i = 0; i < ticks.Count; i++)
        {
            ticks.Read(ticks[i], tick);
            frame.Step(tick, verified: true);
        }
        if (frame.Global.Status != GamePlayStatus.Game)
            throw new InvalidOperationException($"the players don't fight, because the match is {frame.Global.Status}");
    }
}
