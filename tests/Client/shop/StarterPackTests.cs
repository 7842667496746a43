/*
 * Checks that the starter pack, a hero and a skin of the player's choice with 5000 coins, arrives
 * completely and only once, even if a payment is interrupted, repeated or made elsewhere. The
 * choice waits in PendingPurchase.Pack. Payment goes through tester.Buy, through the pack's window
 * or through PayAndLeave, which leaves the goods on the server until CollectPaidProducts or a
 * restart fetches them. Possessions reads the outcome as one value, and ChooseReward and
 * ChooseAndPay operate the window.
 */
using Velmora.Client.Gallery;
using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

[Trait("Needs", "server")]
public sealed class StarterPackTests
{
    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// Puts all parts of the pack into one value, so that a single comparison notices a partial
    /// delivery. A hero or skin without an entry counts as not owned.
    /// </summary>
    static (int Coins, bool HasHero, bool HasSkin, bool HasBoughtPack) Possessions =>
    (
        Player.Coin,
        Player.unlockHero.GetValueOrDefault("悟空"),
        Player.unlockSkin.GetValueOrDefault("小胖_1"),
        Player.Account.isBuyNoviceGiftPack
    );

    /// <summary>Pays without taking the goods, as if the client had crashed right after the payment.</summary>
    static Task PayAndLeave() => Cloud.Connection.Request(new BuyInTestShop(Products.NoviceGiftPack));

