using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>Calculates how matches change a player's rank.</summary>
public static class RankRules
{
    /// <summary>Idle time in seconds above which a match gives no brave points.</summary>
    const int MaxIdleSeconds = 120;

    /// <summary>Match time in seconds above which the share of idle time counts, too.</summary>
    const int MinSecondsForShare = 120;

    /// <summary>The share from which a match gives no brave points: a third, as a raw fixed-point number.</summary>
    const long IdleShare = 21846;

    /// <summary>
    /// Returns the brave points for a match. There are none for players who were idle for too long, or if the match
    /// ended very early.
    /// </summary>
    /// <param name="consecutiveWins">including this match; 0 after a defeat</param>
    public static int GetIntegral(MatchScores scores, int consecutiveWins)
    {
        Fp idle = scores.LocalHero!.Did.HangUpTime;
        if (!scores.LastedLongEnough || idle > MaxIdleSeconds) return 0;
        if (scores.GameTime > MinSecondsForShare && (idle / scores.GameTime).Raw >= IdleShare) return 0;
        int place = scores.GetLocalScoreRanking();
        int points = place is >= 1 and <= 3 ? 11 - place : 5;
        points += consecutiveWins switch { <= 0 => 0, 1 => 3, 2 => 8, 3 => 13, 4 => 18, _ => 23 };
        if (scores.GetTeamAverageScore() is > 10 and var average) points += Math.Min(20, (int)((average - 10) * 4));
        if (!scores.IsWin && scores.GetLocalScore() is > 10 and var score)
            points += Math.Min(100, (int)((score - 10) * 15));
        return points;
    }

    /// <param name="tier">the data of the level that the player had in the match</param>
    /// <param name="getIntegral">returns the points of this match for a number of wins in a row</param>
    public static RankChange AfterMatch(Rank rank, RankLevel tier, bool isWin, Func<int, int> getIntegral) =>
        isWin ? Win(rank, tier, getIntegral) : Lose(rank, tier, getIntegral);

    static RankChange Win(Rank rank, RankLevel tier, Func<int, int> getIntegral)
    {
        var newRank = rank with { Stars = rank.Stars + 1, ConsecutiveWins = rank.ConsecutiveWins + 1 };
        int earned = getIntegral(newRank.ConsecutiveWins);
        newRank = newRank with { Integral = rank.Integral + earned };
        if (newRank.Integral > tier.maxIntegral)
            newRank = newRank with { Integral = newRank.Integral - tier.maxIntegral, Stars = newRank.Stars + 1 };
        if (newRank.Stars <= tier.maxStars) return new(rank, newRank, QualifyingAnimType.AddStarAnim, earned);
        return new(rank, newRank.WithLevel(rank.Level + 1, stars: 1), QualifyingAnimType.UpgradeTheAnim, earned);
    }

    static RankChange Lose(Rank rank, RankLevel tier, Func<int, int> getIntegral)
    {
        if (rank is { Level: <= 1, Stars: <= 1 }) return new(rank, rank, QualifyingAnimType.AddStarAnim, null);
        int earned = getIntegral(0), points = rank.Integral + earned;
        var newRank = rank with { Integral = points, ConsecutiveWins = 0 };
        if (points > tier.protectIntegral)
        {
            newRank = newRank with { Integral = points - tier.protectIntegral };
            return new(rank, newRank, QualifyingAnimType.AddStarAnim, earned);
        }
        if (rank.Stars > 0)
        {
            newRank = newRank with { Stars = rank.Stars - 1 };
            return new(rank, newRank, QualifyingAnimType.StarReductionAnim, earned);
        }
        int stars = rank.Level switch { < 8 => 2, < 16 => 3, _ => 4 };
        return new(rank, newRank.WithLevel(rank.Level - 1, stars), QualifyingAnimType.DemoteAnim, earned);
    }

    /// <summary>
    /// Returns the rank after a match that the player left early. Only the stars change, because brave points depend on
    /// the player's performance. The stars at the beginning of a level differ from <see cref="AfterMatch"/> on purpose.
    /// </summary>
    /// <returns>the same rank if nothing changes</returns>
    public static Rank AfterLeaving(Rank rank, bool isWin, Func<int, RankLevel?> tiers)
    {
        if (isWin)
        {
            var rankAfterWin = rank with { Stars = rank.Stars + 1, ConsecutiveWins = rank.ConsecutiveWins + 1 };
            return rankAfterWin.Stars > tiers(rank.Level)?.maxStars ? rankAfterWin.WithLevel(rank.Level + 1, stars: 0)
                : rankAfterWin;
        }
        if (rank is { Level: <= 1, Stars: <= 1 }) return rank;
        var rankAfterDefeat = rank with { Stars = rank.Stars - 1, ConsecutiveWins = 0 };
        return rankAfterDefeat.Stars >= 0 ? rankAfterDefeat
            : rankAfterDefeat.WithLevel(rank.Level - 1, (tiers(rank.Level - 1)?.maxStars ?? 1) - 1);
    }
}
