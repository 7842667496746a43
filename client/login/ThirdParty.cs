namespace Velmora.Client;

/// <summary>Players who come with an account that they have elsewhere: in a social network, or with a publisher.</summary>
public sealed partial class LoginManager
{
    const string ExpiresIn = "7200";

    /// <param name="url">where his picture is</param>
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
