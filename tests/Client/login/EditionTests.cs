using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Login;

/// <summary>Every edition leads from its logo home, past all that its country and its seller want.</summary>
[Trait("Needs", "server")]
public sealed class EditionTests
{
    static readonly Edition shipped = Cloud.Edition,
        domestic = shipped with { UsePlatformSdk = true, HasStandIns = true, PrivacyPage = "https://cats.example/privacy",
            Oru = new("", 7, "0123456789abcdef0123456789abcdef") },
        global = domestic with { Region = "global" }, parted = global with { Rooms = global.Rooms with { HasRegions = true } };

    static UserManager Own => UserManager.Instance;

    /// <summary>Says what it is told to, when it is told to.</summary>
    sealed class ToldKit : IPlayTimeKit
    {
        public Action<int, string>? Hear;
        public readonly List<string> Calls = [];
        public int AgeRange { get; set; } = 18;
        public void Init(StoreTerms store, Action<int, string> hear) => Hear = hear;
        public void Startup(string userId) => Calls.Add(userId);
        public void EnterGame() => Calls.Add("enter");
        public void LeaveGame() => Calls.Add("leave");
        public void Exit() => Calls.Add("exit");
    }

    static void In(Edition edition, Func<Device, Task> play) => Device.Run(async device =>
    {
        Cloud.Edition = edition;
        await device.Server.Restart(edition);
        LoginManager.Instance = new(device.SignIn, device.Screen.App.Preferences);
        if (!edition.UsePlatformSdk) _ = LoginManager.Instance.Start();
        device.Show(new LoginScene());
        await play(device);
    });

    static async Task GoHome(Device device)
    {
        await device.Until(() => device.IsShown("startButton"));
        device.Tap("startButton");
        await device.Until(() => device.Screen.App.Scenes.Find<MainMenu>() != null);
        Assert.True(await LoginManager.Record);
        Assert.NotEmpty(Own.userDataObjectId);
    }

    [Fact]
    public void The_shipped_one_needs_one_press() => In(shipped, async device =>
    {
        await GoHome(device);
        Assert.Equal("cn", Own.FixedRegion);
    });

    [Fact]
    public void Whose_friend_has_written_his_server_down_only_opens_the_game() => Device.Run(async device =>
    {
        Cloud.Edition = shipped with { Server = device.Server.Address.Authority };
        Cloud.Open(null, Task.CompletedTask);
        Assert.Equal([device.Server.Address], await Cloud.Connection.Servers);
    });

    [Fact]
    public void Testers_are_asked_nothing_and_keep_an_account_of_their_own() => In(domestic with { IsTestUser = true }, async device =>
    {
        await GoHome(device);
        Assert.Equal((true, 100000), (Own.isTestUsers, Own.Coin));
        string tester = Own.ObjectId, cat = Own.herosPrice.Keys.First();
        await device.Have<Account>(account => account.unlockHero.Remove(cat));       // it is sold since he was here
        Assert.True(await LoginManager.Instance!.Again());
        Assert.True(Own.unlockHero[cat]);
        await device.SignIn.Out();
        Assert.False(await device.SignIn.Resume());                          // another build leaves it alone
        Assert.True(await device.SignIn.Resume(isTestUser: true));
        Assert.Equal(tester, Own.ObjectId);
    });

