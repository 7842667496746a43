using System.Collections.Concurrent;
using System.Diagnostics;
using System.Globalization;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Honest players play a match and ask for things, while somebody at their own address does to the server what he can. Says what
/// was tried, what the honest felt, and what tricks on others have brought. Everything stays on this machine and ends by itself.
/// </summary>
static class AttackCommand
{
    const long Heap = 1500L << 20;
    const int Honest = 6, LargestLog = 100, LogOfMinute = 10, LargestDisk = 150, LargestMemory = 300, MostFaults = 20;

    static readonly TimeSpan longestCalm = TimeSpan.FromSeconds(20), first = TimeSpan.FromSeconds(10);

    /// <summary>Not on the server that the honest players are at, or in a game of theirs.</summary>
    static readonly Dictionary<string, Func<Uri, Task<string?>>> elsewhere = new()
    {
        ["a picture that lies with him"] = PictureTrick.Show, ["friends who never stop telling what they do"] = NewsTrick.Tell,
        ["who knows more after a restart, and is silent"] = OutageTricks.KnowMore,
        ["a server that has hung, and joins the others again"] = OutageTricks.HangOnce,
        ["a crowd that is nobody"] = SearchTricks.BeMany, ["experience by giving up"] = SearchTricks.LearnNothing,
        ["a household that plays for its rank"] = SearchTricks.PlayAtHome,
        ["damaged packets that fill the log"] = LogTrick.Fill
    };

    public static int Run(Options options)
    {
        if (options.Flag("plays")) return HonestMatch.Play();
        int seconds = options.Number("seconds", 8, 2, 3600, does: "for so long");
        string only = options.Word() ?? "";
        options.End();
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        try { return MainLoop.Run(() => Run(folder, TimeSpan.FromSeconds(seconds), only)); }
        finally { Directory.Delete(folder, true); }
    }

    static async Task<int> Run(string folder, TimeSpan time, string only)
    {
        long start = Stopwatch.GetTimestamp();
        // Each on a machine of his own, as they would be: what the attackers' programs take doesn't slow down the server, nor the honest.
        int share = Cores.Count / 4;
        using var cores = Cores.For(3 * share, others: share);
        using var server = ServerBench.Start(Path.Combine(folder, "attack.db"), out var address, hearErrors: true, heap: Heap,
            cores: cores == null ? null : ..(2 * share));
        long log = 0;
        var faults = new ConcurrentQueue<string>();
        var reading = Task.Run(() =>
        {
            while (server.Process.StandardError.ReadLine() is { } line)
            {
                Interlocked.Add(ref log, line.Length);
                if (line.Contains("Z error ") || line.StartsWith("error: ")) faults.Enqueue(line);         // of the server, and of a match's rules
            }
        });
        var players = await ServerBench.Enter(address, Honest);
        var seats = await Meeting.Of(players, MatchModeType.Matching);
        var tickets = await Task.WhenAll(players.Select((player, i) => player.Ask(seats[i])));
        using var match = new HonestMatch(address, tickets, cores == null ? null : (2 * share)..(3 * share));
        var attacks = await Attacks.Prepare(address, tickets[0].Port, match.Player);
        await Feel(Task.Delay(first));               // the server still compiles what it does
        double busy = 0;
        var calm = await Feel(Task.Delay(time < first ? first : time < longestCalm ? time : longestCalm));
        Console.WriteLine($"{"",-60}{"ticks a second",16}{"longest gap",14}{"half of saves",16}{"memory",10}{"cores",9}");
        long before = Memory(), most = before;
        Print("nothing", calm, before, busy, "");
        bool isFelt = false;
        foreach (var (name, attack) in attacks.All.Where(attack => attack.Name.Contains(only)))
        {
            using var end = new CancellationTokenSource();
            var running = attack(end.Token);
            await Task.WhenAny(running, Task.Delay(1000));           // it has to begin
            var felt = await Feel(Task.Delay(time));
            await end.CancelAsync();
            Judge(name, felt, await running);
        }
        bool isTricked = false;
        foreach (var (name, trick) in Tricks.All.Concat(elsewhere).Where(trick => trick.Key.Contains(only)))
        {
            var running = trick(address);
            var felt = await Feel(Task.WhenAll(running, Task.Delay(time)));
            string? won = await running;
            isTricked |= won != null;
            Judge(name, felt, won == null ? "brings nothing" : "BRINGS " + won);
        }
        long disk = Directory.GetFiles(folder).Sum(static file => new FileInfo(file).Length) >> 20, memory = most - before;
        long longest = LargestLog + (long)Stopwatch.GetElapsedTime(start).TotalMinutes * LogOfMinute;
        Console.WriteLine($"All of it wrote {disk} MB to the disk ({LargestDisk} at most) and {log >> 10} KB into the log ({longest}); "
            + $"the server took up to {memory} MB more memory ({LargestMemory}).");
        foreach (string fault in attacks.Faults.Concat(faults).Take(MostFaults)) Console.WriteLine("FAULT: " + fault);
        await attacks.DisposeAsync();
        foreach (var player in players) await player.DisposeAsync();
        return isFelt || isTricked || !faults.IsEmpty || attacks.Faults.Any() || disk > LargestDisk || log >> 10 > longest || memory > LargestMemory ? 1 : 0;

        async Task<Felt> Feel(Task until)
        {
            match.Count();
            var (begun, before) = (Stopwatch.GetTimestamp(), Worked());
            await until;
            busy = (Worked() - before) / Stopwatch.GetElapsedTime(begun);
            return match.Count();
        }

        void Judge(string name, Felt felt, string tried)
        {
            string? worse = felt.Against(calm);
            isFelt |= worse != null;
            most = Math.Max(most, Memory());
            Print(name, felt, Memory(), busy, $"{(worse == null ? "not felt" : $"FELT: {worse}")}; {tried}");
        }

        // On a busy machine this says more than any time.
        TimeSpan Worked()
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

    static void Print(string what, Felt felt, long memory, double cores, string judged) =>
        Console.WriteLine(string.Create(CultureInfo.InvariantCulture,
            $"{what,-60}{felt.Ticks,16:0.0}{felt.Gap,11:0} ms{felt.Half.GetValueOrDefault("saves"),13:0.0} ms{memory,7} MB{cores,9:0.00}   {judged}"));
}
