namespace Velmora.Client.Shop;

/// <summary>Used in editions without payments. Shows products and their prices, but sells nothing.</summary>
public sealed class NoPayment : PaymentChannel
{
    const int VouchersPerYuan = 10;

    static readonly PerGame<NoPayment> instance = new(static () => new());
    public static NoPayment Instance => instance.Value;

    public override IReadOnlyList<ProductInfo> Products { get; } =
        [.. RechargeView.Prices.Select(static yuan => new ProductInfo("", "", "", $"￥{yuan}", yuan,
            yuan * VouchersPerYuan, 0))];

    protected override Task<string?> BuyProduct(ProductInfo product, string title) =>
        Task.FromResult<string?>(NotAvailable);
}
