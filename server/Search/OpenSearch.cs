using Velmora.Sim;

namespace Velmora.Server;

/// <summary>The room of a search, as other searches see it.</summary>
/// <param name="Level">the level of the player who came first; players of similar experience meet</param>
/// <param name="IsForAll">whether players of any level can join</param>
/// <param name="Teams">the number of groups of friends in the room</param>
/// <param name="MeetsNobody">whether its players only play with bots</param>
/// <param name="IsApart">whether it is for players who have recently spoiled matches</param>
[GenerateSerializer, Immutable]
sealed record OpenSearch(MatchModeType Mode, int Level, bool IsForAll, int Teams, bool IsForTrios, bool HasStreamer, bool MeetsNobody, bool IsApart)
{
    const int MostTeams = 2;

    /// <summary>With fewer searching players than this, ranked searches accept more levels, and bots fill empty seats.</summary>
    public const int FewPlayers = 150;

    public static OpenSearch By(Searcher first) =>
        new(first.Mode, first.Level, first.HasFriends, first.HasFriends ? 1 : 0, first.IsTrio, first.IsStreamer, first.MeetsNobody, first.IsApart);

    public Pool Pool => new(Mode, IsApart);

    /// <summary>Whether all seats need players, because bots can't take them.</summary>
    public bool WaitsForAll => Mode == MatchModeType.LadderMatching;

    /// <param name="about">the number of players in this pool, see <see cref="HeadCount"/></param>
    /// <returns>0 if the room is ideal for the player, and more the less it fits; null if they can't join</returns>
    public int? Suits(Searcher who, int about)
    {
        if (Pool != who.Pool || who.HasFriends && Teams >= MostTeams) return null;
        if (!MatchMode.Of(Mode).HasTeamRoom) return 0;
        var (lower, upper) = who.HasFriends ? (MatchLevel.Highest, MatchLevel.Highest) : Band(who, about);
        return IsForTrios == who.IsTrio && IsForAll && who.Level <= 2 ? 0
            : IsForTrios == who.IsTrio && Level >= lower && Level <= upper ? 1
            : HasStreamer ? 2 : null;                           // everybody may join a streamer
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
