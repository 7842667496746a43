namespace Velmora.Client.Rewards;

/// <summary>
/// The window with the rewards of tasks. If the player hasn't claimed them yet, it also has a button that cancels.
/// </summary>
sealed class TaskPopUp() : Panel("", "taskPopUp", opens: static _ => { }, closes: static _ => { })
{
    const float Gap = 300;

    [Id] readonly Widget title = null!, coinTxt2 = null!, voucherTxt2 = null!, xpTxt = null!, cancelLabel = null!,
        confirmLabel = null!;
    [Id] readonly Node coinGain = null!, voucherGain = null!, xpGain = null!;
    Func<Task>? confirmAction;
    Action? onClosed;
    float confirmX;

    protected override void OnCreate()
    {
        confirmX = confirmLabel.Position.X;
        title.Text = MenuManager.Localization("已领取物品");
        cancelLabel.Clicked += () =>
        {
            GUISoundManager.Instance?.PlayBackReturnSound();
            Close();
        };
        confirmLabel.OnTapAsync(async () =>
        {
            var action = confirmAction;
            if (action != null) await action();
            if (!IsDestroyed && action == confirmAction) Close();         // unless the window shows another task now
        });
    }

    public override void Close()
    {
        base.Close();
        (var callback, onClosed) = (onClosed, null);
        callback?.Invoke();
    }

    /// <param name="claim">claims the rewards; null if they have been claimed</param>
    /// <param name="onClosed">called when the window closes, whichever button closes it</param>
    public void Show(int coins, int vouchers, int xp, Func<Task>? claim = null, Action? onClosed = null)
    {
        confirmAction = claim;
        this.onClosed = onClosed;
        coinTxt2.Text = $"+{coins}";
        voucherTxt2.Text = $"+{vouchers}";
        xpTxt.Text = $"+{xp}";
        coinGain.Visible = coins > 0;
        voucherGain.Visible = vouchers > 0;
        xpGain.Visible = xp > 0;
        var visibleGains = new[] { coinGain, voucherGain, xpGain }.Where(static gain => gain.Visible).ToArray();
        for (int i = 0; i < visibleGains.Length; i++)
            visibleGains[i].Position.X = (i - (visibleGains.Length - 1) / 2f) * Gap;
        cancelLabel.Visible = claim != null;
        confirmLabel.Text = MenuManager.Localization(claim != null ? "领取" : "确定");
        confirmLabel.Position.X = claim != null ? confirmX : 0;
        Open();
    }
}
