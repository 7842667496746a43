using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// The number and the results of a player's matches. They determine which opponents the player gets.
/// </summary>
public sealed class MatchStatistics : IRow
{
    public static string Class => "BattleData";

    /// <summary>Number of matches. The same number as in <see cref="matchData"/>; both are stored.</summary>
    public int totalField;
    public MatchData matchData = new();

    /// <summary>Day of the last win, in UTC. The first win of a day brings more keys.</summary>
    public LastDay lastWin;

    /// <summary>
    /// Number of matches in which the player had a seat. <see cref="totalField"/> leaves out defeats by leaving; wins
    /// and defeats include them.
    /// </summary>
    [JsonIgnore] public int MatchesStarted => Math.Max(totalField, matchData.win + matchData.fail);

    public void CountMatch()
    {
        matchData.totalField++;
        totalField = matchData.totalField;
    }

    /// <summary>Number of matches in a row that were found for the player and then called off by others.</summary>
    public int calledOff;

    /// <summary>Whether the player's next match is filled with bots instead of waiting for others.</summary>
    [JsonIgnore] public bool IsOwedBotMatch => calledOff >= 2;

    /// <summary>
    /// The day, in UTC, on which the player last got a ranked match with bots because others had called off earlier
    /// matches.
    /// </summary>
    public LastDay letDown;
}

/// <summary>Match statistics, from which the <see cref="MatchLevel"/> follows.</summary>
public sealed class MatchData
{
    /// <summary>The number of matches, the experience level, wins, defeats, and wins in a row.</summary>
    public int totalField, level, win, fail, winRepeatedly;

    /// <summary>
    /// Number of matches that were given up at once, or in which the player was idle. They don't add experience.
    /// </summary>
    public int unplayed;

    /// <summary>Number of matches that count as experience.</summary>
    [JsonIgnore] public int Played => totalField - unplayed;

    /// <summary>The experience level for matchmaking. Old rows have none, and count as 2.</summary>
    [JsonIgnore] public int EffectiveLevel => level > 0 ? level : 2;
}
