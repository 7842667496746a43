/*
 * Checks how a match changes a player's rank, and how many points the match earns. ApplyMatch
 * turns a short text such as W10 into a call of the rank rules, with the star and point limits
 * that GetTier returns for the player's level. The tables test single matches at the limits, and
 * one test plays a whole series up and down. Matches that the player has left go through a
 * separate rule that doesn't touch the points.
 */
namespace Velmora.Rules.Tests;

public sealed class RankRuleTests(Xunit.Abstractions.ITestOutputHelper output)
{
    /// <summary>Returns how many stars and points a rank level requires on the server.</summary>
    static RankLevel GetTier(int level) => level switch
    {
        <= 3 => CreateTier(3, 100, 60),
        <= 6 => CreateTier(3, 120, 70),
        <= 14 => CreateTier(4, 150, 90),
        _ => CreateTier(5, 210, 130)
    };

    /// <summary>
    /// A star costs pointsForStar when points are exchanged, and pointsToKeepStar when they save a
    /// star after a loss. Both limits must be exceeded, not just reached.
    /// </summary>
    static RankLevel CreateTier(int stars, int pointsForStar, int pointsToKeepStar) =>
        new() { maxStars = stars, maxIntegral = pointsForStar, protectIntegral = pointsToKeepStar };

    /// <param name="match">W or L, followed by the points that the match earns</param>
    static RankChange ApplyMatch(Rank rank, string match) =>
        RankRules.AfterMatch(rank, GetTier(rank.Level), match[0] == 'W', _ => int.Parse(match[1..]));

    /// <summary>
    /// At level 5 a star costs 120 points. 110 + 11 = 121 buys a second star and leaves 1, but 110
    /// + 10 = 120 stays as it is. After a loss 65 + 6 = 71 exceeds 70 and saves the star, while 65
    /// + 5 = 70 doesn't. A demotion leads to one star less than the lower level can hold, and at
    /// level 1 the last star can't be lost.
    /// </summary>
    [Theory]
    [InlineData(5, 2, 50, "W10", 5, 3, 60, QualifyingAnimType.AddStarAnim)]
    [InlineData(5, 3, 50, "W10", 6, 1, 60, QualifyingAnimType.UpgradeTheAnim)]
    [InlineData(5, 1, 110, "W11", 5, 3, 1, QualifyingAnimType.AddStarAnim)]           // points are exchanged for a star
    [InlineData(5, 2, 110, "W11", 6, 1, 1, QualifyingAnimType.UpgradeTheAnim)]
    [InlineData(5, 1, 110, "W10", 5, 2, 120, QualifyingAnimType.AddStarAnim)]
    [InlineData(5, 1, 65, "L6", 5, 1, 1, QualifyingAnimType.AddStarAnim)]                // points save a star
    [InlineData(5, 1, 65, "L5", 5, 0, 70, QualifyingAnimType.StarReductionAnim)]
    [InlineData(5, 0, 0, "L5", 4, 2, 5, QualifyingAnimType.DemoteAnim)]
    [InlineData(10, 0, 0, "L5", 9, 3, 5, QualifyingAnimType.DemoteAnim)]
    [InlineData(16, 0, 0, "L5", 15, 4, 5, QualifyingAnimType.DemoteAnim)]
    [InlineData(1, 1, 30, "L5", 1, 1, 30, QualifyingAnimType.AddStarAnim)]
    [InlineData(1, 2, 30, "L5", 1, 1, 35, QualifyingAnimType.StarReductionAnim)]
    public void Ranked_match_changes_stars_level_and_points(int level, int stars, int points, string match,
        int newLevel, int newStars, int newPoints, QualifyingAnimType kind)
    {
        // The streak starts at 2, so a win makes it 3 and a loss shows whether it was kept.
        var change = ApplyMatch(new(level, stars, points, 2, level), match);
        Assert.Equal((newLevel, newStars, newPoints),
            (change.After.Level, change.After.Stars, change.After.Integral));
        Assert.Equal(kind, change.Kind);
        // A loss that earns no points leaves the streak alone. Any other loss ends it, even if
        // points have saved the star.
        int winsAfterLoss = change.Earned == null ? 2 : 0;
        Assert.Equal(match[0] == 'W' ? 3 : winsAfterLoss, change.After.ConsecutiveWins);
        // A demotion doesn't lower the highest level reached.
        Assert.Equal(Math.Max(level, newLevel), change.After.MaxLevel);
    }

