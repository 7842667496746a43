namespace Velmora.Rules;

/// <summary>A player's rank in ranked matches.</summary>
/// <param name="Level">from 1 to 25</param>
/// <param name="Stars">the stars on this level. One more than its maximum leads to the next level</param>
/// <param name="Integral">brave points: enough of them add a star after a win, or save one after a defeat</param>
/// <param name="ConsecutiveWins">ranked matches won in a row</param>
/// <param name="MaxLevel">the highest level that the player has ever reached</param>
public sealed record Rank(int Level, int Stars, int Integral, int ConsecutiveWins, int MaxLevel)
{
    /// <summary>The highest level. On this level, players see their stars as a number.</summary>
    public const int TopLevel = 25;
    public const string Season = "第一赛季";

    public static readonly Rank Initial = new(1, 1, 0, 0, 1);

    /// <summary>Returns the badge for a level: one of seven, from 0.</summary>
    public static int GetLargeRankLevel(int level) => level switch
    {
        >= 4 and <= 6 => 1,
        >= 7 and <= 10 => 2,
        >= 11 and <= 14 => 3,
        >= 15 and <= 19 => 4,
        >= 20 and <= 24 => 5,
        TopLevel => 6,
        _ => 0
    };

    internal Rank WithLevel(int level, int stars) =>
        this with { Level = level, Stars = stars, MaxLevel = Math.Max(MaxLevel, level) };
}

/// <summary>The name of a rank level, and what it requires. All players share these rows.</summary>
public sealed class RankLevel : IRow
{
    public static string Class => "RankData";

    /// <summary>From 1, the lowest level.</summary>
    public int level;

    /// <summary>Number of stars on this level. One more leads to the next level.</summary>
    public int maxStars;

    /// <summary>Key of the level's name in the texts.</summary>
    public string levelName = "";

    /// <summary>
    /// Brave points. More than maxIntegral add a star after a win. More than protectIntegral save a star after a
    /// defeat.
    /// </summary>
    public int maxIntegral, protectIntegral;

    /// <returns>null if there is no such level</returns>
    /// <param name="levels">all levels, the lowest first</param>
    public static RankLevel? Find(IEnumerable<RankLevel> levels, int level) => levels.ElementAtOrDefault(level - 1);
}

/// <summary>How the display of a rank changes.</summary>
public enum QualifyingAnimType { AddStarAnim, StarReductionAnim, UpgradeTheAnim, DemoteAnim }

/// <summary>How a match has changed a rank.</summary>
/// <param name="Earned">brave points; null if nothing has changed</param>
public sealed record RankChange(Rank Before, Rank After, QualifyingAnimType Kind, int? Earned);
