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

    /// <summary>Pays, and the game ends in the next moment.</summary>
    static Task PayAndLeave() => Cloud.Connection.Ask(new BuyOnTrial(Products.NoviceGiftPack));

    [Fact]
    public void All_of_it_comes_at_once_and_once() => Till.Run(IapMode.tap, Manner.Twice, async till =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        await TapCloud.Instance.CollectPaid();                 // nobody has paid
        Assert.Equal((0, false, false, false), Account);
        till.Device.Loses = nameof(TakePaid);
        Assert.Null(await till.Buy(Products.NoviceGiftPack));
        Assert.Equal((5000, true, true, true), Account);
        await till.Restart();
        Assert.Equal((5000, true, true, true), Account);
    });

    [Fact]
    public void The_choice_is_his_who_made_it_and_who_has_paid_elsewhere_only_chooses() => Till.Run(IapMode.tap, Manner.Prompt, async till =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        await till.Device.SignIn.Out();
        await till.Device.SignIn.Anew();
        await till.Restart();                                                              // somebody else plays here next
        Assert.Null(PendingPurchase.Pack);

        await PayAndLeave();
        await till.Restart();
        Assert.Equal((0, false, false, false), Account);
        till.Pays = false;
        till.Device.Show(new MainMenu());
        till.Device.Tap("noviceGiftPackBtn");
        await till.Device.Until(() => till.Device.IsShown("heros"));
        till.Device.Tap("rechargeBtn");
        Assert.Null(PendingPurchase.Pack);                                                 // nothing is chosen yet
        Choose(till);
        await till.Device.Until(() => Account == (5000, true, true, true));
        await till.Device.Until(() => !till.Device.IsShown("noviceGiftPackBtn"));
    });

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Nobody_pays_for_a_hero_whom_he_has(bool hasChosenHimBefore) => Till.Run(IapMode.tap, Manner.Prompt, async till =>
    {
        till.Device.Show(new MainMenu());
        if (hasChosenHimBefore)
        {
            await Open();
            Pick(till, "heros");
            till.Device.Press(Key.Escape);
        }
        await till.Device.Have((Account account) => account.unlockHero["悟空"] = true);
        await Open();
        if (!hasChosenHimBefore) Pick(till, "heros");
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
    public void What_he_has_bought_on_another_device_isnt_paid_again() => Till.Run(IapMode.tap, Manner.Prompt, async till =>
    {
        till.Device.Show(new MainMenu());
        till.Device.Tap("noviceGiftPackBtn");
        await till.Device.Until(() => till.Device.IsShown("heros"));
        await till.Device.Server.Give(Player.ObjectId, (Account account) => account.isBuyNoviceGiftPack = true);
        Choose(till);
        await till.Device.Until(() => !till.Device.IsShown("noviceGiftPackBtn"));
        Assert.Empty(await Cloud.Connection.Ask(new ListPaid()));
    });

    /// <summary>It is sold once, and no device knows what another one is waiting for.</summary>
    [Theory]
    [InlineData(IapMode.easy)]
    [InlineData(IapMode.vesk)]
    public void While_a_payment_may_still_come_nobody_is_asked_for_another_one(IapMode mode) => Till.Run(mode, Manner.Prompt, async till =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        till.Pays = false;
        int asked = 0;
        var refuse = Trial.Ask;
        Trial.Ask = product => Task.FromResult(refuse(product).Result & ++asked < 0);
        string refused = mode == IapMode.vesk ? MayCome : "购买失败";                   // one of them also takes money from who has called it off
        foreach (string answer in (string[])["购买失败", refused]) Assert.Equal(answer, await till.Buy(Products.NoviceGiftPack));
        Assert.Equal(mode == IapMode.vesk ? 1 : 2, asked);

        await Assert.ThrowsAsync<CloudException>(() => Cloud.Connection.Ask(new BeginPack("another device")));
        DateTimeUtil.Clock = new DateTimeTests.Fixed($"{DateTime.UtcNow.AddMinutes(11):O}");
        await Cloud.Connection.Ask(new BeginPack("another device"));
        Assert.Equal(MayCome, await till.Buy(Products.NoviceGiftPack));

        // Both have come at last: the second one is worth what else it buys.
        foreach (int vouchers in (int[])[0, 80])
        {
            await PayAndLeave();
            await TapCloud.Instance.CollectPaid();
            Assert.Equal((5000, vouchers), (Player.Coin, Player.Voucher));
        }
    });

    const string MayCome = "上一次付款可能还会到账，请过十分钟再试";
}
