namespace Velmora.Client.Core;

/// <summary>Requests that concern the store: the client's version, the player's avatar, and purchases.</summary>
public sealed partial class TapCloud
{
    static readonly PerGame<TapCloud> instance = new(static () => new());

    public static TapCloud Instance => instance.Value;

    static UserManager Player => UserManager.Instance;

    /// <summary>Asks the server whether this version of the client may sign in; null if the request fails.</summary>
    public async Task<CloudResult?> VerifyVersion(string gameVersion, string appChannel)
    {
        try
        {
            var connection = Cloud.Connection;
            var data = await GameData.ContentTask;
            return await connection.RequestFromAny(new VerifyVersion(gameVersion, appChannel, data.Fingerprint),
                static response => response.code == 0);
        }
        catch (CloudException exception)
        {
            Cloud.Log(exception);
            return null;
        }
    }

    /// <summary>Returns the URL of the player's current avatar at the store, or null if it is unknown.</summary>
    public Task<string?> FindStoreAvatar()
    {
        if (Player.TapAuthAccessToken == "" || Player.TapAuthMacKey == "")
            return Task.FromResult<string?>(null);
        return Cloud.TryRequest(() =>
            Cloud.Connection.Request(new GetPlatformAvatar(Player.TapAuthAccessToken, Player.TapAuthMacKey))!);
    }
}
