namespace Velmora.Client.Core;

/// <summary>Matches that were played: one row for the match, one for each player in it.</summary>
public partial class TapDataStorage
{
    public async Task<Row?> GetCompetitionInfo(string objectId) => IsSignedIn ? await Find(FinishedMatch.Class, objectId) : null;

    public async Task<Row?> GetCompetitionRecord(string objectId) => IsSignedIn ? await Find(PlayedMatch.Class, objectId) : null;

    /// <summary>Finished matches, the newest first.</summary>
    public Task<List<Row>?> GetCompetitionRecord(string userId, int limit, int pages) => If(() =>
        Find(Finished(userId) with { Limit = limit, Skip = limit * pages, Orders = [new(Search.UpdatedAt, Descending: true)] }));

    public async Task<int> GetTotalField(string userId) => IsSignedIn ? await Cloud.Connection.Ask(new CountRows(Finished(userId))) : 0;

    static Search Finished(string userId) => new Search(PlayedMatch.Class).Where("userId", userId).Where(nameof(PlayedMatch.isFinish), true);
}
