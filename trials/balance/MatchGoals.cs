/*
 * Turns the results of played bot matches into a table of heroes, a list of oddly behaving bots
 * and a series of balance goals. BalanceCommand.PlayMatches plays the matches first and then
 * passes in the arrays, mostly the normal matches alone. Each check condenses them into a few
 * numbers and hands these to Goal.Print. Results are joined with &=, which doesn't short-circuit,
 * so later goals are still evaluated and printed after a missed one. No state is kept between
 * calls, but the arrays must not be empty, because plain averages throw on an empty sequence.
 */
using System.Globalization;
using Velmora.Sim;
using static Velmora.Trials.Goal;

namespace Velmora.Trials;

/// <summary>Goals for matches of six bots, and checks whether they are met.</summary>
static class MatchGoals
{
    /// <summary>
    /// Idling for exactly MaxIdleSeconds already counts as idle, while the calm and hidden limits
    /// may be reached. PrintOddBots and PrintBotBehaviour share the idle limit, so a bot counted as
    /// idle is also listed.
    /// </summary>
    const int MaxIdleSeconds = 15, MinSiegeSeconds = 8, MaxCalmSeconds = 135, MaxHiddenPercent = 3;

    /// <summary>One in this number of bots may behave differently from what the goals demand.</summary>
    const int BotsPerException = 500;

    /// <summary>
    /// Damage that a hero should deal per match: about 4 to 20 times the health of a hero at level 8.
    /// </summary>
    const int MinDamage = 20_000, MaxDamage = 100_000;

    /// <summary>
    /// Both bounds are still allowed. A match without a winner counts as not won for either team,
    /// so such matches pull the rates below 50 %.
    /// </summary>
    const int MinWinPercent = 44, MaxWinPercent = 56;

    /// <summary>
    /// Standard deviations up to which a difference counts as chance. Chance alone exceeds them three times in a
    /// thousand.
    /// </summary>
    const int MaxDeviations = 3;

    public static void PrintHeroes(Content content, WatchedMatch[] matches)
    {
        Console.WriteLine("hero          matches  wins  damage  kills  deaths   gold");
        // The widths in the row format match the header above, so change both together. A folder
        // name longer than ten characters shifts the rest of its row.
        foreach (var played in GroupByHero(matches))
            Console.WriteLine($"{played.Key,2} {content.Heroes[played.Key].Folder,-10} {played.Count(),7} "
                + $"{GetWinPercent(played),4:0}% {GetAverageDamage(played),7:0} "
                + $"{played.Average(p => p.Hero.Score.HeroKills),6:0.0} "
                + $"{played.Average(p => p.Hero.Score.Deaths),7:0.0} {played.Average(p => p.Hero.Gold),6:0}");
        // The two tuned values are only text for comparison by eye; nothing here checks them.
        Console.WriteLine($"scores  winners {FormatRange(matches.SelectMany(m => m.WinnerScores))}, losers "
            + $"{FormatRange(matches.SelectMany(m => m.LoserScores))}: "
            + "rewards and ranks are tuned for about 10.4 and 7.5");
    }

    /// <summary>Formats the mean of the scores, and the range that contains nine in ten of them.</summary>
    static string FormatRange(IEnumerable<float> scores)
    {
        // Stored in an array because the values are read three times. Of 100 values, Quantile
        // picks the 5th and the 95th smallest, since it rounds the index down (4.95 to 4 and 94.05
        // to 94).
        double[] values = [.. scores.Select(s => (double)s)];
        // Without DefaultIfEmpty, Average would throw when there are no scores. The mean is then 0
        // and both quantiles are NaN.
        return string.Create(CultureInfo.InvariantCulture,
            $"{values.DefaultIfEmpty().Average():0.0} ({values.Quantile(0.05):0.0} to {values.Quantile(0.95):0.0})");
    }

