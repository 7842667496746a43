namespace Velmora.Client.Core;

/// <summary>
/// The player's balances at the top right of a page. What comes rings and is counted up; a tap on the vouchers leads to where there are
/// more.
/// </summary>
public sealed class Purse : Component
{
    const float Swelling = .5f, Swollen = 1.3f;

    static readonly (string Label, Func<int> Amount)[] balances =
        [("coinTxt", static () => UserManager.Instance.Coin), ("voucherTxt", static () => UserManager.Instance.Voucher),
            ("cashTxt", static () => UserManager.Instance.Cash)];

    readonly List<(Widget Label, CountingLabel Balance)> shown = [];

    /// <summary>What the player had before hasn't just come: home is there before his account.</summary>
    bool isKnown;

    /// <summary>Nothing happens where a screen shows no balance.</summary>
    public static void AddTo(Node screen)
    {
        if (balances.Any(balance => screen.Seek(balance.Label) != null)) screen.Attach(new Purse());
    }

    /// <summary>What flies to one of its labels is counted when it arrives.</summary>
    public static void Await(Node label, float seconds)
    {
        for (var node = label; node != null; node = node.Parent)
            if (node.Component<Purse>() is { } purse)
            {
                foreach (var (own, balance) in purse.shown) if (own == label) balance.Wait = seconds;
                return;
            }
    }

    protected override void OnCreate()
    {
        foreach (var (label, amount) in balances)
            if (Node.Seek(label) is Widget widget) shown.Add((widget, new(widget, amount)));
        if (Node.Seek("vouchers") is not Widget more) return;
        if (UserManager.Instance.MayPay) more.Clicked += () => Panel.Of(Scene, "topup")?.Open();
        else (more.Solid, more.Find("moreVouchers").Visible) = (false, false);
    }

    protected override void OnShow()
    {
        isKnown = UserManager.Instance.userDataObjectId != "";
        foreach (var (_, balance) in shown) balance.Jump();
    }

    protected override void OnUpdate(float time)
    {
        if (!isKnown) OnShow();
        foreach (var (label, balance) in shown)
        {
            if (!balance.Update(time)) continue;
            GUISoundManager.Instance?.PlayCoinsCountedSound();
            new ScaleFeedback(label, Swelling, Swollen).Play(App);
        }
    }
}
