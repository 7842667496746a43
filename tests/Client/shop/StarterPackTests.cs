using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

[Trait("Needs", "server")]
public sealed class StarterPackTests
{
    static UserManager Player => UserManager.Instance;

    static (int, bool, bool, bool) Account =>
        (Player.Coin, Player.unlockHero.GetValueOrDefault("悟空"), Player.unlockSkin.GetValueOrDefault("小胖_1"), Player.Account.isBuyNoviceGiftPack);

    /// <summary>Pays without taking the goods, as if the client had crashed right after the payment.</summary>
    static Task PayAndLeave() => Cloud.Connection.Ask(new BuyOnTrial(Products.NoviceGiftPack));

    [Fact]
    public void Starter_pack_arrives_completely_and_only_once() => Till.Run(IapMode.tap, Manner.Twice, async till =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        await TapCloud.Instance.CollectPaid();                 // nothing has been paid yet
        Assert.Equal((0, false, false, false), Account);
        till.Device.Loses = nameof(TakePaid);
        Assert.Null(await till.Buy(Products.NoviceGiftPack));
        Assert.Equal((5000, true, true, true), Account);
        await till.Restart();
        Assert.Equal((5000, true, true, true), Account);
    });

    [Fact]
    public void Starter_pack_paid_on_another_device_only_needs_the_players_own_choice() => Till.Run(IapMode.tap, Manner.Prompt, async till =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        await till.Device.SignIn.Out();
        await till.Device.SignIn.Anew();
        await till.Restart();                                                              // another player signs in on this device
        Assert.Null(PendingPurchase.Pack);

        await PayAndLeave();
        await till.Restart();
        Assert.Equal((0, false, false, false), Account);
        till.Pays = false;
        till.Device.Show(new MainMenu());
        till.Device.Tap("noviceGiftPackBtn");
        await till.Device.Until(() => till.Device.IsShown("heros"));
        till.Device.Tap("rechargeBtn");
        Assert.Null(PendingPurchase.Pack);                                                 // nothing has been chosen yet
        Choose(till);
        await till.Device.Until(() => Account == (5000, true, true, true));
        await till.Device.Until(() => !till.Device.IsShown("noviceGiftPackBtn"));
    });

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Starter_pack_cannot_be_bought_with_a_hero_that_the_player_owns(bool isChosenBefore) => Till.Run(IapMode.tap, Manner.Prompt, async till =>
    {
        till.Device.Show(new MainMenu());
        if (isChosenBefore)
        {
            await Open();
            Pick(till, "heros");
            till.Device.Press(Key.Escape);
        }
        await till.Device.Have((Account account) => account.unlockHero["悟空"] = true);
        await Open();
        if (!isChosenBefore) Pick(till, "heros");
        Pick(till, "skins");
        till.Device.Tap("rechargeBtn");
        await till.Device.Until(() => till.Device.HasRead("请选择奖励"));
        Assert.Null(PendingPurchase.Pack);

        Task Open()
        {
            till.Device.Tap("noviceGiftPackBtn");
            return till.Device.Until(() => till.Device.IsShown("heros"));
        }
    });

    static void Choose(Till till)
    {
        foreach (string row in (string[])["heros", "skins"]) Pick(till, row);
        till.Device.Tap("rechargeBtn");
    }

    static void Pick(Till till, string row) => till.Device.Screen.App.Stage.Tap(till.Device.Screen.App.Scenes.All[^1].Root.Find(row).Kids[1]);

    [Fact]
    public void Starter_pack_from_another_device_is_not_paid_again() => Till.Run(IapMode.tap, Manner.Prompt, async till =>
    {
        till.Device.Show(new MainMenu());
        till.Device.Tap("noviceGiftPackBtn");
        await till.Device.Until(() => till.Device.IsShown("heros"));
        await till.Device.Server.Give(Player.ObjectId, (Account account) => account.isBuyNoviceGiftPack = true);
        Choose(till);
        await till.Device.Until(() => !till.Device.IsShown("noviceGiftPackBtn"));
        Assert.Empty(await Cloud.Connection.Ask(new ListPaid()));
    });

    /// <summary>The pack is sold only once, and no device knows what another one is waiting for.</summary>
    [Theory]
    [InlineData(IapMode.easy)]
    [InlineData(IapMode.vesk)]
    public void Starter_pack_cannot_be_bought_again_while_a_payment_may_still_arrive(IapMode mode) => Till.Run(mode, Manner.Prompt, async till =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        till.Pays = false;
        int asked = 0;
        var refuse = Trial.Ask;
        Trial.Ask = product => Task.FromResult(refuse(product).Result & ++asked < 0);
        string refused = mode == IapMode.vesk ? MayCome : "购买失败";                   // this service also accepts money after a cancellation
        foreach (string answer in (string[])["购买失败", refused]) Assert.Equal(answer, await till.Buy(Products.NoviceGiftPack));
        Assert.Equal(mode == IapMode.vesk ? 1 : 2, asked);

        await Assert.ThrowsAsync<CloudException>(() => Cloud.Connection.Ask(new BeginPack("another device")));
        DateTimeUtil.Clock = new DateTimeTests.Fixed($"{DateTime.UtcNow.AddMinutes(11):O}");
        await Cloud.Connection.Ask(new BeginPack("another device"));
        Assert.Equal(MayCome, await till.Buy(Products.NoviceGiftPack));

        // Both payments have arrived in the end. The second one is paid out in vouchers.
        foreach (int vouchers in (int[])[0, 80])
        {
            await PayAndLeave();
            await TapCloud.Instance.CollectPaid();
            Assert.Equal((5000, vouchers), (Player.Coin, Player.Voucher));
        }
    });

    const string MayCome = "上一次付款可能还会到账，请过十分钟再试";
}
