namespace Velmora.Rules;

/// <summary>
/// A player's experience level for matchmaking, from 1 to 4. Players with similar levels are matched with each other.
/// The level never falls.
/// </summary>
public static class MatchLevel
{
    public const int MaxLevel = 4;
    const int WinsToNextLevel = 3, RookieMatches = 5;

    public static int Of(int matchCount) => matchCount switch { <= 20 => 1, <= 100 => 2, <= 300 => 3, _ => MaxLevel };

    public static bool IsRookie(int matchCount) => matchCount < RookieMatches;

    /// <summary>Counts a settled match. Three wins in a row raise the level by one.</summary>
    /// <param name="countsForStreak">
    /// whether a win extends the winning streak: it doesn't in a player's first matches, or if the match wasn't really
    /// played
    /// </param>
    public static void AddMatch(MatchData statistics, bool isWon, bool countsForStreak = true)
    {
        int level = Math.Max(Of(statistics.Played), statistics.level);
        int winStreak = isWon ? statistics.winRepeatedly : 0;
        if (isWon && countsForStreak) winStreak++;
        if (isWon) statistics.win++;
        else statistics.fail++;
        statistics.winRepeatedly = winStreak;
        statistics.level = Math.Min(MaxLevel, winStreak >= WinsToNextLevel ? level + 1 : level);
    }
}
