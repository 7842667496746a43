namespace Velmora.Client.Core;

/// <summary>The match history: one row for each match, and one for each player in it.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the result of a match for all of its players; null if there is none.</summary>
    public async Task<Row?> GetCompetitionInfo(string objectId) =>
        IsSignedIn ? await Find(MatchHistoryDetails.Class, objectId) : null;

    /// <summary>Returns an entry in the match history of a player; null if there is none.</summary>
    public async Task<Row?> GetCompetitionRecord(string objectId) =>
        IsSignedIn ? await Find(MatchHistoryEntry.Class, objectId) : null;

    /// <summary>
    /// Returns one page of a player's match history, newest first, including matches without a result.
    /// </summary>
    /// <param name="limit">entries per page</param>
    /// <param name="pages">index of the page</param>
    public Task<List<Row>?> GetCompetitionRecord(string userId, int limit, int pages) =>
        TryRequestIfSignedIn(async () =>
        {
            var rows = await ListAll(last => new ListMatches(userId, last), limit * (pages + 1));
            return rows.Skip(limit * pages).ToList();
        });

    /// <summary>Returns the number of matches that a player has finished.</summary>
    public async Task<int> GetTotalField(string userId) =>
        IsSignedIn ? await Cloud.Connection.Request(new CountMatches(userId)) : 0;
}