    [Fact]
    public void In_China_one_consents_first_and_is_in_when_the_kit_says_so()
    {
        var kit = new ToldKit();
        PlayTime.Kit = kit;
        In(domestic, async device =>
        {
            await device.Until(() => device.IsShown("popUpPrivacy"));
            device.Tap("PrivacyCancel");
            device.Tap("confirmLabel");                                      // "let me think"
            Assert.True(device.IsShown("popUpPrivacy"));
            Assert.Equal("", Own.ObjectId);
            device.Tap("PrivacyConfirm");
            await device.Until(() => device.IsShown("tapLogin"));
            device.Tap("tapLogin");
            await device.Until(() => kit.Calls.Count > 0);
            Assert.Equal(Own.ObjectId, kit.Calls[0]);

            kit.Hear!(PlayTime.MayNotPlay, "");
            device.Screen.Run(.2f, .05f);
            Assert.Equal((false, false), (device.IsShown("startButton"), device.IsShown("tapLogin")));
            kit.AgeRange = 7;
            kit.Hear(PlayTime.MayPlay, "");
            device.Tap("confirmLabel");                                      // another account, then
            await device.Until(() => device.IsShown("tapLogin"));
            kit.Hear(PlayTime.MayPlay, "");                                  // too late: nobody is there
            device.Tap("cancelLabel");
            await device.Until(() => device.Screen.App.IsClosing);
        });
        PlayTime.Kit = kit;
        kit.AgeRange = 8;
        In(domestic, async device =>
        {
            var about = new List<object>();
            Analytics.Track = (name, properties) => about.AddRange(name == "#user" ? [properties["#user_id"]] : []);
            device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
            await device.Until(() => device.IsShown("tapLogin"));
            device.Tap("tapLogin");
            await device.Until(() => Own.ObjectId.Length > 0 && kit.Calls[^1] == Own.ObjectId);
            kit.Hear!(PlayTime.MayPlay, "");
            await GoHome(device);
            Assert.Equal([Own.ObjectId], about);
            var record = LoginManager.Record;
            kit.Hear(PlayTime.MayPlay, "");                                  // it says so again while he plays
            Assert.Same(record, LoginManager.Record);
            Assert.Equal(["biscuit", "mittens"], (await TapFriendsAPI.Instance.QueryFriendsListAsync("", 2))!.Select(static friend => friend.Name));
            Assert.Equal("pepper", Assert.Single((await TapFriendsAPI.Instance.QueryFriendsListAsync("mittens", 2))!).Name);

            kit.Hear(PlayTime.Switches, "");
            await device.Until(() => device.IsShown("tapLogin"));
            Assert.Equal("", Own.ObjectId);
            kit.Hear(PlayTime.TimeIsUp, "");
            await device.Until(() => device.Screen.App.IsClosing);
            Assert.Equal("", about[^1]);
        });
    }

    [Fact]
    public void Whose_sign_in_is_refused_reads_why() => In(domestic, async device =>
    {
        device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
        await device.Until(() => device.IsShown("tapLogin"));
        device.Delay = static _ => throw new CloudException(Refused.Outdated, "no");
        device.Tap("tapLogin");
        var said = PopUpUI.Of(device.Screen.App.Scenes.All[^1]);
        await device.Until(() => said.IsShown && said.Node.Find<Widget>("message").Text == Reason.Outdated);
    });

    [Fact]
    public void Elsewhere_the_nearest_region_is_taken_until_the_player_chooses() => In(parted, async device =>
    {
        await device.Until(() => device.IsShown("googleLogin") && Own.FixedRegion == "asia");
        Assert.Equal((true, false, false), (device.IsShown("tapLogin"), device.IsShown("qqLogin"), device.IsShown("AgeIcon")));
        device.Tap("googleLogin");
        device.Type("nameInput", "ABCDEFGHIJKLMNOP");
        device.Tap("nameConfirm");
        await device.Until(() => device.IsShown("regionServer"));
        Assert.Equal("ABCDEFGHIJKL", Own.UserName);                          // a name of ours has room for so many
        device.Tap("regionServer");
        device.Tap("serverButton3");
        Assert.Equal(("us", "us", "北美区"),
            (Own.FixedRegion, device.Screen.App.Preferences.GetText("last-fixedRegion"), device.Screen.App.Stage.Root.Find<Widget>("regionText").Text));
        await GoHome(device);
        Assert.Equal("us", Own.FixedRegion);
    });

    [Fact]
    public void Where_all_play_at_the_same_servers_nobody_chooses_a_region() => In(global, async device =>
    {
        await device.Until(() => device.IsShown("tapLogin"));
        device.Tap("tapLogin");
        await device.Until(() => device.IsShown("startButton"));
        Assert.False(device.IsShown("regionServer"));
        await GoHome(device);
    });

