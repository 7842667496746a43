using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Login;

[Trait("Needs", "server")]
public sealed class LoginSceneTests
{
    static UserManager Own => UserManager.Instance;

    [Fact]
    public void One_press_leads_home_and_signing_out_lasts_until_the_player_signs_in_again() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        var login = LoginManager.Instance = new(device.SignIn, scene.App.Preferences);
        try
        {
            login.Start();
            Assert.True(await LoginManager.Record);
            string first = Own.ObjectId;
            await TapDataStorage.Instance.UpdateCoin(70);

            scene.App.Scenes.Load(new LoginScene());
            await Until(() => IsShown("startButton"));
            scene.App.Stage.Tap("logoutButton");
            scene.App.Stage.Tap("confirmLabel");
            await Until(() => IsShown("tapLogin"));
            Assert.Equal(("", false), (Own.ObjectId, IsShown("startButton")));

            scene.App.Scenes.Load(new LoginScene());                          // as after another language was chosen
            await Until(() => IsShown("tapLogin"));
            Assert.Equal("", Own.ObjectId);

            await device.SignIn.With("qq", new() { ["name"] = "Somebody" });
            login.Go();
            Assert.True(await LoginManager.Record);
            Assert.Equal(("Somebody", 0), (Own.UserName, Own.Coin));
            await login.Leave();

            scene.App.Stage.Tap("tapLogin");
            await Until(() => IsShown("startButton"));
            Assert.True(await LoginManager.Record);
            Assert.Equal((first, 70), (Own.ObjectId, Own.Coin));
            scene.App.Stage.Tap("startButton");
            await Until(() => scene.App.Scenes.Find<MainMenu>() != null);
        }
        finally { LoginManager.Instance = null; }

        bool IsShown(string id) => scene.App.Scenes.All[^1].Root.Seek(id) is { IsShown: true };

        Task Until(Func<bool> happened) => Device.Until(() =>
        {
            scene.Run(.1f, .05f);
            return happened();
        });
    });
}
