/*
 * Drives the shop against a test server and compares the balances and unlocked items in
 * UserManager with the prices on offer. The tests run inside PaymentTester.Run, whose tester
 * supplies a Device that gives the player money, taps widgets and can disturb requests. Some tests
 * walk through the screens from the main menu, others call PurchaseDialog directly with an offer
 * from ShopCatalogue. Money is granted first, then the purchase starts, and Device.Until or an
 * await must see its end before a balance is compared, because purchases complete asynchronously.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;
using Velmora.Client.Social;

namespace Velmora.Client.Tests.Shop;

[Trait("Needs", "server")]
public sealed class ShopTests
{
    /// <summary>
    /// Read at each use instead of being kept in a variable, so that checks after a restart see the
    /// current instance.
    /// </summary>
    static UserManager Player => UserManager.Instance;

    static Sim.HeroInfo Hero => GameData.Heroes.First(static hero => hero.HeroName == "小胖");

    static int Price => Hero.Price!.Coins;

    /// <summary>
    /// One session covers the gift and three tabs, so each expected balance builds on the one
    /// before. The amounts must be the same on a good and on a bad network.
    /// </summary>
    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Shop_charges_exactly_the_prices_on_its_buttons(bool isNetworkBad) =>
        PaymentTester.Run(IapMode.tap, SimulatorBehaviour.Prompt, async tester =>
    {
        var device = tester.Device;
        await device.GivePlayer((Account account) => account.coin = 10000);
        device.Show(new MainMenu());
        device.Tap("shopBtn");

        await TapCard("每日礼包");
        await device.Until(() => device.HasShown("获得"));
        int coins = Player.Coin;
        // The gift adds either 666 coins or 10 to 159, so 10000 becomes 10666 or 10010 to 10159.
        // The actual balance is kept in coins, and the later sums start from it.
        Assert.True(coins == 10666 || coins is >= 10010 and < 10160);
        // The gift has been claimed by now, so this tap must add nothing. The exact balance after
        // the hero purchase would reveal a second gift.
        await TapCard("每日礼包");

        OpenTab("toggle1");
        await TapCard("小胖");
        device.Tap("coinBtn");
        device.Tap("coinBtn");                              // an impatient player taps twice
        await device.Until(() => Player.unlockHero.GetValueOrDefault("小胖"));
        await ClosePresentation("小胖");
        // One price is gone, not two, although coinBtn was tapped twice.
        Assert.Equal(coins - Price, Player.Coin);

        OpenTab("toggle2");
        await TapCard("小胖\n天师钟馗");
        // The player has no vouchers yet, so this tap leads to moneyBtn instead of unlocking the
        // skin.
        device.Tap("voucherBtn");
        await device.Until(() => device.IsShown("moneyBtn"));
        device.Tap("moneyBtn");                             // 800 vouchers with a bonus of 45
        await device.Until(() => Player.unlockSkin.GetValueOrDefault("小胖_1"));
        await ClosePresentation("天师钟馗");
        // The payment brings 800 + 45 = 845 vouchers, and the skin is paid from them without
        // another tap on voucherBtn.
        int vouchers = 845 - Hero.Skins[0].Vouchers;
        Assert.Equal(vouchers, Player.Voucher);

        OpenTab("toggle3");
        await TapCard("比心");
        device.Tap("voucherBtn");
        await device.Until(() => Player.unlockEmoticon.Count == 1);
        var emoticonIds = QuickChatSet.Emoticons.Read(device.Screen.App.Preferences);
        // A bought emoticon also goes into the quick chat set in the preferences, without any
        // further step by the player.
        Assert.Equal(Player.unlockEmoticon.Keys, emoticonIds.Select(id => EmoticonList.GetEmoticonInfo(id)!.Key));

        await tester.Restart();
        // The emoticon cost 80 vouchers. Balances and unlocked items must be the same after a
        // restart as before it.
        Assert.Equal((coins - Price, vouchers - 80), (Player.Coin, Player.Voucher));
        Assert.Equal((true, true, 1, true), (Player.unlockHero["小胖"], Player.unlockSkin["小胖_1"],
            Player.unlockEmoticon.Count, DailyGift.IsReceived));

        // Looks the shop up in the last scene of the list at each call, so the helpers hold no
        // widgets of an earlier scene.
        Node FindShop() => Panel.GetOrCreate<ShopView>(device.Screen.App.Scenes.All[^1]).Widgets;
        void OpenTab(string id) => device.Screen.App.Stage.Tap(FindShop().Find(id));

        // Waits for the presentation of a new hero or skin, and closes it.
        async Task ClosePresentation(string name)
        {
            // The purchase dialog must be gone as well, so that Escape below concerns the
            // presentation alone.
            await device.Until(() => device.IsShown("NewHeroOrSkinView") && !device.IsShown("shopBuyView"));
            Assert.Equal(name, device.Screen.App.Scenes.All[^1].Root.Find<Widget>("heroOrSkinNameText").Text);
            device.Screen.Run(1, .05f);                         // an earlier press would be ignored
            device.Press(Key.Escape);
            Assert.False(device.IsShown("NewHeroOrSkinView"));
        }

        // Scrolls through the page until the card is visible, and taps it.
        async Task TapCard(string title)
        {
            Node? card = null;
            // This condition has a side effect: each check that finds no card in view turns the
            // wheel by one step on the shop's scroll lists, so repeated checks walk down the page.
            // The card is searched for anew each time.
            await device.Until(() =>
            {
                var shop = FindShop();
                card = shop.FindAll<Widget>("heroName").Find(label => label.IsShown && label.Text == title)?.Parent;
                // A card can exist while it is scrolled out of view. It is ready for a tap only
                // when its middle lies within the bounds of its parent.
                if (card != null && card.Parent!.Bounds.Contains(card.Bounds.Middle)) return true;
                foreach (var shelf in shop.Children.OfType<ScrollList>()) shelf.ScrollByWheel(-1);
                return false;
            });
            // The wait ends only after a card was found, so card isn't null here.
            device.Screen.App.Stage.Tap(card!);
        }
    }, isNetworkBad);

    /// <summary>
    /// Both offers use the same dialog, shopBuyView. The end of the first purchase must not close
    /// it once it shows the second offer.
    /// </summary>
    [Fact]
    public void Purchase_that_succeeds_late_leaves_another_offer_open() =>
        PaymentTester.Run(IapMode.empty, SimulatorBehaviour.Prompt, async tester =>
    {
        await tester.Device.GivePlayer((Account account) => account.coin = 10000);
        var scene = tester.Device.Screen.Scene;
        var heroes = ShopCatalogue.GetHeroes();
        PurchaseDialog.Open(scene, heroes[0], static () => { });
        tester.Device.Tap("coinBtn");
        // Follows the tap without an await, so that the dialog has moved on to heroes[1] before
        // the purchase of heroes[0] ends.
        PurchaseDialog.Open(scene, heroes[1], static () => { });
        await tester.Device.Until(() => heroes[0].IsOwned);
        Assert.True(tester.Device.IsShown("shopBuyView"));
    });

    [Fact]
    public void Emoticon_pack_can_be_used_at_once_and_disappears_from_the_shop() =>
        PaymentTester.Run(IapMode.empty, SimulatorBehaviour.Prompt, async tester =>
    {
        await tester.Device.GivePlayer((Account account) => account.voucher = 500);
        var pack = ShopCatalogue.GetEmoticons()[0];
        await PurchaseDialog.VoucherUnlock(tester.Device.Screen.Scene, pack, static () => { });
        // The pack costs 488 of the 500 vouchers, which leaves 12.
        Assert.Equal(12, Player.Voucher);
        Assert.Equal(EmoticonList.emoticonPacks[0].emoticons.Length, Player.unlockEmoticon.Count);
        var emoticonIds = QuickChatSet.Emoticons.Read(tester.Device.Screen.App.Preferences);
        // The new emoticons fill the quick chat set, but no further than its number of places.
        Assert.Equal(QuickChatSet.Emoticons.Places, emoticonIds.Count);
        Assert.DoesNotContain(ShopCatalogue.GetEmoticons(), offer => offer.Type == pack.Type && offer.Key == pack.Key);
    });

    /// <summary>
    /// A response that left the server before the claim still describes the gift as unclaimed. It
    /// arrives last here and must not overwrite the newer state.
    /// </summary>
    [Fact]
    public void Daily_gift_stays_claimed_when_an_older_response_arrives() =>
        PaymentTester.Run(IapMode.empty, SimulatorBehaviour.Prompt, async tester =>
    {
        var delay = tester.Device.Disruption = Disruption.DelayResponse(nameof(LoadPlayer));
        var account = TapDataStorage.Instance.LoadAll();
        // The load has to reach the server before the claim. Otherwise its response would already
        // include the gift, and the test would prove nothing.
        await delay.WaitForRequest();
        Assert.True((await DailyGift.Claim()).Coins > 0);
        await delay.End();
        // The old response has been processed only when this task ends, so the check has to come
        // after it.
        await account;
        Assert.True(DailyGift.IsReceived);
    });

    [Fact]
    public void Edition_without_payments_says_how_to_get_vouchers_and_operators_can_give_them() =>
        PaymentTester.Run(IapMode.empty, SimulatorBehaviour.Prompt, async tester =>
    {
        var device = tester.Device;
        var emoticon = ShopCatalogue.GetEmoticons()[^1];
        await PurchaseDialog.VoucherUnlock(device.Screen.Scene, emoticon, static () => { });
        device.Screen.Run(.1f, .05f);
        var toast = (Widget)MessagesUI.AddTo(device.Screen.Scene).Toasts[^1];
        Assert.Equal("点券不足，每日任务会送点券", toast.Text);
        // Without payments, a lack of vouchers ends with the toast and opens no window for buying
        // more.
        Assert.False(Panel.IsAnyOpen(device.Screen.Scene));

        // Vouchers come in two ways: 50 through a gift code that the player redeems, and 50
        // through a mail whose reward is claimed below.
        await device.Server.RunCommand("code", "PURR", "50vouchers");
        await Cloud.Connection.Request(new RedeemGiftCode("PURR"));
        await device.Server.RunCommand("give", Player.ShortId, "50vouchers", "谢谢");
        await tester.Restart();
        var box = new MailBox(static _ => { });
        await box.Load();
        var rewards = await box.Claim(box.Mails);
        Assert.Contains(new(RewardKind.Vouchers, 50), rewards.Money);
        await PurchaseDialog.VoucherUnlock(device.Screen.Scene, emoticon, static () => { });
        // Code and mail add up to 50 + 50 = 100 vouchers, and the emoticon that was refused above
        // is now paid from them.
        Assert.Equal(100 - emoticon.Vouchers, Player.Voucher);
    });

    /// <summary>The player was already online when the sale began.</summary>
    [Fact]
    public void Purchase_at_an_outdated_price_is_refused_and_the_next_one_succeeds() =>
        PaymentTester.Run(IapMode.empty, SimulatorBehaviour.Prompt, async tester =>
    {
        await tester.Device.GivePlayer((Account account) => account.coin = 10000);
        // Lowers the price on the server only. The client's catalogue still holds the old one.
        await StartSale(tester);
        // The first attempt carries the old price and is refused, so 10000 coins remain. The
        // refusal must also bring the new price to the client, since the second attempt costs 10
        // and leaves 9990.
        foreach (int coins in (int[])[10000, 9990])
        {
            // Read anew in each round, so that the second offer carries the price learned from the
            // refusal.
            var offer = ShopCatalogue.GetHeroes().Find(static offer => offer.Key == "小胖")!;
            await PurchaseDialog.CoinUnlock(tester.Device.Screen.Scene, offer, static () => { });
            Assert.Equal(coins, Player.Coin);
        }
    });

    /// <summary>Lowers the price of a hero to ten coins.</summary>
    static Task StartSale(PaymentTester tester) => tester.Device.Server.Sql<int>("""
        update record set updated = updated + 1, data = '{"heroPrice":{"小胖":10}}'
        where class = 'HeroPriceList' returning 1
        """);

    [Fact]
    public void Price_that_has_changed_is_shown_again_before_the_player_pays() =>
        PaymentTester.Run(IapMode.empty, SimulatorBehaviour.Prompt, async tester =>
    {
        var device = tester.Device;
        await device.GivePlayer((Account account) => account.coin = 10000);
        var offer = ShopCatalogue.GetHeroes().Find(static offer => offer.Key == "小胖")!;
        PurchaseDialog.Open(device.Screen.Scene, offer, static () => { });
        var price = device.Screen.Root.Find<Widget>("coinTxt");
        Assert.Equal($"{Price}", price.Text);
        // The price changes while the dialog is open, so the dialog shows an amount that the
        // server no longer accepts.
        await device.Server.Sql<int>(
            "update record set updated = updated + 1, data = '{\"heroPrice\":{\"小胖\":10}}' "
                + "where class = 'HeroPriceList' returning 1");
        device.Tap("coinBtn");
        // The first tap doesn't pay. It updates the price in the open dialog and explains why, and
        // only a second tap accepts the ten coins.
        await device.Until(() => price.Text == "10" && device.HasShown(ErrorTexts.SituationChanged));
        Assert.Equal((10000, true), (Player.Coin, device.IsShown("shopBuyView")));
        device.Tap("coinBtn");
        await device.Until(() => !device.IsShown("shopBuyView"));
        Assert.Equal(9990, Player.Coin);
    });

    [Fact]
    public void Shop_shows_the_right_prices_and_hides_what_is_not_for_sale() =>
        PaymentTester.Run(IapMode.empty, SimulatorBehaviour.Prompt, _ =>
    {
        Player.skinInfos.Find(hero => hero.heroName == "悟空")!.skins[0] = new("悟空_1", "", -1, 688);
        Player.heroVoucher["小胖"] = 999;
        // The skin that was replaced above, with -1 and 688 among its values, must not be on
        // offer.
        Assert.DoesNotContain(ShopCatalogue.GetSkins(), offer => offer.Key == "悟空_1");
        var heroes = ShopCatalogue.GetHeroes().ToDictionary(offer => offer.Key,
            offer => (offer.Coins, offer.Vouchers, offer.OriginalVouchers));
        Assert.Equal((48, 158), (heroes["月铃"].Vouchers, heroes["月铃"].OriginalVouchers));
        // The entry in heroVoucher sets the voucher price to 999. The coin price stays as it is,
        // and an original price of 0 means that no discount is shown.
        Assert.Equal((Price, 999, 0), heroes["小胖"]);
        // The order counts here, too: the offer for 58 comes before the one for 48, both reduced
        // from 158.
        Assert.Equal([(0, 58, 158), (0, 48, 158)], ShopCatalogue.GetDiscounts()
            .Select(offer => (offer.Coins, offer.Vouchers, offer.OriginalVouchers)));
        return Task.CompletedTask;
    });
}
