namespace Velmora.Rules;

/// <summary>A line in a player's history: how a match went for him.</summary>
public sealed class PlayedMatch : IRow
{
    public static string Class => "CompetitionRecordForm";

    public string userName = "";

    /// <summary>Which <see cref="FinishedMatch"/> it was.</summary>
    public string competitionInfoId = "";
    public long heroGuid;

    /// <summary>The mode's name.</summary>
    public string type = "";
    public int teamId, gameDuration;

    /// <summary>False: nobody knows how it has ended, and it doesn't count.</summary>
    public bool isFinish;
    public bool isWin, isMvp;

    /// <summary>Kills, deaths and assists, with "/" between them; what he had bought, likewise.</summary>
    public string kda = "", equipmentId = "";
    public float score;
}

/// <summary>How a match ended for all who played it. It belongs to nobody.</summary>
public sealed class FinishedMatch : IRow
{
    public static string Class => "CompetitionInfoForm";

    /// <summary>Kills of both, with "/" between them; then each team, see <see cref="PlayerInfo.Split"/>.</summary>
    public string totalScore = "", TeamA = "", TeamB = "";
    public int winTeam = -1, gameDuration;
}
