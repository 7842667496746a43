namespace Velmora.Client.Core;

/// <summary>What only the server may do: it says whether this version may play, and asks the store.</summary>
public sealed partial class TapCloud
{
    static readonly PerGame<TapCloud> own = new(static () => new());

    public static TapCloud Instance => own.Value;

    static UserManager Player => UserManager.Instance;

    public async Task<CloudResult?> VerifyVersion(string gameVersion, string appChannel)
    {
        try { return await Cloud.Connection.Ask(new VerifyVersion(gameVersion, appChannel, (await GameData.Reading).Fingerprint)); }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            return null;
        }
    }

    /// <summary>The address of the picture that the player has in the store now; null: nobody knows.</summary>
    public Task<string?> FindStoreFace() => Player.TapAuthAccessToken == "" || Player.TapAuthMacKey == "" ? Task.FromResult<string?>(null)
        : Cloud.OrNone(() => Cloud.Connection.Ask(new AskStoreFace(Player.TapAuthAccessToken, Player.TapAuthMacKey))!);
}
