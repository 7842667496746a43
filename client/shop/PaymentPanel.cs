namespace Velmora.Client.Shop;

/// <summary>
/// A panel that sells something for real money. In editions without payments, it doesn't open. Instead, a message says
/// how the player can get vouchers.
/// </summary>
public abstract class PaymentPanel(string table, string popUp = "") : Panel(table, popUp)
{
    public override void Open()
    {
        if (UserManager.Instance.MayPay) base.Open();
        else ShowToast(ErrorTexts.TooFewVouchers);
    }
}
