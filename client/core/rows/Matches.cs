namespace Velmora.Client.Core;

/// <summary>Matches that were played: one row for the match, one for each player in it.</summary>
public partial class TapDataStorage
{
    public async Task<Row?> GetCompetitionInfo(string objectId) => IsSignedIn ? await Find(FinishedMatch.Class, objectId) : null;

    public async Task<Row?> GetCompetitionRecord(string objectId) => IsSignedIn ? await Find(PlayedMatch.Class, objectId) : null;

    /// <summary>The newest first, also those that don't count.</summary>
    public Task<List<Row>?> GetCompetitionRecord(string userId, int limit, int pages) => If(() =>
        Find(Of(userId) with { Limit = limit, Skip = limit * pages, Orders = [new(Search.UpdatedAt, Descending: true)] }));

    public async Task<int> GetTotalField(string userId) =>
        IsSignedIn ? await Cloud.Connection.Ask(new CountRows(Of(userId).Where(nameof(PlayedMatch.isFinish), true))) : 0;

    static Search Of(string userId) => new Search(PlayedMatch.Class).Where("userId", userId);
}
