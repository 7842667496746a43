/*
 * Lets a simulated player spend vouchers while the expected balances follow each payment and
 * delivery. SpendVouchers goes through the day's purchases in order; what costs vouchers first
 * passes EnsureVouchers, which tops up when the balance is short, and is then booked by
 * PayVouchers. Deliveries are counted apart from payments: CollectPurchases compares the server's
 * counts with deliveredCounts and books the difference. OpenShop sets static payment options, so
 * it has to run before the first top-up.
 */
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Client.Rewards;
using Velmora.Client.Shop;

namespace Velmora.Tools;

// Every fifth player pays: for the starter pack, a card each month and the season pass, and then for other goods.
sealed partial class MonthPlayer
{
    const int PackCoins = 5000;
    const string PackHero = "悟空", PackSkin = "小胖_1", ChestHero = "花木兰";

    readonly Dictionary<string, int> deliveredCounts = [];

    static TapCloud Server => TapCloud.Instance;

    /// <summary>
    /// Uses the payment simulator, which takes no money, and fails in the ways in which real payment services sometimes
    /// do.
    /// </summary>
    void OpenShop()
    {
        Cloud.Edition = Cloud.Edition with { Payment = nameof(IapMode.easy), HasStandIns = true };
        PaymentSimulator.Ask = static _ => Task.FromResult(true);
        // The player's number picks one behaviour for the whole run: with four behaviours, player
        // 6 would get value 2.
        PaymentSimulator.Behaviour = (SimulatorBehaviour)(number % Enum.GetValues<SimulatorBehaviour>().Length);
        PaymentChannel.Wait = milliseconds => Task.Delay(milliseconds / speed);
    }

    async Task SpendVouchers()
    {
        // Comes before the check for paying players, so that late deliveries are booked even on a
        // day without a new purchase.
        await CollectPurchases();
        if (!report.BuysVouchers) return;
        if (!Player.Account.isBuyNoviceGiftPack)
        {
            PendingPurchase.Pack ??= (PackHero, PackSkin);
            await TopUp(PaymentChannel.Current.Pack!);
        }
        if (Player.monthlyCardEndTime < DateTimeUtil.GetBeiJingTime())
            await TopUp(Products.FindByKey(Products.MonthlyCard)!);
        var season = BattlePassManager.Instance;
        if (!season.Season.isBuyElite && await EnsureVouchers(SeasonPass.ElitePrice))
            await PayVouchers(SeasonPass.ElitePrice, season.BuyElite(SeasonPass.ElitePrice));
        if (season.Season.IsClaimable(1, isElite: true)) await OpenHeroChest(season);
        await BuyExtras(season);
    }

    async Task OpenHeroChest(BattlePassManager season)
    {
        // Once the hero is unlocked the claim names none, and success then brings coins that have
        // to be booked. A failure doesn't tell whether the server has carried out the claim, so
        // the coins are resynced.
        string choice = Player.unlockHero.GetValueOrDefault(ChestHero) ? "" : ChestHero;
        var outcome = await season.ClaimChest(choice);
        if (outcome == Outcome.Done && choice == "") Earn(ClaimHeroChest.Coins);
        else if (outcome == Outcome.Failed) await balances.Resync(Currency.Coins);
    }

    /// <summary>Buys something different each day.</summary>
    async Task BuyExtras(BattlePassManager season)
    {
        // On day 10 the remainder is 0, so a season level is bought. The guards of cases 0 and 4
        // may top up vouchers; if a guard fails, nothing is bought that day.
        switch (report.Days % 5)
        {
            case 0 when season.Season.level < SeasonPass.maxLevel && await EnsureVouchers(SeasonPass.unitPrice):
                await PayVouchers(SeasonPass.unitPrice, season.BuyLevels(1));
                break;
            case 1: await BuyCheapest(ShopCatalogue.GetDiscounts()); break;
            case 2: await BuyCheapest(ShopCatalogue.GetEmoticons()); break;
            case 3: await BuyCheapest(ShopCatalogue.GetSkins()); break;
            case 4 when Player.Heirlooms.infos.Where(HeirloomLevel.CanUpgrade).Select(UpgradePlan.CreateForHeirloom)
                .FirstOrDefault(static plan => !plan.IsEmpty) is { } plan
                && await EnsureVouchers(plan.Vouchers):
                await Upgrade(plan, Currency.Vouchers, plan.Vouchers);
                break;
        }
    }

    async Task BuyCheapest(List<Offer> offers)
    {
        // Offers with a voucher price of 0 would otherwise win as the cheapest. MinBy gives null
        // if none remain.
        var offer = offers.Where(static offer => offer.Vouchers > 0 && !offer.IsOwned)
            .MinBy(static offer => offer.Vouchers);
        if (offer == null || !await EnsureVouchers(offer.Vouchers)) return;
        await PayVouchers(offer.Vouchers,
            Execute(new BuyItem(offer.Kind, offer.Key, WithVouchers: true, offer.Vouchers)));
    }

    Task<bool> PayVouchers(int price, Task<Outcome> purchase) => Pay(Currency.Vouchers, price, purchase);

    async Task<bool> EnsureVouchers(int vouchers)
    {
        // With 70 vouchers and a price of 100, this buys the first product that brings at least
        // 30. Some offer has to cover the gap, since First throws otherwise. The balance is
        // checked again below because a delivery may be late.
        if (Player.Voucher < vouchers)
            await TopUp(PaymentChannel.Current.Offers.First(product =>
                product.Vouchers >= vouchers - Player.Voucher));
        return Player.Voucher >= vouchers;
    }

    async Task TopUp(ProductInfo product)
    {
        // MonthTables cuts off the text up to the first colon and the space after it, so the
        // prefix has to keep this form.
        if (await PaymentChannel.Current.Buy(product, RechargeView.TitleOf(product)) is { } failure)
            report.RepeatedActions.Add($"day {clock.Days + 1}: {product.Key} wasn't delivered: {failure}");
        await CollectPurchases();
    }

    /// <summary>Records purchases that have been delivered, which can be much later than the payment.</summary>
    async Task CollectPurchases()
    {
        await Server.CollectPaidProducts();
        RecordPurchases(deliveredCounts);
    }

    /// <param name="knownCounts">how many of each product have been counted before, by its key; will be updated</param>
    void RecordPurchases(Dictionary<string, int> knownCounts)
    {
        foreach (var product in Products.Store)
        {
            // With 3 delivered and 2 known, 1 is new. Storing the count makes the next call add
            // nothing until more arrive.
            int newCount = Server.CountDelivered(product.Key) - knownCounts.GetValueOrDefault(product.Key);
            knownCounts[product.Key] = Server.CountDelivered(product.Key);
            balances.AddChange(Currency.Vouchers, newCount * product.Vouchers);
            if (product.Key == Products.NoviceGiftPack) balances.AddChange(Currency.Coins, newCount * PackCoins);
        }
    }
}
