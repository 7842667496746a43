/*
 * Lists the mails held by a MailBox and lets the player open, claim and delete them. The MailBox
 * changes the mails and their order, but doesn't redraw anything, so Refresh has to follow every
 * load, opening, claim or deletion. Tapping a row opens the MailPopUp, whose button then claims or
 * deletes that mail. Single and joint claims both go through ClaimRewards, which also reports
 * failures.
 */
using Velmora.Client.Rewards;

namespace Velmora.Client.Social;

/// <summary>The panel with the player's mails. Players can claim the rewards one by one, or all at once.</summary>
public sealed class MailView() : Panel("mail", "MailView", opens: static sounds => sounds.PlayCommonButtonClick())
{
    /// <summary>The list of mails.</summary>
    [Id] readonly ScrollList itemParent = null!;
    [Id] readonly Node emptyContent = null!;
    [Id] readonly Widget deleteBtn = null!, receiveBtn = null!;
    MailBox mailBox = null!;
    MailPopUp mailPopUp = null!;

    protected override void OnCreate()
    {
        mailBox = new(text => ShowToast(text));
        mailPopUp = AddWindow("mailPopUp", new MailPopUp());
        BalanceBar.AddTo(Widgets);
        itemParent.Bind = ShowMail;
        itemParent.OnTap(i => OpenMail(mailBox.Mails[i]));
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
            // Only the first load is covered by the overlay. Later ones leave the known mails
            // usable until the new list arrives.
            await (mailBox.IsKnown ? mailBox.Load() : LoadingOverlay.Load(Node, mailBox.Load));
            Refresh();
        });
    }

    void Refresh()
    {
        itemParent.Count = mailBox.Mails.Count;
        // Before the first successful load, an empty list doesn't yet mean that the player has no
        // mails.
        emptyContent.Visible = mailBox.IsKnown && mailBox.Mails.Count == 0;
        (deleteBtn.Visible, receiveBtn.Visible) = (mailBox.Mails.Count > 0, mailBox.HasRewards);
        itemParent.Refresh();
        OnDataChanged();
    }

    void ShowMail(Node row, int i)
    {
        var mail = mailBox.Mails[i];
        row.Alpha = mail.IsOpen ? .3f : 1;
        row.Find<Widget>("titleTxt").Text = mail.Title;
        row.Find<Widget>("dateTxt").Text = mail.FormatDate(DateTimeUtil.GetLocalTime());
        var chest = row.Find<Widget>("treasureBox");
        chest.Visible = mail.HasReward;
        // A claimed reward shows the open chest, whatever its kind. Otherwise money and heroes or
        // skins have different chests.
        if (mail.IsReceived) chest.Look = "chest_open";
        else chest.Look = mail.IsMoney ? "chest_1" : "chest_2";
    }

    void OpenMail(Mail mail)
    {
        // Opening sorts the mail among the read ones, so row numbers change. That is why the code
        // below holds on to the mail itself, not its index.
        mailBox.Open(mail);
        Refresh();
        // The button does what its label says, even if another claim changes the mail while the window is open.
        bool isClaim = mail.HasUnclaimedReward;
        mailPopUp.Show(mail, () => _ = PressHandler.Run(App, async () =>
        {
            await (isClaim ? Claim(mail) : LoadingOverlay.ShowWhile(Node, mailBox.Remove(mail)));
            Refresh();
        }));
    }

    async Task Claim(Mail mail)
    {
        var claimedRewards = await ClaimRewards([mail]);
        // The toast appears only if the player got the kind of reward that the mail promised.
        // Someone who gets coins in place of a hero they own sees the message from MailBox
        // instead, and a reward already claimed on another device brings no toast.
        if (mail.IsMoney ? claimedRewards.Money.Count > 0 : claimedRewards.HeroesAndSkins.Count > 0) ShowToast("领取成功");
        // The panel may have been destroyed while the server was answering, and the animations
        // below need its scene and widgets.
        if (IsDestroyed) return;
        foreach (var money in claimedRewards.Money)
            RewardFlight.Unwrap(Scene, RewardInfo.Of(money), Widgets.Bounds.Middle);
        if (IsOpen && claimedRewards.HeroesAndSkins.Count > 0 && RewardHeroInfo.Of(mail.Reward) is { } heroOrSkin)
            GetOrCreate<ClaimRewardsView>(Scene).ShowNew(heroOrSkin);
    }

    async Task OnClaimAllRewards()
    {
        var claimedRewards = await ClaimRewards(mailBox.Mails);
        // ClaimRewards has already told the player about a failure.
        if (claimedRewards.IsEmpty) return;
        GUISoundManager.Instance?.PlayReceivingRewardSound();
        if (IsOpen) mailPopUp.Show(claimedRewards);
        else ShowToast("领取成功");                                   // the player has closed the mails in the meantime
    }

    async Task<ClaimedRewards> ClaimRewards(IReadOnlyList<Mail> mails)
    {
        var claimedRewards = await mailBox.Claim(mails);
        Refresh();
        // Reports a failure only if nothing at all was gained and a reward is still open. If one
        // of three claims succeeds, the other two fail silently, but their mails stay unclaimed
        // and can be tried again.
        if (claimedRewards.IsEmpty && mails.Any(static mail => mail.HasUnclaimedReward))
            ShowToast(claimedRewards.Failure.GetFailureText(FailureTexts.Reward));
        return claimedRewards;
    }

    void OnDeleteAll()
    {
        Confirm("提示", "确定删除所有已读邮件吗？", "确定", async () =>
        {
            // Checked after the confirmation, because the mails may change while the question is
            // open.
            if (mailBox.HasRewards)
            {
                ShowToast("还有未领取奖励的邮件，可在领取奖励后快速删除");
                return;
            }
            // Unread mails are kept, and so are read ones whose reward this client doesn't know,
            // which HasRewards leaves out.
            await mailBox.Remove([.. mailBox.Mails.Where(static mail =>
                mail is { IsOpen: true, HasUnclaimedReward: false })]);
            Refresh();
            if (mailBox.Mails.Count > 0) ShowToast("还有未读取的邮件哦，可在读取后快速删除");
        });
    }
}