    /// <summary>Prints the bots that didn't play properly, with the command that repeats their match.</summary>
    public static void PrintOddBots(WatchedMatch[] matches)
    {
        // A bot that fails both tests is listed once here, but PrintBotBehaviour counts it in both
        // of its totals. Levels are stored from 0, hence the + 1 in the output.
        foreach (var match in matches)
            foreach (var hero in match.Heroes.Where(h => !h.PlaysProperly || h.MaxIdleSeconds >= MaxIdleSeconds))
                Console.WriteLine($"{match.Command}: hero {hero.Index} of team {hero.Team} reached level "
                    + $"{hero.Level + 1}, bought {hero.EquipmentCount} pieces, recalled {hero.RecallCount} times, "
                    + $"dealt {hero.Score.TotalDamage.ToDouble():0} damage, idled for {hero.MaxIdleSeconds:0} s");
    }

    /// <summary>Checks whether bots behave like players. A few matches are enough for that.</summary>
    public static bool PrintBotBehaviour(WatchedMatch[] matches)
    {
        var heroes = matches.SelectMany(m => m.Heroes).ToList();
        // Each match has the same weight here, however long it lasted.
        double hiddenPercent = 100 * matches.Average(m => m.Story.HiddenShare);
        int leftWins = matches.Count(m => m.Winner == 0);
        int rightWins = matches.Count(m => m.Winner == 1);
        // The limit for this count is a rounded-down integer division: 800 matches have 4800 bots,
        // and 4800 / 500 allows 9 exceptions. With fewer than 500 bots, a single exception misses
        // the goal.
        int lazyBots = heroes.Count(h => !h.PlaysProperly);
        int idleBots = heroes.Count(h => h.MaxIdleSeconds >= MaxIdleSeconds);
        bool areGoalsMet = Print(matches.All(m => m.Winner >= 0),
            $"every match ends with a destroyed palace: {matches.Count(m => m.Winner < 0)} didn't");
        // Rare exceptions are fine: a bot may never get hurt, never escape, or wait long for a chance at a tower.
        areGoalsMet &= Print(lazyBots <= heroes.Count / BotsPerException,
            "every bot levels up, buys, returns home and fights, "
            + $"except for one in {BotsPerException}: {lazyBots} of {heroes.Count} didn't");
        areGoalsMet &= Print(idleBots <= heroes.Count / BotsPerException, $"no bot idles for {MaxIdleSeconds} s, "
            + $"except for one in {BotsPerException}: {idleBots} did, the longest for "
            + $"{heroes.Max(h => h.MaxIdleSeconds):0} s");
        areGoalsMet &= Print(hiddenPercent <= MaxHiddenPercent,
            $"team mates stand in the same spot for at most {MaxHiddenPercent} % of the time: {hiddenPercent:0.0} %");
        // For n decided matches between equal teams, the difference in wins has a standard
        // deviation of the square root of n. For 800 matches that is 28.3, so a difference of up
        // to 84 passes: 442 to 358 is fine, 443 to 357 isn't.
        areGoalsMet &= Print(Math.Abs(leftWins - rightWins) <= MaxDeviations * Math.Sqrt(leftWins + rightWins),
            $"both teams win equally often, apart from chance: left {leftWins}, right {rightWins}");
        // This looser limit counts in short runs too, whereas PlayMatches ignores the 15 minutes
        // of PrintLengths below MinReliableMatches. A match of 17 minutes passes here and fails
        // there.
        areGoalsMet &= Print(GetPercentLasting(matches, 20) >= 90,
            $"nine in ten matches take 8 to 20 minutes: {GetPercentLasting(matches, 20):0} %");
        return areGoalsMet;
    }

