namespace Velmora.Rules;

/// <summary>How far a player has come, from 1 to 4: players of like experience meet. It never falls.</summary>
public static class MatchLevel
{
    public const int Highest = 4;
    const int WinsInARow = 3, RookieMatches = 5;

    public static int Of(int played) => played switch { <= 20 => 1, <= 100 => 2, <= 300 => 3, _ => Highest };

    public static bool IsRookie(int played) => played < RookieMatches;

    /// <summary>Counts a match that has been settled: three wins in a row lift a player one level.</summary>
    /// <param name="countsRow">the first matches make no row of wins, nor do those that weren't played</param>
    public static void Count(MatchData statistics, bool isWon, bool countsRow = true)
    {
        int level = Math.Max(Of(statistics.Played), statistics.level);
        int row = isWon ? statistics.winRepeatedly + (countsRow ? 1 : 0) : 0;
        if (isWon) statistics.win++;
        else statistics.fail++;
        statistics.winRepeatedly = row;
        statistics.level = Math.Min(Highest, row >= WinsInARow ? level + 1 : level);
    }
}
