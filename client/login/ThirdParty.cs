namespace Velmora.Client;

public sealed partial class LoginManager
{
    const string ExpiresIn = "7200";

    /// <summary>Signs in with an account from elsewhere, such as a social network or a publisher.</summary>
    /// <param name="url">the avatar's URL</param>
    public async Task ThirdPartyLogin(string userId, string token, string name, string url, string platform)
    {
        if (await device.With(platform, new() { ["openid"] = userId, ["uid"] = userId, ["access_token"] = token, ["expires_in"] = ExpiresIn },
            PlayerName.Cut(name)))
        {
            Player.Avatar = url.Length > 0 ? url : RandomAvatarData.GetRandomAvatar();
            Publisher.SyncPlayerInfoOru(Publisher.News.NewPlayer);
            await Cloud.Connection.Ask(new SaveFace(Player.Avatar));
        }
        Welcome();
    }
}
