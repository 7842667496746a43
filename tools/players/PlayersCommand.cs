using System.Collections.Concurrent;
using System.Diagnostics;
using Velmora.Screen.Storage;
using Velmora.Server;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Lets players without a window go from sign-in through a match and back to the menu, with the client's
/// code. Each player has a process of their own. Prints what the players do.
/// </summary>
static class PlayersCommand
{
    const int MaxPlayers = 60, EarlierMatches = 10;

    /// <summary>The final checksum of each match, which must be the same for all players of the match.</summary>
    static readonly ConcurrentDictionary<string, string> checksums = [];
    static bool hasErrors;

    /// <summary>The checksums that the server got when it simulated the matches.</summary>
    static readonly ConcurrentDictionary<string, string> serverResults = [];

    /// <summary>The last line of each player about their hero: the choice, or the start of play.</summary>
    static readonly ConcurrentDictionary<int, string> heroLines = [];

    /// <summary>Beginning of the line after which <c>--kill</c> kills the player's process.</summary>
    static string killMark = PlayerWithoutWindow.PlayMark;

    /// <summary>The player whose connection breaks, the place where it breaks, and the action that breaks it.</summary>
    static (int Number, PlayerPlace Place, Func<Task> Break)? breakPlan;

    /// <summary>The matches that each player has finished.</summary>
    static readonly ConcurrentDictionary<int, string> finishedMatches = [];

    public static int Run(CommandLineOptions options)
    {
        if (options.HasFlag("alone")) return RunPlayer(options);
        int count = options.GetRequiredNumber("N", 1, MaxPlayers, "number of players");
        string? server = options.GetText("server", "address of a running server; by default, the command starts one");
        var mode = ParseMode(options);
        int team = options.GetNumber("team", 1, 1, 3, description: "number of friends who search together");
        int seed = options.GetNumber("seed", 1, description: "random seed");
        int rounds = options.GetNumber("rounds", 1, 1, description: "number of matches in a row");
        int seconds = options.GetNumber("seconds", 0,
            description: "seconds of play until one team surrenders; 0 for never");
        int killedPlayer = options.GetNumber("kill", 0, 0, count,
            description: "number of the player whose process is killed and restarted, such as 2; 0 for none");
        int latePlayer = options.GetNumber("late", 0, 0, count,
            description: "number of the player who doesn't confirm the first match, such as 4; 0 for none");
        int killDelay = options.GetNumber("after", 0, description: "seconds before the process is killed");
        string key = options.GetText("key", "access code of the room, for CreateRoom") ?? "0";
        string clone = options.HasFlag("clone", "one hero for all players of a team, for CreateRoom") ? " --clone" : "";
        if (options.HasFlag("choosing", "the kill during hero selection instead of the match"))
            killMark = PlayerWithoutWindow.ChoiceMark;
        if (MatchMode.Of(mode).Opponents == Opponents.RoomMembers) team = count;
        string? place = options.GetText("cut", "place where a connection breaks (Room, Search, Found, Choice or Play) "
            + "and seconds, such as Search 10");
        PlayerPlace? breakPlace = place == null ? null : ParseEnum<PlayerPlace>("cut", place);
        int breakSeconds = 0;
        if (breakPlace != null && !int.TryParse(options.NextArgument(), out breakSeconds))
            throw new UsageException("--cut needs a place and a number of seconds, such as Search 10");
        var breakTime = TimeSpan.FromSeconds(breakSeconds);
        bool restarts = options.HasFlag("restart", "a restart of the server at --cut instead of a broken connection");
        if (restarts && (breakPlace == null || server != null))
            throw new UsageException("--restart needs --cut, and can't be combined with --server");
        options.RejectUnknown();
        return MainLoop.Run(async () =>
        {
            var folder = Directory.CreateTempSubdirectory("velmora-players");
            var serverOptions = new ServerOptions
            {
                Database = Path.Combine(folder.FullName, "velmora.db"),
                HasStandIns = true,
                AssumedMatchesPlayed = EarlierMatches,
                Edition = Edition.Read(DataFolder.Find()) with { IsTestUser = true },
                Port = restarts ? FreePort.Find() : 0,
                OnMatchSimulated = static (match, sum) => serverResults[match] = $"{sum:x16}",
            };
            var ownServer = server == null ? await VelmoraServer.Start(serverOptions) : null;
            string address = server ?? ownServer!.Address.ToString();
            bool isCut = breakPlace != null && !restarts;
            using var proxy = isCut ? new BreakableProxy(ServerAddress.ParseAll(address)[0]) : null;
            if (breakPlace is { } point)
            {
                // The seed chooses the player, and whether the connection hangs or is closed.
                bool isSilent = seed / count % 2 == 0;
                breakPlan = (seed % count + 1, point, proxy == null ? Restart : () => proxy.Break(breakTime, isSilent));
            }
            var players = new List<Process>();
            lock (players)              // the first player may open a room before the last process has started
            {
                for (int number = 1; number <= count; number++)
                {
                    string target = proxy != null && breakPlan?.Number == number ? proxy.Address.ToString() : address;
                    string arguments = $"--server {target} --mode {mode} --seed {seed + number - 1} --rounds {rounds} "
                        + $"--seconds {seconds} --key {key}{clone}{(number == latePlayer ? " --late" : "")}";
                    players.Add(StartPlayer(folder.FullName, number, arguments, team, players));
                }
            }
            if (killedPlayer > 0) await Kill(players, killedPlayer - 1, killDelay);
            await Task.WhenAll(players.Select(p => p.WaitForExitAsync()));
            int failed = players.Count(p => p.ExitCode != 0);
            foreach (var friends in Enumerable.Range(1, count).Chunk(team))
            {
                var undisturbedFriends = friends.Where(friend => friend != latePlayer && friend != killedPlayer);
                if (undisturbedFriends.DistinctBy(friend => finishedMatches.GetValueOrDefault(friend)).Count() > 1)
                    ReportError(friends[0], "has played different matches than their friends");
            }
            if (breakPlace != null && breakPlan != null)
                ReportError(breakPlan.Value.Number, "has never reached the place where the connection should break");
            if (ownServer != null)
            {
                await CompareChecksums();
                await ownServer.DisposeAsync();          // the server writes to the database until then
                foreach (string error in await Audit.Check(serverOptions.Database))
                {
                    hasErrors = true;
                    Console.WriteLine(error);
                }
            }
            folder.Delete(true);
            Console.WriteLine(failed == 0 ? $"all {count} players have finished"
                : $"{failed} of {count} players have failed");
            return failed == 0 && !hasErrors ? 0 : 1;

            async Task Restart()
            {
                await ownServer!.DisposeAsync();
                await Task.Delay(breakTime);
                ownServer = await VelmoraServer.Start(serverOptions);
            }
        });
    }

