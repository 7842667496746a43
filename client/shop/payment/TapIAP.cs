namespace Velmora.Client.Shop;

/// <summary>Payments through the store "tap". Each purchase has an order on the server.</summary>
public sealed class TapIAP : StoreIAP
{
    static readonly PerGame<TapIAP> instance = new(static () => new());
    public static TapIAP Instance => instance.Value;

    protected override Task<string> CreateOrder(ProductInfo product, string title) =>
        TapDataStorage.Instance.PlaceOrder("tap", product, title);
}
