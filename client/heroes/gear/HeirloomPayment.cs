using Velmora.Client.Shop;

namespace Velmora.Client.Heroes;

/// <summary>Pays for upgrades and for sets.</summary>
static class HeirloomPayment
{
    /// <summary>Prevents a second payment while one is in progress.</summary>
    static readonly PerPlayer<bool> isPaying = new();

    static UserManager Player => UserManager.Instance;

    /// <summary>Pays for an upgrade. Players without enough vouchers can buy some, and the upgrade follows.</summary>
    /// <param name="again">repeats the upgrade after the purchase</param>
    /// <returns>whether the upgrade has succeeded</returns>
    public static async Task<bool> Raise(Panel panel, UpgradeHeirlooms raise, Func<Task> again)
    {
        if (!raise.WithVouchers || Player.Voucher >= raise.Price)
            return await Pay(panel, raise,
                raise.WithVouchers ? FailureTexts.GearForVouchers : FailureTexts.GearForTickets);
        Panel.GetOrCreate<InsufficientVoucherView>(panel.Scene).Offer(raise.Price - Player.Voucher, "Inherit", again);
        return false;
    }

    public static async Task<bool> Pay<T>(Panel panel, PlayerAction<T> action, FailureTexts wanted)
    {
        if (isPaying.Value) return Say("请勿重复点击");
        isPaying.Value = true;
        try
        {
            string accountId = Player.ObjectId;
            var (outcome, _) = await TapDataStorage.Instance.Execute(action);
            return accountId == Player.ObjectId && (outcome == Outcome.Done || Say(outcome.GetFailureText(wanted)));
        }
        finally { isPaying.Value = false; }

        bool Say(string term)
        {
            if (panel.Scene.IsLoaded) MessagesUI.AddTo(panel.Scene).AddMessage(term, "", MessageLevel.None);
            return false;
        }
    }
}
