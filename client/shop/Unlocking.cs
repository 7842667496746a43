using Velmora.Client.Core;

namespace Velmora.Client.Shop;

/// <summary>
/// Makes a hero or skin the player's. Price and goods are one save: both are there afterwards, or neither.
/// <code>Unlocking.Ask(Scene, Offer.OfHero(hero), ShowUnlocked);</code>
/// </summary>
public static class Unlocking
{
    /// <summary>No second purchase starts while one is under way.</summary>
    static bool isUnlockClickable = true;

    static UserManager Player => UserManager.Instance;

    /// <summary>Asks how the player wants to pay.</summary>
    /// <param name="onUnlock">it is his</param>
    public static void Ask(Scene scene, Offer offer, Action onUnlock)
    {
        var question = Panel.Of<ShopBuyView>(scene);
        void Unlocked()
        {
            question.Hide();
            onUnlock();
        }
        question.Show("cat/" + offer.Look + ":show", offer.Coins, offer.Pays == null ? 0 : offer.Vouchers, offer.Original, () => CoinUnlock(scene, offer, Unlocked), () => VoucherUnlock(scene, offer, Unlocked));
    }

    public static Task CoinUnlock(Scene scene, Offer offer, Action onUnlock) => Buy(scene, offer, onUnlock, async () =>
        Player.Coin < offer.Coins ? Payment.TooLittle : await TapDataStorage.Instance.Pay(Balance.Coin, offer.Coins, offer.Unlocks),
        payment => payment == Payment.TooLittle ? "金币不足，无法解锁" : "解锁失败");

    /// <summary>Who has too few may buy some, and gets what he wanted right after. A match that has begun doesn't wait for that.</summary>
    public static Task VoucherUnlock(Scene scene, Offer offer, Action onUnlock) => Player.Voucher < offer.Vouchers && isUnlockClickable && RunningMatches.Current == null
        ? Offered(scene, offer, onUnlock) : Buy(scene, offer, onUnlock, async () =>
    {
        if (Player.Voucher < offer.Vouchers) return Payment.TooLittle;
        var payment = await TapCloud.Instance.ChangeVoucher(offer.Pays!.Value, offer.Note, buys: offer.Unlocks);
        MenuManager.Instance?.UpdateVoucher();
        return payment;
    }, payment => payment == Payment.TooLittle ? "点券不足" : offer.IsHero ? "购买英雄《{0}》失败。" : "购买皮肤《{0}》失败。");

    static Task Offered(Scene scene, Offer offer, Action onUnlock)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        Panel.Of<InsufficientVoucherView>(scene).Offer(offer.Vouchers - Player.Voucher, offer.Name, () => VoucherUnlock(scene, offer, onUnlock));
        return Task.CompletedTask;
    }

    static async Task Buy(Scene scene, Offer offer, Action onUnlock, Func<Task<Payment>> pay, Func<Payment, string> failure)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        if (!isUnlockClickable)
        {
            Say(scene, "请勿重复点击");
            return;
        }
        isUnlockClickable = false;
        try
        {
            string who = Player.ObjectId;
            var payment = await pay();
            if (who != Player.ObjectId) return;
            if (payment is not (Payment.Done or Payment.Already))
            {
                Say(scene, failure(payment), offer.Name);
                return;
            }
            offer.Owned[offer.Key] = true;
            if (!scene.IsLoaded) return;
            onUnlock();
            GUISoundManager.Instance?.PlayPurchaseSound();
            Say(scene, "解锁成功");
        }
        finally { isUnlockClickable = true; }
    }

    static void Say(Scene scene, string term, string name = "")
    {
        if (scene.IsLoaded) MessagesUI.AddTo(scene).AddMessageRaw(MenuManager.Localization(term).Replace("{0}", MenuManager.Localization(name)), "", MessageLevel.None);
    }
}
