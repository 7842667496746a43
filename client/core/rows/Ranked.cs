namespace Velmora.Client.Core;

/// <summary>Ranks, and the players' positions in them.</summary>
public partial class TapDataStorage
{
    const int MaxFriendsPerRequest = 100;

    /// <summary>The ranks, lowest first. They stay when another player signs in.</summary>
    public List<RankLevel> Tiers { get; internal set; } = [];

    public async Task<List<RankLevel>> GetQualifyingConfigData()
    {
        if (Tiers.Count > 0) return Tiers;
        var rows = await Find(new RowQuery(RankLevel.Class).OrderBy(nameof(RankLevel.level)));
        Tiers = rows.ConvertAll(static row => row.As<RankLevel>());
        return Tiers;
    }

    public Task<PlayerRank?> GetQualifyingData(string? userId = null) => Get<PlayerRank>(userId);

    /// <summary>Returns the player's rank, or null if they haven't played a ranked match yet.</summary>
    /// <exception cref="CloudException">The server didn't respond, or it refused.</exception>
    public async Task<PlayerRank?> FindRank(string userId) => (await Read<PlayerRank>(userId))?.As<PlayerRank>();

    public Task<List<PlayerRank>?> GetQualifyingRankingListData(int limit) =>
        FindRanks(new(PlayerRank.Class) { Limit = limit });

    /// <summary>Returns the ranks of friends, best first. Long lists are split into several requests.</summary>
    public async Task<List<PlayerRank>?> GetFriendsRankingListData(List<string> userIds)
    {
        var responses = await Task.WhenAll(userIds.Chunk(MaxFriendsPerRequest)
            .Select(ids => FindRanks(new RowQuery(PlayerRank.Class).OneOf(nameof(PlayerRank.userId), ids))));
        if (responses.Contains(null)) return null;
        return [.. responses.SelectMany(static ranks => ranks!)
            .OrderByDescending(static rank => (rank.level, rank.stars))];
    }

    static Task<List<PlayerRank>?> FindRanks(RowQuery search) => If(async () =>
    {
        var rows = await Find(search.OrderBy(nameof(PlayerRank.level), descending: true)
            .OrderBy(nameof(PlayerRank.stars), descending: true));
        return rows.ConvertAll(static row => row.As<PlayerRank>());
    });
}
