/*
 * Takes the login through editions that differ in region, store, publisher and version rules.
 * RunIn installs an edition for client and server, shows the login scene and hands control to the
 * test, which signs in as that edition demands; GoHome then covers the common way from the start
 * button to a loaded account. Because the edition, the player, the play-time kit and the
 * publisher's bridge are static, a test sets them before the step that reads them. Two tests work
 * without the login scene and check the connection and the sign-in service directly.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Login;

/// <summary>
/// Each edition leads from the logo to the home screen, with all the steps that its country and its store require.
/// </summary>
[Trait("Needs", "server")]
public sealed class EditionTests
{
    /// <summary>
    /// Static fields are initialized from top to bottom, so this one must stay above the editions
    /// that are derived from it.
    /// </summary>
    static readonly Edition shippedEdition = Cloud.Edition;
    static readonly Edition chineseEdition = shippedEdition with
    {
        UsePlatformSdk = true,
        HasStandIns = true,
        PrivacyPage = "https://cats.example/privacy",
        Oru = new("", 7, "0123456789abcdef0123456789abcdef")
    };
    static readonly Edition globalEdition = chineseEdition with { Region = "global" };
    /// <summary>
    /// The nested copy changes only HasRegions and keeps the other room settings of the global
    /// edition.
    /// </summary>
    static readonly Edition editionWithRegions =
        globalEdition with { Rooms = globalEdition.Rooms with { HasRegions = true } };

    static UserManager Player => UserManager.Instance;

    /// <summary>A play-time service whose decisions the test makes.</summary>
    sealed class TestPlayTimeKit : IPlayTimeKit
    {
        /// <summary>
        /// Null until the game calls Init, so tests wait for a sign of the service's start before
        /// they use it.
        /// </summary>
        public Action<int, string>? Decide;
        /// <summary>
        /// Keeps the calls in order. Startup adds the bare user ID and the other methods add a
        /// fixed word, so a test can recognize a sign-in by comparing an entry with the player's
        /// ID.
        /// </summary>
        public readonly List<string> Calls = [];
        /// <summary>
        /// Tests move this across the limit: with 7, the permission to play still ends in a dialog,
        /// and with 8 the player reaches the home screen.
        /// </summary>
        public int AgeRange { get; set; } = 18;
        public void Init(StorePlatformSettings store, Action<int, string> callback) => Decide = callback;
        public void Startup(string userId) => Calls.Add(userId);
        public void EnterGame() => Calls.Add("enter");
        public void LeaveGame() => Calls.Add("leave");
        public void Exit() => Calls.Add("exit");
    }

    /// <summary>
    /// The order matters: the edition is set before the server restarts with the same one, and the
    /// new LoginManager exists before the scene that uses it is shown.
    /// </summary>
    static void RunIn(Edition edition, Func<TestDevice, Task> play) => TestDevice.Run(async device =>
    {
        Cloud.Edition = edition;
        await device.Server.Restart(edition);
        LoginManager.Instance = new(device.SignIn, device.Screen.App.Preferences);
        // Without a platform SDK there is no login button to tap, so the sign-in starts here. It
        // isn't awaited, because the scene has to appear in the meantime.
        if (!edition.UsePlatformSdk) _ = LoginManager.Instance.Start();
        device.Show(new LoginScene());
        await play(device);
    });

    /// <summary>
    /// Expects a sign-in that is complete or under way, since the start button appears only after
    /// it. The home screen can open before the account has arrived, so the method also awaits
    /// PlayerLoaded before it checks the data.
    /// </summary>
    static async Task GoHome(TestDevice device)
    {
        await device.Until(() => device.IsShown("startButton"));
        device.Tap("startButton");
        await device.Until(() => device.Screen.App.Scenes.Find<MainMenu>() != null);
        Assert.True(await LoginManager.PlayerLoaded);
        Assert.NotEmpty(Player.userDataObjectId);
    }

    [Fact]
    public void Shipped_edition_needs_one_tap() => RunIn(shippedEdition, async device =>
    {
        await GoHome(device);
        Assert.Equal("cn", Player.FixedRegion);
    });

    [Fact]
    public void Edition_with_a_server_address_connects_to_that_server() => TestDevice.Run(async device =>
    {
        // The edition contains only host and port, and the connection has to build the complete
        // address from them.
        Cloud.Edition = shippedEdition with { Server = device.Server.Address.Authority };
        Cloud.Open(null, Task.CompletedTask);
        Assert.Equal([device.Server.Address], await Cloud.Connection.Servers);
    });

    [Fact]
    public void Edition_for_testers_asks_nothing_and_keeps_an_account_of_its_own() =>
        RunIn(chineseEdition with { IsTestUser = true }, async device =>
    {
        // Nothing is tapped before this, so a question for consent or for an account would stop
        // the test here.
        await GoHome(device);
        Assert.Equal((true, 100000), (Player.isTestUsers, Player.Coin));
        string testerId = Player.ObjectId;
        string hero = Player.herosPrice.Keys.First();
        // Removes a hero from the account, as if the hero were new in the shop.
        await device.GivePlayer<Account>(account => account.unlockHero.Remove(hero));
        // Loading the account again must unlock the hero that was just removed, because testers
        // own all heroes that have a price.
        Assert.True(await LoginManager.Instance!.TryAgain());
        Assert.True(Player.unlockHero[hero]);
        await device.SignIn.SignOut();
        Assert.False(await device.SignIn.Resume());                       // other builds don't use the testers' account
        Assert.True(await device.SignIn.Resume(isTestUser: true));
        Assert.Equal(testerId, Player.ObjectId);
    });

    [Fact]
    public void Chinese_edition_asks_for_consent_and_obeys_the_play_time_service()
    {
        // Both runs below share this kit, so its list of calls still holds the entries of the
        // first run when the second begins.
        var kit = new TestPlayTimeKit();
        PlayTime.Kit = kit;
        RunIn(chineseEdition, async device =>
        {
            await device.Until(() => device.IsShown("popUpPrivacy"));
            device.Tap("PrivacyCancel");
            device.Screen.Run(.1f, .05f);
            device.Press(Key.Escape);
            // Escape closes only the question that follows the refusal. It neither confirms the
            // question nor closes the game.
            Assert.False(device.IsShown("confirmLabel") || device.Screen.App.IsClosing);
            device.Tap("PrivacyCancel");
            device.Tap("confirmLabel");                                      // the button "let me think"
            Assert.True(device.IsShown("popUpPrivacy"));
            // No account may exist before the player has agreed.
            Assert.Equal("", Player.ObjectId);
            device.Tap("PrivacyConfirm");
            await device.Until(() => device.IsShown("tapLogin"));
            device.Tap("tapLogin");
            // The service receives the user ID as its first call, and only after that can it
            // decide.
            await device.Until(() => kit.Calls.Count > 0);
            Assert.Equal(Player.ObjectId, kit.Calls[0]);

            kit.Decide!(PlayTime.MayNotPlay, "");
            device.Screen.Run(.2f, .05f);
            // A refused player can neither start nor sign in again from this screen.
            Assert.Equal((false, false), (device.IsShown("startButton"), device.IsShown("tapLogin")));
            kit.AgeRange = 7;
            // The service permits play, but the age range of 7 is too low for this game, so the
            // player must choose another account or quit.
            kit.Decide(PlayTime.MayPlay, "");
            device.Screen.Run(.1f, .05f);
            device.Press(Key.Escape);
            Assert.True(device.IsShown("confirmLabel") && !device.Screen.App.IsClosing);
            device.Tap("confirmLabel");                                      // chooses another account
            await device.Until(() => device.IsShown("tapLogin"));
            kit.Decide(PlayTime.MayPlay, "");                                  // too late, nobody is signed in
            device.Tap("cancelLabel");
            await device.Until(() => device.Screen.App.IsClosing);
        });
        PlayTime.Kit = kit;
        kit.AgeRange = 8;
        RunIn(chineseEdition, async device =>
        {
            var trackedUserIds = new List<object>();
            // Records only the IDs that are reported with the user event, to check when the
            // analytics learn of a sign-in and a sign-out.
            Analytics.Track = (name, properties) =>
            {
                if (name == "#user") trackedUserIds.Add(properties["#user_id"]);
            };
            // Marks the consent as given, so that the login button appears without the privacy
            // question.
            device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
            await device.Until(() => device.IsShown("tapLogin"));
            device.Tap("tapLogin");
            // Compares the last call, because the first ones come from the previous run. The
            // length check keeps a player who isn't signed in yet from matching.
            await device.Until(() => Player.ObjectId.Length > 0 && kit.Calls[^1] == Player.ObjectId);
            kit.Decide!(PlayTime.MayPlay, "");
            await GoHome(device);
            Assert.Equal([Player.ObjectId], trackedUserIds);
            var loadedPlayer = LoginManager.PlayerLoaded;
            kit.Decide(PlayTime.MayPlay, "");                        // the service may repeat its decision later
            // A repeated permission must not load the account a second time, so the task has to be
            // the same object.
            Assert.Same(loadedPlayer, LoginManager.PlayerLoaded);
            var firstPage = await TapFriendsAPI.Instance.QueryFriendsListAsync("", 2);
            // Pages continue after the last name of the page before. With three friends and a page
            // size of 2, the page after "mittens" holds only "pepper".
            var secondPage = await TapFriendsAPI.Instance.QueryFriendsListAsync("mittens", 2);
            Assert.Equal(["biscuit", "mittens"], firstPage!.Select(static friend => friend.Name));
            Assert.Equal(["pepper"], secondPage!.Select(static friend => friend.Name));

            kit.Decide(PlayTime.SwitchAccount, "");
            await device.Until(() => device.IsShown("tapLogin"));
            Assert.Equal("", Player.ObjectId);
            // The time limit closes the game even though nobody is signed in any more.
            kit.Decide(PlayTime.TimeIsUp, "");
            await device.Until(() => device.Screen.App.IsClosing);
            Assert.Equal("", trackedUserIds[^1]);
        });
    }

    [Fact]
    public void Refused_sign_in_shows_the_reason() => RunIn(chineseEdition, async device =>
    {
        device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
        await device.Until(() => device.IsShown("tapLogin"));
        // Set only after the login button has appeared, so that the refusal meets the sign-in and
        // not the requests before it.
        device.Disruption = Disruption.Refuse("", CloudError.Outdated);
        device.Tap("tapLogin");
        var dialog = PopUpUI.GetOrCreate(device.Screen.App.Scenes.All[^1]);
        await device.Until(() => dialog.IsShown && dialog.Node.Find<Widget>("message").Text == ErrorTexts.Outdated);
    });

    [Fact]
    public void Nearest_region_is_used_until_the_player_chooses_one() => RunIn(editionWithRegions, async device =>
    {
        // The region is chosen without a tap, and before anybody has signed in.
        await device.Until(() => device.IsShown("googleLogin") && Player.FixedRegion == "asia");
        Assert.True(device.IsShown("tapLogin"));
        Assert.Equal((false, false), (device.IsShown("qqLogin"), device.IsShown("AgeIcon")));
        device.Tap("googleLogin");
        // Sixteen letters are typed, and the check below expects the first twelve.
        device.Type("nameInput", "ABCDEFGHIJKLMNOP");
        device.Tap("nameConfirm");
        await device.Until(() => device.IsShown("regionServer"));
        Assert.Equal("ABCDEFGHIJKL", Player.UserName);                          // the maximum width of a name
        device.Tap("regionServer");
        device.Tap("serverButton3");
        Assert.Equal("us", Player.FixedRegion);
        // The choice is also stored on the device. GoHome then shows that loading the account
        // doesn't replace it.
        Assert.Equal("us", device.Screen.App.Preferences.GetText("last-fixedRegion"));
        Assert.Equal("北美区", device.Screen.App.Stage.Root.Find<Widget>("regionText").Text);
        await GoHome(device);
        Assert.Equal("us", Player.FixedRegion);
    });

    [Fact]
    public void Region_cant_be_chosen_in_an_edition_without_regions() => RunIn(globalEdition, async device =>
    {
        await device.Until(() => device.IsShown("tapLogin"));
        device.Tap("tapLogin");
        await device.Until(() => device.IsShown("startButton"));
        Assert.False(device.IsShown("regionServer"));
        await GoHome(device);
    });

    [Fact]
    public void Region_must_be_chosen_if_none_responds() => RunIn(editionWithRegions, async device =>
    {
        // Waits until the first scene has found a region. A late result could otherwise fill in
        // the value that is cleared next.
        await device.Until(() => device.IsShown("tapLogin") && Player.FixedRegion != "");
        Player.FixedRegion = "";
        // The region is kept in memory and in the preferences, and both must be empty for the new
        // scene to search again.
        device.Screen.App.Preferences.Delete("last-fixedRegion");
        device.Disruption = Disruption.Lose(nameof(AskRegions), times: int.MaxValue);
        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("tapLogin"));
        device.Tap("tapLogin");
        await device.Until(() => device.IsShown("connectMask"));
        // Lets the search for a region give up. After 5.1 seconds of game time the masks must be
        // gone and the list of servers open.
        device.Screen.Run(5.1f, .1f);
        Assert.Equal((false, false), (device.IsShown("connectMask"), device.IsShown("fetchingServerMask")));
        Assert.True(device.IsShown("serverSelectView"));
        device.Tap("close");
        // Without a region, the start button must not lead to the home screen, even after the list
        // has been closed.
        device.Tap("startButton");
        device.Screen.Run(1, .1f);
        Assert.Null(device.Screen.App.Scenes.Find<MainMenu>());
        device.Tap("regionServer");
        device.Tap("serverButton2");
        await GoHome(device);
    });

    /// <summary>
    /// The first two cases have a version that is too old, without and with a page for updates;
    /// only without a page does the text tell the player whom to ask. In the third case, null
    /// stands for a version check that gets no response.
    /// </summary>
    [Theory]
    [InlineData("9.0", "", "请更新到最新版本\n新版本请向这个服务器的主人要")]
    [InlineData("9.0", "https://cats.example/new", "请更新到最新版本")]
    [InlineData(null, "", "请连接网络，如网络正常则该版本已停止测试")]
    public void Outdated_version_shows_why_it_cant_play_and_where_to_get_a_newer_one(string? minVersion, string page,
        string reason) =>
        RunIn(minVersion == null ? globalEdition
            : globalEdition with { LeastVersion = minVersion, UpdatePage = page }, async device =>
    {
        // Two responses are lost, because Escape repeats the check below and the message has to
        // appear again.
        if (minVersion == null) device.Disruption = Disruption.Lose(nameof(VerifyVersion), times: 2);
        string openedPage = "";
        device.Screen.App.OpenWebPage = address => openedPage = address;
        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("message"));
        Assert.Equal(reason, device.Screen.App.Stage.Root.Find<Widget>("message").Text);
        // The first set is the permitted one: an outdated client may send only requests that
        // belong to FirstRequests.
        Assert.Subset(FormatTests.FirstRequests, device.RequestNames.ToHashSet());
        Assert.False(device.IsShown("tapLogin"));
        device.Press(Key.Escape);                                            // checks again
        Assert.False(device.Screen.App.IsClosing);
        await device.Until(() => device.IsShown("message"));
        device.Tap("confirmLabel");
        // Confirming closes the game and opens the page for updates. Without such a page, the
        // recorded address stays as it was.
        Assert.Equal((true, page), (device.Screen.App.IsClosing, openedPage));
    });

    /// <summary>A server that has just started responds slowly, and the game doesn't wait for it.</summary>
    [Fact]
    public void Player_with_an_outdated_version_is_asked_to_update_even_if_the_server_responds_late() =>
        RunIn(shippedEdition with { LeastVersion = "9.0" }, async device =>
    {
        // Only the response is held back, so the start button has to appear before the result of
        // the check is known.
        var delay = device.Disruption = Disruption.DelayResponse(nameof(VerifyVersion));
        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("startButton"));
        Assert.False(device.IsShown("message"));
        await delay.End();
        // Compares only the beginning, because a hint on where to get the new version may follow.
        await device.Until(() => device.IsShown("message")
            && device.Screen.App.Stage.Root.Find<Widget>("message").Text.StartsWith(ErrorTexts.Outdated));
    });

    /// <summary>Names and IDs from a publisher may contain any characters.</summary>
    [Theory]
    [InlineData("vesk", "veskLogin", "InitSdkVesk LoginVesk")]
    [InlineData("oru", "talventLogin", "LoginOru")]
    public void Publisher_signs_its_players_in_and_out(string channel, string button, string expectedCalls) =>
        RunIn(chineseEdition with { Channel = channel }, async device =>
    {
        var calls = new List<string>();
        // Replaces the bridge to the publisher's SDK and records each call as one line: the
        // method, then its values, separated by spaces.
        Publisher.Bridge = (method, values) => calls.Add(string.Join(' ', [method, .. values]));
        device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
        await device.Until(() => device.IsShown(button));
        Assert.False(device.IsShown("tapLogin"));
        device.Tap(button);
        Assert.Equal(expectedCalls, string.Join(' ', calls));
        // Forgets the login calls, so that the calls counted after the sign-in are only those that
        // follow it.
        calls.Clear();

        string successMessage = channel == "vesk" ? "LoginVeskSuccess" : "LoginOruSuccess";
        // A message that isn't valid JSON must leave the player at the login button instead of
        // failing.
        await Publisher.HandleMessage(device.Screen.App, successMessage, "{ what?");
        Assert.True(device.IsShown(button));
        // The ID and the token contain characters that separate or escape values in a URL, such as
        // & and =. The sign-in succeeds only if they reach the server unchanged.
        await Publisher.HandleMessage(device.Screen.App, successMessage,
            """{ "userId": "a&mem_id=b#1", "token": "x+y &=%", "nickname": "橘子", "headPortraitUrl": "" }""");
        await GoHome(device);
        // The publisher sends no portrait, so the player must get one of the game's own avatars.
        Assert.Equal(("橘子", true), (Player.UserName, RandomAvatarData.IsKnown(Player.Avatar)));
        // The last value of each synchronization call is compared. One channel expects a call
        // ending in 1 and then one ending in 2, the other expects none.
        var syncCalls = calls.Where(call => call.StartsWith("SyncPlayerInfoOru")).Select(call => call.Split(' ')[^1]);
        Assert.Equal(channel == "oru" ? ["1", "2"] : [], syncCalls);

        calls.Clear();
        await Publisher.HandleMessage(device.Screen.App, channel == "vesk" ? "OnLogoutVesk" : "OnLogoutOru", "");
        await device.Until(() => device.IsShown(button));
        // The publisher has reported the logout itself, so the game must not ask it to log out
        // again.
        Assert.DoesNotContain(calls, call => call.StartsWith("Logout"));
    });

    [Fact]
    public void Publisher_account_that_isnt_confirmed_isnt_signed_in() =>
        RunIn(chineseEdition with { Channel = "oru" }, async device =>
    {
        device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
        await device.Until(() => device.IsShown("talventLogin"));
        // The server was started with the previous key. Changing only the client's edition makes
        // the two disagree, so the signature of the login is refused.
        Cloud.Edition = Cloud.Edition with { Oru = new("", 7, "another key") };
        await Publisher.HandleMessage(device.Screen.App, "LoginOruSuccess", """{ "userId": "a", "token": "b" }""");
        Assert.Equal("validate logon fail:sign", device.Screen.App.Stage.Root.Find<Widget>("message").Text);
        Assert.Equal("", Player.ObjectId);
    });

    [Fact]
    public void Store_tokens_of_one_account_arent_used_for_another() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        string firstAccountId = Player.ObjectId;
        // The tokens are stored together with the ID of the account they belong to, which decides
        // later whether they may be used.
        device.SignIn.SaveStoreTokens("token", "key", firstAccountId);
        Assert.Equal(("token", "key"), (Player.TapAuthAccessToken, Player.TapAuthMacKey));
        Assert.Equal(firstAccountId, Player.TapAuthOpenid);
        await device.SignIn.SignOut();
        await device.SignIn.SignInWithNewAccount();
        // Joining the three values checks in one step that each of them is empty for the second
        // account.
        Assert.Equal("", Player.TapAuthAccessToken + Player.TapAuthMacKey + Player.TapAuthOpenid);
        await device.SignIn.SignOut();
        // Signing in through another platform is a separate path, and it must not bring the first
        // account's token back either.
        await device.SignIn.SignInWithPlatform("qq", new() { ["openid"] = "Somebody" });
        Assert.Equal("", Player.TapAuthAccessToken);
    });
}
