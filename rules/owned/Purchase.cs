namespace Velmora.Rules;

/// <summary>What a player has ordered for money: see <see cref="PlaceOrder"/>.</summary>
public sealed class Purchase : IRow
{
    public static string Class => "RechargeOrderForm";

    public const string Paying = "支付中", Paid = "已支付";

    /// <summary>Who takes the money, and what for: its id there, what it costs, and what it was called on the screen.</summary>
    public string userName = "", channel = "", product = "", productPrice = "", productName = "";
    public string state = Paying;

    /// <summary>Once it is paid: how much, and the payment's number there.</summary>
    public string rechargeAmount = "", thirdPartyOrderNumber = "";
}
