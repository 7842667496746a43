namespace Velmora.Client.Shop;

/// <summary>A panel that takes money. Where nobody does, it stays closed, whoever leads there, and the player reads how else he gets vouchers.</summary>
public abstract class Counter(string table, string popUp = "") : Panel(table, popUp)
{
    public override void Open()
    {
        if (UserManager.Instance.MayPay) base.Open();
        else Say(Reason.TooFewVouchers);
    }
}
