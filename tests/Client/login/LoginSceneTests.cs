using System.Net;
using Velmora.Client.Lobby;
using Velmora.Client.Social;
using Velmora.Client.Tests.Core;
using Velmora.Engine;

namespace Velmora.Client.Tests.Login;

[Trait("Needs", "server")]
public sealed class LoginSceneTests
{
    static UserManager Own => UserManager.Instance;

    /// <summary>A system opens files and programs the way it opens pages.</summary>
    [Theory]
    [InlineData("https://cats.example/privacy?a=1", true)]
    [InlineData("http://cats.example", true)]
    [InlineData("file:///etc/passwd", false)]
    [InlineData("/usr/bin/true", false)]
    [InlineData("cats.example", false)]
    [InlineData("cats://run/1", false)]
    public void Only_web_pages_are_opened(string address, bool isPage) => Assert.Equal(isPage, App.WebPage(address) != null);

    [Fact]
    public void One_press_leads_home_and_signing_out_lasts_until_the_player_signs_in_again() => TestDevice.Play(async device =>
    {
        string first = Own.ObjectId;
        await device.GivePlayer((Account account) => account.coin = 70);

        device.Screen.App.Preferences.SetInt("last-soundToggleEnable", 0);
        device.Show(new LoginScene());
        Assert.Equal(0, device.Screen.App.Sound.Volume);
        await device.Until(() => device.IsShown("startButton"));
        device.Tap("AgeIcon");
        device.Screen.Run(.1f, .05f);
        Assert.True(device.IsShown("PopUpAge"));
        device.Press(Key.Escape);
        Assert.False(device.IsShown("PopUpAge"));
        device.Tap("logoutButton");
        device.Tap("confirmLabel");
        await device.Until(() => device.IsShown("tapLogin"));
        Assert.Equal(("", false), (Own.ObjectId, device.IsShown("startButton")));

        device.Show(new LoginScene());                                    // as after another language was chosen
        await device.Until(() => device.IsShown("tapLogin"));
        Assert.Equal("", Own.ObjectId);

        await LoginManager.Instance!.ThirdPartyLogin("Somebody", "", "Somebody", "", "qq");
        Assert.True(await LoginManager.PlayerLoaded);
        Assert.Equal(("Somebody", 0), (Own.UserName, Own.Coin));
        await LoginManager.Instance.SignOut();

        device.Tap("tapLogin");
        await device.Until(() => device.IsShown("startButton"));
        Assert.True(await LoginManager.PlayerLoaded);
        Assert.Equal((first, 70), (Own.ObjectId, Own.Coin));
        device.Tap("startButton");
        await device.Until(() => device.Screen.App.Scenes.Find<MainMenu>() != null);
    });

