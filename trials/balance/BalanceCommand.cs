using Velmora.Sim;
using static Velmora.Trials.Goal;

namespace Velmora.Trials;

/// <summary>Lets bots play many matches, and prints statistics of the heroes and which balance goals are met.</summary>
static class BalanceCommand
{
    /// <summary>Number of matches needed for reliable results about a single hero.</summary>
    const int MinReliableMatches = 800;

    /// <summary>
    /// Number of one-on-one matches. With only sixty, the median length varies by a minute by chance.
    /// </summary>
    const int DuelCount = 240;

    /// <summary>
    /// Matches per rank for the new player. With this number, the difference between two ranks varies by 3 points by
    /// chance. With 100 matches, it would vary by 7 points.
    /// </summary>
    const int NewcomerMatches = 400;

    /// <summary>
    /// Most matches for each piece of equipment. With this number, a win rate can be off by 5 points by chance. Most
    /// pieces are clearly below the limit after a quarter of them.
    /// </summary>
    const int EquipmentMatches = 400;

    const int Seats = 6, StrongLevel = 3;
    internal const int MaxMinutes = 45;

    static readonly string[] Parts = ["matches", "hits", "duels", "newcomer", "equipment"];

    public static int Run(CommandLineOptions options)
    {
        int count = options.GetNumber("matches", MinReliableMatches, 1, description: "number of matches");
        int seed = options.GetNumber("seed", 1, description: "random seed; the same seed repeats the run");
        var content = Content.Load();
        int includedHero = options.GetNumber("with", -1, 0, content.Heroes.Length - 1,
            description: "index of a hero to include in every match");
        int piece = options.GetNumber("piece", 0, 0,
            description: "number of the only piece of equipment to check, such as 3307");
        string? part = options.NextArgument("PART", $"one of {string.Join(", ", Parts)}; all by default");
        if (part != null && !Parts.Contains(part))
            throw new UsageException($"there is no part {part}; choose one of {string.Join(", ", Parts)}");
        options.RejectUnknown();

        bool areGoalsMet = true;
        if (part is null or "matches") areGoalsMet &= PlayMatches(content, count, seed, includedHero);
        if (part is null or "hits")
        {
            areGoalsMet &= PrintHits(content, level: 8, pieces: 3);
            areGoalsMet &= PrintHits(content, level: 15, pieces: 6);
        }
        if (part is null or "duels") areGoalsMet &= PlayDuels(content, seed);
        if (part is null or "newcomer")
            areGoalsMet &= NewcomerGoals.PrintAll(content, Math.Min(count, NewcomerMatches), seed);
        if (part is null or "equipment")
            areGoalsMet &= EquipmentGoals.PrintAll(content, Math.Min(count, EquipmentMatches), seed, piece);
        return areGoalsMet ? 0 : 1;
    }

    /// <summary>Plays each line-up twice, with normal bots and with strong ones.</summary>
    static bool PlayMatches(Content content, int count, int seed, int includedHero)
    {
        var matches = new WatchedMatch[2 * count];
        var options = new ParallelOptions { MaxDegreeOfParallelism = Environment.ProcessorCount };
        Parallel.For(0, matches.Length, options, i =>
        {
            int[] heroes = DrawHeroes(content, seed, i / 2, includedHero);
            bool hasStrongBots = i % 2 == 1;
            int level = hasStrongBots ? StrongLevel : 0;
            matches[i] = WatchedMatch.Play(content, seed + i / 2, heroes, MaxMinutes, level: level);
        });
        WatchedMatch[] normalMatches = [.. matches.Where((_, i) => i % 2 == 0)];
        WatchedMatch[] strongMatches = [.. matches.Where((_, i) => i % 2 == 1)];

        MatchGoals.PrintHeroes(content, matches);
        MatchGoals.PrintOddBots(matches);
        bool areBotsFine = MatchGoals.PrintBotBehaviour(normalMatches);
        bool areGoalsMet = MatchGoals.PrintLengths(normalMatches);
        areGoalsMet &= MatchGoals.PrintComebacks(normalMatches);
        areGoalsMet &= MatchGoals.PrintFights(normalMatches, strongMatches);
        areGoalsMet &= MatchGoals.PrintCreaturesAndEquipment(normalMatches);
        areGoalsMet &= MatchGoals.PrintFairness(matches);
        if (count < MinReliableMatches)
            Console.WriteLine($"{count} matches are too few to judge heroes and match lengths; "
                + $"play at least {MinReliableMatches}.");
        return areBotsFine && (areGoalsMet || count < MinReliableMatches);
    }