    /// <summary>Compares the server's checksums with those of the players.</summary>
    static async Task CompareChecksums()
    {
        var serverMatches = checksums.Where(end => end.Key != "");          // practice matches have no ID
        foreach (var (match, playerSum) in serverMatches)
        {
            string? serverSum = null;
            // A busy server may simulate a match later than its players.
            try { await Wait.Until(() => serverResults.TryGetValue(match, out serverSum)); }
            catch (TimeoutException) { }
            hasErrors |= serverSum != playerSum;
            Console.WriteLine(serverSum == playerSum ? $"the server got the same result {playerSum}"
                : $"the server got {serverSum ?? "no result"}, the players {playerSum}");
        }
    }

    /// <summary>Breaks the player's connection if <see cref="breakPlan"/> says so for this place.</summary>
    static async Task BreakConnection(int number, string place)
    {
        if (breakPlan is not { } plan || plan.Number != number || plan.Place.ToString() != place) return;
        breakPlan = null;
        Console.WriteLine($"{number,3}  loses the connection: {place}");
        await plan.Break();
        Console.WriteLine($"{number,3}  can connect again");
    }

    /// <summary>Kills a player's process during a match. The new process must return to that match.</summary>
    static async Task Kill(List<Process> players, int number, int delaySeconds)
    {
        while (heroLines.GetValueOrDefault(number + 1)?.StartsWith(killMark) != true && !players[number].HasExited)
            await Task.Delay(100);
        await Task.Delay(delaySeconds * 1000);
        if (players[number].HasExited) return;          // the player has already given up, or is in the menu
        players[number].Kill();
        await players[number].WaitForExitAsync();
        Console.WriteLine($"{number + 1,3}  was killed");
        // The new process has no room to announce, because the friends already know it.
        players[number] = StartProcess(players[number].StartInfo, number + 1, static _ => { }, static _ => { });
    }

