namespace Velmora.Client.Shop;

/// <summary>The store platform's payment. Each purchase has an order in the player's records.</summary>
public sealed class TapIAP : StoreIAP
{
    static readonly PerGame<TapIAP> own = new(static () => new());
    public static TapIAP Instance => own.Value;

    protected override Task<string> Order(ProductInfo product, string title) => TapDataStorage.Instance.PlaceOrder("tap", product, title);
}