    /// <summary>
    /// Draws the heroes of a match. Every second match has the same heroes as the one before, with the teams swapped.
    /// </summary>
    /// <param name="includedHero">hero to include in every match, even if it is never drawn at random; -1: none</param>
    internal static int[] DrawHeroes(Content content, int seed, int match, int includedHero)
    {
        int[] heroes = [.. Enumerable.Range(0, content.Heroes.Length)
            .Where(i => content.Heroes[i].CanBeRandom && i != includedHero)];
        new Random(seed + match / 2).Shuffle(heroes);
        if (includedHero >= 0) heroes[0] = includedHero;
        return match % 2 == 0 ? heroes[..Seats] : [.. heroes[(Seats / 2)..Seats], .. heroes[..(Seats / 2)]];
    }

    /// <summary>Checks that heroes don't kill each other too quickly. Tanks are left out.</summary>
    static bool PrintHits(Content content, int level, int pieces)
    {
        var duels = Duel.PlayAll(content, level, pieces);
        DuelResult hardestHit = duels.MaxBy(d => d.HardestHit);
        DuelResult worstSecond = duels.MaxBy(d => d.WorstSecond);
        DuelResult shortestDuel = duels.MinBy(d => d.Seconds);
        string Pair(DuelResult duel) =>
            $"{content.Heroes[duel.Attacker].Folder} against {content.Heroes[duel.Victim].Folder}";
        bool areGoalsMet = Print(hardestHit.HardestHit <= 0.3,
            $"level {level}: no hit takes more than 30 % of a hero's health: {100 * hardestHit.HardestHit:0} %, "
                + $"{Pair(hardestHit)}");
        areGoalsMet &= Print(worstSecond.WorstSecond <= 0.7,
            $"level {level}: no second takes more than 70 %: {100 * worstSecond.WorstSecond:0} %, {Pair(worstSecond)}");
        double median = duels.Select(d => d.Seconds).Median();
        areGoalsMet &= Print(shortestDuel.Seconds >= 4, $"level {level}: a kill takes 4 s at least: "
            + $"{shortestDuel.Seconds:0.0} s, {Pair(shortestDuel)}; median {median:0.0} s");
        return areGoalsMet;
    }

    /// <summary>Checks that one-on-one matches are decided by the heroes instead of the minions.</summary>
    static bool PlayDuels(Content content, int seed)
    {
        var duels = Enumerable.Range(0, DuelCount).AsParallel().AsOrdered().Select(i =>
        {
            int[] heroes = DrawHeroes(content, seed, i, -1)[2..4];   // any two of the six heroes
            return WatchedMatch.Play(content, seed + i, heroes, MaxMinutes, MatchModeType.Solo);
        }).ToArray();
        int decidedByDeaths = duels.Count(d => d.Heroes.Any(h => h.Score.Deaths >= 3));
        double firstKillTime = duels.Select(d => d.Story.FirstKillTime ?? double.PositiveInfinity).Median();
        double minutes = duels.Select(d => d.Minutes).Median();
        bool areGoalsMet = Print(2 * decidedByDeaths >= DuelCount, "one-on-one: half end by the third death: "
            + $"{decidedByDeaths} of {DuelCount}; median length {minutes:0.0} minutes");
        areGoalsMet &= Print(firstKillTime <= 180,
            $"one-on-one: the first kill comes within 3 minutes in half of them: {FormatTime(firstKillTime)}");
        return areGoalsMet;
    }
}
