namespace Velmora.Client.Shop;

/// <summary>The device's own store.</summary>
public sealed class EasyIAP : StoreIAP
{
    /// <summary>What has been waited for most comes first.</summary>
    static readonly string[] order = [.. Rules.Products.Store.OrderBy(static product => product.amount > 0).Select(static product => product.id)];

    static readonly PerGame<EasyIAP> own = new(static () => new());
    public static EasyIAP Instance => own.Value;

    /// <summary>One for each start.</summary>
    protected override IEnumerable<StorePurchase> Late(IReadOnlyList<StorePurchase> undelivered) =>
        undelivered.OrderBy(static purchase => Array.IndexOf(order, purchase.product)).Take(1).ToArray();
}
