namespace Velmora.Client.Core;

/// <summary>What the cats of players have been up to.</summary>
public partial class TapDataStorage
{
    /// <summary>Months of stories of so many players have room in one answer.</summary>
    const int AtOnce = 20;

    /// <summary>The pet homes of these players, with the stories in them.</summary>
    public Task<List<Row>?> GetMeowFriendCircles(IEnumerable<string> userIds) => If(async () =>
    {
        var found = await Task.WhenAll(userIds.Chunk(AtOnce).Select(static some => Find(new Search(PetInfo.Class).OneOf("userId", some))));
        return found.SelectMany(static rows => rows).ToList();
    });
}
