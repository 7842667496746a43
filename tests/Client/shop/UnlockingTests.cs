using Velmora.Client.Gallery;
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

public sealed class UnlockingTests
{
    [Fact]
    public void Hero_is_paid_only_once_and_not_at_all_without_a_server() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var player = UserManager.Instance;
        var locked = GameData.Heroes.Where(hero => hero.Price is { Coins: > 0 } && !player.unlockHero[hero.HeroName])
            .Take(3).Select(Offer.OfHero).ToArray();
        int coins = player.Coin;
        int unlocked = 0;

        var first = PurchaseDialog.CoinUnlock(test.Scene, locked[0], () => unlocked++);
        var second = PurchaseDialog.CoinUnlock(test.Scene, locked[0], () => unlocked++);
        await Task.WhenAll(first, second);
        Assert.Equal((1, coins - locked[0].Coins, true), (unlocked, player.Coin, player.unlockHero[locked[0].Key]));

        await PurchaseDialog.CoinUnlock(test.Scene, locked[1] with { Coins = coins }, () => unlocked++);
        await PurchaseDialog.VoucherUnlock(test.Scene, locked[1] with { Vouchers = player.Voucher + 1 },
            () => unlocked++);
        Assert.Equal((1, false), (unlocked, player.unlockHero[locked[1].Key]));

        int left = player.Coin;
        var connection = Cloud.Connection;
        await using (var nowhere = new Connection(new Uri("http://127.0.0.1:1/")))
        {
            Cloud.Connection = nowhere;
            await PurchaseDialog.CoinUnlock(test.Scene, locked[2], () => unlocked++);
        }
        Cloud.Connection = connection;
        Assert.Equal((1, left, false), (unlocked, player.Coin, player.unlockHero[locked[2].Key]));
    });

    [Fact]
    public void Price_that_the_player_cannot_afford_is_greyed_out() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var player = UserManager.Instance;
        var hero = GameData.Heroes.First(static hero => hero.Price is { Coins: > 0 });
        var offer = Offer.OfHero(hero) with { Vouchers = player.Voucher + 1 };
        var window = Panel.GetOrCreate<ShopBuyView>(test.Scene).Widgets;
        foreach (int tooMuch in (int[])[0, 1])
        {
            PurchaseDialog.Open(test.Scene, offer with { Coins = player.Coin + tooMuch }, static () => { });
            Assert.Equal(tooMuch > 0 ? "btn_disabled" : "btn_blue", window.Find<Widget>("coinBtn").Look);
            Assert.Equal("btn_disabled", window.Find<Widget>("voucherBtn").Look);
        }
    });

    [Fact, Trait("Needs", "server")]
    public void Hero_that_is_unlocked_late_does_not_make_another_one_celebrate() => TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) => account.coin = 100_000);
        device.Show(new MainMenu());
        var page = Panel.GetOrCreate<HeroDetails>(device.Screen.App.Scenes.All[^1]);
        page.Show(GameData.Heroes.First(static hero => hero.Price is { Coins: > 0 }
            && !UserManager.Instance.unlockHero.GetValueOrDefault(hero.HeroName)));
        int Lights() => CountRays(page.Widgets);
        int before = Lights();
        var slow = device.Disruption = Disruption.Delay(nameof(BuyItem));
        await device.Press("unlockHeroBtn");
        await device.Press("coinBtn");
        device.Press(Key.Escape);
        device.Press(Key.C);                            // the player looks at the next hero before the response arrives
        await slow.End();
        await device.Until(() => device.HasRead("解锁成功"));
        Assert.Equal(before, CountRays(page.Widgets));

        static int CountRays(Node node) => (node is Widget { Look: "rays" } ? 1 : 0) + node.Children.Sum(CountRays);
    });
}
