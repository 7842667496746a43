using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>How matches move a player among the ranks.</summary>
public static class RankRules
{
    const int FirstFrom = 120;
    const long IdleShare = 21846;

    /// <summary>Brave points of a match. Whoever stood around gets none, and nobody does who gave up at once.</summary>
    /// <param name="consecutiveWins">with this one; 0 after a loss</param>
    public static int GetIntegral(MatchScores scores, int consecutiveWins)
    {
        Fp idle = scores.Own!.Did.HangUpTime;
        if (!scores.IsPlayed || idle > FirstFrom || scores.GameTime > FirstFrom && (idle / scores.GameTime).Raw >= IdleShare) return 0;
        int place = scores.GetLocalScoreRanking(), points = place is >= 1 and <= 3 ? 11 - place : 5;
        points += consecutiveWins switch { <= 0 => 0, 1 => 3, 2 => 8, 3 => 13, 4 => 18, _ => 23 };
        if (scores.GetTeamAverageScore() is > 10 and var average) points += Math.Min(20, (int)((average - 10) * 4));
        if (!scores.IsWin && scores.GetLocalScore() is > 10 and var own) points += Math.Min(100, (int)((own - 10) * 15));
        return points;
    }

    /// <param name="tier">of the level that he had in the match</param>
    /// <param name="getIntegral">the match's points for so many wins in a row</param>
    public static RankChange AfterMatch(Rank rank, Tier tier, bool isWin, Func<int, int> getIntegral) =>
        isWin ? Win(rank, tier, getIntegral) : Lose(rank, tier, getIntegral);

    static RankChange Win(Rank rank, Tier tier, Func<int, int> getIntegral)
    {
        var now = rank with { Stars = rank.Stars + 1, ConsecutiveWins = rank.ConsecutiveWins + 1 };
        int earned = getIntegral(now.ConsecutiveWins);
        now = now with { Integral = rank.Integral + earned };
        if (now.Integral > tier.maxIntegral) now = now with { Integral = now.Integral - tier.maxIntegral, Stars = now.Stars + 1 };
        return now.Stars <= tier.maxStars ? new(rank, now, QualifyingAnimType.AddStarAnim, earned)
            : new(rank, now.With(rank.Level + 1, stars: 1), QualifyingAnimType.UpgradeTheAnim, earned);
    }

    static RankChange Lose(Rank rank, Tier tier, Func<int, int> getIntegral)
    {
        if (rank is { Level: <= 1, Stars: <= 1 }) return new(rank, rank, QualifyingAnimType.AddStarAnim, null);
        int earned = getIntegral(0), points = rank.Integral + earned;
        var now = rank with { Integral = points, ConsecutiveWins = 0 };
        if (points > tier.protectIntegral) return new(rank, now with { Integral = points - tier.protectIntegral }, QualifyingAnimType.AddStarAnim, earned);
        if (rank.Stars > 0) return new(rank, now with { Stars = rank.Stars - 1 }, QualifyingAnimType.StarReductionAnim, earned);
        return new(rank, now.With(rank.Level - 1, rank.Level switch { < 8 => 2, < 16 => 3, _ => 4 }), QualifyingAnimType.DemoteAnim, earned);
    }

    /// <summary>A match that he left before its end moves stars alone: nobody saw how brave he was.</summary>
    /// <returns>the same: nothing changes</returns>
    public static Rank AfterRestart(Rank rank, bool isWin, Func<int, Tier?> tiers)
    {
        if (isWin)
        {
            var won = rank with { Stars = rank.Stars + 1, ConsecutiveWins = rank.ConsecutiveWins + 1 };
            return won.Stars > tiers(rank.Level)?.maxStars ? won.With(rank.Level + 1, stars: 0) : won;
        }
        if (rank is { Level: <= 1, Stars: <= 1 }) return rank;
        var lost = rank with { Stars = rank.Stars - 1, ConsecutiveWins = 0 };
        return lost.Stars >= 0 ? lost : lost.With(rank.Level - 1, (tiers(rank.Level - 1)?.maxStars ?? 1) - 1);
    }
}
