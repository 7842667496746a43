namespace Velmora.Client.Core;

/// <summary>Requests about the client's version and about the player's account at the store.</summary>
public sealed partial class TapCloud
{
    static readonly PerGame<TapCloud> own = new(static () => new());

    public static TapCloud Instance => own.Value;

    static UserManager Player => UserManager.Instance;

    public async Task<CloudResult?> VerifyVersion(string gameVersion, string appChannel)
    {
        try
        {
            var connection = Cloud.Connection;
            var data = await GameData.Reading;
            return await connection.Request(new VerifyVersion(gameVersion, appChannel, data.Fingerprint));
        }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            return null;
        }
    }

    /// <summary>Returns the URL of the player's current avatar at the store, or null if it is unknown.</summary>
    public Task<string?> FindStoreAvatar()
    {
        if (Player.TapAuthAccessToken == "" || Player.TapAuthMacKey == "") return Task.FromResult<string?>(null);
        return Cloud.OrDefault(() =>
            Cloud.Connection.Request(new GetPlatformAvatar(Player.TapAuthAccessToken, Player.TapAuthMacKey))!);
    }
}
