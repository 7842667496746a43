namespace Velmora.Client.Core;

/// <summary>The adventures of players' cats.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the pet homes of these players with their stories.</summary>
    public Task<List<Row>?> GetMeowFriendCircles(IEnumerable<string> userIds) =>
        RequestIfSignedIn(() => Of<PetInfo>().Others.FindAll(userIds));
}
