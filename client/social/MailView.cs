using Velmora.Client.Rewards;

namespace Velmora.Client.Social;

/// <summary>The player's mails. Rewards can be claimed one by one, or all at once.</summary>
public sealed class MailView() : Panel("mail", "MailView", opens: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly ScrollList itemParent = null!;
    [Id] readonly Node emptyContent = null!;
    [Id] readonly Widget deleteBtn = null!, receiveBtn = null!;
    MailBox box = null!;
    MailPopUp mailPopUp = null!;

    protected override void OnCreate()
    {
        box = new(text => Say(text));
        mailPopUp = Inside("mailPopUp", new MailPopUp());
        Purse.AddTo(Widgets);
        itemParent.Bind = ShowMail;
        itemParent.OnTap(i => OpenMail(box.Mails[i]));
        deleteBtn.Clicked += OnDeleteAll;
        receiveBtn.OnTap(OnClaimAllRewards);
        Refresh();
    }

    protected override void OnShow()
    {
        mailPopUp.Widgets.Visible = false;
        if (GUIFeedbacksManager.Instance?.Home?.Seek("mailRedDot") is { } dot) dot.Visible = false;
        _ = Cloud.Alone(async () =>
        {
            await (box.IsKnown ? box.Load() : Waiting.Until(Node, box.Load));
            Refresh();
        });
    }

    void Refresh()
    {
        (itemParent.Count, emptyContent.Visible) = (box.Mails.Count, box.IsKnown && box.Mails.Count == 0);
        (deleteBtn.Visible, receiveBtn.Visible) = (box.Mails.Count > 0, box.HasRewards);
        itemParent.Refresh();
        OnNews();
    }

    void ShowMail(Node row, int i)
    {
        var mail = box.Mails[i];
        row.Alpha = mail.IsOpen ? .3f : 1;
        row.Find<Widget>("titleTxt").Text = mail.Title;
        row.Find<Widget>("dateTxt").Text = mail.Date(DateTimeUtil.GetLocalTime());
        var chest = row.Find<Widget>("treasureBox");
        (chest.Visible, chest.Look) = (mail.HasReward, mail.IsReceived ? "chest_open" : mail.IsMoney ? "chest_1" : "chest_2");
    }

    void OpenMail(Mail mail)
    {
        box.Open(mail);
        Refresh();
        bool takes = mail.IsWaiting;                            // what the button says, even if another claim is in progress
        mailPopUp.Show(mail, () => _ = Press.Run(App, async () =>
        {
            await (takes ? Take(mail) : Waiting.For(Node, box.Remove(mail)));
            Refresh();
        }));
    }

    async Task Take(Mail mail)
    {
        var received = await Receive([mail]);
        if (mail.IsMoney ? received.Money.Count > 0 : received.Unlocked.Count > 0) Say("领取成功");
        if (IsDestroyed) return;
        foreach (var money in received.Money) Flight.Unwrap(Scene, RewardInfo.Of(money), Widgets.Place.Middle);
        if (IsOpen && received.Unlocked.Count > 0 && RewardHeroInfo.Of(mail.Reward) is { } look) Of<ClaimRewardsView>(Scene).ShowNew(look);
    }

    async Task OnClaimAllRewards()
    {
        var received = await Receive(box.Mails);
        if (received.IsEmpty) return;
        GUISoundManager.Instance?.PlayReceivingRewardSound();
        if (IsOpen) mailPopUp.Show(received);
        else Say("领取成功");                                   // the player has closed the mails in the meantime
    }

    async Task<Received> Receive(IReadOnlyList<Mail> mails)
    {
        var received = await box.Take(mails);
        Refresh();
        if (received.IsEmpty && mails.Any(static mail => mail.IsWaiting)) Say(received.Failure.Why(Wanted.Reward));
        return received;
    }

    void OnDeleteAll()
    {
        Ask("提示", "确定删除所有已读邮件吗？", "确定", async () =>
        {
            if (box.HasRewards)
            {
                Say("还有未领取奖励的邮件，可在领取奖励后快速删除");
                return;
            }
            await box.Remove([.. box.Mails.Where(static mail => mail is { IsOpen: true, IsWaiting: false })]);
            Refresh();
            if (box.Mails.Count > 0) Say("还有未读取的邮件哦，可在读取后快速删除");
        });
    }
}
