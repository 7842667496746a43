using System.Diagnostics;
using System.Globalization;
using Velmora.Server;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Lets players live for a month on a real server, and moves the server's clock forward. Responses get lost, the clocks
/// of players and server are wrong, and the server crashes once a day. Some days end during matches. In the middle of
/// the month, a season ends during matches, and the server restarts with other prices. All that players see must match
/// the server's data. In the end, each player must have exactly the balances that they were told.
/// </summary>
static class MonthCommand
{
    const int Week = 7, MinMatches = 2, MaxMatches = 5, MaxMillisecondsToCrash = 15_000;
    const int StaysAwayOneIn = 4;       // one player in four stays away for a week
    const int PaysOneIn = 5;            // one player in five buys vouchers

    static readonly TimeSpan restartDelay = TimeSpan.FromSeconds(.5);

    /// <summary>Errors of the server's clock, one for each day. They last until the server crashes.</summary>
    static readonly TimeSpan[] clockErrors =
        [default, TimeSpan.FromDays(365), default, TimeSpan.FromDays(-6000), TimeSpan.FromDays(1)];

    public static int Run(CommandLineOptions options)
    {
        if (options.HasFlag("serves")) return Serve(options);
        if (options.HasFlag("alone")) return PlayAlone(options);
        int count = options.GetNumber("players", 40, 1, 200, description: "number of players");
        int days = options.GetNumber("days", 30, 1, 90, description: "number of days");
        int seed = options.GetNumber("seed", 1, description: "random seed");
        int speed = options.GetNumber("haste", 10, 1, 12,
            description: "factor by which players search and choose heroes faster than people");
        PlayerProcess.PrintsLog = options.HasFlag("aloud", "a log of what each player does");
        options.RejectUnknown();
        return Run(count, days, speed, new Random(seed)).GetAwaiter().GetResult();
    }

    static async Task<int> Run(int count, int days, int speed, Random random)
    {
        var folder = Directory.CreateTempSubdirectory("velmora-month");
        var matches = folder.CreateSubdirectory("matches");
        var calendar = new MonthDays(days);
        var finisher = new MatchFinisher(matches.FullName) { MinDuration = calendar.WaitUntilMatchMayEnd };
        int port = FreePort.Find();
        var watch = Stopwatch.StartNew();
        var operatorChanges = new OperatorChanges(folder.CreateSubdirectory("data").FullName, speed);
        string database = Path.Combine(folder.FullName, "velmora.db");
        Process StartServer() => Start(folder.FullName,
            $"--serves --database {database} --port {port} --haste {speed} --data {operatorChanges.DataFolder}");
        var server = StartServer();
        var players = Enumerable.Range(1, count).Select(i =>
        {
            int matchesADay = MinMatches + i % (MaxMatches - MinMatches + 1);
            string arguments =
                $"--alone --server http://127.0.0.1:{port} --number {i} --seed {random.Next()} --haste {speed} "
                + $"--matches {matchesADay} --ends {matches.FullName}{(i % PaysOneIn == 0 ? " --pays" : "")}";
            return new PlayerProcess(i, Start(Path.Combine(folder.FullName, i.ToString()), arguments), finisher)
            {
                Matches = matchesADay,
                FirstDayAway = random.Next(StaysAwayOneIn) == 0 && days > Week ? random.Next(1, days - Week + 1) : days
            };
        }).ToArray();
        // If a player's process ends early, the others would wait for it forever. So the whole run ends.
        foreach (var player in players)
            player.EndedUnexpectedly += () =>
            {
                foreach (var other in players) other.Kill();
                server.Kill();
                Environment.Exit(1);
            };
        for (int day = 0; day < days; day++)
        {
            string dayLine = $"{MonthPlayer.DayWord} {calendar.Begin(day).Ticks}";
            server.StandardInput.WriteLine($"{dayLine} {clockErrors[day % clockErrors.Length].Ticks}");
            PlayerProcess[] activePlayers =
                [.. players.Where(player => day < player.FirstDayAway || day >= player.FirstDayAway + Week)];
            PairPlayers(activePlayers, day);
            var dayTask = Task.WhenAll(activePlayers.Select(player => player.PlayDay(dayLine, activePlayers)));
            await Task.WhenAny(dayTask, Task.Delay(random.Next(MaxMillisecondsToCrash)));
            server.Kill();
            await server.WaitForExitAsync();
            if (day == days / 2) operatorChanges.ChangePrices();                     // while matches are running
            if (day % Week == Week - 1) operatorChanges.AddMail($"{day / Week + 1}");
            await Task.Delay(restartDelay);
            server = StartServer();
            server.StandardInput.WriteLine(dayLine);
            await dayTask;
            Console.Write($"\rday {day + 1} of {days}, {watch.Elapsed:m\\:ss} ");
        }
        Console.WriteLine();
        var reports = await Task.WhenAll(players.Select(static player => player.Close()));
        server.Kill();
        await server.WaitForExitAsync();
        folder.Delete(true);
        return MonthTables.Print(reports, days, operatorChanges.MailCount) ? 0 : 1;
    }

