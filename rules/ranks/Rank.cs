namespace Velmora.Rules;

/// <summary>Where a player stands among the ranks.</summary>
/// <param name="Level">from 1 to 25</param>
/// <param name="Stars">that he has there; one too many lifts him to the next level</param>
/// <param name="Integral">brave points: many of them buy a star, or save one</param>
/// <param name="ConsecutiveWins">ranked matches that he has won in a row</param>
/// <param name="MaxLevel">the highest that he has ever had</param>
public sealed record Rank(int Level, int Stars, int Integral, int ConsecutiveWins, int MaxLevel)
{
    /// <summary>Its players have a number of stars in place of a row of them.</summary>
    public const int Highest = 25;
    public const string Season = "第一赛季";

    public static readonly Rank First = new(1, 1, 0, 0, 1);

    /// <summary>One of seven badges, from 0 on.</summary>
    public static int GetLargeRankLevel(int level) =>
        level switch { >= 4 and <= 6 => 1, >= 7 and <= 10 => 2, >= 11 and <= 14 => 3, >= 15 and <= 19 => 4, >= 20 and <= 24 => 5, Highest => 6, _ => 0 };

    internal Rank With(int level, int stars) => this with { Level = level, Stars = stars, MaxLevel = Math.Max(MaxLevel, level) };
}

/// <summary>What a level is called, and what it asks for. There is a row for each, and they belong to everybody.</summary>
public sealed class Tier : IRow
{
    public static string Class => "RankData";

    /// <summary>From 1 on, the lowest first.</summary>
    public int level;

    /// <summary>One star more lifts a player to the next level.</summary>
    public int maxStars;

    /// <summary>A term of the texts.</summary>
    public string levelName = "";

    /// <summary>More points than these buy a star; more than these save one.</summary>
    public int maxIntegral, protectIntegral;

    /// <returns>null: nobody knows this level</returns>
    /// <param name="all">the lowest first</param>
    public static Tier? Of(IEnumerable<Tier> all, int level) => all.ElementAtOrDefault(level - 1);
}

/// <summary>What of a rank moves on the screen.</summary>
public enum QualifyingAnimType { AddStarAnim, StarReductionAnim, UpgradeTheAnim, DemoteAnim }

/// <summary>What a match has made of a rank.</summary>
/// <param name="Earned">brave points; null: nothing changes</param>
public sealed record RankChange(Rank Before, Rank After, QualifyingAnimType Kind, int? Earned);
