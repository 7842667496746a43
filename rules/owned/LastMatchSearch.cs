namespace Velmora.Rules;

/// <summary>
/// The friends with whom a player last searched for a match. After the match, they return to their room.
/// </summary>
public sealed class LastMatchSearch : IRow
{
    public static string Class => "MatchingForm";

    /// <summary>The name of the friends' room. Empty if the player searched alone.</summary>
    public string teamingRoomName = "";
    public bool isTeamMatching;

    /// <summary>Account IDs of all players, such as "ID&amp;ID".</summary>
    public string matchAllPlayerInfo = "";

    /// <summary>The number of the match mode.</summary>
    public int modeType;
}
