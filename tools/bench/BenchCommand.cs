using System.Globalization;

namespace Velmora.Tools;

/// <summary>A promise of speed: what was measured, and what it must not fall short of.</summary>
/// <param name="Measured">null: what it speaks of doesn't exist yet</param>
readonly record struct Bar(string What, double? Measured, double Limit, string Unit, bool IsLeast = false)
{
    public bool Holds => Measured == null || (IsLeast ? Measured >= Limit : Measured <= Limit);

    public override string ToString()
    {
        var invariant = CultureInfo.InvariantCulture;
        string measured = Measured is { } value ? value.ToString(value < 10 ? "0.00" : "0", invariant) + Unit : "not built yet";
        string verdict = Measured == null ? "" : Holds ? "holds" : "falls short";
        return $"{What,-62}{measured,14}   {(IsLeast ? "at least" : "at most"),8} {Limit.ToString(invariant)}{Unit,-6} {verdict}";
    }
}

/// <summary>Measures everything that has to be fast and prints it beside its bar. Run it in a release build on a quiet machine.</summary>
static class BenchCommand
{
    public static int Run(Options options)
    {
        options.End();
        var bars = new List<Bar>();
        foreach (var bar in (IEnumerable<Bar>)[.. new MatchBench().Run(), .. WindowBench.Run()])
        {
            Console.WriteLine(bar);
            bars.Add(bar);
        }
        return bars.All(b => b.Holds) ? 0 : 1;
    }
}
