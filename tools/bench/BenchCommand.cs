using System.Collections.Concurrent;
using System.Globalization;

namespace Velmora.Tools;

/// <summary>A promise of speed: what was measured, and what it must not fall short of.</summary>
readonly record struct Bar(string What, double Measured, double Limit, string Unit, bool IsLeast = false)
{
    public bool Holds => IsLeast ? Measured >= Limit : Measured <= Limit;

    public override string ToString()
    {
        var invariant = CultureInfo.InvariantCulture;
        string measured = Measured.ToString(Measured < 10 ? "0.00" : "0", invariant) + Unit;
        return $"{What,-62}{measured,14}   {(IsLeast ? "at least" : "at most"),8} {Limit.ToString(invariant)}{Unit,-6} {(Holds ? "holds" : "falls short")}";
    }
}

/// <summary>Measures everything that has to be fast and prints it beside its bar. Run it in a release build, best on a quiet machine.</summary>
static class BenchCommand
{
    /// <summary>They are told whether it is only to be seen that all can be measured: then they do as little as that takes.</summary>
    static readonly (string Name, Func<bool, IEnumerable<Bar>> Run)[] parts =
    [
        ("match", static isOnce => new MatchBench().Run(isOnce)), ("window", WindowBench.Run),
        ("screens", ScreenBench.Run), ("server", ServerBench.Run), ("rooms", RoomBench.Run)
    ];

    public static int Run(Options options)
    {
        bool isFresh = options.Flag("first"), isOnce = options.Flag("once", "measures each thing once: enough to see that it can be measured");
        string? part = options.Word();
        options.End();
        if (isFresh)
        {
            Console.WriteLine(ServerBench.MeasureFirst().GetAwaiter().GetResult());
            return 0;
        }
        var chosen = parts.Where(p => part == null || p.Name == part).ToArray();
        if (chosen.Length == 0) throw new UsageException($"there is no bench {part}; there are {string.Join(", ", parts.Select(p => p.Name))}");
        var (bars, isWhole) = (new ConcurrentQueue<Bar>(), true);
        Neighbours.Look();
        void Measure((string Name, Func<bool, IEnumerable<Bar>> Run) part)
        {
            try
            {
                foreach (var bar in part.Run(isOnce))
                {
                    Console.WriteLine(bar);
                    bars.Enqueue(bar);
                    Neighbours.Look();
                }
            }
            catch (Exception fault)             // the others can still be measured
            {
                Console.WriteLine($"bench {part.Name} has failed: {fault}");
                isWhole = false;
            }
        }
        // nobody reads the times
        if (isOnce) Task.WaitAll([.. chosen.Select(part => Task.Factory.StartNew(() => Measure(part), TaskCreationOptions.LongRunning))]);
        else Array.ForEach(chosen, Measure);
        if (Neighbours.Delay > Neighbours.Busy)
            Console.WriteLine(string.Create(CultureInfo.InvariantCulture,
                $"The machine was busy: things took {Neighbours.Delay:0.0} times as long as alone. What falls short here may hold on a quiet one."));
        return !isWhole ? 3 : isOnce || bars.All(b => b.Holds) ? 0 : 1;
    }
}
