using Velmora.Client.Rewards;

namespace Velmora.Client.Social;

/// <summary>The panel with the player's mails. Players can claim the rewards one by one, or all at once.</summary>
public sealed class MailView() : Panel("mail", "MailView", opens: static sounds => sounds.PlayCommonButtonClick())
{
    /// <summary>The list of mails.</summary>
    [Id] readonly ScrollList itemParent = null!;
    [Id] readonly Node emptyContent = null!;
    [Id] readonly Widget deleteBtn = null!, receiveBtn = null!;
    MailBox box = null!;
    MailPopUp mailPopUp = null!;

    protected override void OnCreate()
    {
        box = new(text => ShowToast(text));
        mailPopUp = AddWindow("mailPopUp", new MailPopUp());
        BalanceBar.AddTo(Widgets);
        itemParent.Bind = ShowMail;
        itemParent.OnTap(i => OpenMail(box.Mails[i]));
        deleteBtn.Clicked += OnDeleteAll;
        receiveBtn.OnTapAsync(OnClaimAllRewards);
        Refresh();
    }

    protected override void OnShow()
    {
        mailPopUp.Widgets.Visible = false;
        if (GUIFeedbacksManager.Instance?.Home?.FindOrNull("mailRedDot") is { } dot) dot.Visible = false;
        _ = Cloud.RunAndLogErrors(async () =>
        {
            await (box.IsKnown ? box.Load() : LoadingOverlay.Load(Node, box.Load));
            Refresh();
        });
    }

    void Refresh()
    {
        (itemParent.Count, emptyContent.Visible) = (box.Mails.Count, box.IsKnown && box.Mails.Count == 0);
        (deleteBtn.Visible, receiveBtn.Visible) = (box.Mails.Count > 0, box.HasRewards);
        itemParent.Refresh();
        OnDataChanged();
    }

    void ShowMail(Node row, int i)
    {
        var mail = box.Mails[i];
        row.Alpha = mail.IsOpen ? .3f : 1;
        row.Find<Widget>("titleTxt").Text = mail.Title;
        row.Find<Widget>("dateTxt").Text = mail.Date(DateTimeUtil.GetLocalTime());
        var chest = row.Find<Widget>("treasureBox");
        chest.Visible = mail.HasReward;
        if (mail.IsReceived) chest.Look = "chest_open";
        else chest.Look = mail.IsMoney ? "chest_1" : "chest_2";
    }

    void OpenMail(Mail mail)
    {
        box.Open(mail);
        Refresh();
        // The button does what its label says, even if another claim changes the mail while the window is open.
        bool isClaim = mail.HasUnclaimedReward;
        mailPopUp.Show(mail, () => _ = PressHandler.Run(App, async () =>
        {
            await (isClaim ? Claim(mail) : LoadingOverlay.ShowWhile(Node, box.Remove(mail)));
            Refresh();
        }));
    }

    async Task Claim(Mail mail)
    {
        var received = await Receive([mail]);
        if (mail.IsMoney ? received.Money.Count > 0 : received.HeroesAndSkins.Count > 0) ShowToast("领取成功");
        if (IsDestroyed) return;
        foreach (var money in received.Money) RewardFlight.Unwrap(Scene, RewardInfo.Of(money), Widgets.Bounds.Middle);
        if (IsOpen && received.HeroesAndSkins.Count > 0 && RewardHeroInfo.Of(mail.Reward) is { } look)
            GetOrCreate<ClaimRewardsView>(Scene).ShowNew(look);
    }

    async Task OnClaimAllRewards()
    {
        var received = await Receive(box.Mails);
        if (received.IsEmpty) return;
        GUISoundManager.Instance?.PlayReceivingRewardSound();
        if (IsOpen) mailPopUp.Show(received);
        else ShowToast("领取成功");                                   // the player has closed the mails in the meantime
    }

    async Task<Received> Receive(IReadOnlyList<Mail> mails)
    {
        var received = await box.Claim(mails);
        Refresh();
        if (received.IsEmpty && mails.Any(static mail => mail.HasUnclaimedReward))
            ShowToast(received.Failure.GetFailureText(FailureTexts.Reward));
        return received;
    }

    void OnDeleteAll()
    {
        Confirm("提示", "确定删除所有已读邮件吗？", "确定", async () =>
        {
            if (box.HasRewards)
            {
                ShowToast("还有未领取奖励的邮件，可在领取奖励后快速删除");
                return;
            }
            await box.Remove([.. box.Mails.Where(static mail => mail is { IsOpen: true, HasUnclaimedReward: false })]);
            Refresh();
            if (box.Mails.Count > 0) ShowToast("还有未读取的邮件哦，可在读取后快速删除");
        });
    }
}
