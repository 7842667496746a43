using System.Collections.Concurrent;
using System.Diagnostics;
using System.Globalization;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Attacks a server, and measures what honest players notice. The honest players play a match, and send requests from
/// the same IP address as the attackers. Prints each attack, what the players noticed, and what the attackers gained.
/// Everything stays on this machine and ends by itself.
/// </summary>
static class AttackCommand
{
    /// <summary>Memory limit of the server, in bytes.</summary>
    const long MaxHeap = 1500L << 20;
    const int Players = 6, MaxErrorLines = 60;
    const int MaxDisk = 150, MaxMemory = 300;           // in MB
    const int MaxLog = 100, LogPerMinute = 10;          // KB that are always allowed, and KB more for each minute

    /// <summary>How often the measurement without an attack is repeated if it lacks something.</summary>
    const int MaxCalmRepetitions = 5;

    /// <summary>
    /// Maximum time until an attack begins. Some first need dozens of accounts, which are friends or share matches.
    /// </summary>
    static readonly TimeSpan maxPreparation = TimeSpan.FromMinutes(5);

    /// <summary>Limits for the time in which the command measures the server without an attack.</summary>
    static readonly TimeSpan maxCalmTime = TimeSpan.FromSeconds(20), minCalmTime = TimeSpan.FromSeconds(10);

    /// <summary>Tricks that need servers of their own, or a player's client.</summary>
    static readonly Dictionary<string, Func<Uri, Task<string?>>> separateTricks = new()
    {
        ["an avatar on the attacker's own server"] = AvatarTrick.Show,
        ["endless status updates from friends"] = StatusFloodTrick.Flood,
        ["a client that claims to know more after a restart"] = OutageTricks.ClaimUnknownTicks,
        ["a server that hung and rejoins the others"] = OutageTricks.HangOnce,
        ["fake players who delay matchmaking"] = SearchTricks.AddFakePlayers,
        ["a crowd of one person's accounts"] = SearchTricks.AddFakeCrowd,
        ["experience from surrendered matches"] = SearchTricks.SurrenderTrainingMatches,
        ["a household that plays ranked matches"] = SearchTricks.LoseForHousehold,
        ["damaged packets that fill the log"] = LogTrick.Fill
    };

    public static int Run(CommandLineOptions options)
    {
        if (options.HasFlag("plays")) return HonestMatch.Play();
        int seconds = options.GetNumber("seconds", 8, 2, 3600, description: "seconds for each attack");
        string only = options.NextArgument("WORD", "attacks whose name contains this word; all by default") ?? "";
        options.RejectUnknown();
        string[] names =
            [.. Attacks.All.Select(static attack => attack.Name), .. Tricks.All.Keys, .. separateTricks.Keys];
        if (!Array.Exists(names, name => name.Contains(only)))
            throw new UsageException($"no attack contains \"{only}\"; the attacks are:\n" + string.Join('\n', names));
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        try { return MainLoop.Run(() => Run(folder, TimeSpan.FromSeconds(seconds), only)); }
        finally { Directory.Delete(folder, true); }
    }

