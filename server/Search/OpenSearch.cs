using Velmora.Sim;

namespace Velmora.Server;

/// <summary>The room of a search, as somebody sees it who looks for one.</summary>
/// <param name="Level">of who came first: players of like experience meet</param>
/// <param name="IsForAll">of any experience</param>
/// <param name="Teams">groups of friends in it</param>
/// <param name="MeetsNobody">who plays there plays with bots</param>
/// <param name="IsApart">for those who have spoilt matches lately</param>
[GenerateSerializer, Immutable]
sealed record OpenSearch(MatchModeType Mode, int Level, bool IsForAll, int Teams, bool IsForTrios, bool HasStreamer, bool MeetsNobody, bool IsApart)
{
    const int MostTeams = 2;

    /// <summary>With so few about, nobody can be choosy.</summary>
    public const int FewPlayers = 150;

    public static OpenSearch By(Searcher first) =>
        new(first.Mode, first.Level, first.HasFriends, first.HasFriends ? 1 : 0, first.IsTrio, first.IsStreamer, first.MeetsNobody, first.IsApart);

    public Pool Pool => new(Mode, IsApart);

    /// <summary>No bots play there.</summary>
    public bool WaitsForAll => Mode == MatchModeType.LadderMatching;

    /// <param name="about">how many search for the same, see <see cref="HeadCount"/></param>
    /// <returns>0: he would like nothing better; null: it isn't for him</returns>
    public int? Suits(Searcher who, int about)
    {
        if (Pool != who.Pool || who.HasFriends && Teams >= MostTeams) return null;
        if (!MatchMode.Of(Mode).HasTeamRoom) return 0;
        var (lower, upper) = who.HasFriends ? (MatchLevel.Highest, MatchLevel.Highest) : Band(who, about);
        return IsForTrios == who.IsTrio && IsForAll && who.Level <= 2 ? 0
            : IsForTrios == who.IsTrio && Level >= lower && Level <= upper ? 1
            : HasStreamer ? 2 : null;                           // where a streamer plays, all may join
    }

    static (int Lower, int Upper) Band(Searcher who, int about) => who switch
    {
        { Mode: MatchModeType.Qualifying } when about < FewPlayers => (2, 4),
        { Level: 1 } => (1, 1),
        { Level: 2 } => (2, 3),
        { Level: 3 } => (2, 4),
        _ => (3, 4)
    };
}