    public static bool PrintLengths(WatchedMatch[] matches)
    {
        var minutes = matches.Select(m => m.Minutes).ToList();
        var sieges = matches.Select(m => m.SiegeSeconds).ToList();
        bool areGoalsMet = Print(GetPercentLasting(matches, 15) >= 90,
            $"nine in ten matches take 8 to 15 minutes: {GetPercentLasting(matches, 15):0} %; shortest "
                + $"{minutes.Min():0.0}, 5 % {minutes.Quantile(0.05):0.0}, median {minutes.Median():0.0}, "
                + $"95 % {minutes.Quantile(0.95):0.0}, longest {minutes.Max():0.0}");
        // Of 800 sieges, the quantile is the 80th shortest, so at most 79 may be shorter than the
        // limit. With ten matches or fewer, the shortest siege decides.
        areGoalsMet &= Print(sieges.Quantile(0.1) >= MinSiegeSeconds,
            $"nine in ten palaces hold out for {MinSiegeSeconds} s: "
            + $"{sieges.Quantile(0.1):0.0} s, median {sieges.Median():0.0} s");
        return areGoalsMet;
    }

    /// <summary>Checks that a team that is behind can still win.</summary>
    public static bool PrintComebacks(WatchedMatch[] matches)
    {
        // Matches without a winner can't show a comeback and would distort the shares. If none is
        // left, both percentages are 0, so the comeback goal is missed and the one-sided goal is
        // met.
        WatchedMatch[] finishedMatches = [.. matches.Where(m => m.Winner >= 0)];
        // If no tower fell, the comparison with null is false: the match isn't a comeback but
        // still counts in the total.
        double comebacks = finishedMatches.Percent(m => m.Story.FirstLostTower?.Team == m.Winner);
        double oneSided = finishedMatches.Percent(m => m.Story.IsOneSided(m.Winner));
        // Matches without a lost tower sort last as infinity, so the median reads "never" when
        // they are the clear majority.
        string firstTowerTime =
            FormatTime(finishedMatches.Select(m => m.Story.FirstLostTower?.Time ?? double.PositiveInfinity).Median());
        bool areGoalsMet = Print(comebacks >= 25, "the team that loses the first tower wins one in four matches: "
            + $"{comebacks:0} %; that tower falls at {firstTowerTime}, and "
            + $"{finishedMatches.Percent(m => m.Story.CountLostTowers(m.Winner) == 0):0} % of the winners lose none");
        areGoalsMet &= Print(oneSided <= 35,
            $"in at most 35 % of matches the winner loses no tower and has twice the kills: {oneSided:0} %");
        return areGoalsMet;
    }

    public static bool PrintFights(WatchedMatch[] normalMatches, WatchedMatch[] strongMatches)
    {
        double kills = normalMatches.Average(m => m.Story.KillsPerMinute);
        double strongKills = strongMatches.Average(m => m.Story.KillsPerMinute);
        double calmSeconds = normalMatches.Select(m => m.Story.MaxCalmSeconds).Median();
        bool areGoalsMet = Print(kills >= 1.5, $"six bots make 1.5 kills per minute: {kills:0.00}");
        // The fixed minimum matters when normal bots barely pass: at 1.50 kills, 97 % would be
        // only 1.455. At 2.00 kills, strong bots need 1.94. PlayMatches gives both groups the same
        // line-ups and seeds, which makes them comparable.
        areGoalsMet &= Print(strongKills >= 1.5 && strongKills >= 0.97 * kills,
            $"strong bots make as many: {strongKills:0.00}; "
            + $"median length {strongMatches.Select(m => m.Minutes).Median():0.0} minutes");
        areGoalsMet &= Print(calmSeconds <= MaxCalmSeconds,
            $"half of the matches never go without a kill for more than {FormatTime(MaxCalmSeconds)}: "
                + $"{FormatTime(calmSeconds)}, "
                + $"nine in ten {FormatTime(normalMatches.Select(m => m.Story.MaxCalmSeconds).Quantile(0.9))}");
        return areGoalsMet;
    }

