using Velmora.Client.Shop;

namespace Velmora.Client.Heroes;

/// <summary>Pays for levels and sets.</summary>
static class GearPayment
{
    /// <summary>No second payment starts while one is under way.</summary>
    static readonly PerPlayer<bool> isPaying = new();

    static UserManager Player => UserManager.Instance;

    /// <summary>Who has too few vouchers may buy some, and gets what he wanted right after.</summary>
    /// <param name="again">tries it once more then</param>
    /// <returns>whether the player has it</returns>
    public static async Task<bool> Raise(Panel panel, RaiseGear raise, Func<Task> again)
    {
        if (!raise.WithVouchers || Player.Voucher >= raise.Price)
            return await Pay(panel, raise, raise.WithVouchers ? Wanted.GearForVouchers : Wanted.GearForTickets);
        Panel.Of<InsufficientVoucherView>(panel.Scene).Offer(raise.Price - Player.Voucher, "Inherit", again);
        return false;
    }

    public static async Task<bool> Pay<T>(Panel panel, Deed<T> deed, Wanted what)
    {
        if (isPaying.Value) return Say("请勿重复点击");
        isPaying.Value = true;
        try
        {
            string who = Player.ObjectId;
            var (outcome, _) = await TapDataStorage.Instance.Do(deed);
            return who == Player.ObjectId && (outcome == Outcome.Done || Say(outcome.Why(what)));
        }
        finally { isPaying.Value = false; }

        bool Say(string term)
        {
            if (panel.Scene.IsLoaded) MessagesUI.AddTo(panel.Scene).AddMessage(term, "", MessageLevel.None);
            return false;
        }
    }
}
