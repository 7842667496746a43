/*
 * Opens the home screen on a test device and checks what lies around it: names, friends, chat,
 * shop, settings, daily gift and starting without a server. Tests under TestDevice.Play use the
 * player's account from their first step; those under TestDevice.Run call Enter themselves, to
 * delay it or let it fail. Taps and keys go through the screen, while changes from outside come
 * through a second connection or directly from the server's data. Answers and animations take
 * time, so a test either waits with Until or runs the screen for a moment.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Settings;
using Velmora.Client.Social;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Lobby;

[Trait("Needs", "server")]
public sealed class HomeTests
{
    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// The limit is a width and not a count: 9 Chinese characters fit, but 12 capitals, or 17 small
    /// letters and one wide character. The emoji takes two UTF-16 units, which must stay together
    /// or go together. Spaces around the name are removed, and null gives an empty name.
    /// </summary>
    [Theory]
    [InlineData("一二三四五六七八九十", "一二三四五六七八九")]
    [InlineData("ABCDEFGHIJKLMN", "ABCDEFGHIJKL")]
    [InlineData("abcdefghijklmnopq喵喵", "abcdefghijklmnopq喵")]
    [InlineData("  Mimi ", "Mimi")]
    [InlineData("abcdefghijklmnopq😺😺", "abcdefghijklmnopq😺")]
    [InlineData(null, "")]
    public void Player_name_is_truncated_at_its_maximum_width_and_never_within_a_character(string? typedName,
        string truncatedName) =>
        Assert.Equal(truncatedName, PlayerName.Truncate(typedName));

    [Fact]
    public void Friend_request_is_repeated_after_a_rate_limit_and_tells_the_player_if_a_list_is_full() =>
        TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        var (connection, user) = await device.Server.Enter();
        int requestCount = 0;
        // The first two requests fail with a rate limit and the third with a full list. One call
        // of AddFriend must therefore send three requests, repeating by itself after the first
        // two. Then the disruption is used up and the second call gets through.
        device.Disruption = new(nameof(AskFriendship), times: 3)
        {
            BeforeRequest = _ =>
                throw new CloudException(++requestCount < 3 ? CloudError.RateLimited : CloudError.TooLarge, "no")
        };
        TapFriendsAPI.Instance.AddFriend(user.Id);
        await device.Until(() => device.HasShown(ErrorTexts.TooManyRequests));
        await device.Until(() => device.HasShown(ErrorTexts.LimitReached));
        TapFriendsAPI.Instance.AddFriend(user.Id);
        // Asks from the other side, where exactly one request must have arrived after all the
        // attempts.
        await device.Until(async () => (await connection.Request(new ListFriendRequests(0, 9))).Length == 1);
    });

    [Fact]
    public void Empty_seat_in_the_team_room_opens_the_friends_page_for_players_without_friends() =>
        TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        var scene = device.Screen.App.Scenes.All[^1];
        var room = Panel.GetOrCreate<RoomView>(scene);
        room.Open();
        await device.Until(() => room.IsOpen);
        device.Screen.Run(.5f, .05f);
        // Fetches the page without opening it, so that it is left to the tap to open it.
        var friends = Panel.GetOrCreate<Velmora.Client.Social.FriendsView>(scene);
        device.Screen.App.Stage.Tap(room.Widgets.Find("player2").Find("invite"));
        Assert.True(friends.IsOpen);
    });

    [Fact]
    public void Dot_for_the_daily_gift_disappears_when_the_gift_is_claimed() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        var dot = device.Screen.App.Scenes.All[^1].Root.Find("dailyGiftPackRedDots");
        await device.Until(() => dot.Visible);
        // Claims the gift in the data and not through its dialog, so the dot has to follow the
        // data.
        await TapDataStorage.Instance.Execute(new ClaimDailyCoins());
        await device.Until(() => !dot.Visible);
    });

    [Fact]
    public void Shop_opens_after_a_double_tap_while_the_account_is_being_loaded() => TestDevice.Run(async device =>
    {
        // Keeps the sign-in open until End is called below, so that the taps come before the
        // account.
        var delay = device.Disruption = Disruption.Delay("");
        var entering = device.Enter();
        var home = new MainMenu();
        device.Show(home);
        device.Screen.Run(.1f, .05f);
        // Texts and pictures of the account must be empty until it is known, rather than show
        // somebody's or none's values.
        Assert.Equal(("", ""), (home.Root.Find<Widget>("coinTxt").Text, home.Root.Find<Widget>("Avatar").Look));
        device.Tap("shopBtn");
        // The second tap must neither cancel the first nor close the shop again.
        device.Tap("shopBtn");
        await delay.End();
        Assert.True(await entering);
        await device.Until(() => Panel.FindOrNull(home, "shop") is { IsOpen: true });
    });

    [Fact]
    public void Settings_lead_to_the_languages_and_to_the_controls_and_back() => TestDevice.Play(async device =>
    {
        var home = new MainMenu();
        device.Show(home);
        device.Screen.Run(.5f, .05f);
        device.Tap("settings");
        device.Screen.Run(.5f, .05f);
        // Searches within the settings, as the tap is meant for their own entry.
        device.Screen.App.Stage.Tap(home.Root.GetComponent<SettingView>()!.Widgets.Find("language"));
        device.Screen.Run(.1f, .05f);
        Assert.True(home.Root.Find("LanguageView").IsShown);
        device.Screen.App.Stage.Tap(home.Root.Find("LanguageView").Find("close"));
        device.Tap("layoutBtn");
        device.Screen.Run(.1f, .05f);
        Assert.True(CustomLayout.isCustomLayout, "the layout editor hasn't opened");
        // The layout editor has replaced the menu and doesn't lie above it.
        Assert.DoesNotContain(home, device.Screen.App.Scenes.All);
        device.Press(Key.Escape);
        // Searches by type, because the menu that comes back needn't be the object in home.
        await device.Until(() => device.Screen.App.Scenes.All.Any(static scene => scene is MainMenu));
        Assert.False(CustomLayout.isCustomLayout);
    });

    [Fact]
    public void Match_search_without_enough_credit_shows_how_much_is_needed() => TestDevice.Play(async device =>
    {
        // Ten points below the 60 that the message names as the minimum.
        await device.GivePlayer((Credit credit) => credit.creditScore = 50);
        device.Show(new MainMenu());
        MenuManager.Instance!.PlayGame((int)Sim.MatchModeType.Matching);
        await device.Until(() => device.HasShown("信誉分小于60分，无法进行匹配"));
    });

    [Fact]
    public void Home_screen_follows_changes_of_credit_and_monthly_card() => TestDevice.Play(async device =>
    {
        // Date drops the time of day, so the number of days left doesn't depend on the hour at
        // which the test runs.
        await device.GivePlayer((MonthlyCard card) => card.endTime = DateTimeUtil.GetBeiJingTime().Date.AddDays(3));
        device.Show(new MainMenu());
        await WaitForTexts(days: "3", credit: "100");
        await device.GivePlayer((Credit credit) => credit.creditScore = 70);
        // Moves the clock a day ahead. The card then has 2 days left instead of 3, and the credit
        // is expected at 82, 12 points above the 70 just stored.
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{DateTime.UtcNow.AddDays(1):O}");
        await WaitForTexts(days: "2", credit: "82");

        // Both texts must be right at the same moment. They may contain other words around the
        // number.
        Task WaitForTexts(string days, string credit) =>
            device.Until(() => Text("monthlyCardRemainder").Contains(days) && Text("creditScoreTxt").Contains(credit));
        string Text(string id) => device.Screen.App.Scenes.All[^1].Root.Find<Widget>(id).Text;
    });

    [Theory]
    [InlineData(Sim.MatchModeType.Practice)]
    [InlineData(Sim.MatchModeType.NoviceGuidance)]
    public void Practice_and_tutorial_start_without_a_server(Sim.MatchModeType mode) => TestDevice.Run(async device =>
    {
        // Must come before Enter, which then fails and leaves the player without an account from
        // the server.
        device.IsOffline = true;
        Assert.False(await device.Enter());
        device.Show(new MainMenu());
        MenuManager.Instance!.PlayGame((int)mode);
        // The mode alone isn't enough: the match must also have given the local player a
        // character.
        await device.Until(() => MatchSimulation.ModeType == mode && !GameManager.GetLocalPlayer().IsNone);
    });

    [Fact]
    public void News_can_be_read_without_a_server() => TestDevice.Run(async device =>
    {
        device.IsOffline = true;
        Assert.False(await device.Enter());
        var home = new MainMenu();
        device.Show(home);
        // The question about the failed sign-in lies above the menu and must be answered before
        // its buttons can be tapped.
        await device.Until(() => PopUpUI.GetOrCreate(home).IsShown);
        device.Screen.App.Stage.Tap(PopUpUI.GetOrCreate(home).Node.Find("confirmLabel"));
        device.Tap("moreBtn");
        device.Tap("news");
        Assert.True(device.IsShown("notice"));
    });

    [Fact]
    public void Team_chat_keeps_a_rejected_message_in_the_field_and_has_room_for_long_ones() => TestDevice.Play(
        async device =>
    {
        device.Show(new MainMenu());
        MenuManager.Instance!.PlayGame((int)Sim.MatchModeType.Matching);
        await device.Until(() => device.IsShown("chatInputField"));
        device.Type("chatInputField", "Bitch");
        var field = (TextField)device.Screen.App.Stage.Focus!;
        device.Press(Key.Enter);
        // The refused word is still in the field for the player to correct, and no line has been
        // added to the chat.
        Assert.Equal(("Bitch", 0), (field.Text, MenuManager.Instance.RoomTalk.Count));
        // The long message stands between two short ones, so the last one would be covered if its
        // neighbour were given the height of a single line.
        foreach (string message in (string[])["Miau", new('喵', 150), "Miau"])
        {
            device.Type("chatInputField", message);
            device.Press(Key.Enter);
        }
        Assert.Equal(("", 3), (field.Text, MenuManager.Instance.RoomTalk.Count));
        device.Screen.Run(.1f, .05f);
        // There may be more than one node with this name, so the one that is shown is taken.
        var chat = device.Screen.App.Scenes.All[^1].Root.FindAll<Node>("chatItemParent").First(static n => n.IsShown);
        var lines = chat.Children[0].Children[0].Children.Cast<Widget>().ToArray();
        // Compares each line with the one before: its top must not lie above the bottom of its
        // predecessor. Y grows downwards.
        for (int i = 1; i < lines.Length; i++)
            Assert.True(lines[i].TextBounds.Y >= lines[i - 1].TextBounds.Bottom, "a long message covers its neighbour");
    });

    [Fact]
    public void Home_screens_are_garbage_collected_after_they_were_closed() => TestDevice.Play(async device =>
    {
        var homeScreens = new List<WeakReference>();
        for (int i = 0; i < 5; i++)
        {
            Visit(device, homeScreens);
            // A request that still waits for its answer could hold on to the screen that sent it.
            await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        }
        await device.Until(() =>
        {
            // Collects again at each attempt, since a screen may be released only after an earlier
            // collection.
            GC.Collect();
            return homeScreens.Count(home => home.IsAlive) <= 1;            // the last home screen is open
        });
    });

    /// <summary>
    /// A method of its own, so that its local variable doesn't keep the menu alive in the test's
    /// async state. Only the weak reference gets out.
    /// </summary>
    static void Visit(TestDevice device, List<WeakReference> homeScreens)
    {
        var home = new MainMenu();
        homeScreens.Add(new(home));
        device.Show(home);
        device.Tap("play");
        device.Screen.Run(.3f, .05f);
        // Fails here if the tap hasn't opened the modes, so the panel is really part of what must
        // be collected.
        Panel.FindOrNull(home, "modes")!.Close();
        device.Screen.Run(.3f, .05f);
    }

    [Fact]
    public void Invitations_must_be_valid_and_ended_friendships_disappear_on_both_sides() =>
        TestDevice.Play(async device =>
    {
        var (friend, user) = await device.AddFriend();
        // The player comes from the tutorial match.
        Player.isCompletedNoviceGuidanceGame = true;
        Player.isCompletedNoviceGuidance = false;
        device.Show(new MainMenu());
        await device.Until(() => device.Screen.App.Stage.Root.FindOrNull("chatBtn") != null
            && LoginManager.PlayerLoaded.IsCompleted);
        // In turn: nothing, no host, no seat, a seat out of range, a seat that isn't a number, an
        // unknown host, and no kind of invitation. The valid form follows below with seat 0.
        string[] invalidInvitations =
        [
            "", "room", $"room/{Player.ObjectId}", $"room/{Player.ObjectId}/99",
            $"room/{Player.ObjectId}/x", "room/somebody/0", $"/{Player.ObjectId}/0"
        ];
        foreach (string invitation in invalidInvitations) await SendPresence("inviteable", invitation);
        // Sent after the invalid invitations. When its message shows, they have had their turn,
        // and the next check can tell that none of them was displayed.
        await SendPresence("declined", Player.ObjectId);
        await device.Until(() => device.HasShown("现在来不了"));
        Assert.Null(device.Screen.App.Stage.Root.FindOrNull("invitation"));
        await SendPresence("inviteable", $"room/{Player.ObjectId}/0");
        await device.Until(() => device.IsShown("invitation"));
        device.Screen.App.Stage.Tap(device.Screen.App.Stage.Root.Find("invitation").Find("cancelLabel"));
        // The refusal is seen from the friend's side: the presence of the player now names the
        // friend under the key declined.
        await Wait.Until(async () =>
        {
            var player = (await friend.Request(new ListFriends(0, 1))).Single();
            return player.RichPresence?.GetValueOrDefault("declined") == user.Id;
        });

        // The page is open while the friendship ends, so it has to cope with the disappearing
        // entry.
        Panel.GetOrCreate(device.Screen.App.Scenes.All[0], "friends")!.Open();
        await SendPresence("delete", Player.ObjectId);
        await device.Until(() => Player.friendInfos.Count == 0);
        var (stranger, _) = await device.Server.Enter();
        await stranger.Request(new AskFriendship(Id: Player.ObjectId));
        await device.Until(() => device.IsShown("friendsRequestRedDot"));
        // The friend's own list must be empty too, not just the player's.
        Assert.Empty(await friend.Request(new ListFriends(0, 100)));

        // opType names the second key, which holds the value. An invitation is thus sent as opType
        // = inviteable and inviteable = room/id/0.
        Task SendPresence(string key, string value) =>
            friend.Request(new SetPresence(true, new() { ["opType"] = key, [key] = value }));
    });

    [Fact]
    public void Friend_request_that_came_while_the_client_was_offline_shows_the_red_dot() =>
        TestDevice.Play(async device =>
    {
        bool hasRequested = false;
        // Set before the menu is shown, so the first answer can't be missed. Once true, the flag
        // stays true.
        device.ResponseArrived = request => hasRequested |= request.Name == nameof(ListFriendRequests);
        var home = new MainMenu();
        device.Show(home);
        var dot = home.Root.Find("friendsBtn").Find("redDot");
        // The first list must be here before the stranger asks. Otherwise it could already contain
        // the request, and the dot would appear without a reconnection.
        await device.Until(() => hasRequested);
        Cloud.Connection.Unsubscribe<FriendNotification>();                       // notifications don't arrive any more
        var (stranger, _) = await device.Server.Enter();
        await stranger.Request(new AskFriendship(Id: Player.ObjectId));
        Assert.False(dot.Visible);
        // The restart breaks the connection. As notifications are switched off, only a new look at
        // the list after reconnecting can light the dot.
        await device.Server.Restart();
        await device.Until(() => dot.Visible);
    });

    [Fact]
    public void Renaming_is_free_once_then_costs_99_vouchers_and_others_find_the_new_name() =>
        TestDevice.Play(async device =>
    {
        // Provides the vouchers for the paid renames. The balance is read after collecting, so the
        // test needs no fixed amount.
        await Cloud.Connection.Request(new BuyInTestShop("Product2"));
        await TapCloud.Instance.CollectPaidProducts();
        int vouchers = Player.Voucher;
        var home = new MainMenu();
        device.Show(home);
        string oldName = Player.UserName;
        device.Tap("toggleRank");
        var rankedFriends = home.Root.Find<ScrollList>("friendStateContent");
        await device.Until(() => rankedFriends.Count == 1);
        var (_, other) = await device.Server.Enter();
        // Gives the other account a name that the player then tries to take.
        await device.Server.InsertRow(Account.Class, other.Id, new { userName = "Taken", userId = other.Id });
        // Refused are an empty name, one that is too wide, a rude word, a wide space, an invisible
        // space and a name in use.
        foreach (string invalidName in (string[])["", "😺😺😺😺😺😺😺😺😺😺😺😺", "Bitch", "毛\u3000线", "毛\u200B线",
            "Taken"])
        {
            await Rename(invalidName);
            Assert.Equal(oldName, Player.UserName);
            Assert.True(NewNameView.GetOrCreate(home).IsShown);
            // The field keeps the focus, so the player can correct the name at once.
            Assert.True(device.Screen.App.Keys.IsTyping);
            device.Tap("nameCancel");
        }
        // The same count of 1 is free at first and costs 99 the next time, so it works as a total
        // that includes earlier renames: 0 of 1 used, then 1 of 1, then 2 of 3.
        foreach (var (name, price, freeRenames) in
            ((string, int, int)[])[("毛线球", 0, 1), ("Don Miau", 99, 1), ("Tom", 0, 3)])
        {
            await device.Server.ChangeRow(Player.ObjectId,
                (Account account) => account.freeChangeNameCount = freeRenames);
            await Rename(name);
            device.Tap("confirmLabel");
            await device.Until(() => home.Root.Find<Widget>("NameText").Text == name);
            // The balance is read from the storage, so the pending writes must be through before.
            await TapDataStorage.Instance.WaitForWrites();
            vouchers -= price;
            Assert.Equal(vouchers, await TapDataStorage.Instance.GetVoucher());
            FriendRecord[] foundPlayers = [];
            // The search may find the new name a little later than the rename itself, so it is
            // repeated until it has a result.
            await Wait.Until(async () =>
            {
                foundPlayers = (await TapFriendsAPI.Instance.SearchUserByName(name))!;
                return foundPlayers.Length > 0;
            });
            Assert.Equal(Player.ObjectId, Assert.Single(foundPlayers).User.Id);
            device.Screen.Run(.1f, .05f);
        }
        device.Screen.App.Stage.Tap(rankedFriends.Children[0]);
        var card = Panel.GetOrCreate<PlayerDetails>(home).Widgets;
        // The ranking was opened under the old name, but the card must show the latest of the
        // three.
        await device.Until(() => card.Find<Widget>("cardNameTxt").Text == "Tom");
        // Open panels would cover the button that the next rename taps.
        Panel.CloseAll(home);

        // The client exits as soon as the player has paid. The player must get the new name nevertheless.
        device.CrashAt(nameof(Rules.Rename));
        await Rename("Pinky");
        device.Tap("confirmLabel");
        await device.Until(() => device.IsOffline);
        device.RestoreConnection();
        Account? account = null;
        // The server may still be working on the request.
        await Wait.Until(async () =>
        {
            account = (await TapDataStorage.Instance.GetUserData())?.As<Account>();
            return account?.userName == "Pinky";
        });
        // Three renames have used up the count of 3, so this one costs 99. The price must have
        // been taken exactly once, although the client never saw the answer.
        Assert.Equal(vouchers - 99, account!.voucher);

        // Stops short of the payment: after a valid name the caller still has to tap confirmLabel.
        async Task Rename(string name)
        {
            device.Tap("ChangeNameButton");
            device.Type("nameInput", name);
            device.Tap("nameConfirm");
            device.Tap("nameConfirm");                 // an impatient second tap
            // Ends in either case: a valid name leads to the confirmation, a refused one makes the
            // button active again.
            await device.Until(() => device.IsShown("confirmLabel") || home.Root.Find("nameConfirm").IsActive);
            device.Screen.Run(.5f, .05f);
        }
    });
}
