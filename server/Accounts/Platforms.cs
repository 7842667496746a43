namespace Velmora.Server;

/// <summary>A store, publisher or social network that can verify its users.</summary>
interface IPlatform
{
    /// <summary>Returns the user's ID on the platform. Throws if the proof is invalid.</summary>
    Task<string> Verify(Dictionary<string, string> credentials);

    /// <summary>Returns the address of the user's avatar on the platform.</summary>
    Task<string> FindAvatar(string accessToken, string macKey);

    /// <summary>
    /// Returns a page of the user's friends: people who follow the user on the platform, or whom the user follows.
    /// </summary>
    /// <param name="cursor">
    /// The platform's ID of the last friend on the previous page; empty for the first page.
    /// </param>
    Task<PlatformFriend[]> FindFriends(string accessToken, string macKey, string cursor, int size);
}

/// <summary>The platforms with which players can sign in, by the names that the client uses.</summary>
static class Platforms
{
    /// <summary>The platform whose store sells the game.</summary>
    public const string Store = "tap";

    /// <returns>Null if players can't sign in with this platform.</returns>
    public static IPlatform? Find(string name, bool hasStandIns) => name switch
    {
        // Add a line for each real platform, by the name that clients send.
        _ => hasStandIns ? new FakePlatform() : null
    };
}

/// <summary>
/// Simulates every platform, to try out the game without one. It accepts any name. The same name is the same account on
/// every device.
/// </summary>
sealed class FakePlatform : IPlatform
{
    public Task<string> Verify(Dictionary<string, string> credentials) =>
        credentials.GetValueOrDefault("openid") is { Length: > 0 and <= Limits.MaxNicknameLength } name
            ? Task.FromResult(name)
            : throw new CloudException(CloudError.BadRequest, "the proof must contain a name");

    public Task<string> FindAvatar(string accessToken, string macKey) => Task.FromResult("avatar/jieling");

    /// <summary>Returns the same few friends for every user.</summary>
    public Task<PlatformFriend[]> FindFriends(string accessToken, string macKey, string cursor, int size)
    {
        string[] friends = ["biscuit", "mittens", "pepper"];
        return Task.FromResult<PlatformFriend[]>(
            [.. friends.Where(friend => string.CompareOrdinal(friend, cursor) > 0).Take(size)
                .Select(static friend => new PlatformFriend(friend, "avatar/cat", friend))]);
    }
}
