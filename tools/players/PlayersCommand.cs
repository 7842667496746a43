using System.Collections.Concurrent;
using System.Diagnostics;
using System.Net;
using System.Net.Sockets;
using Velmora.Screen.Storage;
using Velmora.Server;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Fills a lobby: players without a window go the whole road with the game's own classes, each in a program of his own. Says
/// where each one is.
/// </summary>
static class PlayersCommand
{
    const int Most = 60, PlayedBefore = 10;

    /// <summary>All players of a match have seen the same one, to the last number.</summary>
    static readonly ConcurrentDictionary<string, string> ends = [];
    static bool areApart;

    /// <summary>So has the server, as it says itself.</summary>
    static readonly ConcurrentDictionary<string, string> judged = [];

    /// <summary>What each player has said last that counts here: his choice, and that he plays.</summary>
    static readonly ConcurrentDictionary<int, string> heroes = [];
    static string killedAt = PlayerWithoutWindow.PlayMark;

    /// <summary>Whose line breaks, and where he is then.</summary>
    static (int Number, PlayerPlace Place, Func<Task> Break)? cut;

    /// <summary>In which matches each has played to the end.</summary>
    static readonly ConcurrentDictionary<int, string> played = [];

    public static int Run(Options options)
    {
        if (options.Flag("alone")) return Player(options);
        int count = int.TryParse(options.Word(), out int asked) && asked is >= 1 and <= Most
            ? asked : throw new UsageException($"velmora players takes their number, 1 to {Most}");
        string? server = options.Text("server", "the address of one that runs");
        var mode = Mode(options);
        int team = options.Number("team", 1, 1, 3, does: "how many search together"), seed = options.Number("seed", 1, does: "another one, another run"),
            rounds = options.Number("rounds", 1, 1, does: "matches in a row"), seconds = options.Number("seconds", 0, does: "for so long"),
            killed = options.Number("kill", 0, 0, count, does: "the programs of so many die and start again"),
            late = options.Number("late", 0, 0, count, does: "so many come late to their match"),
            after = options.Number("after", 0, does: "seconds until they die");
        string key = options.Text("key", "the room that they meet in") ?? "0", clone = options.Flag("clone", "all of a team play one hero") ? " --clone" : "";
        if (options.Flag("choosing", "they die while they choose")) killedAt = PlayerWithoutWindow.ChoiceMark;
        if (MatchMode.Of(mode).Foes == Foes.Guests) team = count;
        PlayerPlace? broken = options.Text("cut", "a line breaks at this place, for so many seconds: Room, Search, Found, Choice or Play") is { } place
            ? Named<PlayerPlace>("cut", place) : null;
        var away = TimeSpan.FromSeconds(broken == null
            ? 0 : int.TryParse(options.Word(), out int length) ? length : throw new UsageException("--cut takes a place, and for how many seconds"));
        bool restarts = options.Flag("restart", "the server itself goes down");
        if (restarts && (broken == null || server != null)) throw new UsageException("--restart goes with --cut, and without --server");
        options.End();
        return MainLoop.Run(async () =>
        {
            var folder = Directory.CreateTempSubdirectory("velmora-players");
            var setup = new ServerOptions
                { Database = Path.Combine(folder.FullName, "velmora.db"), HasStandIns = true, PlayedBefore = PlayedBefore,
                    Edition = Edition.Read(DataFolder.Find()) with { IsTestUser = true }, Port = restarts ? FreePort() : 0,
                    Judged = static (match, sum) => judged[match] = $"{sum:x16}" };
            var own = server == null ? await VelmoraServer.Start(setup) : null;
            string address = server ?? own!.Address.ToString();
            using var line = broken != null && !restarts ? new BreakableLine(ServerAddress.ReadAll(address)[0]) : null;
            if (broken is { } where) cut = (seed % count + 1, where, line == null ? Restart : () => line.Break(away, isSilent: seed / count % 2 == 0));
            var players = new List<Process>();
            lock (players)              // the first may have a room before the last is there
                for (int i = 0; i < count; i++)
                    players.Add(Start(folder.FullName, i + 1,
                        $"--server {(line != null && cut?.Number == i + 1 ? line.Address : address)} --mode {mode} --seed {seed + i} "
                            + $"--rounds {rounds} --seconds {seconds} --key {key}{clone}{(i + 1 == late ? " --late" : "")}",
                        team, players));
            if (killed > 0) await Kill(players, killed - 1, after);
            await Task.WhenAll(players.Select(p => p.WaitForExitAsync()));
            int failed = players.Count(p => p.ExitCode != 0);
            foreach (var friends in Enumerable.Range(1, count).Chunk(team))
                if (friends.Where(friend => friend != late && friend != killed).DistinctBy(friend => played.GetValueOrDefault(friend)).Count() > 1)
                    Complain(friends[0], "and his friends didn't play together");
            if (broken != null && cut != null) Complain(cut.Value.Number, "never came to where his line should have broken");
            if (own != null) await Compare();
            if (own != null) await own.DisposeAsync();          // it writes there until its end
            if (own != null)
                foreach (string fault in await Audit.Check(setup.Database))
                {
                    areApart = true;
                    Console.WriteLine(fault);
                }
            folder.Delete(true);

            async Task Restart()
            {
                await own!.DisposeAsync();
                await Task.Delay(away);
                own = await VelmoraServer.Start(setup);
            }
            Console.WriteLine(failed == 0 ? $"all {count} have come home" : $"{failed} of {count} have not come home");
            return failed == 0 && !areApart ? 0 : 1;
        });
    }

