using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// A player's rank, with the name and the avatar that leaderboards show. Players who have never played a ranked match
/// don't have this row. <see cref="Rules.Rank"/> explains the numbers.
/// </summary>
public sealed class PlayerRank : IRow
{
    public static string Class => "QualifyingForm";

    public string userId = "", userName = "", userAvatar = "", seasonCompetition = "";
    public int level = 1, stars = 1, integral, consecutiveWins, maxLevel = 1;

    /// <summary>The rank in the form that the rules use.</summary>
    [JsonIgnore] public Rank Rank
    {
        get => new(level, stars, integral, consecutiveWins, maxLevel);
        set
        {
            (level, maxLevel) = (Math.Clamp(value.Level, 1, Rank.TopLevel), Math.Min(value.MaxLevel, Rank.TopLevel));
            stars = value.Stars;
            integral = value.Integral;
            consecutiveWins = value.ConsecutiveWins;
        }
    }
}
