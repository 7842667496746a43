/*
 * Checks the client's login against a test server: which links open, what the login scene's
 * buttons do, when the player is asked about a server that may not know the account, and whether
 * accounts stay apart. Apart from the link test, each body runs inside TestDevice.Play or
 * TestDevice.Run, which hands it the device. Tests and client share static state such as
 * Cloud.Connection and UserManager.Instance, so a test signs out before it changes accounts. A
 * sign-in that may wait for an answer is started without await, and awaited once the question is
 * settled or ruled out.
 */
using System.Net;
using Velmora.Client.Lobby;
using Velmora.Client.Social;
using Velmora.Client.Tests.Core;
using Velmora.Engine;

namespace Velmora.Client.Tests.Login;

[Trait("Needs", "server")]
public sealed class LoginSceneTests
{
    static UserManager Player => UserManager.Instance;

    /// <summary>Links to files and programs are ignored, because the operating system would run them.</summary>
    [Theory]
    [InlineData("https://cats.example/privacy?a=1", true)]
    [InlineData("http://cats.example", true)]
    [InlineData("file:///etc/passwd", false)]
    [InlineData("/usr/bin/true", false)]
    [InlineData("cats.example", false)]
    [InlineData("cats://run/1", false)]
    public void Links_open_only_web_pages(string address, bool isPage) =>
        Assert.Equal(isPage, App.ParseWebPage(address) != null);

    [Fact]
    public void Start_button_opens_the_home_screen_and_signed_out_players_stay_signed_out() =>
        TestDevice.Play(async device =>
    {
        // Play starts the body with a player who is already signed in, so the id can be read
        // without a call of Enter. The id and the 70 coins identify this account at the end.
        string firstAccountId = Player.ObjectId;
        await device.GivePlayer((Account account) => account.coin = 70);

        // The preference has to be stored before the scene is shown, because the volume is checked
        // right after Show, without a frame in between.
        device.Screen.App.Preferences.SetInt("last-soundToggleEnable", 0);
        device.Show(new LoginScene());
        Assert.Equal(0, device.Screen.App.Sound.Volume);
        await device.Until(() => device.IsShown("startButton"));
        device.Tap("AgeIcon");
        device.Screen.Run(.1f, .05f);
        Assert.True(device.IsShown("PopUpAge"));
        // Escape takes effect at once: the popup is checked without another run of the screen.
        device.Press(Key.Escape);
        Assert.False(device.IsShown("PopUpAge"));
        device.Tap("logoutButton");
        device.Tap("confirmLabel");
        await device.Until(() => device.IsShown("tapLogin"));
        Assert.Equal(("", false), (Player.ObjectId, device.IsShown("startButton")));

        device.Show(new LoginScene());                                    // as after another language was chosen
        await device.Until(() => device.IsShown("tapLogin"));
        // A new login scene must not sign the player in by itself after they have signed out.
        Assert.Equal("", Player.ObjectId);

        await LoginManager.Instance!.ThirdPartyLogin("Somebody", "", "Somebody", "", "qq");
        Assert.True(await LoginManager.PlayerLoaded);
        // Coins of 0 show that the 70 coins of the first account didn't leak into this one.
        Assert.Equal(("Somebody", 0), (Player.UserName, Player.Coin));
        await LoginManager.Instance.SignOut();

        device.Tap("tapLogin");
        await device.Until(() => device.IsShown("startButton"));
        Assert.True(await LoginManager.PlayerLoaded);
        // A tap on "tapLogin" leads back to the device's first account, not to "Somebody" and not
        // to a new one.
        Assert.Equal((firstAccountId, 70), (Player.ObjectId, Player.Coin));
        device.Tap("startButton");
        await device.Until(() => device.Screen.App.Scenes.Find<MainMenu>() != null);
    });

