namespace Velmora.Rules;

/// <summary>An order that the player pays with real money; see <see cref="PlaceOrder"/>.</summary>
public sealed class Purchase : IRow
{
    public static string Class => "RechargeOrderForm";

    /// <summary>The values of <see cref="state"/>.</summary>
    public const string Paying = "支付中", Paid = "已支付";

    /// <summary>
    /// The player's name, the payment service, the product's ID at that service, its price, and its name on the screen.
    /// </summary>
    public string userName = "", channel = "", product = "", productPrice = "", productName = "";
    public string state = Paying;

    /// <summary>The amount that was paid, and the payment service's number for it.</summary>
    public string rechargeAmount = "", thirdPartyOrderNumber = "";
}
