using Velmora.Sim;

namespace Velmora.Server;

/// <summary>The facts that decide whether searching players can join the room of a search.</summary>
/// <param name="Level">the level of the player who came first; players of similar experience meet</param>
/// <param name="AllowsAllLevels">whether players of any level can join</param>
/// <param name="GroupCount">the number of groups of friends in the room</param>
/// <param name="PlaysBotsOnly">whether the players only play with bots</param>
/// <param name="IsLowPriority">whether the search is for players who have recently spoiled matches</param>
[GenerateSerializer, Immutable]
sealed record SearchSummary(MatchModeType Mode, int Level, bool AllowsAllLevels, int GroupCount,
    bool IsForGroupsOfThree, bool HasStreamer, bool PlaysBotsOnly, bool IsLowPriority)
{
    const int MaxGroups = 2;

    /// <summary>
    /// With fewer searching players than this, ranked searches accept more levels, and bots fill empty seats.
    /// </summary>
    public const int SmallCrowd = 150;

    public static SearchSummary From(Searcher searcher) =>
        new(searcher.Mode, searcher.Level, searcher.HasFriends, searcher.HasFriends ? 1 : 0, searcher.IsGroupOfThree,
            searcher.IsStreamer, searcher.PlaysBotsOnly, searcher.IsLowPriority);

    public SearchPool Pool => new(Mode, IsLowPriority);

    /// <summary>Whether all seats need players, because bots can't take them.</summary>
    public bool NeedsFullRoom => Mode == MatchModeType.LadderMatching;

    /// <param name="searcherCount">the number of players in this pool, see <see cref="SearcherCounter"/></param>
    /// <returns>
    /// 0 if the room is ideal for the player, a higher number if it is less suitable, null if the player can't join
    /// </returns>
    public int? GetMismatch(Searcher searcher, int searcherCount)
    {
        if (Pool != searcher.Pool || searcher.HasFriends && GroupCount >= MaxGroups) return null;
        if (!MatchMode.Of(Mode).HasTeamRoom) return 0;
        var (lower, upper) = searcher.HasFriends ? (MatchLevel.MaxLevel, MatchLevel.MaxLevel)
            : GetLevelRange(searcher, searcherCount);
        bool isSameGroupSize = IsForGroupsOfThree == searcher.IsGroupOfThree;
        if (isSameGroupSize && AllowsAllLevels && searcher.Level <= 2) return 0;
        if (isSameGroupSize && Level >= lower && Level <= upper) return 1;
        return HasStreamer ? 2 : null;                          // everybody may join a streamer
    }

    static (int Lower, int Upper) GetLevelRange(Searcher searcher, int searcherCount) => searcher switch
    {
        { Mode: MatchModeType.Qualifying } when searcherCount < SmallCrowd => (2, 4),
        { Level: 1 } => (1, 1),
        { Level: 2 } => (2, 3),
        { Level: 3 } => (2, 4),
        _ => (3, 4)
    };
}
