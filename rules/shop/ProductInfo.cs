namespace Velmora.Rules;

/// <summary>A product that is sold for money.</summary>
/// <param name="Key">the key under which the server stores what was paid for</param>
/// <param name="id">the product's ID at the payment service; the number in it isn't the amount</param>
/// <param name="price">in US dollars</param>
/// <param name="amount">number of vouchers; 0 for the monthly card and the starter pack</param>
/// <param name="giveVoucher">number of vouchers that are added for free</param>
public sealed record ProductInfo(string Key, string name, string id, string priceString, decimal price,
    int amount, int giveVoucher)
{
    public int Vouchers => amount + giveVoucher;
}
