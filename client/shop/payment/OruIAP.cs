/*
 * Supplies the inherited order and polling flow with this publisher's products and arguments; a
 * cancel message ends the polling.
 */
namespace Velmora.Client.Shop;

/// <summary>Payments through the program of the publisher "oru".</summary>
public sealed class OruIAP() : PublisherIAP("Oru", firstCheckDelay: 1000, staysOpen: false)
{
    static readonly PerGame<OruIAP> instance = new(static () => new());
    public static OruIAP Instance => instance.Value;

    public override IReadOnlyList<ProductInfo> Products => Rules.Products.Oru;

    /// <summary>
    /// Positions matter: SimulatedPublisher reads the order at index 2 and the product id at index
    /// 4.
    /// </summary>
    protected override string[] Arguments(ProductInfo product, string order) =>
        [UserManager.Instance.UserName, UserManager.Instance.ObjectId, order, product.name, product.id,
            FormattableString.Invariant($"{product.price}")];
}
