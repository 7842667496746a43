namespace Velmora.Client.Shop;

/// <summary>Payments through the store platform. Each purchase has an order on the server.</summary>
public sealed class TapIAP : StoreIAP
{
    static readonly PerGame<TapIAP> own = new(static () => new());
    public static TapIAP Instance => own.Value;

    protected override Task<string> Order(ProductInfo product, string title) =>
        TapDataStorage.Instance.PlaceOrder("tap", product, title);
}
