using Velmora.Client.Core;
using Velmora.Client.Shop;

namespace Velmora.Client.Heroes;

/// <summary>Pays for levels and sets. What is bought is saved with its price: both are there afterwards, or neither.</summary>
static class GearPayment
{
    /// <summary>No second payment starts while one is under way.</summary>
    static bool isPaying;

    static UserManager Player => UserManager.Instance;

    /// <param name="apply">writes down here what the account has now</param>
    /// <returns>whether the player has it</returns>
    public static Task<bool> PayCash(Panel panel, int price, Change goods, Action apply) => Pay(panel, apply, async () =>
        Player.Cash < price ? Payment.TooLittle : await TapDataStorage.Instance.Pay(Balance.Cash, price, goods), "竞技券不足");

    /// <summary>Who has too few may buy some, and gets what he wanted right after.</summary>
    /// <param name="again">tries it once more then</param>
    public static async Task<bool> PayVouchers(Panel panel, int price, Change goods, Action apply, Func<Task> again)
    {
        if (Player.Voucher >= price) return await Pay(panel, apply, () => TapCloud.Instance.ReduceVoucher(-price, "升级传承", buys: goods), "点券不足");
        Panel.Of<InsufficientVoucherView>(panel.Scene).Offer(price - Player.Voucher, "Inherit", again);
        return false;
    }

    static async Task<bool> Pay(Panel panel, Action apply, Func<Task<Payment>> pay, string tooLittle)
    {
        if (isPaying) return Say("请勿重复点击");
        isPaying = true;
        try
        {
            string who = Player.ObjectId;
            var payment = await pay();
            if (who != Player.ObjectId) return false;
            if (payment is not (Payment.Done or Payment.Already)) return Say(payment == Payment.TooLittle ? tooLittle : "购买失败");
            apply();
            return true;
        }
        finally { isPaying = false; }

        bool Say(string term)
        {
            if (panel.Scene.IsLoaded) MessagesUI.AddTo(panel.Scene).AddMessage(term, "", MessageLevel.None);
            return false;
        }
    }
}
