/*
 * Supplies the flow of PublisherIAP with this publisher's products and arguments; polling
 * continues after a cancel, so a late payment is still found.
 */
namespace Velmora.Client.Shop;

/// <summary>Payments through the program of the publisher "vesk".</summary>
public sealed class VeskIAP() : PublisherIAP("Vesk", firstCheckDelay: 3000, staysOpen: true)
{
    const int CentsPerYuan = 100;

    static readonly PerGame<VeskIAP> instance = new(static () => new());
    public static VeskIAP Instance => instance.Value;

    public override IReadOnlyList<ProductInfo> Products => Rules.Products.Vesk;

    /// <summary>
    /// The price is sent in whole cents: 6.5 becomes "650", and the cast drops any remaining
    /// fraction.
    /// </summary>
    protected override string[] Arguments(ProductInfo product, string order) =>
        [product.name, order, product.id, UserManager.Instance.ObjectId,
            FormattableString.Invariant($"{(long)(product.price * CentsPerYuan)}")];
}
