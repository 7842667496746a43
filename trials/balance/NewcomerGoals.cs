using Velmora.Sim;
using static Velmora.Trials.Goal;

namespace Velmora.Trials;

/// <summary>
/// Goals for matches of players against bots: players who don't improve must win some of their matches, alone and with
/// friends, and better players must win most of theirs.
/// </summary>
static class NewcomerGoals
{
    /// <summary>The modes in which friends play against bots, or in which bots replace missing opponents.</summary>
    static readonly MatchModeType[] modes =
        [MatchModeType.Matching, MatchModeType.AIMatching, MatchModeType.CreateRoom];

    /// <summary>The lowest rank level of each badge, except for the highest badge.</summary>
    static readonly int[] ranks = [1, 4, 7, 11, 15, 20];

    /// <summary>
    /// The goals for ranked matches: the largest drop of the win rate from one badge to the next, in percentage points,
    /// and the lowest win rate with the first badge, in percent.
    /// </summary>
    const int MaxWinRateDrop = 25, MinFirstWins = 33;

    /// <summary>Matches from the first one on, in which new players should win between these percentages.</summary>
    const int FirstMatches = 20, MinWins = 35, MaxWins = 90;

    /// <summary>Further matches, in which players who still play like new ones should win this percentage.</summary>
    const int LaterMatches = 100, MinLaterWins = 25;

    /// <summary>
    /// Largest share of the time under fire in which opponents may do nothing about it, and of the time in won fights
    /// in which they may leave, in percent. For the best bots, both are 1 to 3 %.
    /// </summary>
    const int MaxIdle = 10, MaxLeaving = 10;

    public static bool PrintAll(Content content, int count, int seed)
    {
        bool areGoalsMet = true;
        for (int players = 1; players <= 3; players++)
        {
            areGoalsMet &= PrintCasual(content, count, seed, players, 0, FirstMatches, isFair: false, MinWins,
                MaxWins);
            areGoalsMet &= PrintCasual(content, count, seed, players, FirstMatches, LaterMatches, isFair: false,
                MinLaterWins, 100);
            areGoalsMet &= PrintCasual(content, count, seed, players, 0, LaterMatches, isFair: true, 50, 100);
        }
        return PrintRanked(content, count, seed) && areGoalsMet;
    }

    /// <summary>
    /// Plays matches in all modes and of all match levels, and checks the win rate of each mode and level. A rate only
    /// misses its goal if chance alone can't explain the difference.
    /// </summary>
    /// <param name="from">number of earlier matches of the players in the first match</param>
    /// <param name="to">number of earlier matches after the last match</param>
    static bool PrintCasual(Content content, int count, int seed, int players, int from, int to, bool isFair,
        int minWins, int maxWins)
    {
        var matches = Play(content, count, seed, i => new(modes[i % modes.Length], players,
            from + i * (to - from) / count, 1 + i / modes.Length % MatchLevel.MaxLevel, isFair));
        var groups = matches.GroupBy(m => $"{m.Plan.Mode}").Concat(matches.GroupBy(m => $"level {m.Plan.Level}"))
            .Select(group => (Name: group.Key, Wins: group.Percent(m => m.IsWon), Count: group.Count())).ToList();
        bool areWinsFine = groups.All(group => group.Wins >= minWins - GetMargin(minWins, group.Count)
            && group.Wins <= maxWins + GetMargin(maxWins, group.Count));
        string playerText = (players, isFair) switch
        {
            (1, false) => "a new player", (1, true) => "a fair player",
            (_, false) => $"{players} new players", _ => $"{players} fair players",
        };
        double idle = GetShare(matches, static opponent => opponent.Idle, static opponent => opponent.UnderFire);
        double leaving = GetShare(matches, static opponent => opponent.Leaving, static opponent => opponent.Winning);
        bool doOpponentsReact = Print(idle <= MaxIdle && leaving <= MaxLeaving,
            $"{playerText}: opponents rarely do nothing under fire ({idle:0.0} %) or leave a fight that they win "
                + $"({leaving:0.0} %)");
        Print(areWinsFine,
            $"{playerText} from match {from + 1} to {to}: wins {minWins} to {maxWins} % in every mode and at every "
                + $"level: {matches.Percent(m => m.IsWon):0} % ("
                + string.Join(", ", groups.Select(group => $"{group.Name} {group.Wins:0}")) + "); "
                + $"{matches.Average(m => m.Minutes):0.0} minutes, kills {matches.Average(m => m.TeamKills):0} : "
                + $"{matches.Average(m => m.OpponentKills):0}");
        return doOpponentsReact && areWinsFine;
    }

    static double GetShare(NewcomerMatch[] matches, Func<OpponentWatch, int> count, Func<OpponentWatch, int> total) =>
        100.0 * matches.Sum(m => m.Opponents.Sum(count)) / Math.Max(1, matches.Sum(m => m.Opponents.Sum(total)));

    static bool PrintRanked(Content content, int count, int seed)
    {
        double firstWins = 0, previousWins = 0, largestDrop = 0;
        var mode = MatchMode.Of(MatchModeType.Qualifying);
        foreach (int rank in ranks)
        {
            var matches = Play(content, count, seed,
                _ => new(MatchModeType.Qualifying, 1, FirstMatches, mode.LevelAt(rank), IsFair: false));
            double wins = matches.Percent(m => m.IsWon);
            Console.WriteLine($"new player at rank {rank,2}: wins {wins:0} %, "
                + $"{matches.Average(m => m.Minutes):0.0} minutes, team kills "
                + $"{matches.Average(m => m.TeamKills):0.0} : {matches.Average(m => m.OpponentKills):0.0}, own kills "
                + $"{matches.Average(m => m.Kills):0.0}, {matches.Average(m => m.Deaths):0.0} deaths, "
                + $"{matches.Average(m => m.Coins):0} coins");
            if (rank == ranks[0]) firstWins = wins;
            else largestDrop = Math.Max(largestDrop, previousWins - wins);
            previousWins = wins;
        }
        bool areGoalsMet = Print(firstWins >= MinFirstWins,
            $"ranked play: a new player wins one in three matches at the lowest rank: {firstWins:0} %");
        areGoalsMet &= Print(largestDrop <= MaxWinRateDrop,
            $"ranked play: no rank lowers the win rate by more than {MaxWinRateDrop} points: {largestDrop:0}");
        return areGoalsMet;
    }

    static NewcomerMatch[] Play(Content content, int count, int seed, Func<int, NewcomerPlan> plan) =>
        [.. Enumerable.Range(0, count).AsParallel().AsOrdered()
            .Select(i => NewcomerMatch.Play(content, seed + i, plan(i)))];
}
