using System.Collections.Concurrent;
using Velmora.Sim;

namespace Velmora.Trials;

/// <summary>
/// Plays random matches, and checks the laws in every tick. For each broken law, prints where it was broken, and the
/// shortest sequence of events that leads to the violation.
/// </summary>
static class LawsCommand
{
    const int DefaultMatches = 1000;

    /// <summary>Number of violations of each law for which the shortest sequence of events is searched.</summary>
    const int MinimizedStories = 5;

    /// <summary>Number of violations of each law that are printed: those with the shortest sequences.</summary>
    const int PrintedStories = 2;

    internal static readonly Law[] All = [.. SkillLaws.All, .. HealthLaws.All, .. StateLaws.All, .. PlaceLaws.All,
        .. MatchLaws.All];

    public static int Run(CommandLineOptions options)
    {
        int matches = options.GetNumber("matches", DefaultMatches, 1, description: "number of matches");
        int seed = options.GetNumber("seed", 1, description: "random seed; the same seed repeats the run");
        string? word = options.NextArgument("WORD", "laws whose name contains this word; all by default");
        options.RejectUnknown();
        Law[] laws = [.. All.Where(law => word == null || law.Name.Contains(word))];
        if (laws.Length == 0)
            throw new UsageException($"no law contains \"{word}\"; the laws are:\n"
                + string.Join('\n', All.Select(static law => law.Name)));

        var content = Content.Load();
        string build = content.Fingerprint[..8];   // before the matches, because the data may be edited during the run
        var violations = new ConcurrentBag<Violation>();
        long ticks = 0;
        var parallel = new ParallelOptions { MaxDegreeOfParallelism = Environment.ProcessorCount };
        Parallel.For(seed, seed + matches, parallel, matchSeed =>
        {
            int tickCount = PlayMatch(content, matchSeed, laws, (_, violation) =>
            {
                violations.Add(violation);
                return true;
            });
            Interlocked.Add(ref ticks, tickCount);
        });

        var broken = violations.GroupBy(static violation => violation.Law)
            .OrderByDescending(static group => group.Count()).ToArray();
        foreach (var violationGroup in broken) Print(content, violationGroup.Key, [.. violationGroup]);
        Console.WriteLine($"{matches} matches with {ticks} ticks, rules and data {build}; "
            + $"{laws.Length - broken.Length} of {laws.Length} laws hold");
        return broken.Length == 0 ? 0 : 1;
    }

    /// <summary>Plays a match, and reports when a hero breaks a law for the first time.</summary>
    /// <param name="onViolation">called for each violation; returns false to stop the match</param>
    /// <returns>number of ticks played</returns>
    internal static int PlayMatch(Content content, int seed, Law[] laws,
        Func<RewindableMatch, Violation, bool> onViolation)
    {
        GameInstance.StartNew();   // counts errors separately for each match
        var match = new RandomMatch(content, seed);
        using var rewindableMatch = new RewindableMatch(match.Setup);
        var frame = rewindableMatch.Verified;
        var observer = new MatchObserver(rewindableMatch);
        while (!match.IsOver(frame))
        {
            observer.Run(match.CreateNextInput(frame));
            if (match.IsOver(frame)) break;   // the end of a match removes everything at once
            foreach (var (law, tracked, description) in observer.FindViolations(laws))
            {
                var violation = new Violation(law, seed, frame.Tick, frame.Global.GameTime.ToDouble(), tracked.Slot,
                    tracked.Name, description);
                if (!onViolation(rewindableMatch, violation)) return frame.Tick;
            }
            if (!match.Prepare(frame)) continue;
            rewindableMatch.DiscardHistory();
            observer.Unsubscribe();
            observer = new(rewindableMatch);
        }
        return frame.Tick;
    }

    static void Print(Content content, Law law, Violation[] violations)
    {
        int matches = violations.DistinctBy(static violation => violation.Seed).Count();
        Console.WriteLine($"\nBROKEN in {matches} matches: {law.Name}");
        var stories = violations.OrderBy(static violation => violation.Seed).ThenBy(static violation => violation.Tick)
            .DistinctBy(static violation => violation.Hero).Take(MinimizedStories)
            .AsParallel().AsOrdered().Select(violation => (Violation: violation, Lines: FindStory(content, violation)))
            .ToArray();
        var shortest = stories.OrderBy(static story => story.Lines.Count == 0)
            .ThenBy(static story => story.Lines.Count).Take(PrintedStories);
        foreach (var (violation, lines) in shortest)
        {
            Console.WriteLine($"  seed {violation.Seed}, tick {violation.Tick} ({Goal.FormatTime(violation.Second)}), "
                + $"{violation.Hero}: {violation.Details}");
            foreach (string line in lines) Console.WriteLine($"      {line}");
        }
    }

    /// <summary>Replays the match up to the violation, and returns the events that lead to it.</summary>
    static IReadOnlyList<string> FindStory(Content content, Violation violation)
    {
        IReadOnlyList<string> story = ["the match can't be repeated: something in it doesn't depend on the seed alone"];
        PlayMatch(content, violation.Seed, [violation.Law], (rewindableMatch, replayedViolation) =>
        {
            if (replayedViolation != violation) return true;
            story = StoryMinimizer.Minimize(rewindableMatch, violation.Law, violation.Slot);
            return false;
        });
        return story;
    }
}
