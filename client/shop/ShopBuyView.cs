namespace Velmora.Client.Shop;

/// <summary>
/// The window that sells an item for coins or vouchers. A tap on a price buys the item. The window stays open until the
/// purchase has succeeded or the player closes it.
/// </summary>
public sealed class ShopBuyView() : Panel("buy", "shopBuyView")
{
    [Id] readonly Widget portraitImg = null!, titleTxt = null!, coinBtn = null!, coinTxt = null!, voucherBtn = null!,
        voucherTxt = null!, voucherOriginalTxt = null!;

    Func<Task> onCoinUnlock = static () => Task.CompletedTask, onVoucherUnlock = static () => Task.CompletedTask;
    float coinPlace, voucherPlace;

    /// <summary>The prices in coins and in vouchers.</summary>
    int coin, voucher;

    protected override void OnCreate()
    {
        (coinPlace, voucherPlace) = (coinBtn.Position.X, voucherBtn.Position.X);
        coinBtn.OnTapAsync(() => onCoinUnlock());
        voucherBtn.OnTapAsync(() => onVoucherUnlock());
    }

    /// <param name="title">name of the item</param>
    /// <param name="coin">0 if it isn't sold for coins, negative if it is free</param>
    /// <param name="voucher">0 if it isn't sold for vouchers</param>
    /// <param name="voucherOriginal">the price in vouchers before the discount, or 0</param>
    public void Show(string portrait, string title, int coin, int voucher, int voucherOriginal, Func<Task> onCoinUnlock,
        Func<Task> onVoucherUnlock)
    {
        this.coin = coin;
        this.voucher = voucher;
        this.onCoinUnlock = onCoinUnlock;
        this.onVoucherUnlock = onVoucherUnlock;
        portraitImg.Look = portrait;
        titleTxt.Text = title;
        coinBtn.Visible = coin != 0;
        voucherBtn.Visible = voucher != 0;
        voucherOriginalTxt.Visible = voucherOriginal != 0;
        // A single price is centred.
        (coinBtn.Position.X, voucherBtn.Position.X) = coin != 0 && voucher != 0 ? (coinPlace, voucherPlace) : (0, 0);
        voucherOriginalTxt.Position.X = voucherBtn.Position.X;
        coinTxt.Text = coin > 0 ? Numbers.Format(coin) : MenuManager.Localization("免费");
        (voucherTxt.Text, voucherOriginalTxt.Text) = (Numbers.Format(voucher), Numbers.Format(voucherOriginal));
        OnDataChanged();
        Open();
    }

    protected override void OnDataChanged()
    {
        PriceTag.ApplyStyle(coinBtn, "btn_blue", coin <= UserManager.Instance.Coin);
        PriceTag.ApplyStyle(voucherBtn, "btn_gold", voucher <= UserManager.Instance.Voucher);
    }

    /// <summary>Closes the window if it shows the item with this name.</summary>
    public void Hide(string title)
    {
        if (titleTxt.Text == title) Hide();
    }

    public void Hide() => Widgets.Visible = false;
}
