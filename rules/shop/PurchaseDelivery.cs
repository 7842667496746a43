namespace Velmora.Rules;

/// <summary>
/// Starts a purchase for real money. The payment service reports the ID of the order, which tells the server who has
/// paid for which product.
/// </summary>
/// <param name="Channel">the payment service, such as "vesk"</param>
/// <param name="Product">the product's ID at the payment service</param>
/// <param name="Title">the product's name on the screen</param>
public sealed record PlaceOrder([MaxSize(MaxSize.Id)] string Channel, [MaxSize(MaxSize.Id)] string Product,
    [MaxSize(500)] string Title) : IChange<string>;

/// <summary>Delivers everything that the player has paid for and not received yet.</summary>
/// <param name="Hero">
/// the hero that the player has chosen from the starter pack. Null if they haven't chosen yet: the pack is then
/// delivered later. Empty if they own all heroes on offer
/// </param>
/// <param name="Skin">the skin that the player has chosen, in the same form</param>
public sealed record CollectPurchases([MaxSize(MaxSize.Id)] string? Hero = null,
    [MaxSize(MaxSize.Id)] string? Skin = null) : IChange<ActionResult<string[]>>;

/// <summary>
/// Announces a payment for the starter pack, before it begins. Each player can buy the pack once: not on another device
/// at the same time, and not again while an earlier payment may still arrive.
/// </summary>
/// <param name="Attempt">identifies the attempt. An attempt that ended without a payment can be repeated</param>
public sealed record BeginStarterPackPurchase([MaxSize(MaxSize.Id)] string Attempt) : PlayerAction<bool>
{
    /// <summary>The longest time that a payment may take.</summary>
    public static readonly TimeSpan MaxPaymentTime = TimeSpan.FromMinutes(10);

    public override bool Apply(ActionContext context)
    {
        var account = context.Account;
        if (account.isBuyNoviceGiftPack)
            throw new CloudException(CloudError.AlreadyDone, "the player already has the starter pack");
        var timeSinceAttempt = context.Now - account.packAttemptTime;
        if (account.packAttempt != Attempt && timeSinceAttempt >= TimeSpan.Zero && timeSinceAttempt < MaxPaymentTime)
            throw new CloudException(CloudError.Changed, "an earlier payment for the starter pack may still arrive");
        (account.packAttempt, account.packAttemptTime) = (Attempt, context.Now);
        return true;
    }
}

/// <summary>Delivers what players have bought for money.</summary>
public static class PurchaseDelivery
{
    public const int PackCoins = 5000;

    /// <summary>The starter pack's offer: the player chooses a hero and a skin.</summary>
    public static readonly string[] PackHeroes = ["小胖", "悟空", "魂魔"], PackSkins = ["电猫_1", "小胖_1", "虎妞_1"];

    /// <summary>
    /// Number of vouchers that the price of a starter pack buys. Players who have paid twice get them.
    /// </summary>
    public static int PackInVouchers => Products.Store.Last(static tier =>
        tier.Vouchers > 0 && tier.price <= Products.FindByKey(Products.NoviceGiftPack)!.price).Vouchers;

    /// <param name="key">the key of the product, or its ID if it has none</param>
    /// <returns>false if the player has to choose first</returns>
    public static bool Deliver(ActionContext context, string key, string? hero, string? skin)
    {
        switch (key)
        {
            case Products.MonthlyCard:
                var card = context.Get<MonthlyCard>();
                CardPeriod? currentPeriod = card.endTime is { } end
                    ? new(card.startTime ?? context.BeijingNow.Date, end) : null;
                var period = CardPeriod.Extend(currentPeriod, context.BeijingNow);
                if (period.Start != card.startTime) card.formerEnd = card.endTime;
                (card.startTime, card.endTime) = (period.Start, period.End);
                return true;
            case Products.NoviceGiftPack:
                if (context.Account.isBuyNoviceGiftPack)
                {
                    context.Grant(new(RewardKind.Vouchers, PackInVouchers));             // the player has paid twice
                    return true;
                }
                if (!Fits(hero, PackHeroes) || !Fits(skin, PackSkins)) return false;
                GrantChoice(hero, PackHeroes);
                GrantChoice(skin, PackSkins);
                context.Grant(new(RewardKind.Coins, PackCoins));
                context.Account.isBuyNoviceGiftPack = true;
                return true;
            default:
                if ((Products.FindByKey(key) ?? Products.Find(key)) is not { Vouchers: > 0 } product) return false;
                context.Grant(new(RewardKind.Vouchers, product.Vouchers));
                return true;
        }

        bool Fits(string? choice, string[] keys) => choice == "" ? keys.All(context.Owns) : keys.Contains(choice);

        // If the player owns everything on offer, the choice is empty, and they get coins for a duplicate.
        void GrantChoice(string? choice, string[] keys) =>
            context.Grant(Reward.HeroOrSkin(string.IsNullOrEmpty(choice) ? keys[0] : choice));
    }
}