    [Fact]
    public void Starter_pack_advertises_only_items_that_the_player_does_not_own() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        // Makes sure that this hero is still missing in the first round, whatever the sample
        // account owns.
        Player.unlockHero["魂魔"] = false;
        var panel = Panel.GetOrCreate<NoviceGiftPackView>(test.Scene);
        // Ownership adds up over the rounds. First 悟空 is owned, so the pack advertises 魂魔 and
        // 800%. Then both heroes are owned, a skin takes their place, and the value falls to 600%.
        foreach (var (ownedHero, shownLook, extraValue) in
            new[] { ("悟空", "cat/hunmo:show", "800%"), ("魂魔", "cat/xiaopang_1:show", "600%") })
        {
            Player.unlockHero[ownedHero] = true;
            panel.Open();
            test.Run(.1f);
            Assert.Equal(shownLook, panel.Widgets.Find<Widget>("model").Look);
            Assert.EndsWith(extraValue, panel.Widgets.Find<Widget>("offersTxt").Text);
            panel.Close();
            test.Run(.1f);
        }
    });

    [Fact]
    public void Starter_pack_arrives_completely_and_only_once() =>
        PaymentTester.Run(IapMode.tap, SimulatorBehaviour.Twice, async tester =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        await TapCloud.Instance.CollectPaidProducts();                 // nothing has been paid yet
        Assert.Equal((0, false, false, false), Possessions);
        // Disturbs the delivery right after the payment, so the client has to get the goods in
        // another attempt.
        tester.Device.Disruption = Disruption.Lose(nameof(CollectPurchases));
        // Buy returns null on success and otherwise the text of the error.
        Assert.Null(await tester.Buy(Products.NoviceGiftPack));
        Assert.Equal((5000, true, true, true), Possessions);
        await tester.Restart();
        // The restart gives the client another chance to collect the same purchase, which must
        // change nothing.
        Assert.Equal((5000, true, true, true), Possessions);
    });

    [Fact]
    public void Starter_pack_paid_on_another_device_arrives_when_the_player_has_chosen_its_contents() =>
        PaymentTester.Run(IapMode.tap, SimulatorBehaviour.Prompt, async tester =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        await tester.Device.SignIn.SignOut();
        await tester.Device.SignIn.SignInWithNewAccount();
        await tester.Restart();                                                // another player signs in on this device
        // The choice belongs to the player who made it, so it must not survive the change of
        // account.
        Assert.Null(PendingPurchase.Pack);

        await PayAndLeave();
        await tester.Restart();
        // The pack is paid, but without a chosen hero and skin nothing is handed out, not even the
        // coins.
        Assert.Equal((0, false, false, false), Possessions);
        // From here on the player refuses to pay, so whatever still arrives must come from the
        // earlier payment.
        tester.Pays = false;
        tester.Device.Show(new MainMenu());
        tester.Device.Tap("noviceGiftPackBtn");
        await tester.Device.Until(() => tester.Device.IsShown("heros"));
        tester.Device.Tap("rechargeBtn");
        Assert.Null(PendingPurchase.Pack);                                                // nothing has been chosen yet
        ChooseAndPay(tester);
        await tester.Device.Until(() => Possessions == (5000, true, true, true));
        await tester.Device.Until(() => !tester.Device.IsShown("noviceGiftPackBtn"));
    });

    /// <summary>
    /// The hero becomes owned either after it was chosen or before. In the first case, the window
    /// must drop a choice that was valid when it was made.
    /// </summary>
    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Starter_pack_cannot_be_bought_with_a_hero_that_the_player_owns(bool isChosenBefore) =>
        PaymentTester.Run(IapMode.tap, SimulatorBehaviour.Prompt, async tester =>
    {
        tester.Device.Show(new MainMenu());
        if (isChosenBefore)
        {
            await Open();
            ChooseReward(tester, "heros");
            tester.Device.Press(Key.Escape);
        }
        await tester.Device.GivePlayer((Account account) => account.unlockHero["悟空"] = true);
        await Open();
        if (!isChosenBefore) ChooseReward(tester, "heros");
        ChooseReward(tester, "skins");
        tester.Device.Tap("rechargeBtn");
        // Only the skin counts as chosen in both cases, so the window asks for a choice and no
        // purchase begins.
        await tester.Device.Until(() => tester.Device.HasShown("请选择奖励"));
        Assert.Null(PendingPurchase.Pack);

        Task Open()
        {
            tester.Device.Tap("noviceGiftPackBtn");
            return tester.Device.Until(() => tester.Device.IsShown("heros"));
        }
    });

    /// <summary>
    /// Both rows need a choice before the button is tapped, because the window refuses to go on
    /// without one.
    /// </summary>
    static void ChooseAndPay(PaymentTester tester)
    {
        ChooseReward(tester, "heros");
        ChooseReward(tester, "skins");
        tester.Device.Tap("rechargeBtn");
    }

    /// <summary>
    /// Taps the second child of the row. This has to be 悟空 among the heroes and 小胖_1 among the
    /// skins, since Possessions looks for these two.
    /// </summary>
    static void ChooseReward(PaymentTester tester, string row) =>
        tester.Device.Screen.App.Stage.Tap(tester.Device.Screen.App.Scenes.All[^1].Root.Find(row).Children[1]);

    [Fact]
    public void Starter_pack_from_another_device_is_not_paid_again() =>
        PaymentTester.Run(IapMode.tap, SimulatorBehaviour.Prompt, async tester =>
    {
        tester.Device.Show(new MainMenu());
        tester.Device.Tap("noviceGiftPackBtn");
        await tester.Device.Until(() => tester.Device.IsShown("heros"));
        // Marks the pack as bought on the server just before the client's request goes out, as if
        // another device had been faster. The client learns of it only through this request.
        tester.Device.Disruption = new(nameof(BeginStarterPackPurchase), times: 1)
        {
            BeforeRequest = _ => tester.Device.Server.ChangeRow(Player.ObjectId,
                (Account account) => account.isBuyNoviceGiftPack = true)
        };
        ChooseAndPay(tester);
        await tester.Device.Until(() => !tester.Device.IsShown("noviceGiftPackBtn"));
        // No payment is left waiting on the server, and the button has vanished, so the player
        // wasn't charged for a second pack.
        Assert.Empty(await Cloud.Connection.Request(new ListUndeliveredPurchases()));
    });

    /// <summary>The pack is sold only once, and no device knows which payments other devices wait for.</summary>
    [Theory]
    [InlineData(IapMode.easy)]
    [InlineData(IapMode.vesk)]
    public void Starter_pack_cannot_be_bought_again_while_a_payment_may_still_arrive(IapMode mode) =>
        PaymentTester.Run(mode, SimulatorBehaviour.Prompt, async tester =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        tester.Pays = false;
        int requestCount = 0;
        // The original has to be saved before it is replaced, or the new function would call
        // itself without end.
        var originalAsk = PaymentSimulator.Ask;
        PaymentSimulator.Ask = product =>
        {
            requestCount++;
            return originalAsk(product);
        };
        string? firstError = await tester.Buy(Products.NoviceGiftPack);
        Assert.Equal("购买失败", firstError);
        string? secondError = await tester.Buy(Products.NoviceGiftPack);
        // The payment service of this mode accepts money even after a cancellation.
        Assert.Equal(mode == IapMode.vesk ? MayStillArrive : "购买失败", secondError);
        // With easy, the player is asked again after the cancellation. With vesk, the second
        // attempt is refused before the player is asked, so the count stays at 1.
        Assert.Equal(mode == IapMode.vesk ? 1 : 2, requestCount);

        // Other devices are refused in both modes as long as the first purchase may still be paid.
        await Assert.ThrowsAsync<CloudException>(() =>
            Cloud.Connection.Request(new BeginStarterPackPurchase("another device")));
        // Eleven minutes later the first purchase no longer blocks others, so the same request
        // succeeds. Now it is this device that has to wait, in both modes.
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{DateTime.UtcNow.AddMinutes(11):O}");
        await Cloud.Connection.Request(new BeginStarterPackPurchase("another device"));
        string? thirdError = await tester.Buy(Products.NoviceGiftPack);
        Assert.Equal(MayStillArrive, thirdError);

        // Both payments have arrived in the end. The second one is paid out in vouchers.
        foreach (int vouchers in (int[])[0, 80])
        {
            // The first round delivers the pack with its 5000 coins. The second leaves the coins
            // alone and adds 80 vouchers.
            await PayAndLeave();
            await TapCloud.Instance.CollectPaidProducts();
            Assert.Equal((5000, vouchers), (Player.Coin, Player.Voucher));
        }
    });

    /// <summary>
    /// A plain string, not an interpolated one: the error is compared with the placeholder still in
    /// braces.
    /// </summary>
    const string MayStillArrive = "上一次付款可能还会到账，请过{paymentMinutes}分钟再试";
}
