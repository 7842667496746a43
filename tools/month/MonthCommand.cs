using System.Diagnostics;
using System.Globalization;
using System.Net;
using System.Net.Sockets;
using System.Text.Json;
using Velmora.Online;
using Velmora.Server;

namespace Velmora.Tools;

/// <summary>
/// Lets players live for a month on a real server whose clock it turns. Answers get lost, and each day the server dies once. At
/// the end the books are closed: what the store has of each player is what he was told.
/// </summary>
static class MonthCommand
{
    const int Week = 7, StaysAwayOneIn = 4, FewestMatches = 2, MostMatches = 5;

    static readonly TimeSpan restart = TimeSpan.FromSeconds(.5);

    public static int Run(Options options)
    {
        if (options.Flag("serves")) return Serve(options);
        if (options.Flag("alone")) return Live(options);
        int count = options.Number("players", 40, 1, 200), days = options.Number("days", 30, 1, 90), seed = options.Number("seed", 1);
        options.End();
        return Run(count, days, new Random(seed)).GetAwaiter().GetResult();
    }

    static async Task<int> Run(int count, int days, Random chance)
    {
        var folder = Directory.CreateTempSubdirectory("velmora-month");
        int port = FreePort();
        var watch = Stopwatch.StartNew();
        var server = Start(folder.FullName, $"--serves --database {Path.Combine(folder.FullName, "velmora.db")} --port {port}");
        var players = Enumerable.Range(1, count).Select(i => new Lodger(i, Start(Path.Combine(folder.FullName, i.ToString()),
            $"--alone --server http://127.0.0.1:{port} --number {i} --seed {chance.Next()} --matches {FewestMatches + i % (MostMatches - FewestMatches + 1)}"),
            // Some come back after a week away.
            chance.Next(StaysAwayOneIn) == 0 && days > Week ? chance.Next(1, days - Week + 1) : days)).ToArray();
        using var seats = new SemaphoreSlim(Environment.ProcessorCount);
        for (int day = 0; day < days; day++)
        {
            string word = $"{MonthPlayer.DayWord} {day}";
            server.StandardInput.WriteLine(word);
            var lived = Task.WhenAll(players.Where(player => day < player.LeavesOn || day >= player.LeavesOn + Week).Select(player => player.Live(word, seats)));
            await Task.WhenAny(lived, Task.Delay(chance.Next(1000, 5000)));
            server.Kill();
            await server.WaitForExitAsync();
            await Task.Delay(restart);
            server = Start(folder.FullName, server.StartInfo.Arguments["month ".Length..]);
            server.StandardInput.WriteLine(word);
            await lived;
            Console.Write($"\rday {day + 1} of {days}, {watch.Elapsed:m\\:ss} ");
        }
        Console.WriteLine();
        var reports = await Task.WhenAll(players.Select(player => player.Close(seats)));
        server.Kill();
        await server.WaitForExitAsync();
        folder.Delete(true);
        return MonthTables.Print(reports, days) ? 0 : 1;
    }

    static Process Start(string home, string arguments)
    {
        var start = new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "velmora"), "month " + arguments) { RedirectStandardInput = true, RedirectStandardOutput = true };
        start.Environment["XDG_CONFIG_HOME"] = home;
        return Process.Start(start)!;
    }

    static int FreePort()
    {
        using var listener = new TcpListener(IPAddress.Loopback, 0);
        listener.Start();
        return ((IPEndPoint)listener.LocalEndpoint).Port;
    }

    /// <summary>A player's program, from outside.</summary>
    sealed class Lodger(int number, Process program, int leavesOn)
    {
        public int LeavesOn => leavesOn;

        public async Task Live(string day, SemaphoreSlim seats)
        {
            await seats.WaitAsync();
            try
            {
                program.StandardInput.WriteLine(day);
                await Hear(MonthPlayer.DoneMark);
            }
            finally { seats.Release(); }
        }

        public async Task<MonthReport> Close(SemaphoreSlim seats)
        {
            await seats.WaitAsync();
            try
            {
                program.StandardInput.WriteLine(MonthPlayer.EndWord);
                return JsonSerializer.Deserialize<MonthReport>(await Hear(MonthPlayer.ReportMark))!;
            }
            finally { seats.Release(); }
        }

        async Task<string> Hear(string mark)
        {
            while (await program.StandardOutput.ReadLineAsync() is { } line)
                if (line.StartsWith(mark)) return line[mark.Length..];
            throw new InvalidDataException($"player {number} has left for good");
        }
    }

    static int Serve(Options options)
    {
        var clock = new TurnedClock();
        string database = options.Text("database")!;
        int port = options.Number("port", 0);
        options.End();
        string? line = Console.ReadLine();
        Task<VelmoraServer>? server = null;
        for (; line?.Split(' ') is [MonthPlayer.DayWord, var day]; line = Console.ReadLine())
        {
            clock.Days = int.Parse(day, CultureInfo.InvariantCulture);
            server ??= VelmoraServer.Start(new() { Database = database, Port = port, HasStandIns = true, Clock = clock });
        }
        return 0;
    }

    static int Live(Options options)
    {
        var player = new MonthPlayer(options.Number("number", 1), options.Number("seed", 1), options.Number("matches", FewestMatches));
        string server = options.Text("server")!;
        options.End();
        return player.Run(ServerAddress.ReadAll(server));
    }
}
