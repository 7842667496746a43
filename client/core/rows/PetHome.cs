namespace Velmora.Client.Core;

/// <summary>The adventures of players' cats.</summary>
public partial class TapDataStorage
{
    /// <summary>Maximum players per request, because one response must hold their stories of several months.</summary>
    const int MaxPlayersPerRequest = 20;

    /// <summary>Returns the pet homes of these players with their stories.</summary>
    public Task<List<Row>?> GetMeowFriendCircles(IEnumerable<string> userIds) => If(async () =>
    {
        var responses = await Task.WhenAll(userIds.Chunk(MaxPlayersPerRequest)
            .Select(static players => Find(new RowQuery(PetInfo.Class).OneOf("userId", players))));
        return responses.SelectMany(static rows => rows).ToList();
    });
}
