using System.Text.RegularExpressions;

namespace Velmora.Client.Shop;

/// <summary>
/// Opens when the player doesn't have enough vouchers. It sells a sufficient number of them and then repeats the
/// purchase that failed.
/// <code>
/// int missingVouchers = price - UserManager.Instance.Voucher;
/// Panel.GetOrCreate&lt;InsufficientVoucherView&gt;(Scene).Offer(missingVouchers, offer.Title, () => Buy(hero));
/// </code>
/// </summary>
public sealed partial class InsufficientVoucherView() : PaymentPanel("short", "insufficientVoucherView")
{
    [Id] readonly Widget contentTxt = null!;

    /// <summary>The buttons that open the top-up page, and that buy vouchers at once.</summary>
    [Id] readonly Widget otherBtn = null!, moneyBtn = null!;
    [Id("toggle")] readonly Widget toggleArea = null!;
    [Id] readonly Widget check = null!;

    /// <summary>Whether to repeat the failed purchase after the player has bought vouchers.</summary>
    Toggle toggle = null!;
    Action onOtherMoney = static () => { };
    Func<bool, Task> onRecharge = static _ => Task.CompletedTask;

    static PaymentChannel Channel => PaymentChannel.Current;

    protected override void OnCreate()
    {
        toggle = new(toggleArea, check, isOn: true, onLook: "check_on", offLook: "check_off");
        otherBtn.Clicked += () => onOtherMoney();
        moneyBtn.OnTapAsync(() => onRecharge(toggle.IsOn));
    }

    /// <param name="needVoucher">number of missing vouchers</param>
    /// <param name="name">
    /// what the player wants to buy; "Inherit" for the next level of an heirloom, "InheritPage" for another set
    /// </param>
    /// <param name="retryPurchase">repeats the purchase that failed</param>
    public void Offer(int needVoucher, string name, Func<Task> retryPurchase)
    {
        var product = GetStoreProduct(needVoucher);
        Show(product == null ? MenuManager.Localization("点券不足") : GetQuestion(needVoucher, name, product),
            product?.priceString ?? "", OpenRecharge, isUnlock => Recharge(product!, isUnlock ? retryPurchase : null));
    }

    /// <param name="money">the price; "" to offer only the top-up page</param>
    /// <param name="onOtherMoney">opens the top-up page</param>
    /// <param name="onRecharge">receives whether to repeat the purchase that failed</param>
    public void Show(string content, string money, Action onOtherMoney, Func<bool, Task> onRecharge)
    {
        (contentTxt.Text, moneyBtn.Text) = (content, money);
        (this.onOtherMoney, this.onRecharge) = (onOtherMoney, onRecharge);
        moneyBtn.Visible = toggleArea.Visible = money != "";
        otherBtn.Position.X = money != "" ? -195 : 0;
        Open();
    }

    /// <summary>
    /// Returns the smallest product with more vouchers than needed; if there is none, the smallest of all.
    /// </summary>
    public static ProductInfo? GetStoreProduct(int needVoucher) =>
        Channel.Offers.FirstOrDefault(product => product.Vouchers > needVoucher) ?? Channel.Offers.FirstOrDefault();

    static string GetQuestion(int needVoucher, string name, ProductInfo product)
    {
        string text = name switch
        {
            "InheritPage" => "还需{0}点券即可解锁 是否立即购买{1}点券",
            "Inherit" => "还需{0}点券即可升级 是否立即购买{1}点券",
            _ => "还需{0}点券即可获得{1} 是否立即购买{2}点券"
        };
        object[] values = name is "InheritPage" or "Inherit" ? [needVoucher, product.Vouchers]
            : [needVoucher, RemoveSizeTags(name), product.Vouchers];
        return string.Format(MenuManager.Localization(text), values);
    }

    void OpenRecharge()
    {
        Widgets.Visible = false;
        GetOrCreate<RechargeView>(Scene).Open();
    }

    /// <summary>
    /// Buys vouchers. The window closes before the failed purchase is repeated, because the repeated purchase may open
    /// the window again.
    /// </summary>
    async Task Recharge(ProductInfo product, Func<Task>? retryPurchase)
    {
        if (await LoadingOverlay.ShowWhile(Node, Channel.Buy(product, RechargeView.TitleOf(product))) is { } failure)
        {
            if (!IsDestroyed) ShowToast(failure);
            return;
        }
        if (IsDestroyed) return;
        bool wasClosed = !IsOpen;                                  // if so, the purchase isn't repeated
        Widgets.Visible = false;
        if (retryPurchase != null && !wasClosed) await retryPurchase();
        else ShowToast("充值成功");
    }

    public static string RemoveSizeTags(string text) => SizeTags().Replace(text, "$1");

    [GeneratedRegex("<size[^>]*>(.*?)</size>")] private static partial Regex SizeTags();
}
