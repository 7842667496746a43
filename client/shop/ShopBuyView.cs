namespace Velmora.Client.Shop;

/// <summary>What something costs, in coins or in vouchers: a tap on a price pays it. Stays until it is paid or closed.</summary>
public sealed class ShopBuyView() : Panel("buy", "shopBuyView")
{
    [Id] readonly Widget portraitImg = null!, titleTxt = null!, coinBtn = null!, coinTxt = null!,
        voucherBtn = null!, voucherTxt = null!, voucherOriginalTxt = null!;

    Func<Task> onCoinUnlock = static () => Task.CompletedTask, onVoucherUnlock = static () => Task.CompletedTask;
    float coinPlace, voucherPlace;
    int coin, voucher;

    protected override void OnCreate()
    {
        (coinPlace, voucherPlace) = (coinBtn.At.X, voucherBtn.At.X);
        coinBtn.OnTap(() => onCoinUnlock());
        voucherBtn.OnTap(() => onVoucherUnlock());
    }

    /// <param name="title">what one would get</param>
    /// <param name="coin">0: not for coins; below 0: for nothing</param>
    /// <param name="voucher">0: not for vouchers</param>
    /// <param name="voucherOriginal">what it cost before, or 0</param>
    public void Show(string portrait, string title, int coin, int voucher, int voucherOriginal, Func<Task> onCoinUnlock, Func<Task> onVoucherUnlock)
    {
        (this.coin, this.voucher, this.onCoinUnlock, this.onVoucherUnlock) = (coin, voucher, onCoinUnlock, onVoucherUnlock);
        (portraitImg.Look, titleTxt.Text) = (portrait, title);
        (coinBtn.Visible, voucherBtn.Visible, voucherOriginalTxt.Visible) = (coin != 0, voucher != 0, voucherOriginal != 0);
        // A price alone stands in the middle.
        (coinBtn.At.X, voucherBtn.At.X) = coin != 0 && voucher != 0 ? (coinPlace, voucherPlace) : (0, 0);
        voucherOriginalTxt.At.X = voucherBtn.At.X;
        coinTxt.Text = coin > 0 ? Numbers.Of(coin) : MenuManager.Localization("免费");
        (voucherTxt.Text, voucherOriginalTxt.Text) = (Numbers.Of(voucher), Numbers.Of(voucherOriginal));
        OnNews();
        Open();
    }

    protected override void OnNews()
    {
        PriceTag.Dress(coinBtn, "btn_blue", coin <= UserManager.Instance.Coin);
        PriceTag.Dress(voucherBtn, "btn_gold", voucher <= UserManager.Instance.Voucher);
    }

    /// <summary>Closes, unless something else is asked for by now.</summary>
    public void Hide(string title)
    {
        if (titleTxt.Text == title) Hide();
    }

    public void Hide() => Widgets.Visible = false;
}
