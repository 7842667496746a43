namespace Velmora.Server;

/// <summary>A store, publisher or social service that vouches for its users.</summary>
interface IPlatform
{
    /// <summary>What it calls whoever brings this proof; an error when it isn't good.</summary>
    Task<string> Verify(Dictionary<string, string> proof);

    /// <summary>The address of his picture there.</summary>
    Task<string> FindAvatar(string accessToken, string macKey);

    /// <summary>Whom he follows there and who follows him, so many after the cursor.</summary>
    /// <param name="cursor">what it called the last one that he has been told of; empty: from the first</param>
    Task<PlatformFriend[]> FindFriends(string accessToken, string macKey, string cursor, int size);
}

/// <summary>Whoever vouches for players is connected here, by the name that the game calls it.</summary>
static class Platforms
{
    /// <summary>The one in whose store the game is.</summary>
    public const string Store = "tap";

    /// <returns>null: nobody signs in with it</returns>
    public static IPlatform? Of(string name, bool hasStandIns) => name switch
    {
        _ => hasStandIns ? new LocalPlatform() : null
    };
}

/// <summary>
/// Stands in for every platform while the game is tried out: it believes whatever name it is told, so the same name is the
/// same account on every device.
/// </summary>
sealed class LocalPlatform : IPlatform
{
    public Task<string> Verify(Dictionary<string, string> proof) =>
        proof.GetValueOrDefault("openid") is { Length: > 0 and <= Limits.Nickname } name ? Task.FromResult(name)
            : throw new CloudException(Refused.BadRequest, "a name is missing");

    public Task<string> FindAvatar(string accessToken, string macKey) => Task.FromResult("avatar/jieling");

    /// <summary>Everybody there has the same few friends.</summary>
    public Task<PlatformFriend[]> FindFriends(string accessToken, string macKey, string cursor, int size) => Task.FromResult<PlatformFriend[]>(
        [.. ((string[])["biscuit", "mittens", "pepper"]).Where(friend => string.CompareOrdinal(friend, cursor) > 0).Take(size)
            .Select(static friend => new PlatformFriend(friend, "avatar/cat", friend))]);
}
