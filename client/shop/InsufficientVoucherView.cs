using System.Text.RegularExpressions;

namespace Velmora.Client.Shop;

/// <summary>
/// Opens when somebody hasn't enough vouchers: names what would do, buys it, and then goes on with what he wanted.
/// <code>Panel.Of&lt;InsufficientVoucherView&gt;(Scene).Offer(price - Player.Voucher, offer.Title, () => Buy(hero));</code>
/// </summary>
public sealed partial class InsufficientVoucherView() : Counter("short", "insufficientVoucherView")
{
    [Id] readonly Widget contentTxt = null!, otherBtn = null!, moneyBtn = null!;
    [Id("toggle")] readonly Widget touch = null!;
    [Id] readonly Widget check = null!;

    Toggle toggle = null!;
    Action onOtherMoney = static () => { };
    Func<bool, Task> onRecharge = static _ => Task.CompletedTask;

    static PaymentChannel Channel => PaymentChannel.Current;

    protected override void OnCreate()
    {
        toggle = new(touch, check, isOn: true, on: "check_on", off: "check_off");
        otherBtn.Clicked += () => onOtherMoney();
        moneyBtn.OnTap(() => onRecharge(toggle.IsOn));
    }

    /// <param name="needVoucher">how many are missing</param>
    /// <param name="name">what they are for; "Inherit" an heirloom's next level, "InheritPage" a page for heirlooms</param>
    /// <param name="again">tries to get it once more</param>
    public void Offer(int needVoucher, string name, Func<Task> again)
    {
        var product = GetStoreProduct(needVoucher);
        Show(product == null ? MenuManager.Localization("点券不足") : TextOf(needVoucher, name, product), product?.priceString ?? "",
            Other, isUnlock => Recharge(product!, isUnlock ? again : null));
    }

    /// <param name="money">the price; without one only the way to the top-up is there</param>
    /// <param name="onRecharge">is told whether to go on with what was wanted</param>
    public void Show(string content, string money, Action onOtherMoney, Func<bool, Task> onRecharge)
    {
        (contentTxt.Text, moneyBtn.Text) = (content, money);
        (this.onOtherMoney, this.onRecharge) = (onOtherMoney, onRecharge);
        moneyBtn.Visible = touch.Visible = money != "";
        otherBtn.At.X = money != "" ? -195 : 0;
        Open();
    }

    /// <summary>The smallest offer that is more than enough; where there is none, the smallest of all.</summary>
    public static ProductInfo? GetStoreProduct(int needVoucher) =>
        Channel.Offers.FirstOrDefault(product => product.Vouchers > needVoucher) ?? Channel.Offers.FirstOrDefault();

    static string TextOf(int needVoucher, string name, ProductInfo product)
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

    void Other()
    {
        Widgets.Visible = false;
        Of<RechargeView>(Scene).Open();
    }

    /// <summary>It closes before what was wanted is tried again: that may be short once more, and ask.</summary>
    async Task Recharge(ProductInfo product, Func<Task>? again)
    {
        if (await Waiting.For(Node, Channel.Buy(product, RechargeView.TitleOf(product))) is { } failure)
        {
            if (!IsDestroyed) Say(failure);
            return;
        }
        if (IsDestroyed) return;
        bool isLeft = !IsOpen;                                  // perhaps for something else
        Widgets.Visible = false;
        if (again != null && !isLeft) await again();
        else Say("充值成功");
    }

    public static string RemoveSizeTags(string text) => SizeTags().Replace(text, "$1");

    [GeneratedRegex("<size[^>]*>(.*?)</size>")] private static partial Regex SizeTags();
}