    [Fact]
    public void Wins_lead_to_level_eight_and_losses_back_to_level_one()
    {
        var rank = Rank.Initial;
        var history = new List<string>();
        for (int i = 0; rank.Level < 8; i++) PlayMatch("W20");
        int winCount = history.Count;
        while (rank is not { Level: 1, Stars: 1 }) PlayMatch("L8");
        output.WriteLine("level.stars/points after each match: " + string.Join(' ', history));
        // The sixth win brings 2.3/100 to 120 points, which exceeds 100, so 100 are exchanged and
        // 20 remain. The additional star is lost, because a new level starts with one star.
        Assert.Equal("1.2/20 1.3/40 2.1/60 2.2/80 2.3/100 3.1/20", string.Join(' ', history.Take(6)));
        Assert.Equal("8.1/", history[winCount - 1][..4]);
        Assert.InRange(winCount, 18, 24);
        Assert.Equal(("1.1", 8), (history[^1][..3], rank.MaxLevel));
        // The counts are ranges, because exchanged and star-saving points shorten the way up and
        // lengthen the way down.
        Assert.InRange(history.Count - winCount, 18, 30);

        // Carries the rank from match to match and records it. Both loops end on the rank that is
        // set here.
        void PlayMatch(string match)
        {
            rank = ApplyMatch(rank, match).After;
            history.Add($"{rank.Level}.{rank.Stars}/{rank.Integral}");
        }
    }

    [Theory]
    [InlineData(5, 3, true, 6, 0)]
    [InlineData(8, 0, false, 7, 3)]
    [InlineData(1, 1, false, 1, 1)]
    [InlineData(1, 2, false, 1, 1)]
    public void Abandoned_match_changes_the_stars_but_not_the_points(int level, int stars, bool isWin, int newLevel,
        int newStars)
    {
        // 500 points would buy or save stars after a normal match, so they show that the points
        // play no part here. A win with full stars leads to the next level with 0 stars, not 1 as
        // after a match played to its end. A loss at 8.0 leads to 7.3, one below the maximum of 4.
        var newRank = RankRules.AfterLeaving(new(level, stars, 500, 3, level), isWin, GetTier);
        Assert.Equal((newLevel, newStars, 500), (newRank.Level, newRank.Stars, newRank.Integral));
    }

    /// <summary>
    /// A match must last more than 180 seconds to earn points: 181 seconds pay 10, 180 pay nothing.
    /// Too much idle time also removes them, as 61 seconds do in a match of 181, while 59 don't.
    /// </summary>
    [Theory]
    [InlineData(true, 3, 600, 0, "12.5 12.5 12.5", 33)]
    [InlineData(false, 0, 600, 0, "16 1 10", 100)]
    [InlineData(false, 0, 600, 0, "20 1 1", 110)]
    [InlineData(true, 1, 600, 121, "9 9 9", 0)]
    [InlineData(true, 0, 181, 59, "9 9 9", 10)]
    [InlineData(true, 0, 181, 61, "9 9 9", 0)]
    [InlineData(true, 0, 180, 0, "9 9 9", 0)]
    public void Rank_points_depend_on_result_streak_duration_and_score(bool isWin, int streak, int seconds,
        int idleSeconds, string scores, int points)
    {
        string[] players = ["a", "b", "c"];
        // All three heroes are in team 0 and equally idle. The first one is the local player,
        // whose points are counted, so the first score in the text is the player's own.
        var heroes = players.Select(id => TestHero.Create(0, id, new() { HangUpTime = idleSeconds })).ToArray();
        var match = new MatchScores(heroes, isWin ? 0 : 1, heroes[0].Hero) { GameTime = seconds };
        // The invariant culture reads 12.5 the same way on a system that writes decimals with a
        // comma.
        foreach (var (hero, score) in heroes.Zip(scores.Split(' ')))
            hero.Score = float.Parse(score, System.Globalization.CultureInfo.InvariantCulture);
        Assert.Equal(points, RankRules.GetIntegral(match, streak));
    }
}
