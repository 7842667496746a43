using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>How many matches a player has behind him, and how well they went: by that players of like experience meet.</summary>
public sealed class Battles : IRow
{
    public static string Class => "BattleData";

    public int totalField;
    public MatchData matchData = new();

    /// <summary>The day of his last first victory: it brings more keys.</summary>
    public string lastWin = "";

    /// <summary>All in which he had a seat, also those that he has left.</summary>
    [JsonIgnore] public int Begun => Math.Max(totalField, matchData.win + matchData.fail);

    /// <summary>Matches in a row that were found for him and called off by others.</summary>
    public int calledOff;

    /// <summary>He waits for nobody any more: bots play the next one with him.</summary>
    [JsonIgnore] public bool IsLetDown => calledOff >= 2;

    /// <summary>The day on which bots last played for his rank because of that.</summary>
    public string letDown = "";
}

/// <summary>See <see cref="MatchLevel"/>.</summary>
public sealed class MatchData
{
    /// <summary>Matches, his level, victories, defeats, and victories in a row.</summary>
    public int totalField, level, win, fail, winRepeatedly;

    /// <summary>Matches that were given up at once, or in which he stood around: nobody learns by them.</summary>
    public int unplayed;

    /// <summary>His experience.</summary>
    [JsonIgnore] public int Played => totalField - unplayed;

    /// <summary>As what he looks for others: old rows have no level.</summary>
    [JsonIgnore] public int Skill => level > 0 ? level : 2;
}
