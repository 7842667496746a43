namespace Velmora.Client.Core;

/// <summary>The match history: one row for each match, and one for each player in it.</summary>
public partial class TapDataStorage
{
    public async Task<Row?> GetCompetitionInfo(string objectId) => IsSignedIn ? await Find(FinishedMatch.Class, objectId) : null;

    public async Task<Row?> GetCompetitionRecord(string objectId) => IsSignedIn ? await Find(PlayedMatch.Class, objectId) : null;

    /// <summary>Returns one page of a player's matches, newest first, including those that don't count.</summary>
    public Task<List<Row>?> GetCompetitionRecord(string userId, int limit, int pages) => If(() =>
        Find(Of(userId) with { Limit = limit, Skip = limit * pages, Orders = [new(Search.UpdatedAt, Descending: true)] }));

    public async Task<int> GetTotalField(string userId) =>
        IsSignedIn ? await Cloud.Connection.Ask(new CountRows(Of(userId).Where(nameof(PlayedMatch.isFinish), true))) : 0;

    static Search Of(string userId) => new Search(PlayedMatch.Class).Where("userId", userId);
}