    [Fact]
    public void Where_no_region_answers_the_player_picks_one() => In(parted, async device =>
    {
        await device.Until(() => device.IsShown("tapLogin") && Own.FixedRegion != "");
        Own.FixedRegion = "";
        device.Screen.App.Preferences.Delete("last-fixedRegion");
        device.IsDeafTo = "AskRegions";
        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("tapLogin"));
        device.Tap("tapLogin");
        await device.Until(() => device.IsShown("connectMask"));
        device.Screen.Run(5.1f, .1f);
        Assert.Equal((false, false, true), (device.IsShown("connectMask"), device.IsShown("fetchingServerMask"), device.IsShown("serverSelectView")));
        device.Tap("close");
        device.Tap("startButton");
        device.Screen.Run(1, .1f);
        Assert.Null(device.Screen.App.Scenes.Find<MainMenu>());
        device.Tap("regionServer");
        device.Tap("serverButton2");
        await GoHome(device);
    });

    [Theory]
    [InlineData("9.0", "", "请更新到最新版本\n新版本请向这个服务器的主人要")]
    [InlineData("9.0", "https://cats.example/new", "请更新到最新版本")]
    [InlineData(null, "", "请连接网络，如网络正常则该版本已停止测试")]
    public void A_version_that_may_not_play_any_more_says_why_and_where_there_is_a_newer_one(string? least, string page, string why) =>
        In(least == null ? global : global with { LeastVersion = least, UpdatePage = page }, async device =>
    {
        if (least == null) device.IsDeafTo = nameof(VerifyVersion);
        string opened = "";
        device.Screen.App.Browse = address => opened = address;
        device.Show(new LoginScene());
        await device.Until(() => device.IsShown("message"));
        Assert.Equal(why, device.Screen.App.Stage.Root.Find<Widget>("message").Text);
        Assert.False(device.IsShown("tapLogin"));
        device.Tap("confirmLabel");
        Assert.Equal((true, page), (device.Screen.App.IsClosing, opened));
    });

    /// <summary>What players are called elsewhere may hold anything.</summary>
    [Theory]
    [InlineData("vesk", "veskLogin", "InitSdkVesk LoginVesk")]
    [InlineData("oru", "talventLogin", "LoginOru")]
    public void A_publisher_brings_his_players_and_takes_them_away(string channel, string button, string calls) =>
        In(domestic with { Channel = channel }, async device =>
    {
        var called = new List<string>();
        Publisher.Bridge = (method, values) => called.Add(string.Join(' ', [method, .. values]));
        device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
        await device.Until(() => device.IsShown(button));
        Assert.False(device.IsShown("tapLogin"));
        device.Tap(button);
        Assert.Equal(calls, string.Join(' ', called));
        called.Clear();

        string success = channel == "vesk" ? "LoginVeskSuccess" : "LoginOruSuccess";
        await Publisher.Hear(device.Screen.App, success, "{ what?");
        Assert.True(device.IsShown(button));
        await Publisher.Hear(device.Screen.App, success, """{ "userId": "a&mem_id=b#1", "token": "x+y &=%", "nickname": "橘子", "headPortraitUrl": "" }""");
        await GoHome(device);
        Assert.Equal(("橘子", true), (Own.UserName, RandomAvatarData.IsKnown(Own.Avatar)));
        Assert.Equal(channel == "oru" ? ["1", "2"] : [], called.Where(call => call.StartsWith("SyncPlayerInfoOru")).Select(call => call.Split(' ')[^1]));

        called.Clear();
        await Publisher.Hear(device.Screen.App, channel == "vesk" ? "OnLogoutVesk" : "OnLogoutOru", "");
        await device.Until(() => device.IsShown(button));
        Assert.DoesNotContain(called, call => call.StartsWith("Logout"));
    });

    [Fact]
    public void A_user_whom_the_publisher_does_not_know_stays_outside() => In(domestic with { Channel = "oru" }, async device =>
    {
        device.Screen.App.Preferences.SetInt("last-agreedPrivatePolicy", 1);
        await device.Until(() => device.IsShown("talventLogin"));
        Cloud.Edition = Cloud.Edition with { Oru = new("", 7, "another key") };
        await Publisher.Hear(device.Screen.App, "LoginOruSuccess", """{ "userId": "a", "token": "b" }""");
        Assert.Equal("validate logon fail:sign", device.Screen.App.Stage.Root.Find<Widget>("message").Text);
        Assert.Equal("", Own.ObjectId);
    });

    [Fact]
    public void What_the_store_gave_for_one_account_no_other_gets() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        string first = Own.ObjectId;
        device.SignIn.Keep("token", "key", first);
        Assert.Equal(("token", "key", first), (Own.TapAuthAccessToken, Own.TapAuthMacKey, Own.TapAuthOpenid));
        await device.SignIn.Out();
        await device.SignIn.Anew();
        Assert.Equal("", Own.TapAuthAccessToken + Own.TapAuthMacKey + Own.TapAuthOpenid);
        await device.SignIn.Out();
        await device.SignIn.With("qq", new() { ["openid"] = "Somebody" });
        Assert.Equal("", Own.TapAuthAccessToken);
    });
}
