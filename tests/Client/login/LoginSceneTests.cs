using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Login;

[Trait("Needs", "server")]
public sealed class LoginSceneTests
{
    static UserManager Own => UserManager.Instance;

    [Fact]
    public void One_press_leads_home_and_signing_out_lasts_until_the_player_signs_in_again() => Device.Play(async device =>
    {
        string first = Own.ObjectId;
        await TapDataStorage.Instance.UpdateCoin(70);

        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("startButton"));
        device.Tap("logoutButton");
        device.Tap("confirmLabel");
        await device.Until(() => device.IsShown("tapLogin"));
        Assert.Equal(("", false), (Own.ObjectId, device.IsShown("startButton")));

        device.Show(new LoginScene());                                    // as after another language was chosen
        await device.Until(() => device.IsShown("tapLogin"));
        Assert.Equal("", Own.ObjectId);

        await LoginManager.Instance!.ThirdPartyLogin("Somebody", "", "Somebody", "", "qq");
        Assert.True(await LoginManager.Record);
        Assert.Equal(("Somebody", 0), (Own.UserName, Own.Coin));
        await LoginManager.Instance.Leave();

        device.Tap("tapLogin");
        await device.Until(() => device.IsShown("startButton"));
        Assert.True(await LoginManager.Record);
        Assert.Equal((first, 70), (Own.ObjectId, Own.Coin));
        device.Tap("startButton");
        await device.Until(() => device.Screen.App.Scenes.Find<MainMenu>() != null);
    });
}