    static async Task<int> Run(string folder, TimeSpan time, string nameFilter)
    {
        long start = Stopwatch.GetTimestamp();
        // Players, attackers and server get separate cores, as if they had their own machines. Otherwise the attackers'
        // CPU time would slow down the others.
        int coresPerGroup = CpuReservation.Count / 4;
        using var cores = CpuReservation.Reserve(3 * coresPerGroup, otherCores: coresPerGroup);
        System.Range? serverCores = cores == null ? null : ..(2 * coresPerGroup);
        using var server = ServerBench.Start(Path.Combine(folder, "attack.db"), out var address, readsErrors: true,
            maxHeapBytes: MaxHeap, cores: serverCores);
        long logBytes = 0;
        var serverErrors = new ConcurrentQueue<string>();
        _ = Task.Run(() =>
        {
            bool isError = false;
            while (server.Process.StandardError.ReadLine() is { } line)
            {
                Interlocked.Add(ref logBytes, line.Length);
                // Errors of the server, and of the rules of a match. The exception follows in indented lines.
                if (!line.StartsWith("    ")) isError = line.Contains("Z error ") || line.StartsWith("error: ");
                if (isError) serverErrors.Enqueue(line);
            }
        });
        var players = await ServerBench.Enter(address, Players);
        var seats = await TestMatchRoom.Create(players, MatchModeType.CreateRoom);
        var tickets = await Task.WhenAll(players.Select((player, i) => player.Request(seats[i])));
        using var match = new HonestMatch(address, tickets,
            cores == null ? null : (2 * coresPerGroup)..(3 * coresPerGroup));
        var attacks = await Attacks.Prepare(address, tickets[0].Port, match.AccountId);
        // This result isn't used, because the server is still compiling its code.
        await MeasureQuality(Task.Delay(minCalmTime));
        double busyCores = 0;
        var calmTime = TimeSpan.FromTicks(Math.Clamp(time.Ticks, minCalmTime.Ticks, maxCalmTime.Ticks));
        var normalQuality = await MeasureQuality(Task.Delay(calmTime));
        // Without a normal duration of each action, nobody would notice that attacks delay it.
        for (int i = 0; i < MaxCalmRepetitions && normalQuality.UnmeasuredActions.Length > 0; i++)
            normalQuality = await MeasureQuality(Task.Delay(calmTime));
        Console.WriteLine($"{"",-60}{"ticks per second",16}{"longest gap",14}{"median save",16}{"memory",10}"
            + $"{"cores",9}");
        long initialMemory = Memory();
        long maxMemory = initialMemory;
        Print("no attack", normalQuality, initialMemory, busyCores, "");
        bool isNoticed = false;
        // Measurements and attacks that did nothing.
        var faults = normalQuality.UnmeasuredActions.Select(static action => $"no player was {action}").ToList();
        foreach (var (name, attack) in Attacks.All.Where(attack => attack.Name.Contains(nameFilter)))
        {
            using var end = new CancellationTokenSource();
            var run = new AttackRun(end.Token);
            var runningAttack = attack(attacks, run);
            await Task.WhenAny(runningAttack, run.FirstAccepted, Task.Delay(maxPreparation));
            var quality = await MeasureQuality(Task.Delay(time));
            await end.CancelAsync();
            string result = await runningAttack;
            if (run.AcceptedCount == 0) faults.Add($"the attack \"{name}\" did nothing: {result}");
            Report(name, quality, (run.AcceptedCount == 0 ? "DID NOTHING: " : "") + result);
        }
        bool hasGain = false;
        foreach (var (name, trick) in Tricks.All.Concat(separateTricks).Where(trick => trick.Key.Contains(nameFilter)))
        {
            var runningAttack = trick(address);
            var quality = await MeasureQuality(Task.WhenAll(runningAttack, Task.Delay(time)));
            string? gain = await runningAttack;
            hasGain |= gain != null;
            Report(name, quality, gain == null ? "no gain" : "GAIN: " + gain);
        }
        long disk = Directory.GetFiles(folder).Sum(static file => new FileInfo(file).Length) >> 20;
        long addedMemory = maxMemory - initialMemory;
        long maxLogKilobytes = MaxLog + (long)Stopwatch.GetElapsedTime(start).TotalMinutes * LogPerMinute;
        Console.WriteLine($"Total: {disk} MB written to disk (at most {MaxDisk}), "
            + $"{logBytes >> 10} KB of log (at most {maxLogKilobytes}), "
            + $"up to {addedMemory} MB more server memory (at most {MaxMemory}).");
        string[] errors = [.. faults, .. attacks.Errors, .. serverErrors];
        foreach (string error in errors.Take(MaxErrorLines))
            Console.WriteLine("ERROR: " + error);
        await attacks.DisposeAsync();
        foreach (var player in players) await player.DisposeAsync();
        bool isTooMuch = disk > MaxDisk || logBytes >> 10 > maxLogKilobytes || addedMemory > MaxMemory;
        if (errors.Length > 0) return 2;                      // a bug, however busy the machine is
        return isNoticed || hasGain || isTooMuch ? 1 : 0;

        async Task<ServiceQuality> MeasureQuality(Task measuredTask)
        {
            match.TakeMeasurement();
            long measureStart = Stopwatch.GetTimestamp();
            var initialCpuTime = CpuTime();
            await measuredTask;
            busyCores = (CpuTime() - initialCpuTime) / Stopwatch.GetElapsedTime(measureStart);
            return match.TakeMeasurement();
        }

        void Report(string name, ServiceQuality quality, string result)
        {
            if (quality.HasMatchEnded) faults.Add($"the honest players' match ended before the end of \"{name}\"");
            string? degradation = quality.FindDegradation(normalQuality);
            isNoticed |= degradation != null;
            maxMemory = Math.Max(maxMemory, Memory());
            string noticed = degradation == null ? "not noticed" : "NOTICED: " + degradation;
            Print(name, quality, Memory(), busyCores, $"{noticed}; {result}");
        }

        // On a busy machine, CPU time says more than any measured duration.
        TimeSpan CpuTime()
        {
            server.Process.Refresh();
            return server.Process.TotalProcessorTime;
        }

        long Memory()
        {
            server.Process.Refresh();
            return server.Process.WorkingSet64 >> 20;
        }
    }

    static void Print(string description, ServiceQuality quality, long memory, double cores, string verdict)
    {
        double saving = quality.MedianDelays.GetValueOrDefault("saving");
        Console.WriteLine(string.Create(CultureInfo.InvariantCulture,
            $"{description,-60}{quality.Ticks,16:0.0}{quality.Gap,11:0} ms"
            + $"{saving,13:0.0} ms{memory,7} MB{cores,9:0.00}   {verdict}"));
    }
}
