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
    const int Week = 7, StaysAwayOneIn = 4, PaysOneIn = 5, FewestMatches = 2, MostMatches = 5, LongestLife = 15_000;

    static readonly TimeSpan restart = TimeSpan.FromSeconds(.5);

    /// <summary>Prints what players say on their way.</summary>
    static bool isAloud;

    public static int Run(Options options)
    {
        if (options.Flag("serves")) return Serve(options);
        if (options.Flag("alone")) return Live(options);
        int count = options.Number("players", 40, 1, 200), days = options.Number("days", 30, 1, 90), seed = options.Number("seed", 1);
        isAloud = options.Flag("aloud");
        options.End();
        return Run(count, days, new Random(seed)).GetAwaiter().GetResult();
    }

    static async Task<int> Run(int count, int days, Random chance)
    {
        var folder = Directory.CreateTempSubdirectory("velmora-month");
        string ends = folder.CreateSubdirectory("ends").FullName;
        int port = FreePort();
        var watch = Stopwatch.StartNew();
        var post = new MonthPost(folder.CreateSubdirectory("data").FullName);
        Process StartServer() => Start(folder.FullName, $"--serves --database {Path.Combine(folder.FullName, "velmora.db")} --port {port} --data {post.Data}");
        var server = StartServer();
        var players = Enumerable.Range(1, count).Select(i => new Lodger(i, Start(Path.Combine(folder.FullName, i.ToString()),
            $"--alone --server http://127.0.0.1:{port} --number {i} --seed {chance.Next()} --matches {FewestMatches + i % (MostMatches - FewestMatches + 1)} --ends {ends}{(i % PaysOneIn == 0 ? " --pays" : "")}"),
            // Some come back after a week away.
            chance.Next(StaysAwayOneIn) == 0 && days > Week ? chance.Next(1, days - Week + 1) : days)).ToArray();
        for (int day = 0; day < days; day++)
        {
            string word = $"{MonthPlayer.DayWord} {day}";
            server.StandardInput.WriteLine(word);
            var lived = Task.WhenAll(Pair([.. players.Where(player => day < player.LeavesOn || day >= player.LeavesOn + Week)], day).Select(player => player.Live(word)));
            await Task.WhenAny(lived, Task.Delay(chance.Next(LongestLife)));
            server.Kill();
            await server.WaitForExitAsync();
            if (day % Week == Week - 1) post.Write($"{day / Week + 1}");
            await Task.Delay(restart);
            server = StartServer();
            server.StandardInput.WriteLine(word);
            await lived;
            Console.Write($"\rday {day + 1} of {days}, {watch.Elapsed:m\\:ss} ");
        }
        Console.WriteLine();
        var reports = await Task.WhenAll(players.Select(static player => player.Close()));
        server.Kill();
        await server.WaitForExitAsync();
        folder.Delete(true);
        return MonthTables.Print(reports, days, post.Letters) ? 0 : 1;
    }

    /// <summary>On two days of five neighbours meet for their first match.</summary>
    static Lodger[] Pair(Lodger[] players, int day)
    {
        foreach (var player in players) (player.Follows, player.Leads) = (null, null);
        for (int i = 0; i + 1 < players.Length; i += 2)
            if (day >= 2 && (day + i / 2) % 5 < 2) (players[i].Leads, players[i + 1].Follows) = (players[i + 1], players[i]);
        return players;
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
        bool hasInvited;

        public int LeavesOn => leavesOn;

        /// <summary>With whom he goes into his first match of the day.</summary>
        public Lodger? Leads { get; set; }
        public Lodger? Follows { get; set; }

        public async Task Live(string day)
        {
            hasInvited = false;
            Say($"{day} {(Leads != null ? MonthPlayer.LeadsWord : Follows != null ? MonthPlayer.FollowsWord : MonthPlayer.AloneWord)}");
            await Hear(MonthPlayer.DoneMark);
            if (!hasInvited) Invite("");            // nobody waits for him any more
        }

        public async Task<MonthReport> Close()
        {
            Say(MonthPlayer.EndWord);
            return JsonSerializer.Deserialize<MonthReport>(await Hear(MonthPlayer.ReportMark))!;
        }

        void Invite(string room)
        {
            hasInvited = true;
            Leads?.Say(room);
        }

        void Say(string line) => program.StandardInput.WriteLine(line);

        async Task<string> Hear(string mark)
        {
            while (await program.StandardOutput.ReadLineAsync() is { } line)
                if (line.StartsWith(mark)) return line[mark.Length..];
                else
                {
                    if (isAloud) Console.WriteLine($"{number,3}  {line}");
                    if (line.StartsWith(PlayerWithoutWindow.RoomMark) && !hasInvited) Invite(line[PlayerWithoutWindow.RoomMark.Length..]);
                }
            throw new InvalidDataException($"player {number} has left for good");
        }
    }

    static int Serve(Options options)
    {
        var clock = new TurnedClock();
        string database = options.Text("database")!, data = options.Text("data")!;
        int port = options.Number("port", 0);
        options.End();
        string? line = Console.ReadLine();
        Task<VelmoraServer>? server = null;
        for (; line?.Split(' ') is [MonthPlayer.DayWord, var day]; line = Console.ReadLine())
        {
            clock.Days = int.Parse(day, CultureInfo.InvariantCulture);
            server ??= VelmoraServer.Start(new() { Database = database, Data = data, Port = port, HasStandIns = true, Clock = clock, MatchSpeed = MonthPlayer.Haste });
        }
        return 0;
    }

    static int Live(Options options)
    {
        int number = options.Number("number", 1), seed = options.Number("seed", 1);
        var report = new MonthReport { Matches = options.Number("matches", FewestMatches), Visits = number % PetHomeCommand.Visits.Length, Pays = options.Flag("pays") };
        var player = new MonthPlayer(number, seed, new(options.Text("ends")!), report);
        string server = options.Text("server")!;
        options.End();
        return player.Run(ServerAddress.ReadAll(server));
    }
}
