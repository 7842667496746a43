using System.Collections.Concurrent;
using System.Globalization;

namespace Velmora.Tools;

/// <summary>A measurement with its limit.</summary>
readonly record struct Measurement(string What, double Measured, double Limit, string Unit, bool IsLeast = false)
{
    public bool IsWithinLimit => IsLeast ? Measured >= Limit : Measured <= Limit;

    public override string ToString()
    {
        var invariant = CultureInfo.InvariantCulture;
        string measured = Measured.ToString(Measured < 10 ? "0.00" : "0", invariant) + Unit;
        return $"{What,-62}{measured,14}   {(IsLeast ? "at least" : "at most"),8} {Limit.ToString(invariant)}{Unit,-6} {(IsWithinLimit ? "met" : "missed")}";
    }
}

/// <summary>
/// Measures everything that has to be fast, and prints it next to its limit. Use a release build, and a machine that
/// does nothing else.
/// </summary>
static class BenchCommand
{
    /// <summary>
    /// The parts. Each is told whether to measure everything only once, as briefly as possible, to check that the
    /// measurements work.
    /// </summary>
    static readonly (string Name, Func<bool, IEnumerable<Measurement>> Run)[] parts =
    [
        ("match", static isOnce => new MatchBench().Run(isOnce)), ("window", WindowBench.Run),
        ("screens", ScreenBench.Run), ("server", ServerBench.Run), ("rooms", RoomBench.Run)
    ];

    public static int Run(CommandLineOptions options)
    {
        bool isFresh = options.Flag("first");
        bool isOnce = options.Flag("once", "one short run of each measurement, to check that they work");
        string? part = options.NextArgument();
        options.RejectUnknown();
        if (isFresh)
        {
            Console.WriteLine(ServerBench.MeasureFirst().GetAwaiter().GetResult());
            return 0;
        }
        var chosen = parts.Where(p => part == null || p.Name == part).ToArray();
        if (chosen.Length == 0) throw new UsageException($"there is no part {part}; use one of {string.Join(", ", parts.Select(p => p.Name))}");
        var (bars, isWhole) = (new ConcurrentQueue<Measurement>(), true);
        MachineLoad.Measure();
        void Measure((string Name, Func<bool, IEnumerable<Measurement>> Run) part)
        {
            try
            {
                foreach (var bar in part.Run(isOnce))
                {
                    Console.WriteLine(bar);
                    bars.Enqueue(bar);
                    MachineLoad.Measure();
                }
            }
            catch (Exception exception)             // continue with the other parts
            {
                Console.WriteLine($"bench {part.Name} failed: {exception}");
                isWhole = false;
            }
        }
        // in parallel, because the times don't matter
        if (isOnce) Task.WaitAll([.. chosen.Select(part => Task.Factory.StartNew(() => Measure(part),
            TaskCreationOptions.LongRunning))]);
        else Array.ForEach(chosen, Measure);
        if (MachineLoad.Delay > MachineLoad.Busy)
            Console.WriteLine(string.Create(CultureInfo.InvariantCulture,
                $"The machine was busy: everything took {MachineLoad.Delay:0.0} times as long. Missed limits may be met on a quiet machine."));
        return !isWhole ? 3 : isOnce || bars.All(b => b.IsWithinLimit) ? 0 : 1;
    }
}
