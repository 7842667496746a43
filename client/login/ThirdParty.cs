namespace Velmora.Client;

public sealed partial class LoginManager
{
    /// <summary>Seconds for which the provider's token is valid.</summary>
    const string ExpiresIn = "7200";

    /// <summary>Signs in with an account of a social network or a publisher.</summary>
    /// <param name="url">the avatar's URL</param>
    public async Task ThirdPartyLogin(string userId, string token, string name, string url, string platform)
    {
        var credentials = new Dictionary<string, string>
        {
            ["openid"] = userId,
            ["uid"] = userId,
            ["access_token"] = token,
            ["expires_in"] = ExpiresIn
        };
        bool isNew = await signInService.SignInWithPlatform(platform, credentials, PlayerName.Truncate(name));
        if (isNew)
        {
            Player.Avatar = url.Length > 0 ? url : RandomAvatarData.GetRandomAvatar();
            Publisher.SyncPlayerInfoOru(Publisher.PlayerEvent.NewPlayer);
            await Cloud.Connection.Request(new SetAvatar(Player.Avatar));
        }
        OnSignedIn();
    }
}
