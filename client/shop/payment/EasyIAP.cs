namespace Velmora.Client.Shop;

/// <summary>Payments through the device's own store.</summary>
public sealed class EasyIAP : StoreIAP
{
    /// <summary>
    /// Old purchases are delivered in this order: first the monthly card and the starter pack, then vouchers.
    /// </summary>
    static readonly string[] deliveryOrder =
        [.. Rules.Products.Store.OrderBy(static product => product.amount > 0).Select(static product => product.id)];

    static readonly PerGame<EasyIAP> instance = new(static () => new());
    public static EasyIAP Instance => instance.Value;

    /// <summary>Delivers only one old purchase at each start.</summary>
    protected override IEnumerable<StorePurchase> SelectLatePurchases(IReadOnlyList<StorePurchase> undelivered) =>
        undelivered.OrderBy(static purchase => Array.IndexOf(deliveryOrder, purchase.product)).Take(1).ToArray();
}
