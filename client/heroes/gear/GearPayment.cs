using Velmora.Client.Core;
using Velmora.Client.Shop;

namespace Velmora.Client.Heroes;

/// <summary>Pays for levels and sets. What is bought is saved with its price: both are there afterwards, or neither.</summary>
static class GearPayment
{
    /// <summary>No second payment starts while one is under way.</summary>
    static readonly Own<bool> isPaying = new();

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <param name="goods">what the account has then; null: it isn't to be had any more</param>
    /// <param name="apply">writes that down here, too</param>
    /// <returns>whether the player has it</returns>
    public static Task<bool> PayCash(Panel panel, int price, Func<Change?> goods, Action apply) => Pay(panel, goods, apply, async change =>
        Player.Cash < price ? Payment.TooLittle : await Store.Pay(Balance.Cash, price, change), "竞技券不足");

    /// <summary>Who has too few may buy some, and gets what he wanted right after.</summary>
    /// <param name="again">tries it once more then</param>
    public static async Task<bool> PayVouchers(Panel panel, int price, Func<Change?> goods, Action apply, Func<Task> again)
    {
        if (Player.Voucher >= price) return await Pay(panel, goods, apply, change => TapCloud.Instance.ReduceVoucher(-price, "升级传承", buys: change), "点券不足");
        Panel.Of<InsufficientVoucherView>(panel.Scene).Offer(price - Player.Voucher, "Inherit", again);
        return false;
    }

    static async Task<bool> Pay(Panel panel, Func<Change?> goods, Action apply, Func<Change, Task<Payment>> pay, string tooLittle)
    {
        if (isPaying.Value) return Say("请勿重复点击");
        isPaying.Value = true;
        try
        {
            string who = Player.ObjectId;
            var payment = await Store.ChangePieces(async () => await Know(who) && goods() is { } change ? await pay(change) : Payment.Failed);
            if (who != Player.ObjectId) return false;
            if (payment is not (Payment.Done or Payment.Already)) return Say(payment == Payment.TooLittle ? tooLittle : "购买失败");
            apply();
            return true;
        }
        finally { isPaying.Value = false; }

        // A chest may just have brought parts, or another device have been here.
        static async Task<bool> Know(string who)
        {
            if (await Store.ReadInheritData() is not { } row || who != Player.ObjectId) return false;
            Player.inheritInfos = row.As<List<InheritInfo>>("infos") ?? [];
            return true;
        }

        bool Say(string term)
        {
            if (panel.Scene.IsLoaded) MessagesUI.AddTo(panel.Scene).AddMessage(term, "", MessageLevel.None);
            return false;
        }
    }
}
