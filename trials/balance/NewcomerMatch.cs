using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Trials.Goal;

namespace Velmora.Trials;

/// <summary>
/// Result of a match of a new player. Team mates and opponents are bots, as in a player's first matches.
/// </summary>
readonly record struct NewcomerMatch(bool IsWon, double Minutes, int Kills, int Deaths, int TeamKills,
    int OpponentKills, int Coins)
{
    const int MaxMinutes = 45, Seats = 6;

    /// <summary>The lowest rank level of each badge, except for the highest badge.</summary>
    static readonly int[] Ranks = [1, 4, 7, 11, 15, 20];

    /// <summary>The number of earlier matches in the account of the simulated player.</summary>
    const int PlayedMatches = 20;

    /// <summary>
    /// The goals: the largest drop of the win rate from one badge to the next, in percentage points, and the lowest win
    /// rate with the first badge, in percent.
    /// </summary>
    const int MaxWinRateDrop = 25, MinFirstWins = 33;

    public static bool PrintAll(Content content, int count, int seed)
    {
        double firstWins = 0, previousWins = 0, largestDrop = 0;
        foreach (int rank in Ranks)
        {
            var matches = Enumerable.Range(seed, count).AsParallel().AsOrdered()
                .Select(i => Play(content, i, rank)).ToArray();
            double wins = matches.Percent(m => m.IsWon);
            Console.WriteLine($"new player at rank {rank,2}: wins {wins:0} %, "
                + $"{matches.Average(m => m.Minutes):0.0} minutes, team kills "
                + $"{matches.Average(m => m.TeamKills):0.0} : {matches.Average(m => m.OpponentKills):0.0}, own kills "
                + $"{matches.Average(m => m.Kills):0.0}, {matches.Average(m => m.Deaths):0.0} deaths, "
                + $"{matches.Average(m => m.Coins):0} coins");
            if (rank == Ranks[0]) firstWins = wins;
            else largestDrop = Math.Max(largestDrop, previousWins - wins);
            previousWins = wins;
        }
        bool areGoalsMet = Print(firstWins >= MinFirstWins,
            $"ranked play: a new player wins one in three matches at the lowest rank: {firstWins:0} %");
        areGoalsMet &= Print(largestDrop <= MaxWinRateDrop,
            $"ranked play: no rank lowers the win rate by more than {MaxWinRateDrop} points: {largestDrop:0}");
        return areGoalsMet;
    }

    static NewcomerMatch Play(Content content, int seed, int rank)
    {
        var config = MatchPlan.OfClients(content, seed, clients: 1, Seats, MatchModeType.Qualifying).Config;
        config.TotalField = PlayedMatches;
        config.MatchLevel = config.Mode.LevelAt(rank);
        config.GameNetMode = GameNetMode.Local;
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        int[] heroes = [.. content.Heroes.Where(static hero => hero.CanBeRandom).Select(static hero => hero.Index)];
        int heroIndex = heroes[seed % heroes.Length];
        using var frame = content.NewMatch(config).FirstFrame();
        var input = new TickInput();
        input.Slots[0].Record = new RuntimePlayer
        {
            // The hero isn't locked, so hero selection takes its full time, and the bots choose in that time.
            TeamID = 0, HeroIndex = heroIndex, HeroName = config.BotName[heroIndex],
            HeroPrototype = config.BotPrototypes[heroIndex], IsConfirmStartGame = true,
        };
        Newcomer? player = null;
        EntityRef hero = default;
        while (frame.Global.Status != GamePlayStatus.Finished && frame.Tick < MaxMinutes * 60 * MatchPlan.TickRate)
        {
            frame.Step(input, verified: true);
            input.Slots[0] = default;
            if (frame.Global.Status != GamePlayStatus.Game) continue;
            if (player == null)
            {
                hero = HeroMovementSystem.GetHeroEntity(frame, 0);
                player = new(hero, seed);
            }
            input.Slots[0] = player.ChooseNextInput(frame);
        }
        var scores = MatchScores.Of(frame, WatchedMatch.FindWinner(frame), hero);
        var localHero = scores.LocalHero!;
        int coins = RewardCalculator.GetCoinsAndXp(scores.Seconds, scores.IsWin, localHero.Did.HangUpTime,
            localHero.Score).Coin;
        return new(scores.IsWin, frame.Global.GameTime.ToDouble() / 60, localHero.Did.HeroKills, localHero.Did.Deaths,
            scores.Kills[0], scores.Kills[1], coins);
    }
}
