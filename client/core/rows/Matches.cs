namespace Velmora.Client.Core;

/// <summary>The match history: one row for each match, and one for each player in it.</summary>
public partial class TapDataStorage
{
    public async Task<Row?> GetCompetitionInfo(string objectId) =>
        IsSignedIn ? await Find(MatchHistoryDetails.Class, objectId) : null;

    public async Task<Row?> GetCompetitionRecord(string objectId) =>
        IsSignedIn ? await Find(MatchHistoryEntry.Class, objectId) : null;

    /// <summary>Returns one page of a player's matches, newest first, including those that don't count.</summary>
    public Task<List<Row>?> GetCompetitionRecord(string userId, int limit, int pages) => RequestIfSignedIn(async () =>
    {
        var rows = await ListAll(last => new ListMatches(userId, last), limit * (pages + 1));
        return rows.Skip(limit * pages).ToList();
    });

    public async Task<int> GetTotalField(string userId) =>
        IsSignedIn ? await Cloud.Connection.Request(new CountMatches(userId)) : 0;
}
