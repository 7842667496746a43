namespace Velmora.Client.Core;

/// <summary>Ranks, and how far everybody has come.</summary>
public partial class TapDataStorage
{
    const int HighestRank = 25;

    public async Task<IReadOnlyList<Row>> GetQualifyingConfigData() =>
        qualifyingConfigData ??= await Find(new Search("RankData").By("level"));

    /// <returns>the new row's id</returns>
    public async Task<string> InitQualifyingData(string seasonCompetition, int level, int integral, int stars, int consecutiveWins) =>
        (await qualifyingData.InLine(() => qualifyingData.Write(null, new()
        {
            ["userId"] = Player.ObjectId, ["userName"] = Player.UserName, ["userAvatar"] = Player.Avatar, ["seasonCompetition"] = seasonCompetition,
            ["level"] = level, ["maxLevel"] = 1, ["integral"] = integral, ["stars"] = stars, ["consecutiveWins"] = consecutiveWins
        })))!.Id;

    public Task<Row?> GetQualifyingData(string? userId = null) => Get(qualifyingData, userId);

    /// <param name="integral">-1 leaves the points as they are</param>
    public Task SaveQualifyingData(int level, int maxLevel, int stars, int consecutiveWins, int integral = -1, string? seasonCompetition = null)
    {
        var fields = new Fields
        {
            ["userAvatar"] = Player.Avatar, ["userName"] = Player.UserName, ["level"] = Math.Clamp(level, 1, HighestRank), ["maxLevel"] = maxLevel,
            ["stars"] = stars, ["consecutiveWins"] = consecutiveWins
        };
        if (integral != -1) fields["integral"] = integral;
        if (seasonCompetition != null) fields["seasonCompetition"] = seasonCompetition;
        return Set(qualifyingData, fields);
    }

    public Task<List<Row>?> GetQualifyingRankingListData(int limit) => If(() => Find(Ladder(new("QualifyingForm") { Limit = limit })));

    public Task<List<Row>?> GetFriendsRankingListData(List<string> userIds) => If(() => Find(Ladder(new Search("QualifyingForm").OneOf("userId", userIds))));

    static Search Ladder(Search search) => search.By("level", descending: true).By("stars", descending: true);

    /// <summary>The held row keeps the old name until it is saved the next time.</summary>
    public Task UpdateQualifyingUserName() => !IsSignedIn ? Task.CompletedTask : Cloud.Alone(() =>
        qualifyingData.InLine(() => Add(new("QualifyingForm") { Set = new Fields { ["userName"] = Player.UserName } })));
}
