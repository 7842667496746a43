namespace Velmora.Client.Shop;

/// <summary>
/// A panel that takes real money. In editions without payments it doesn't open, and a message says how else the player
/// gets vouchers.
/// </summary>
public abstract class PaymentPanel(string table, string popUp = "") : Panel(table, popUp)
{
    public override void Open()
    {
        if (UserManager.Instance.MayPay) base.Open();
        else ShowToast(ErrorTexts.TooFewVouchers);
    }
}
