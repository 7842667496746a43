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
    public static int Run(Options options)
    {
        bool isFresh = options.Flag("first-record");
        string? part = options.Word();
        options.End();
        if (isFresh)
        {
            Console.WriteLine(ServerBench.MeasureFirstRecord().GetAwaiter().GetResult().ToString(CultureInfo.InvariantCulture));
            return 0;
        }
        var bars = new List<Bar>();
        IEnumerable<Bar> all = part switch
        {
            null => new MatchBench().Run().Concat(WindowBench.Run()).Concat(ScreenBench.Run()).Concat(ServerBench.Run()).Concat(RoomBench.Run()),
            "match" => new MatchBench().Run(),
            "window" => WindowBench.Run(),
            "screens" => ScreenBench.Run(),
            "server" => ServerBench.Run(),
            "rooms" => RoomBench.Run(),
            _ => throw new UsageException($"there is no bench {part}; there are match, window, screens, server, rooms"),
        };
        Neighbours.Look();
        foreach (var bar in all)
        {
            Console.WriteLine(bar);
            bars.Add(bar);
            Neighbours.Look();
        }
        if (Neighbours.Delay > Neighbours.Busy)
            Console.WriteLine(string.Create(CultureInfo.InvariantCulture, $"The machine was busy: things took {Neighbours.Delay:0.0} times as long as alone. What falls short here may hold on a quiet one."));
        return bars.All(b => b.Holds) ? 0 : 1;
    }
}
