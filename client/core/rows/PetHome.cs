namespace Velmora.Client.Core;

/// <summary>The adventures of players' cats.</summary>
public partial class TapDataStorage
{
    /// <summary>Maximum players per request, because one response must hold their stories of several months.</summary>
    const int MaxPlayersPerRequest = 20;

    /// <summary>Returns the pet homes of these players with their stories.</summary>
    public Task<List<Row>?> GetMeowFriendCircles(IEnumerable<string> userIds) => If(async () =>
    {
        var found = await Task.WhenAll(userIds.Chunk(MaxPlayersPerRequest).Select(static some => Find(new RowQuery(PetInfo.Class).OneOf("userId", some))));
        return found.SelectMany(static rows => rows).ToList();
    });
}
