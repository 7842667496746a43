/*
 * Reads the rank tiers, a player's rank, and two ladders that share one query.
 */
namespace Velmora.Client.Core;

/// <summary>Ranks, and how far everybody has come.</summary>
public partial class TapDataStorage
{
    /// <summary>The ranks, the lowest first. They stay when somebody else signs in.</summary>
    public List<Tier> Tiers { get; internal set; } = [];

    /// <summary>
    /// Asks only while Tiers is empty, so an empty answer is asked for again next time. Without If
    /// it also runs when nobody is signed in, and a CloudException reaches the caller.
    /// </summary>
    public async Task<List<Tier>> GetQualifyingConfigData() =>
        Tiers.Count > 0 ? Tiers : Tiers = [.. (await Find(new Search(Tier.Class).By(nameof(Tier.level)))).Select(static row => row.As<Tier>())];

    public Task<PlayerRank?> GetQualifyingData(string? userId = null) => Get<PlayerRank>(userId);

    public Task<List<PlayerRank>?> GetQualifyingRankingListData(int limit) => Ladder(new(PlayerRank.Class) { Limit = limit });

    public Task<List<PlayerRank>?> GetFriendsRankingListData(List<string> userIds) =>
        Ladder(new Search(PlayerRank.Class).OneOf(nameof(PlayerRank.userId), userIds));

    static Task<List<PlayerRank>?> Ladder(Search search) => If(async () =>
    {
        // Stars decide only between equal levels: level 5 with 0 stars stands above level 4 with
        // 3.
        var rows = await Find(search.By(nameof(PlayerRank.level), descending: true).By(nameof(PlayerRank.stars), descending: true));
        return rows.ConvertAll(static row => row.As<PlayerRank>());
    });
}