    /// <summary>Lets pairs of players play their first match of the day together, on two days out of five.</summary>
    static void PairPlayers(PlayerProcess[] players, int day)
    {
        foreach (var player in players)
        {
            player.Leader = null;
            player.Follower = null;
        }
        for (int i = 0; i + 1 < players.Length; i += 2)
            if (day >= 2 && (day + i / 2) % 5 < 2)
            {
                players[i].Follower = players[i + 1];
                players[i + 1].Leader = players[i];
            }
    }

    static Process Start(string home, string arguments)
    {
        var start = new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "velmora"), "month " + arguments)
        {
            RedirectStandardInput = true, RedirectStandardOutput = true
        };
        start.Environment["XDG_CONFIG_HOME"] = home;
        // There are many processes, and each runs most of its code only a few times. To save CPU time, they compile
        // code only once, and idle threads go to sleep at once.
        foreach (string name in (string[])["TieredPGO", "ThreadPool_UnfairSemaphoreSpinLimit", "gcConcurrent"])
            start.Environment["DOTNET_" + name] = "0";
        return Process.Start(start)!;
    }

    static int Serve(CommandLineOptions options)
    {
        var clock = new AdjustableClock();
        string database = options.GetText("database")!;
        string data = options.GetText("data")!;
        int port = options.GetNumber("port", 0);
        int speed = options.GetNumber("haste", 1);
        options.RejectUnknown();
        string? line = Console.ReadLine();
        Task<VelmoraServer>? server = null;
        for (; line?.Split(' ') is [MonthPlayer.DayWord, var day, .. var error]; line = Console.ReadLine())
        {
            clock.TimeAhead = new(long.Parse(day, CultureInfo.InvariantCulture));
            clock.Error = error is [var ticks] ? new(long.Parse(ticks, CultureInfo.InvariantCulture)) : default;
            server ??= VelmoraServer.Start(new()
            {
                Database = database, Data = data, Port = port, HasStandIns = true, Clock = clock, MatchSpeed = speed,
                SimulationCores = 2 * Environment.ProcessorCount, TransformResult = Forgive
            });
        }
        return 0;
    }

    /// <summary>Players aren't punished for idle time or for leaving, because bots play for all of them.</summary>
    static MatchResult Forgive(MatchResult result) =>
        result.WithoutIdling() with { Seats = [.. result.Seats.Select(static seat => seat with { SawEnd = true })] };

    static int PlayAlone(CommandLineOptions options)
    {
        int number = options.GetNumber("number", 1);
        int seed = options.GetNumber("seed", 1);
        var report = new MonthReport { Matches = options.GetNumber("matches", MinMatches),
            BuysVouchers = options.HasFlag("pays") };
        var player = new MonthPlayer(number, seed, options.GetNumber("haste", 1), new(options.GetText("ends")!),
            report);
        string server = options.GetText("server")!;
        options.RejectUnknown();
        Log.HidesWarnings = true;
        return player.Run(ServerAddress.ParseAll(server));
    }
}
