using Velmora.Client.Shop;

namespace Velmora.Client.Heroes;

/// <summary>Pays for upgrades of heirlooms and for new sets.</summary>
static class HeirloomPayment
{
    /// <summary>Prevents a second payment while one is in progress.</summary>
    static readonly PerPlayer<bool> isPaying = new();

    static UserManager Player => UserManager.Instance;

    /// <summary>Pays for an upgrade. If the player has too few vouchers, offers to buy some.</summary>
    /// <param name="retry">repeats the upgrade after the player has bought vouchers</param>
    /// <returns>whether the upgrade has succeeded</returns>
    public static async Task<bool> PayUpgrade(Panel panel, UpgradeHeirlooms upgrade, Func<Task> retry)
    {
        if (!upgrade.WithVouchers || Player.Voucher >= upgrade.Price)
            return await Pay(panel, upgrade,
                upgrade.WithVouchers ? FailureTexts.HeirloomsForVouchers : FailureTexts.HeirloomsForTickets);
        Panel.GetOrCreate<InsufficientVoucherView>(panel.Scene).Offer(upgrade.Price - Player.Voucher, "Inherit", retry);
        return false;
    }

    public static async Task<bool> Pay<T>(Panel panel, PlayerAction<T> action, FailureTexts texts)
    {
        if (isPaying.Value) return Reject("请勿重复点击");
        isPaying.Value = true;
        try
        {
            string accountId = Player.ObjectId;
            var (outcome, _) = await TapDataStorage.Instance.Execute(action);
            if (accountId != Player.ObjectId) return false;
            if (outcome == Outcome.Done) return true;
            return Reject(outcome.GetFailureText(texts));
        }
        finally { isPaying.Value = false; }

        bool Reject(string term)
        {
            if (panel.Scene.IsLoaded) MessagesUI.AddTo(panel.Scene).AddMessage(term, "", MessageLevel.None);
            return false;
        }
    }
}
