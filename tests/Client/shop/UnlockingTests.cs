/*
 * Checks that unlocking a hero charges the player once, that a failed attempt costs nothing, and
 * that the windows show the right state. Two tests use a sample account in a TestScene and call
 * PurchaseDialog directly, while the last one plays on a TestDevice and needs a server. The
 * purchase test compares the number of callbacks, the balance and the unlocked hero together,
 * because a wrong charge could hide behind any one of them.
 */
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
        // Each part of the test gets its own hero: one to buy, one that is too expensive and one
        // for the dead connection. ToArray fixes the selection before the purchases change what is
        // owned.
        var offers = GameData.Heroes.Where(hero => hero.Price is { Coins: > 0 } && !player.unlockHero[hero.HeroName])
            .Take(3).Select(Offer.OfHero).ToArray();
        int coins = player.Coin;
        int unlockCount = 0;

        var firstPurchase = PurchaseDialog.CoinUnlock(test.Scene, offers[0], () => unlockCount++);
        // Starts while the first purchase is still running, as neither has been awaited.
        var secondPurchase = PurchaseDialog.CoinUnlock(test.Scene, offers[0], () => unlockCount++);
        await Task.WhenAll(firstPurchase, secondPurchase);
        Assert.Equal((1, coins - offers[0].Coins, true), (unlockCount, player.Coin, player.unlockHero[offers[0].Key]));

        // This price equals the balance before the first purchase, so it is now too high by the
        // price of offers[0]. The voucher price below is too high by one.
        await PurchaseDialog.CoinUnlock(test.Scene, offers[1] with { Coins = coins }, () => unlockCount++);
        await PurchaseDialog.VoucherUnlock(test.Scene, offers[1] with { Vouchers = player.Voucher + 1 },
            () => unlockCount++);
        Assert.Equal((1, false), (unlockCount, player.unlockHero[offers[1].Key]));

        int remainingCoins = player.Coin;
        var connection = Cloud.Connection;
        await using (var deadConnection = new Connection(new Uri("http://127.0.0.1:1/")))
        {
            Cloud.Connection = deadConnection;
            await PurchaseDialog.CoinUnlock(test.Scene, offers[2], () => unlockCount++);
        }
        // The connection is shared, so it is put back before the remaining checks and the disposal
        // of the account.
        Cloud.Connection = connection;
        Assert.Equal((1, remainingCoins, false), (unlockCount, player.Coin, player.unlockHero[offers[2].Key]));
    });

    [Fact]
    public void Price_that_the_player_cannot_afford_is_greyed_out() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var player = UserManager.Instance;
        var hero = GameData.Heroes.First(static hero => hero.Price is { Coins: > 0 });
        var offer = Offer.OfHero(hero) with { Vouchers = player.Voucher + 1 };
        // PurchaseDialog.Open uses this same panel again, so its widgets can be looked up before
        // the first offer opens.
        var window = Panel.GetOrCreate<ShopBuyView>(test.Scene).Widgets;
        // A price equal to the balance is affordable and keeps the button blue, while one more
        // coin greys it out. The voucher price is one too high in both rounds.
        foreach (int missingCoins in (int[])[0, 1])
        {
            PurchaseDialog.Open(test.Scene, offer with { Coins = player.Coin + missingCoins }, static () => { });
            Assert.Equal(missingCoins > 0 ? "btn_disabled" : "btn_blue", window.Find<Widget>("coinBtn").Look);
            Assert.Equal("btn_disabled", window.Find<Widget>("voucherBtn").Look);
        }
    });

    [Fact, Trait("Needs", "server")]
    public void Hero_that_is_unlocked_late_starts_no_animation_for_another_hero() => TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) => account.coin = 100_000);
        device.Show(new MainMenu());
        var page = Panel.GetOrCreate<HeroDetails>(device.Screen.App.Scenes.All[^1]);
        page.Show(GameData.Heroes.First(static hero => hero.Price is { Coins: > 0 }
            && !UserManager.Instance.unlockHero.GetValueOrDefault(hero.HeroName)));
        int CountPageRays() => CountRays(page.Widgets);
        int oldRayCount = CountPageRays();
        // Holds the purchase back until the page shows another hero.
        var delay = device.Disruption = Disruption.Delay(nameof(BuyItem));
        await device.Press("unlockHeroBtn");
        await device.Press("coinBtn");
        device.Press(Key.Escape);
        device.Press(Key.C);                            // the player looks at the next hero before the response arrives
        await delay.End();
        // The message proves that the purchase has been processed. Without this wait, the count
        // would match simply because nothing had happened yet.
        await device.Until(() => device.HasShown("解锁成功"));
        Assert.Equal(oldRayCount, CountRays(page.Widgets));

        // Counts the node itself and all its descendants, so rays are found at any depth.
        static int CountRays(Node node) => (node is Widget { Look: "rays" } ? 1 : 0) + node.Children.Sum(CountRays);
    });
}