    /// <summary>
    /// "cancelLabel" in the first question keeps the old account, "confirmLabel" leads to a second
    /// question whose confirmation creates a new one. In the third case the first cancel only
    /// returns to the first question, and the last one answers it. If the server hasn't moved, the
    /// cancel is followed by the message that the account is unknown, and confirming that gives a
    /// new account.
    /// </summary>
    [Theory]
    [InlineData("cancelLabel", true, true)]
    [InlineData("confirmLabel confirmLabel", true, false)]
    [InlineData("confirmLabel cancelLabel cancelLabel", true, true)]           // the player has tapped the wrong button
    [InlineData("cancelLabel confirmLabel", false, false)]
    [InlineData("cancelLabel Escape confirmLabel", false, false)]    // a question that the player has closed comes back
    public void Player_with_an_account_on_another_server_is_asked_whether_that_server_has_moved(string presses,
        bool hasMoved, bool keepsAccount) =>
        TestDevice.Run(async device =>
    {
        Assert.True(await device.Enter());
        string firstAccountId = Player.ObjectId;
        await device.SignIn.SignOut();
        // The device remembers under this key where the account was used. An address other than
        // the test server's makes the client ask.
        device.Secrets["at-" + firstAccountId] = "192.168.1.5:27015";
        // Without its key the account is unknown to this server, as if it really were another one.
        // "returning 1" gives Sql<int> a number to read for each deleted row.
        if (!hasMoved) await device.Server.Sql<int>("delete from record where class = '_Key' returning 1");

        // This can't be awaited yet, because it only completes after the question has been
        // answered below.
        var entering = device.Enter();
        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("message")
            && device.Screen.App.Scenes.All[^1].Root.Find<Widget>("message").Text.Contains("192.168.1.5。"));
        int[] count = [.. await device.Server.Sql<int>("select count(*) from record where class = '_User'")];
        // While the question is open, there is still just the one old account, and nobody is
        // signed in.
        Assert.Equal((1, ""), (count.Single(), Player.ObjectId));
        foreach (string press in presses.Split(' '))
            if (press == "Escape")
            {
                var scene = device.Screen.App.Scenes.All[^1];
                // The buttons have the same ids in each question, so the text tells when the
                // second one has replaced the first. Escape must close that one, and must not
                // close the app.
                await device.Until(() => scene.Root.Find<Widget>("message").Text.Contains("不认识你的账号"));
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
        Assert.Equal(keepsAccount, Player.ObjectId == firstAccountId);

        string chosenAccountId = Player.ObjectId;
        await device.SignIn.SignOut();
        Assert.True(await device.Enter());                                  // the player isn't asked again
        Assert.Equal(chosenAccountId, Player.ObjectId);
    });

