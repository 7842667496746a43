namespace Velmora.Client.Core;

/// <summary>Ranks, and how far everybody has come.</summary>
public partial class TapDataStorage
{
    public async Task<IReadOnlyList<Row>> GetQualifyingConfigData() =>
        qualifyingConfigData ??= await Find(new Search("RankData").By("level"));

    public Task<Row?> GetQualifyingData(string? userId = null) => Get(qualifyingData, userId);

    public Task<List<Row>?> GetQualifyingRankingListData(int limit) => If(() => Find(Ladder(new("QualifyingForm") { Limit = limit })));

    public Task<List<Row>?> GetFriendsRankingListData(List<string> userIds) => If(() => Find(Ladder(new Search("QualifyingForm").OneOf("userId", userIds))));

    static Search Ladder(Search search) => search.By("level", descending: true).By("stars", descending: true);
}
