using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>Where a player stands among the ranks, and who he is there: rankings show it. Who hasn't played for it has no such row.</summary>
public sealed class PlayerRank : IRow
{
    public static string Class => "QualifyingForm";

    public string userId = "", userName = "", userAvatar = "", seasonCompetition = "";
    public int level = 1, stars = 1, integral, consecutiveWins, maxLevel = 1;

    /// <summary>As rules reckon with it.</summary>
    [JsonIgnore] public Rank Rank
    {
        get => new(level, stars, integral, consecutiveWins, maxLevel);
        set
        {
            (level, maxLevel) = (Math.Clamp(value.Level, 1, Rank.Highest), Math.Min(value.MaxLevel, Rank.Highest));
            (stars, integral, consecutiveWins) = (value.Stars, value.Integral, value.ConsecutiveWins);
        }
    }
}
