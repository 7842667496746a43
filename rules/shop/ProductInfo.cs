namespace Velmora.Rules;

/// <summary>Something that is sold for money.</summary>
/// <param name="Key">under this name the server keeps what was paid for</param>
/// <param name="id">by which the payment service knows it; the number in it isn't the amount</param>
/// <param name="price">in dollars</param>
/// <param name="amount">vouchers; 0: it is the card or the starter pack</param>
/// <param name="giveVoucher">more of them, for nothing</param>
public sealed record ProductInfo(string Key, string name, string id, string priceString, decimal price, int amount, int giveVoucher)
{
    public int Vouchers => amount + giveVoucher;
}
