namespace Velmora.Client.Core;

/// <summary>The pet homes of other players.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the pet homes of these players with their stories.</summary>
    public Task<List<Row>?> GetMeowFriendCircles(IEnumerable<string> userIds) =>
        TryRequestIfSignedIn(() => GetCache<PetInfo>().OtherPlayersRows.FindAll(userIds));
}
