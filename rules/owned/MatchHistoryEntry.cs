namespace Velmora.Rules;

/// <summary>An entry in a player's match history.</summary>
public sealed class MatchHistoryEntry : IRow
{
    public static string Class => "CompetitionRecordForm";

    public string userName = "";

    /// <summary>ID of the <see cref="MatchHistoryDetails"/>.</summary>
    public string competitionInfoId = "";

    /// <summary>ID of the hero.</summary>
    public long heroGuid;

    /// <summary>Name of the match mode.</summary>
    public string type = "";
    public int teamId, gameDuration;

    /// <summary>Whether the result is known. Otherwise, the match doesn't count.</summary>
    public bool isFinish;
    public bool isWin, isMvp;

    /// <summary>
    /// The numbers of kills, deaths and assists, and the IDs of the equipment. In both lists, "/" separates the values.
    /// </summary>
    public string kda = "", equipmentId = "";
    public float score;
}

/// <summary>The result of a match for all of its players. The row has no owner.</summary>
public sealed class MatchHistoryDetails : IRow
{
    public static string Class => "CompetitionInfoForm";

    /// <summary>
    /// The kills of both teams, with "/" between them, and the players of each team; see <see
    /// cref="PlayerInfo.Split"/>.
    /// </summary>
    public string totalScore = "", TeamA = "", TeamB = "";
    public int winTeam = -1, gameDuration;
}