    [Theory]
    [InlineData("cancelLabel", true, true)]
    [InlineData("confirmLabel confirmLabel", true, false)]
    [InlineData("confirmLabel cancelLabel cancelLabel", true, true)]            // he has pressed the wrong one
    [InlineData("cancelLabel confirmLabel", false, false)]
    [InlineData("cancelLabel Escape confirmLabel", false, false)]              // a closed question ends nothing, and comes back
    public void Whose_account_is_elsewhere_says_whether_the_server_has_moved(string presses, bool isThatServer, bool isHimself) =>
        TestDevice.Run(async device =>
    {
        Assert.True(await device.Enter());
        string first = Own.ObjectId;
        await device.SignIn.SignOut();
        device.Secrets["at-" + first] = "192.168.1.5:27015";
        if (!isThatServer) await device.Server.Sql<int>("delete from record where class = '_Key' returning 1");

        var entering = device.Enter();
        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("message") && device.Screen.App.Scenes.All[^1].Root.Find<Widget>("message").Text.Contains("192.168.1.5。"));
        Assert.Equal((1, ""), ((await device.Server.Sql<int>("select count(*) from record where class = '_User'")).Single(), Own.ObjectId));
        foreach (string press in presses.Split(' '))
            if (press == "Escape")
            {
                await device.Until(() => device.Screen.App.Scenes.All[^1].Root.Find<Widget>("message").Text.Contains("不认识你的账号"));
                device.Press(Key.Escape);
                Assert.Equal((false, false), (device.IsShown("message"), device.Screen.App.IsClosing));
            }
            else
            {
                await device.Until(() => device.IsShown(press));
                device.Tap(press);
            }
        await device.Until(() => entering.IsCompleted);
        Assert.True(await entering);
        Assert.Equal(isHimself, Own.ObjectId == first);

        string chosen = Own.ObjectId;
        await device.SignIn.SignOut();
        Assert.True(await device.Enter());                                  // and is asked no more
        Assert.Equal(chosen, Own.ObjectId);
    });

    [Theory]
    [InlineData(true)]                                                      // its operator used "localhost" before
    [InlineData(false)]
    public void Players_who_played_alone_enter_another_server_without_a_question(bool isKnownThere) => TestDevice.Run(async device =>
    {
        await device.SignIn.WithDeviceAccount();
        string first = Own.ObjectId;
        await device.SignIn.SignOut();
        if (!isKnownThere) await device.Server.Sql<int>("delete from record where class = '_Key' returning 1");
        var own = Cloud.Connection;
        await using var connection = Cloud.Connection = new(new Uri($"http://{Dns.GetHostName()}:{device.Server.Address.Port}"));
        var entering = device.SignIn.WithDeviceAccount();
        await device.Until(() => entering.IsCompleted || device.SignIn.MoveQuestion != null);
        Assert.Null(device.SignIn.MoveQuestion);
        await entering;
        Assert.Equal(isKnownThere, Own.ObjectId == first);
        Cloud.Connection = own;
    });

    [Fact]
    public void Whom_his_server_has_forgotten_gets_no_other_account_unasked() => TestDevice.Run(async device =>
    {
        var own = Cloud.Connection;
        await using var connection = Cloud.Connection = new(device.Server.Address, new("http://cats.invalid:27015"));
        await device.SignIn.WithDeviceAccount();
        await device.SignIn.SignOut();
        await device.Server.Sql<int>("delete from record where class = '_Key' returning 1");
        var entering = device.SignIn.WithDeviceAccount();
        await device.Until(() => device.SignIn.MoveQuestion != null);
        await device.SignIn.SignOut();
        Assert.Equal(CloudError.NotSignedIn, (await Assert.ThrowsAsync<CloudException>(() => entering)).Code);
        Cloud.Connection = own;
    });

    [Fact]
    public void Each_account_sees_its_own_things_and_the_log_keeps_no_secret() => TestDevice.Run(async device =>
    {
        var said = new List<string>();
        void Hear(LogKind kind, string text) => said.Add(text);
        Log.LineLogged += Hear;
        Assert.True(await device.Enter());
        var secrets = new List<string> { Cloud.Connection.SignedIn!.Session };
        await Cloud.Connection.Request(new BuyInTestShop("Product2"));
        await TapCloud.Instance.CollectPaid();
        await device.GivePlayer((Account account) => account.coin = 70);
        await device.Server.Give(Own.ObjectId, (Experience level) => (level.xpLevel, level.xpValue) = (3, 50));
        Assert.True(await TapDataStorage.Instance.LoadAll());
        var (friend, _) = await device.Befriend();
        var talk = new ChatClient(friend);
        await talk.Open();
        await talk.Send(await talk.GetOrCreateConversation(Own.ObjectId), "only for you");
        string[] first = await See(device, friends: 1, lines: 1);
        Assert.Equal(("70", "3", "50/500", "1", "1"), (first[1], first[3], first[4], first[5], first[6]));

        await LoginManager.Instance!.SignOut();
        await LoginManager.Instance.ThirdPartyLogin("Somebody", "token-of-somebody", "Somebody", "", "qq");
        Assert.True(await LoginManager.PlayerLoaded);
        secrets.AddRange([Cloud.Connection.SignedIn!.Session, "token-of-somebody"]);
        Assert.Equal(["Somebody", "0", "0", "1", "0/100", "0", "0"], await See(device, friends: 0, lines: 0));

        await LoginManager.Instance.SignOut();
        await device.SignIn.WithDeviceAccount(isOwn: true);
        Assert.True(await LoginManager.Instance.LoadPlayer());
        Assert.Equal(first[..^1], (await See(device, friends: 1, lines: 0))[..^1]);           // lines that were read aren't kept
        Assert.NotEmpty(said);
        Assert.DoesNotContain(said, line => secrets.Exists(line.Contains));
    });

    /// <summary>What home and its panels show: name, coins, vouchers, level, experience, friends, private lines.</summary>
    static async Task<string[]> See(TestDevice device, int friends, int lines)
    {
        var home = new MainMenu();
        device.Show(home);
        string Text(string id) => home.Root.Find<Widget>(id).Text;
        await device.Until(() => Text("LevelNumText") != "" && Text("coinTxt") == Own.Coin.ToString());
        var chat = Panel.GetOrCreate<ChatView>(home);
        chat.Show("");
        int Count(string list) => chat.Widgets.Find<ScrollList>(list).Count;
        await device.Until(() => Count("friendContent") >= friends && Count("FriendChatScrollView") >= lines);
        device.Screen.Run(1, .1f);
        return [Text("NameText"), Text("coinTxt"), Text("voucherTxt"), Text("PlayerLvlText"), Text("LevelNumText"),
            $"{Count("friendContent")}", $"{Count("FriendChatScrollView")}"];
    }
}
