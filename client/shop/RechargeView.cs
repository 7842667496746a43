namespace Velmora.Client.Shop;

/// <summary>The top-up page, which sells vouchers and the monthly card for real money.</summary>
public sealed class RechargeView() : PaymentPanel("topup")
{
    /// <summary>The prices in yuan that editions without payments show.</summary>
    public static readonly int[] Prices = [6, 30, 68, 98, 128, 168, 328, 648];

    [Id] readonly ScrollList items = null!;

    ProductInfo[] products = [];

    protected override void OnCreate()
    {
        items.Bind = (row, i) => VoucherItem.Show(row, products[i], tier: products[0].amount == 0 ? i - 1 : i);
        foreach (string button in (string[])["buyBtn", "cardBtn"]) items.OnTapAsync(i => Buy(products[i]), button);
    }

    /// <summary>Monthly card first: it is the best value.</summary>
    protected override void OnShow()
    {
        var allProducts = PaymentChannel.Current.Products;
        products = [.. allProducts.Where(static product => product.Key == Products.MonthlyCard),
            .. allProducts.Where(static product => product.amount > 0)];
        items.Count = products.Length;
        items.Refresh();
    }

    /// <summary>Returns the name of a product for the screen and for the order.</summary>
    public static string TitleOf(ProductInfo product) =>
        product.amount == 0
            ? MenuManager.Localization("月卡")
            : MenuManager.Localization("{0}点券").Replace("{0}", Numbers.Format(product.amount));

    async Task Buy(ProductInfo product)
    {
        string? failure = await LoadingOverlay.ShowWhile(Node, PaymentChannel.Current.Buy(product, TitleOf(product)));
        if (IsDestroyed) return;
        if (failure == null) GUISoundManager.Instance?.PlayPurchaseSound();
        ShowToast(failure ?? (product.amount > 0 ? "充值成功" : "购买成功"));
    }
}
