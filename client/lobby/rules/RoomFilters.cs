using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Who searches for a match, as far as it decides whom he may meet.</summary>
/// <param name="IsTeam">He comes with friends.</param>
/// <param name="IsTrio">Three friends in a ranked match: they meet only others like them.</param>
/// <param name="InLobby">How many players there are at all.</param>
public sealed record Searcher(MatchModeType Mode, int Level, bool IsTeam, bool IsTrio, int InLobby);

/// <summary>Which rooms a search may enter: alternatives, tried in their order.</summary>
public static class RoomFilters
{
    const int FewPlayers = 150;

    /// <summary>The last one, for everybody: where a streamer plays, all may join.</summary>
    const string WithStreamer = " ; C9 = 1 ";

    public static string Of(Searcher who)
    {
        string rest = $"C0 = {(int)who.Mode} AND C3 = '{MenuManager.matchVersion}' AND C4 = 0", trio = $" AND C8 = '{Flag(who.IsTrio)}'";
        bool isBeginner = who.Level is 1 or 2;
        var (lower, upper) = Band(who);
        return (who.IsTeam, isBeginner) switch
        {
            (true, true) => $" C6 BETWEEN 1 AND 2  AND {rest} AND C7 < 2{trio} ;C5 = 4 AND {rest} AND C7 < 2 {trio}",
            (true, false) => $"C5 = 4 AND {rest} AND C7 < 2{trio}",
            (false, true) => $" C6 BETWEEN 1 AND 2  AND {rest}{trio} ;C5 BETWEEN {lower} AND {upper} AND {rest}{trio}",
            (false, false) => $"C5 BETWEEN {lower} AND {upper} AND {rest}{trio}",
        } + WithStreamer;
    }

    /// <summary>For who leaves a room to look for a fuller one.</summary>
    public static string OfChange(Searcher who)
    {
        string rest = $"C0 = {(int)who.Mode} AND C3 = '{MenuManager.matchVersion}' AND C4 = 0 AND C8 = '{Flag(who.IsTrio)}'";
        return $" C6 = 1 AND {rest};C5 BETWEEN 2 AND 4 AND {rest}{WithStreamer}";
    }

    /// <summary>As rooms write it.</summary>
    public static string Flag(bool value) => value ? "true" : "false";

    static (int Lower, int Upper) Band(Searcher who) => who switch
    {
        { Mode: MatchModeType.Qualifying, InLobby: < FewPlayers } => (2, 4),
        { Level: 1 } => (1, 1),
        { Level: 2 } => (2, 3),
        { Level: 3 } => (2, 4),
        { Level: 4 } => (3, 4),
        _ => (who.Level - 1, who.Level + 1),
    };
}