    [Theory]
    [InlineData(true)]                                    // the player operates this server and used "localhost" before
    [InlineData(false)]
    public void Players_who_played_alone_enter_another_server_without_a_question(bool hasAccountThere) =>
        TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithDeviceAccount();
        string firstAccountId = Player.ObjectId;
        await device.SignIn.SignOut();
        if (!hasAccountThere) await device.Server.Sql<int>("delete from record where class = '_Key' returning 1");
        var localConnection = Cloud.Connection;
        // This is the same server and port under the computer's host name, so the client sees an
        // address that differs from the one used before.
        var address = new Uri($"http://{Dns.GetHostName()}:{device.Server.Address.Port}");
        await using var connection = new Connection(address);
        Cloud.Connection = connection;
        var entering = device.SignIn.SignInWithDeviceAccount();
        // Waiting for either outcome lets an unwanted question fail the next assertion instead of
        // blocking the test.
        await device.Until(() => entering.IsCompleted || device.SignIn.ServerMovedQuestion != null);
        Assert.Null(device.SignIn.ServerMovedQuestion);
        await entering;
        Assert.Equal(hasAccountThere, Player.ObjectId == firstAccountId);
        // The connection is disposed when the body ends, so the shared field must point to the
        // earlier one before that.
        Cloud.Connection = localConnection;
    });

    [Fact]
    public void Player_unknown_to_their_own_server_is_asked_before_they_get_a_new_account() =>
        TestDevice.Run(async device =>
    {
        var originalConnection = Cloud.Connection;
        // Requests go to the first address, while the second is the name by which the client knows
        // the server. Names under ".invalid" never resolve, so nothing can depend on looking it
        // up.
        await using var connection = new Connection(device.Server.Address, new("http://cats.invalid:27015"));
        Cloud.Connection = connection;
        await device.SignIn.SignInWithDeviceAccount();
        await device.SignIn.SignOut();
        await device.Server.Sql<int>("delete from record where class = '_Key' returning 1");
        var entering = device.SignIn.SignInWithDeviceAccount();
        await device.Until(() => device.SignIn.ServerMovedQuestion != null);
        // Signing out while the question is open ends the waiting sign-in with NotSignedIn. Only
        // then can the task be awaited, as nobody answers the question.
        await device.SignIn.SignOut();
        var error = await Assert.ThrowsAsync<CloudException>(() => entering);
        Assert.Equal(CloudError.NotSignedIn, error.Code);
        Cloud.Connection = originalConnection;
    });

    [Fact]
    public void Each_account_sees_only_its_own_data_and_the_log_contains_no_secrets() => TestDevice.Run(async device =>
    {
        var logLines = new List<string>();
        // The handler is added before the first sign-in, so that the lines of that sign-in are
        // searched as well.
        Log.LineLogged += (_, text) => logLines.Add(text);
        Assert.True(await device.Enter());
        var secrets = new List<string> { Cloud.Connection.SignedIn!.Session };
        await Cloud.Connection.Request(new BuyInTestShop("Product2"));
        await TapCloud.Instance.CollectPaidProducts();
        await device.GivePlayer((Account account) => account.coin = 70);
        await device.Server.ChangeRow(Player.ObjectId,
            (Experience level) => (level.xpLevel, level.xpValue) = (3, 50));
        // ChangeRow has changed the level on the server only. LoadAll brings it to the client.
        Assert.True(await TapDataStorage.Instance.LoadAll());
        var (friend, _) = await device.AddFriend();
        var chat = new ChatClient(friend);
        await chat.Open();
        var conversation = await chat.GetOrCreateConversation(Player.ObjectId);
        await chat.Send(conversation, "only for you");
        string[] firstTexts = await ReadHomeAndChat(device, minFriendCount: 1, minMessageCount: 1);
        Assert.Equal("70", firstTexts[1]);
        // Index 2, the vouchers, is left out here. It is covered below by the comparison with the
        // texts after the return.
        Assert.Equal(["3", "50/500", "1", "1"], firstTexts[3..]);

        await LoginManager.Instance!.SignOut();
        await LoginManager.Instance.ThirdPartyLogin("Somebody", "token-of-somebody", "Somebody", "", "qq");
        Assert.True(await LoginManager.PlayerLoaded);
        // The session has to be read while the account is signed in, since signing out ends it.
        secrets.AddRange([Cloud.Connection.SignedIn!.Session, "token-of-somebody"]);
        string[] otherAccountTexts = await ReadHomeAndChat(device, minFriendCount: 0, minMessageCount: 0);
        Assert.Equal(["Somebody", "0", "0", "1", "0/100", "0", "0"], otherAccountTexts);

        await LoginManager.Instance.SignOut();
        await device.SignIn.SignInWithDeviceAccount(ignoresPlatforms: true);
        Assert.True(await LoginManager.Instance.LoadPlayer());
        // Chat messages that were read aren't loaded again.
        string[] textsAfterReturn = await ReadHomeAndChat(device, minFriendCount: 1, minMessageCount: 0);
        Assert.Equal(firstTexts[..^1], textsAfterReturn[..^1]);
        // An empty log would pass the search for secrets without proving anything.
        Assert.NotEmpty(logLines);
        Assert.DoesNotContain(logLines, line => secrets.Exists(line.Contains));
    });

    /// <summary>
    /// Returns what the home screen and the chat show: name, coins, vouchers, level, experience, number of friends,
    /// number of private messages.
    /// </summary>
    static async Task<string[]> ReadHomeAndChat(TestDevice device, int minFriendCount, int minMessageCount)
    {
        var home = new MainMenu();
        device.Show(home);
        string Text(string id) => home.Root.Find<Widget>(id).Text;
        // The coins are compared with Player, so that texts from before the rows arrived aren't
        // returned.
        await device.Until(() => Text("LevelNumText") != "" && Text("coinTxt") == Player.Coin.ToString());
        var chat = Panel.GetOrCreate<ChatView>(home);
        chat.Show("");
        int Count(string list) => chat.Widgets.Find<ScrollList>(list).Count;
        await device.Until(() => Count("friendContent") >= minFriendCount
            && Count("FriendChatScrollView") >= minMessageCount);
        // With a minimum of 0 the wait above can end at once. This extra run gives entries of
        // another account time to appear before they are counted.
        device.Screen.Run(1, .1f);
        return
        [
            Text("NameText"), Text("coinTxt"), Text("voucherTxt"), Text("PlayerLvlText"), Text("LevelNumText"),
            $"{Count("friendContent")}", $"{Count("FriendChatScrollView")}"
        ];
    }
}