    /// <summary>
    /// Checks that heroes usually have a neutral creature to fight for, and equipment for which they save gold.
    /// </summary>
    public static bool PrintCreaturesAndEquipment(WatchedMatch[] matches)
    {
        double creaturePercent = 100 * matches.Average(m => m.Story.CreatureShare);
        int kills = matches.Sum(m => m.Story.Kills);
        // Kills are pooled, so matches with many kills weigh more. The divisor of at least 1 gives
        // 0 % instead of NaN when nobody was killed.
        double killsNearCreatures = 100.0 * matches.Sum(m => m.Story.KillsBesideCreatures) / Math.Max(1, kills);
        var heroes = matches.SelectMany(m =>
            m.Heroes.Select(h => (Hero: h, RemainingSeconds: 60 * m.Minutes - h.EquipmentCompleteTime))).ToList();
        // In a match of 720 s, equipment completed at 670 s leaves 50 s and counts as late; at 600
        // s it doesn't. An infinite completion time leaves a negative remainder and so counts as
        // late too.
        double completedLate = heroes.Percent(h => h.RemainingSeconds <= 60);
        bool areGoalsMet = Print(creaturePercent >= 67,
            $"neutral creatures are alive for two thirds of a match: {creaturePercent:0} %");
        areGoalsMet &= Print(killsNearCreatures >= 10,
            $"one in ten kills happens near a living neutral creature: {killsNearCreatures:0} %");
        areGoalsMet &= Print(completedLate >= 50,
            "half of the heroes complete their equipment in the last minute or never: "
            + $"{completedLate:0} %; median {FormatTime(heroes.Select(h => h.Hero.EquipmentCompleteTime).Median())}");
        return areGoalsMet;
    }

    public static bool PrintFairness(WatchedMatch[] matches)
    {
        var heroes = GroupByHero(matches).ToList();
        // One hero outside the range misses the goal, and heroes that never played aren't checked.
        // By Goal.GetMargin, a rate near 50 % needs about 278 matches of a hero before chance
        // usually stays within these 6 points.
        bool areGoalsMet = Print(heroes.All(h => GetWinPercent(h) is >= MinWinPercent and <= MaxWinPercent),
            $"every hero wins {MinWinPercent} to {MaxWinPercent} %: {heroes.Min(GetWinPercent):0} to "
                + $"{heroes.Max(GetWinPercent):0} %");
        areGoalsMet &= Print(heroes.All(h => GetAverageDamage(h) is >= MinDamage and <= MaxDamage),
            $"every hero deals {MinDamage} to {MaxDamage} damage: {heroes.Min(GetAverageDamage):0} to "
                + $"{heroes.Max(GetAverageDamage):0}");
        return areGoalsMet;
    }

    /// <summary>
    /// Yields one entry per hero and match, sorted by hero index for a stable table. The query is
    /// lazy and runs again on each enumeration, which is why PrintFairness stores it in a list.
    /// </summary>
    static IEnumerable<IGrouping<int, (WatchedHero Hero, bool Won)>> GroupByHero(WatchedMatch[] matches) =>
        matches.SelectMany(m => m.Heroes.Select(h => (Hero: h, Won: h.Team == m.Winner)))
            .GroupBy(p => p.Hero.Index).OrderBy(g => g.Key);

    static double GetWinPercent(IEnumerable<(WatchedHero Hero, bool Won)> played) => played.Percent(p => p.Won);
    static double GetAverageDamage(IEnumerable<(WatchedHero Hero, bool Won)> played) =>
        played.Average(p => p.Hero.Score.TotalDamage.ToDouble());
    /// <summary>
    /// Both limits are inclusive, and matches without a winner stay in the total. Lengths of 7, 9,
    /// 15 and 18 minutes give 50 % for a maximum of 15 and 75 % for 20.
    /// </summary>
    static double GetPercentLasting(WatchedMatch[] matches, int maxMinutes) =>
        matches.Percent(m => m.Minutes >= 8 && m.Minutes <= maxMinutes);
}
