using System.Collections.Concurrent;
using System.Globalization;

namespace Velmora.Tools;

/// <summary>A measurement with its limit.</summary>
readonly record struct Measurement(string Name, double Value, double Limit, string Unit, bool IsMinimum = false)
{
    public bool IsWithinLimit => IsMinimum ? Value >= Limit : Value <= Limit;

    public override string ToString()
    {
        var invariant = CultureInfo.InvariantCulture;
        string measured = Value.ToString(Value < 10 ? "0.00" : "0", invariant) + Unit;
        string side = IsMinimum ? "at least" : "at most";
        return $"{Name,-62}{measured,14}   {side,8} {Limit.ToString(invariant)}{Unit,-6} "
            + (IsWithinLimit ? "met" : "missed");
    }
}

/// <summary>
/// Measures everything that has to be fast, and prints it next to its limit. Use a release build, and a machine that
/// does nothing else.
/// </summary>
static class BenchCommand
{
    /// <summary>
    /// The parts of the benchmark. If the argument is true, a part measures everything only once, as briefly as
    /// possible, to check that the measurements work.
    /// </summary>
    static readonly (string Name, Func<bool, IEnumerable<Measurement>> Run)[] parts =
    [
        ("match", static isOnce => new MatchBench().Run(isOnce)), ("window", WindowBench.Run),
        ("screens", ScreenBench.Run), ("server", ServerBench.Run), ("rooms", RoomBench.Run)
    ];

    public static int Run(CommandLineOptions options)
    {
        bool measuresStart = options.HasFlag("first");
        bool isOnce = options.HasFlag("once", "one short run of each measurement, to check that they work");
        string? part = options.NextArgument("PART",
            $"one of {string.Join(", ", parts.Select(static part => part.Name))}; all by default");
        options.RejectUnknown();
        if (measuresStart)
        {
            Console.WriteLine(ServerBench.MeasureStart().GetAwaiter().GetResult());
            return 0;
        }
        var selectedParts = parts.Where(p => part == null || p.Name == part).ToArray();
        if (selectedParts.Length == 0)
            throw new UsageException(
                $"there is no part {part}; use one of {string.Join(", ", parts.Select(p => p.Name))}");
        var measurements = new ConcurrentQueue<Measurement>();
        bool isComplete = true;
        MachineLoad.Measure();
        void Measure((string Name, Func<bool, IEnumerable<Measurement>> Run) part)
        {
            try
            {
                foreach (var measurement in part.Run(isOnce))
                {
                    Console.WriteLine(measurement);
                    measurements.Enqueue(measurement);
                    MachineLoad.Measure();
                }
            }
            catch (Exception exception)             // continue with the other parts
            {
                Console.WriteLine($"bench {part.Name} failed: {exception}");
                isComplete = false;
            }
        }
        if (isOnce)
        {
            // in parallel, because the times don't matter
            var tasks = selectedParts.Select(part =>
                Task.Factory.StartNew(() => Measure(part), TaskCreationOptions.LongRunning));
            Task.WaitAll([.. tasks]);
        }
        else Array.ForEach(selectedParts, Measure);
        if (MachineLoad.Delay > MachineLoad.BusyThreshold)
        {
            string delay = MachineLoad.Delay.ToString("0.0", CultureInfo.InvariantCulture);
            Console.WriteLine($"The machine was busy: everything took {delay} times as long. "
                + "Missed limits may be met on a quiet machine.");
        }
        if (!isComplete) return 3;
        return isOnce || measurements.All(b => b.IsWithinLimit) ? 0 : 1;
    }
}
