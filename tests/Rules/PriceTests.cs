/*
 * Buys items from a small price list and checks what is charged, what is unlocked and which reason
 * a refusal gives. The constructor data holds the prices and an account, and some tests replace
 * either row with their own. A purchase names the price that the player has seen, so the rules can
 * compare it with the current one before they take coins or vouchers. One test hands out a paid
 * product without the shop.
 */
namespace Velmora.Rules.Tests;

public sealed class PriceTests
{
    /// <summary>
    /// The discount replaces the voucher price of its hero, so 月铃 costs 48 vouchers here and not
    /// 158.
    /// </summary>
    readonly TestActionContext player = new()
    {
        [Prices.Class] = new
        {
            heroPrice = new Dictionary<string, int> { ["虎妞"] = 888, ["月铃"] = 1888 },
            heroVoucher = new Dictionary<string, int> { ["虎妞"] = 128, ["月铃"] = 158 },
            discounts = new[] { new Discount { name = "月铃", currentPrice = 48, originalPrice = 158 } },
            emoticonVoucher = new Dictionary<string, int> { ["purr_1"] = 120 },
            skins = new[]
            {
                new Skin
                {
                    // The numbers are the prices in coins and in vouchers. 虎妞_2 can't be bought
                    // with coins, as its coin price is -1, and 虎妞_3 is sold for vouchers only.
                    heroName = "虎妞",
                    skins = [new("虎妞_1", "", 3888, 388), new("虎妞_2", "a feast", -1, 0), new("虎妞_3", "", 0, 688)]
                }
            }
        },
        [Account.Class] = new { coin = 5000, voucher = 1000 }
    };

    [Fact]
    public void Shop_sells_each_item_once_and_only_for_its_price()
    {
        (RewardKind Kind, string Key, bool WithVouchers, int Price)[] offers =
        [
            (RewardKind.Hero, "虎妞", false, 888), (RewardKind.Hero, "月铃", true, 48),
            (RewardKind.Skin, "虎妞_1", false, 3888), (RewardKind.Skin, "虎妞_3", true, 688),
            (RewardKind.Emoticon, "purr_1", true, 120)
        ];
        foreach (var (kind, key, withVouchers, price) in offers)
        {
            // The wrong prices come before the purchase, because afterwards the same item would be
            // refused as already owned, whatever the price.
            foreach (int wrongPrice in (int[])[price - 1, 0, -price])
                Assert.Equal(CloudError.Changed, player.GetRefusal(new BuyItem(kind, key, withVouchers, wrongPrice)));
            player.Apply(new BuyItem(kind, key, withVouchers, price));
            Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new BuyItem(kind, key, withVouchers, price)));
        }
        // The totals contain each item once, so neither a wrong price nor a repeated purchase has
        // cost anything.
        Assert.Equal((5000 - 888 - 3888, 1000 - 48 - 688 - 120), (player.Coins, player.Get<Account>().voucher));
    }

    [Fact]
    public void Starter_pack_gives_coins_if_the_player_owns_all_its_heroes()
    {
        // Replaces the whole account, including its 5000 coins. The final balance therefore
        // consists of what the pack delivers.
        player[Account.Class] = new
        {
            unlockHero = PurchaseDelivery.PackHeroes.ToDictionary(static hero => hero, static _ => true)
        };
        bool isDelivered = player.Apply([],
            static context => PurchaseDelivery.Deliver(context, Products.NoviceGiftPack, "", "小胖_1"));
        Assert.True(isDelivered);
        // PackCoins take the place of the heroes, which the player already owns.
        Assert.Equal(PurchaseDelivery.PackCoins + 500, player.Coins);
        Assert.True(player.Get<Account>().unlockSkins["小胖_1"]);
    }

    /// <summary>
    /// The first two requests name exactly the listed price, -1 or 0. It still doesn't make the
    /// item free, since a price must be above 0 to count as an offer.
    /// </summary>
    [Theory]
    [InlineData(RewardKind.Skin, "虎妞_2", false, -1, CloudError.NotAvailable)]
    [InlineData(RewardKind.Skin, "虎妞_3", false, 0, CloudError.NotAvailable)]
    [InlineData(RewardKind.Skin, "虎妞_9", true, 0, CloudError.NotAvailable)]
    // This hero belongs to all players, because it has no price.
    [InlineData(RewardKind.Hero, "石墩", false, 0, CloudError.AlreadyDone)]
    [InlineData(RewardKind.Coins, "coin", true, 0, CloudError.NotAvailable)]
    [InlineData(RewardKind.Emoticon, "purr_1", false, 0, CloudError.NotAvailable)]
    [InlineData(RewardKind.Emoticon, "bark_1", true, 80, CloudError.NotAvailable)]
    public void Shop_rejects_items_that_are_not_for_sale(RewardKind kind, string key, bool withVouchers, int price,
        int reason) =>
        Assert.Equal(reason, player.GetRefusal(new BuyItem(kind, key, withVouchers, price)));

    [Fact]
    public void Shop_charges_nothing_if_the_player_has_too_few_coins()
    {
        // One coin less than the hero costs.
        player[Account.Class] = new { coin = 887 };
        int error = player.GetRefusal(new BuyItem(RewardKind.Hero, "虎妞", false, 888));
        Assert.Equal((CloudError.InsufficientBalance, 887), (error, player.Coins));
    }

    [Fact]
    public void Emote_pack_is_sold_while_it_is_cheaper_than_the_missing_emotes()
    {
        string[] emotes = [.. Enumerable.Range(1, 8).Select(static i => $"purr_{i}")];
        player[Prices.Class] = new
        {
            emoticonPacks = new Dictionary<string, string[]> { ["purrs"] = emotes },
            emoticonVoucher = emotes.ToDictionary(static purr => purr, static _ => 80)
        };
        Assert.Equal(CloudError.NotAvailable,
            player.GetRefusal(new BuyItem(RewardKind.EmoticonPack, "barks", true, 0)));
        // With one emote owned, the seven missing ones cost 7 * 80 = 560 vouchers, so the pack for
        // 488 is still cheaper.
        player.Apply(new BuyItem(RewardKind.Emoticon, emotes[0], true, 80));
        player.Apply(new BuyItem(RewardKind.EmoticonPack, "purrs", true, 488));
        Assert.Equal(emotes, player.Get<Account>().unlockEmoticon.Keys.Order());
        Assert.Equal(1000 - 80 - 488, player.Get<Account>().voucher);

        // Starts again with an account that owns no emotes. After two purchases the missing six
        // cost 480, less than the pack, which is then refused as already done.
        player[Account.Class] = new { voucher = 1000 };
        foreach (string emote in emotes[..2]) player.Apply(new BuyItem(RewardKind.Emoticon, emote, true, 80));
        Assert.Equal(CloudError.AlreadyDone,
            player.GetRefusal(new BuyItem(RewardKind.EmoticonPack, "purrs", true, 488)));
    }
}