    /// <summary>
    /// Starts a player's process. The first player of each team opens a room, gets the IDs of the friends to invite,
    /// and sends them the room's name.
    /// </summary>
    static Process StartPlayer(string folder, int number, string options, int team, List<Process> players)
    {
        int leader = (number - 1) / team * team;
        string role = team == 1 ? "" : $" --friends {team}{(number - 1 == leader ? "" : " --follows")}";
        string program = Path.Combine(AppContext.BaseDirectory, "velmora");
        var start = new ProcessStartInfo(program, $"players --alone {options}{role}")
        {
            RedirectStandardOutput = true,
            RedirectStandardInput = true,
        };
        start.Environment["XDG_CONFIG_HOME"] = Path.Combine(folder, number.ToString());
        return StartProcess(start, number, SendRoomName, id => players[leader].StandardInput.WriteLine(id));

        void SendRoomName(string room)
        {
            lock (players)
                for (int friend = leader + 1; friend < leader + team && friend < players.Count; friend++)
                    players[friend].StandardInput.WriteLine(room);
        }
    }

    static Process StartProcess(ProcessStartInfo start, int number, Action<string> onRoom, Action<string> onId)
    {
        var player = Process.Start(start)!;
        player.OutputDataReceived += (_, e) =>
        {
            if (e.Data is not { } line) return;
            CheckHero(number, line);
            if (line.StartsWith(PlayerWithoutWindow.PlaceMark))
                _ = BreakConnection(number, line[PlayerWithoutWindow.PlaceMark.Length..]);
            else if (line.StartsWith(PlayerWithoutWindow.RoomMark))
                onRoom(line[PlayerWithoutWindow.RoomMark.Length..]);
            else if (line.StartsWith(PlayerWithoutWindow.IdMark)) onId(line[PlayerWithoutWindow.IdMark.Length..]);
            else if (line.StartsWith(PlayerWithoutWindow.EndMark) && line.Split(' ') is [_, var match, var checksum])
            {
                finishedMatches.AddOrUpdate(number, match, (_, earlierMatches) => earlierMatches + " " + match);
                if (checksums.GetOrAdd(match, checksum) == checksum) return;
                ReportError(number, "got another result than the others");
            }
            else Console.WriteLine($"{number,3}  {line}");
        };
        player.BeginOutputReadLine();
        return player;
    }

    /// <summary>
    /// Checks that players play the hero that they have chosen, even if their process was killed in between.
    /// </summary>
    static void CheckHero(int number, string line)
    {
        if (line.StartsWith(PlayerWithoutWindow.EndMark)) heroLines.TryRemove(number, out _);
        bool isChoice = line.StartsWith(PlayerWithoutWindow.ChoiceMark);
        if (!isChoice && !line.StartsWith(PlayerWithoutWindow.PlayMark)) return;
        if (heroLines.TryGetValue(number, out var lastLine))
        {
            // A player who chooses too late gets another hero. The room only remembers the choice, so a player who
            // returns to the match prints the choice again, not the hero.
            if (isChoice && lastLine.StartsWith(PlayerWithoutWindow.PlayMark)) return;
            if (line.Split(' ')[1] != lastLine.Split(' ')[1]) ReportError(number, "has lost the chosen hero");
        }
        heroLines[number] = line;
    }

    static void ReportError(int number, string text)
    {
        hasErrors = true;
        Console.WriteLine($"{number,3}  {text}");
    }

    static int RunPlayer(CommandLineOptions options)
    {
        var preferences = new Preferences(UserFolder.Combine("preferences.json"));
        var player = new PlayerWithoutWindow(new(preferences, silent: true), ParseMode(options),
            options.GetNumber("seed", 1))
        {
            TeamSize = options.GetNumber("friends", 1),
            IsFollower = options.HasFlag("follows"),
            Rounds = options.GetNumber("rounds", 1),
            SurrenderSeconds = options.GetNumber("seconds", 0),
            AccessCode = options.GetText("key") ?? "0",
            IsLate = options.HasFlag("late"),
            IsClone = options.HasFlag("clone"),
        };
        string server = options.GetText("server")!;
        options.RejectUnknown();
        Log.HidesWarnings = true;
        return player.Run(ServerAddress.ParseAll(server));
    }

    static MatchModeType ParseMode(CommandLineOptions options)
    {
        string? name = options.GetText("mode", "mode of the matches, such as LadderMatching; by default Matching");
        return ParseEnum<MatchModeType>("mode", name ?? "Matching");
    }

    static T ParseEnum<T>(string option, string name) where T : struct, Enum =>
        Enum.TryParse(name, ignoreCase: true, out T value) && Enum.IsDefined(value) ? value
        : throw new UsageException($"--{option} needs one of {string.Join(", ", Enum.GetNames<T>())}");
}
