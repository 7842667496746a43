namespace Velmora.Rules;

/// <summary>With whom a player last looked for a match: they meet again in their room when it is over.</summary>
public sealed class LastSearch : IRow
{
    public static string Class => "MatchingForm";

    /// <summary>Empty: he was alone.</summary>
    public string teamingRoomName = "";
    public bool isTeamMatching;

    /// <summary>The ids of all, as "ID&amp;ID".</summary>
    public string matchAllPlayerInfo = "";
    public int modeType;
}
