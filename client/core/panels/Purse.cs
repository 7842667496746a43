namespace Velmora.Client.Core;

/// <summary>The player's balances at the top right of a page. A change is counted up; a tap on the vouchers leads to where there are more.</summary>
public sealed class Purse : Component
{
    static readonly (string Label, Func<int> Amount)[] balances =
        [("coinTxt", static () => UserManager.Instance.Coin), ("voucherTxt", static () => UserManager.Instance.Voucher),
            ("cashTxt", static () => UserManager.Instance.Cash)];

    readonly List<CountingLabel> shown = [];

    /// <summary>Nothing happens where a screen shows no balance.</summary>
    public static void AddTo(Node screen)
    {
        if (balances.Any(balance => screen.Seek(balance.Label) != null)) screen.Attach(new Purse());
    }

    protected override void OnCreate()
    {
        foreach (var (label, amount) in balances)
            if (Node.Seek(label) is Widget widget) shown.Add(new(widget, amount));
        if (Node.Seek("vouchers") is not Widget more) return;
        if (UserManager.Instance.MayPay) more.Clicked += () => Panel.Of(Scene, "topup")?.Open();
        else (more.Solid, more.Find("moreVouchers").Visible) = (false, false);
    }

    protected override void OnShow()
    {
        foreach (var balance in shown) balance.Jump();
    }

    protected override void OnUpdate(float time)
    {
        foreach (var balance in shown) balance.Update(time);
    }
}
