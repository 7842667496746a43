namespace Velmora.Client.Core;

/// <summary>The ranks, and which rank each player has.</summary>
public partial class TapDataStorage
{
    /// <summary>The ranks, lowest first. They are the same for all players.</summary>
    public List<RankLevel> Tiers { get; internal set; } = [];

    /// <summary>Returns the ranks, lowest first.</summary>
    public async Task<List<RankLevel>> GetQualifyingConfigData()
    {
        if (Tiers.Count > 0) return Tiers;
        var rows = await Cloud.Connection.Request(new GetPlayersRows(RankLevel.Class, GetPlayersRows.SharedByAll));
        SetTiers(rows.Select(static row => new Row(row)));
        return Tiers;
    }

    /// <summary>Returns a player's rank; null if they have none or the request fails.</summary>
    public Task<PlayerRank?> GetQualifyingData(string? userId = null) => Get<PlayerRank>(userId);

    /// <summary>Returns the player's rank, or null if they haven't played a ranked match yet.</summary>
    /// <exception cref="CloudException">The server didn't respond, or it refused.</exception>
    public async Task<PlayerRank?> FindRank(string userId) => (await Read<PlayerRank>(userId))?.As<PlayerRank>();

    /// <summary>Returns the highest ranks of all players, best first.</summary>
    public Task<List<PlayerRank>?> GetQualifyingRankingListData(int limit) => TryRequestIfSignedIn(async () =>
    {
        var rows = await Cloud.Connection.Request(new ListTopRanks(limit));
        return rows.Select(static row => new Row(row).As<PlayerRank>()).ToList();
    });

    /// <summary>Returns the ranks of friends, best first.</summary>
    public Task<List<PlayerRank>?> GetFriendsRankingListData(List<string> userIds) => TryRequestIfSignedIn(async () =>
    {
        var rows = await GetCache<PlayerRank>().OtherPlayersRows.FindAll(userIds);
        return rows.Select(static row => row.As<PlayerRank>())
            .OrderByDescending(static rank => (rank.level, rank.stars)).ToList();
    });

    void SetTiers(IEnumerable<Row> rows) =>
        Tiers = [.. rows.Select(static row => row.As<RankLevel>()).OrderBy(static tier => tier.level)];
}
