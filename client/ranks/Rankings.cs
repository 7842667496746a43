namespace Velmora.Client.Ranks;

/// <summary>A line of a ranking.</summary>
/// <param name="Rank">starts at 1</param>
/// <param name="Avatar">URL of the avatar; "" if it has to be looked up</param>
/// <param name="Score">the ladder score; rankings by rank use level and stars</param>
public sealed record LeaderboardEntry(string UserId, int Rank, string Name, string Avatar, int Level = 0, int Stars = 0,
    int Score = 0)
{
    public bool IsOwn => UserId == UserManager.Instance.ObjectId;
    public FriendRecord? Friend => TapFriendsAPI.Instance.GetFriendInfo(UserId);
}

/// <summary>
/// The rankings by rank and by ladder score, among all players and among friends. They are loaded
/// together with the home screen, so that they open without a delay.
/// </summary>
public sealed class Rankings : Component
{
    /// <summary>Number of players in a ranking. Players further down aren't listed.</summary>
    public const int MaxEntries = ListLeaderboard.MaxEntries;

    /// <summary>The place of players who aren't in the ranking.</summary>
    const int UnlistedRank = 1000;

    /// <summary>The rankings by rank; null if they haven't loaded.</summary>
    internal List<PlayerRank>? friendsRankingInfos, wholeRegionRankingInfos;

    /// <summary>The rankings by ladder score; null if they haven't loaded.</summary>
    internal RankingRow[]? friendsLadderInfos, wholeRegionLadderInfos;

    /// <summary>The signed-in player's row in the ladder; empty if they haven't played on the ladder.</summary>
    internal RankingRow[]? ownerLadderInfo;

    /// <summary>The signed-in player's rank; null if they have none.</summary>
    internal PlayerRank? ownerRankingInfo;

    Task loading = Task.CompletedTask;
    string[] loadedFriendIds = [];

    static UserManager Player => UserManager.Instance;
    static IEnumerable<string> FriendIds => Player.friendInfos.Select(static friend => friend.User.Id);
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Returns the scene's rankings. The first call starts loading them.</summary>
    public static Rankings GetOrCreate(Scene scene) =>
        scene.Root.GetComponent<Rankings>() ?? scene.Root.Attach(new Rankings());

    /// <summary>Raised when more of the rankings has loaded.</summary>
    public event Action? Changed;

    protected override void OnCreate() => _ = Cloud.RunAndLogErrors(async () =>
    {
        if (await LoginManager.WaitForPlayer(this)) await Init();
    });

    /// <summary>Reloads the rankings if they were loaded before the player had a rank.</summary>
    public async Task ReloadForFirstRank()
    {
        await loading;
        if (ownerRankingInfo == null && await Store.GetQualifyingData() != null) await Init();
    }

    /// <summary>Returns the rankings, and loads them if necessary; null if the server doesn't respond.</summary>
    public async Task<Rankings?> GetOrLoad()
    {
        await loading;
        if (!AreCurrent) await Init();
        return AreLoaded ? this : null;
    }

    public bool AreLoaded =>
        (friendsRankingInfos ?? wholeRegionRankingInfos) != null
            && (friendsLadderInfos ?? wholeRegionLadderInfos) != null;

    /// <summary>Whether the rankings have loaded, and the player's list of friends hasn't changed since.</summary>
    public bool AreCurrent => AreLoaded && loadedFriendIds.Order().SequenceEqual(FriendIds.Order());

    /// <summary>
    /// Reloads everything. An earlier load must end first, so that its responses can't replace newer ones.
    /// </summary>
    public Task Init() => loading = LoadAfter(loading);

    /// <summary>Loads the rankings after the previous load has ended.</summary>
    async Task LoadAfter(Task previousLoad)
    {
        await previousLoad.ConfigureAwait(
            ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        await Qualifying.EnsureTiersLoaded();
        loadedFriendIds = [.. FriendIds];
        List<string> ids = [Player.ObjectId, .. loadedFriendIds];
        friendsRankingInfos = await Store.GetFriendsRankingListData(ids);
        wholeRegionRankingInfos = await Store.GetQualifyingRankingListData(MaxEntries);
        ownerRankingInfo = await Store.GetQualifyingData();
        Changed?.Invoke();
        friendsLadderInfos = await TapLeaderboard.Instance.GetGroupLeaderboard(ids);
        wholeRegionLadderInfos = await TapLeaderboard.Instance.GetLeaderboard();
        ownerLadderInfo = await TapLeaderboard.Instance.GetOwnerLeaderboard(Player.ObjectId);
        Changed?.Invoke();
    }

    public List<LeaderboardEntry> GetEntries(bool isLadder, bool isFriends)
    {
        var ladder = isFriends ? friendsLadderInfos : wholeRegionLadderInfos;
        var ranking = isFriends ? friendsRankingInfos : wholeRegionRankingInfos;
        List<LeaderboardEntry> entries = isLadder
            ? [.. ladder?.Select(CreateEntry) ?? []]
            : [.. ranking?.Select(static (row, i) => CreateEntry(row, i + 1)) ?? []];
        // Friends without a rank come last, with the lowest rank. If no friend has played on the ladder, the ladder
        // ranking stays empty.
        if (isFriends && (isLadder ? entries.Count > 0 : friendsRankingInfos != null))
        {
            var unrankedEntries = Player.friendInfos
                .Select(static friend =>
                    new LeaderboardEntry(friend.User.Id, 0, friend.User.Nickname, friend.User.Avatar))
                .Prepend(OwnUnrankedEntry)
                .ExceptBy(entries.Select(static standing => standing.UserId), static standing => standing.UserId)
                .ToArray();
            int level = isLadder ? 0 : Rank.Initial.Level;
            int stars = isLadder ? 0 : Rank.Initial.Stars;
            foreach (var standing in unrankedEntries)
                entries.Add(standing with { Rank = entries.Count + 1, Level = level, Stars = stars });
        }
        return entries;
    }

    /// <summary>
    /// Returns the player's own line, even if the player isn't listed. Players who haven't played a ranked match yet
    /// have their first star.
    /// </summary>
    public LeaderboardEntry GetOwnEntry(bool isLadder, bool isFriends)
    {
        if (GetEntries(isLadder, isFriends).Find(static entry => entry.IsOwn) is { } listedEntry) return listedEntry;
        if (isLadder && ownerLadderInfo is [var ownRow, ..]) return CreateEntry(ownRow);
        var unlistedEntry = OwnUnrankedEntry with { Rank = UnlistedRank };
        if (isLadder) return unlistedEntry;
        return unlistedEntry with
        {
            Level = ownerRankingInfo?.level ?? Player.qualifyingLevel,
            Stars = ownerRankingInfo?.stars ?? Rank.Initial.Stars
        };
    }

    static LeaderboardEntry OwnUnrankedEntry => new(Player.ObjectId, 0, Player.UserName, Player.Avatar);

    static LeaderboardEntry CreateEntry(PlayerRank row, int rank) =>
        WithCurrentName(new(row.userId, rank, row.userName, row.userAvatar, row.level, row.stars));
    static LeaderboardEntry CreateEntry(RankingRow row) =>
        WithCurrentName(new(row.User.Id, row.Rank + 1, row.User.Nickname, row.User.Avatar,
            Score: (int)row.Value + TapLeaderboard.FirstScore));

    /// <summary>
    /// Uses the signed-in player's current name and avatar, which may be newer than those in the ranking.
    /// </summary>
    static LeaderboardEntry WithCurrentName(LeaderboardEntry standing) =>
        standing.IsOwn ? standing with { Name = Player.UserName, Avatar = Player.Avatar } : standing;
}