    /// <summary>What the players have seen happened for the server, too.</summary>
    static async Task Compare()
    {
        foreach (var (match, sum) in ends.Where(end => end.Key != ""))          // practice has no room
        {
            string? seen = null;
            try { await Wait.Until(() => judged.TryGetValue(match, out seen)); }            // on a busy machine it sees a match later than its players
            catch (TimeoutException) { }
            areApart |= seen != sum;
            Console.WriteLine(seen == sum ? $"the server has seen the same end {sum}" : $"the server has seen {seen ?? "no end"}, the players {sum}");
        }
    }

    static int FreePort()
    {
        using var listener = new TcpListener(IPAddress.Loopback, 0);
        listener.Start();
        return ((IPEndPoint)listener.LocalEndpoint).Port;
    }

    /// <summary>Once.</summary>
    static async Task Cut(int number, string place)
    {
        if (cut is not { } planned || planned.Number != number || planned.Place.ToString() != place) return;
        cut = null;
        Console.WriteLine($"{number,3}  has no line any more: {place}");
        await planned.Break();
        Console.WriteLine($"{number,3}  has his line again");
    }

    /// <summary>His program dies while he plays. Started again, it brings him back into the running match.</summary>
    static async Task Kill(List<Process> players, int number, int after)
    {
        while (heroes.GetValueOrDefault(number + 1)?.StartsWith(killedAt) != true && !players[number].HasExited) await Task.Delay(100);
        await Task.Delay(after * 1000);
        if (players[number].HasExited) return;          // he has given up, or is home already
        players[number].Kill();
        await players[number].WaitForExitAsync();
        Console.WriteLine($"{number + 1,3}  was killed");
        players[number] = Listen(players[number].StartInfo, number + 1, static _ => { }, static _ => { });
    }

    /// <summary>The first of each team opens a room, hears whom he calls, and tells its name: the others are sent there.</summary>
    static Process Start(string folder, int number, string options, int team, List<Process> before)
    {
        int leader = (number - 1) / team * team;
        string role = team == 1 ? "" : $" --friends {team}{(number - 1 == leader ? "" : " --follows")}";
        var start = new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "velmora"), $"players --alone {options}{role}")
            { RedirectStandardOutput = true, RedirectStandardInput = true };
        start.Environment["XDG_CONFIG_HOME"] = Path.Combine(folder, number.ToString());
        return Listen(start, number, room =>
        {
            lock (before)
                for (int mate = leader + 1; mate < leader + team && mate < before.Count; mate++) before[mate].StandardInput.WriteLine(room);
        }, id => before[leader].StandardInput.WriteLine(id));
    }

    static Process Listen(ProcessStartInfo start, int number, Action<string> hearRoom, Action<string> hearId)
    {
        var player = Process.Start(start)!;
        player.OutputDataReceived += (_, e) =>
        {
            if (e.Data is not { } line) return;
            Follow(number, line);
            if (line.StartsWith(PlayerWithoutWindow.PlaceMark)) _ = Cut(number, line[PlayerWithoutWindow.PlaceMark.Length..]);
            else if (line.StartsWith(PlayerWithoutWindow.RoomMark)) hearRoom(line[PlayerWithoutWindow.RoomMark.Length..]);
            else if (line.StartsWith(PlayerWithoutWindow.IdMark)) hearId(line[PlayerWithoutWindow.IdMark.Length..]);
            else if (line.StartsWith(PlayerWithoutWindow.EndMark) && line.Split(' ') is [_, var match, var sum])
            {
                played.AddOrUpdate(number, match, (_, before) => before + " " + match);
                if (ends.GetOrAdd(match, sum) == sum) return;
                Complain(number, "saw another end than the others");
            }
            else Console.WriteLine($"{number,3}  {line}");
        };
        player.BeginOutputReadLine();
        return player;
    }

    /// <summary>Whoever has chosen a hero plays him, also when his program died in between.</summary>
    static void Follow(int number, string line)
    {
        if (line.StartsWith(PlayerWithoutWindow.EndMark)) heroes.TryRemove(number, out _);
        bool isChoice = line.StartsWith(PlayerWithoutWindow.ChoiceMark);
        if (!isChoice && !line.StartsWith(PlayerWithoutWindow.PlayMark)) return;
        if (heroes.TryGetValue(number, out var before))
        {
            // Who was too late got another one. What he had wished for is all that his room remembers when he comes back.
            if (isChoice && before.StartsWith(PlayerWithoutWindow.PlayMark)) return;
            if (line.Split(' ')[1] != before.Split(' ')[1]) Complain(number, "has lost his hero");
        }
        heroes[number] = line;
    }

    static void Complain(int number, string what)
    {
        areApart = true;
        Console.WriteLine($"{number,3}  {what}");
    }

    static int Player(Options options)
    {
        var player = new PlayerWithoutWindow(new(new Preferences(HomePath.Of("preferences.json")), silent: true),
            Mode(options), options.Number("seed", 1, does: "another one, another run"))
        {
            Team = options.Number("friends", 1), Follows = options.Flag("follows"), Rounds = options.Number("rounds", 1, does: "matches in a row"),
            Seconds = options.Number("seconds", 0, does: "for so long"),
            Key = options.Text("key", "the room that they meet in") ?? "0", IsLate = options.Flag("late", "so many come late to their match"),
            IsClone = options.Flag("clone", "all of a team play one hero")
        };
        string server = options.Text("server", "the address of one that runs")!;
        options.End();
        Log.IsForErrors = true;
        return player.Run(ServerAddress.ReadAll(server));
    }

    static MatchModeType Mode(Options options) => Named<MatchModeType>("mode", options.Text("mode", "as Matching or Practice") ?? "Matching");

    static T Named<T>(string option, string name) where T : struct, Enum => Enum.TryParse(name, ignoreCase: true, out T value) && Enum.IsDefined(value) ? value
        : throw new UsageException($"--{option} is one of {string.Join(", ", Enum.GetNames<T>())}");
}
