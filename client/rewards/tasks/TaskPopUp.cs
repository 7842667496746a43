namespace Velmora.Client.Rewards;

/// <summary>
/// The rewards of tasks: either before the player claims them, with a button to leave them for later, or after all have
/// been claimed.
/// </summary>
sealed class TaskPopUp() : Panel("", "taskPopUp", opens: static _ => { }, closes: static _ => { })
{
    const float Gap = 300;

    [Id] readonly Widget title = null!, coinTxt2 = null!, voucherTxt2 = null!, xpTxt = null!, cancelLabel = null!,
        confirmLabel = null!;
    [Id] readonly Node coinGain = null!, voucherGain = null!, xpGain = null!;
    Func<Task>? confirmAction;
    Action? left;
    float aside;

    protected override void OnCreate()
    {
        aside = confirmLabel.Position.X;
        title.Text = MenuManager.Localization("已领取物品");
        cancelLabel.Clicked += () =>
        {
            GUISoundManager.Instance?.PlayBackReturnSound();
            Close();
        };
        confirmLabel.OnTapAsync(async () =>
        {
            var take = confirmAction;
            if (take != null) await take();
            if (!IsDestroyed && take == confirmAction) Close();         // else it asks about another task by now
        });
    }

    public override void Close()
    {
        base.Close();
        (var then, left) = (left, null);
        then?.Invoke();
    }

    /// <param name="confirmed">takes it; null: it is the player's already</param>
    /// <param name="left">runs when the window closes, whichever way</param>
    public void Show(int coins, int vouchers, int xp, Func<Task>? confirmed = null, Action? left = null)
    {
        (confirmAction, this.left) = (confirmed, left);
        coinTxt2.Text = $"+{coins}";
        voucherTxt2.Text = $"+{vouchers}";
        xpTxt.Text = $"+{xp}";
        coinGain.Visible = coins > 0;
        voucherGain.Visible = vouchers > 0;
        xpGain.Visible = xp > 0;
        var shown = new[] { coinGain, voucherGain, xpGain }.Where(static gain => gain.Visible).ToArray();
        for (int i = 0; i < shown.Length; i++) shown[i].Position.X = (i - (shown.Length - 1) / 2f) * Gap;
        cancelLabel.Visible = confirmed != null;
        confirmLabel.Text = MenuManager.Localization(confirmed != null ? "领取" : "确定");
        confirmLabel.Position.X = confirmed != null ? aside : 0;
        Open();
    }
}
