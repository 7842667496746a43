using Velmora.Sim;

namespace Velmora.Server;

/// <summary>The room of a search, as other searches see it.</summary>
/// <param name="Level">the level of the player who came first; players of similar experience meet</param>
/// <param name="AllowsAllLevels">whether players of any level can join</param>
/// <param name="GroupCount">the number of groups of friends in the room</param>
/// <param name="PlaysBotsOnly">whether its players only play with bots</param>
/// <param name="IsLowPriority">whether it is for players who have recently spoiled matches</param>
[GenerateSerializer, Immutable]
sealed record SearchSummary(MatchModeType Mode, int Level, bool AllowsAllLevels, int GroupCount, bool IsForGroupsOfThree, bool HasStreamer, bool PlaysBotsOnly,
    bool IsLowPriority)
{
    const int MaxGroups = 2;

    /// <summary>With fewer searching players than this, ranked searches accept more levels, and bots fill empty seats.</summary>
    public const int SmallCrowd = 150;

    public static SearchSummary From(Searcher first) =>
        new(first.Mode, first.Level, first.HasFriends, first.HasFriends ? 1 : 0, first.IsGroupOfThree, first.IsStreamer, first.PlaysBotsOnly,
            first.IsLowPriority);

    public SearchPool Pool => new(Mode, IsLowPriority);

    /// <summary>Whether all seats need players, because bots can't take them.</summary>
    public bool NeedsFullRoom => Mode == MatchModeType.LadderMatching;

    /// <param name="about">the number of players in this pool, see <see cref="SearcherCounter"/></param>
    /// <returns>0 if the room is ideal for the player, and more the less it fits; null if they can't join</returns>
    public int? GetMismatch(Searcher who, int about)
    {
        if (Pool != who.Pool || who.HasFriends && GroupCount >= MaxGroups) return null;
        if (!MatchMode.Of(Mode).HasTeamRoom) return 0;
        var (lower, upper) = who.HasFriends ? (MatchLevel.MaxLevel, MatchLevel.MaxLevel) : GetLevelRange(who, about);
        return IsForGroupsOfThree == who.IsGroupOfThree && AllowsAllLevels && who.Level <= 2 ? 0
            : IsForGroupsOfThree == who.IsGroupOfThree && Level >= lower && Level <= upper ? 1
            : HasStreamer ? 2 : null;                           // everybody may join a streamer
    }

    static (int Lower, int Upper) GetLevelRange(Searcher who, int about) => who switch
    {
        { Mode: MatchModeType.Qualifying } when about < SmallCrowd => (2, 4),
        { Level: 1 } => (1, 1),
        { Level: 2 } => (2, 3),
        { Level: 3 } => (2, 4),
        _ => (3, 4)
    };
}
