using System.Collections.Concurrent;
using Velmora.Sim;

namespace Velmora.Trials;

/// <summary>
/// Plays random matches, and checks the laws in every tick. For each broken law it prints where it happened, and the
/// shortest sequence of events that shows it.
/// </summary>
static class LawsCommand
{
    const int Enough = 1000, StoriesTried = 5, StoriesTold = 2;

    internal static readonly Law[] All = [.. SkillLaws.All, .. HealthLaws.All, .. StateLaws.All, .. PlaceLaws.All,
        .. MatchLaws.All];

    public static int Run(CommandLineOptions options)
    {
        int matches = options.Number("matches", Enough, 1, does: "number of matches");
        int seed = options.Number("seed", 1, does: "random seed; the same seed repeats the run");
        string? word = options.NextArgument("WORD", "laws whose name contains this word; all by default");
        options.RejectUnknown();
        Law[] laws = [.. All.Where(law => word == null || law.Name.Contains(word))];
        if (laws.Length == 0)
            throw new UsageException($"no law contains \"{word}\"; the laws are:\n"
                + string.Join('\n', All.Select(static law => law.Name)));

        var content = Content.Load();
        string build = content.Fingerprint[..8];   // read now, because the data may be edited during the run
        var found = new ConcurrentBag<Violation>();
        long ticks = 0;
        var parallel = new ParallelOptions { MaxDegreeOfParallelism = Environment.ProcessorCount };
        Parallel.For(seed, seed + matches, parallel, one =>
        {
            int played = Watch(content, one, laws, (_, violation) =>
            {
                found.Add(violation);
                return true;
            });
            Interlocked.Add(ref ticks, played);
        });

        var broken = found.GroupBy(static violation => violation.Law)
            .OrderByDescending(static group => group.Count()).ToArray();
        foreach (var breaches in broken) Print(content, breaches.Key, [.. breaches]);
        Console.WriteLine($"{matches} matches with {ticks} ticks, rules and data {build}; "
            + $"{laws.Length - broken.Length} of {laws.Length} laws hold");
        return broken.Length == 0 ? 0 : 1;
    }

    /// <summary>Plays a match, and reports when a hero breaks a law for the first time.</summary>
    /// <param name="goesOn">called for each violation; returns false to stop the match</param>
    /// <returns>number of ticks played</returns>
    internal static int Watch(Content content, int seed, Law[] laws, Func<RewindableMatch, Violation, bool> goesOn)
    {
        GameInstance.StartNew();   // counts errors separately for each match
        var match = new RandomMatch(content, seed);
        using var kept = new RewindableMatch(match.Setup);
        var frame = kept.Verified;
        var observer = new MatchObserver(kept);
        while (!match.IsOver(frame))
        {
            observer.Run(match.Next(frame));
            if (match.IsOver(frame)) break;   // the end of a match removes everything at once
            foreach (var (law, tracked, description) in observer.FindViolations(laws))
            {
                var violation = new Violation(law, seed, frame.Tick, frame.Global.GameTime.ToDouble(), tracked.Slot,
                    tracked.Name, description);
                if (!goesOn(kept, violation)) return frame.Tick;
            }
            if (!match.Prepare(frame)) continue;
            kept.Begin();
            observer.Leave();
            observer = new(kept);
        }
        return frame.Tick;
    }

    static void Print(Content content, Law law, Violation[] breaches)
    {
        int matches = breaches.DistinctBy(static violation => violation.Seed).Count();
        Console.WriteLine($"\nBROKEN in {matches} matches: {law.Name}");
        var stories = breaches.OrderBy(static violation => violation.Seed).ThenBy(static violation => violation.Tick)
            .DistinctBy(static violation => violation.Hero).Take(StoriesTried)
            .AsParallel().AsOrdered().Select(violation => (Breach: violation, Lines: StoryOf(content, violation)))
                .ToArray();
        var shortest = stories.OrderBy(static story => story.Lines.Count == 0)
            .ThenBy(static story => story.Lines.Count).Take(StoriesTold);
        foreach (var (violation, lines) in shortest)
        {
            Console.WriteLine($"  seed {violation.Seed}, tick {violation.Tick} ({Goal.Clock(violation.Second)}), "
                + $"{violation.Hero}: {violation.What}");
            foreach (string line in lines) Console.WriteLine($"      {line}");
        }
    }

    /// <summary>Replays the match up to the violation, and returns the events that lead to it.</summary>
    static IReadOnlyList<string> StoryOf(Content content, Violation violation)
    {
        IReadOnlyList<string> story = ["the match can't be repeated: something in it doesn't depend on the seed alone"];
        Watch(content, violation.Seed, [violation.Law], (kept, again) =>
        {
            if (again != violation) return true;
            story = StoryMinimizer.Minimize(kept, violation.Law, violation.Slot);
            return false;
        });
        return story;
    }
}
