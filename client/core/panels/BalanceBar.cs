namespace Velmora.Client.Core;

/// <summary>
/// The player's balances at the top right of a page. Income plays a sound and is counted up. A tap on the vouchers
/// opens the page that sells them.
/// </summary>
public sealed class BalanceBar : Component
{
    const float SwellTime = .5f, SwellScale = 1.3f;

    static readonly (string Label, Func<int> Amount)[] balances =
        [("coinTxt", static () => UserManager.Instance.Coin), ("voucherTxt", static () => UserManager.Instance.Voucher),
            ("cashTxt", static () => UserManager.Instance.Cash)];

    readonly List<(Widget Label, CountingLabel Balance)> shownBalances = [];

    /// <summary>
    /// Whether the player's account has loaded. The home screen may appear earlier, without balances. The first balance
    /// isn't income, so it is shown without counting.
    /// </summary>
    bool isLoaded;

    /// <summary>Adds the balances to a screen that has labels for them.</summary>
    public static void AddTo(Node screen)
    {
        if (balances.Any(balance => screen.FindOrNull(balance.Label) != null)) screen.Attach(new BalanceBar());
    }

    /// <summary>Delays counting until the coins that fly to this label have arrived.</summary>
    public static void DelayCounting(Node label, float seconds)
    {
        for (var node = label; node != null; node = node.Parent)
            if (node.GetComponent<BalanceBar>() is { } bar)
            {
                foreach (var (widget, balance) in bar.shownBalances)
                    if (widget == label) balance.DelaySeconds = seconds;
                return;
            }
    }

    protected override void OnCreate()
    {
        foreach (var (label, amount) in balances)
            if (Node.FindOrNull(label) is Widget widget) shownBalances.Add((widget, new(widget, amount)));
        if (Node.FindOrNull("vouchers") is not Widget voucherButton) return;
        if (UserManager.Instance.MayPay) voucherButton.Clicked += () => Panel.GetOrCreate(Scene, "topup")?.Open();
        else
        {
            voucherButton.TakesTouches = false;
            voucherButton.Find("moreVouchers").Visible = false;
        }
    }

    protected override void OnShow()
    {
        isLoaded = UserManager.Instance.userDataObjectId != "";
        if (!isLoaded) return;
        foreach (var (_, balance) in shownBalances) balance.ShowAtOnce();
    }

    protected override void OnUpdate(float time)
    {
        if (!isLoaded) OnShow();
        if (!isLoaded) return;
        foreach (var (label, balance) in shownBalances)
        {
            if (!balance.Update(time)) continue;
            GUISoundManager.Instance?.PlayCoinsCountedSound();
            new ScaleFeedback(label, SwellTime, SwellScale).Play(App);
        }
    }
}
