namespace Velmora.Client.Shop;

/// <summary>Payments through the device's own store.</summary>
public sealed class EasyIAP : StoreIAP
{
    /// <summary>
    /// The order in which old purchases are delivered: first the monthly card and the starter pack, then vouchers.
    /// </summary>
    static readonly string[] deliveryOrder =
        [.. Rules.Products.Store.OrderBy(static product => product.amount > 0).Select(static product => product.id)];

    static readonly PerGame<EasyIAP> instance = new(static () => new());
    public static EasyIAP Instance => instance.Value;

    /// <summary>Selects one old purchase, so only one is delivered at each start of the client.</summary>
    protected override IEnumerable<StorePurchase> SelectLatePurchases(IReadOnlyList<StorePurchase> undelivered) =>
        undelivered.OrderBy(static purchase => Array.IndexOf(deliveryOrder, purchase.product)).Take(1).ToArray();
}
