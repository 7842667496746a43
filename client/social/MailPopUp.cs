/*
 * Shows either one mail or the rewards of a joint claim in the same window. Both public Show
 * methods call the private one, which sets what the two forms share, hides the list of rewards and
 * opens the window; only afterwards do they set their own parts, so that order matters. The
 * confirm button hides the window and runs the action that the caller passed in.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Rewards;

namespace Velmora.Client.Social;

/// <summary>The window that shows a mail, or the rewards that the player has claimed from several mails.</summary>
sealed class MailPopUp() : Panel("", opens: static _ => { }, closes: static sounds => sounds.PlayBackReturnSound())
{
    const float HeightWithReward = 206, Height = 430;           // of the text's visible part
    const float MaxHeight = 100_000;                            // more than any text needs

    [Id] readonly Widget popTitle = null!, coin = null!, coinCount = null!, cancelLabel = null!, confirmLabel = null!;
    [Id] readonly Node coinView = null!, heroSkinView = null!;

    /// <summary>The text of the mail.</summary>
    [Id] readonly ScrollList scrollView = null!;

    /// <summary>The rewards that the player has claimed from several mails.</summary>
    [Id] readonly ScrollList receivedAllRewardView = null!;
    Widget messageWidget = null!;
    ClaimedRewards claimedRewards = new([], []);
    Action? confirmAction;
    float messageTop, rewardsX, confirmX;

    protected override void OnCreate()
    {
        // The position is the centre of the list, so this is its top edge. Show keeps that edge
        // fixed when it changes the height.
        messageTop = scrollView.Position.Y - scrollView.Size.Y / 2;
        rewardsX = receivedAllRewardView.Position.X;
        confirmX = confirmLabel.Position.X;
        // The list scrolls one single row, the text. The widget has to be created before CreateRow
        // is replaced, because from then on the list gets this same widget whenever it asks for a
        // row.
        messageWidget = (Widget)scrollView.CreateRow();
        messageWidget.Attach(new LinkOpener());
        scrollView.CreateRow = () => messageWidget;
        scrollView.Count = 1;
        cancelLabel.Clicked += Close;
        // The panel below also has a close button, which is visible through the shade. Players who tap that button want
        // to close this window.
        Widgets.Find<Widget>("shade").Clicked += Close;
        confirmLabel.Clicked += () =>
        {
            // The window is hidden before the action runs, so the action can open something else.
            // For claimed rewards the action is null, and the button only closes the window.
            Widgets.Visible = false;
            confirmAction?.Invoke();
        };
        receivedAllRewardView.Bind = ShowPrize;
    }

    public void Show(Mail mail, Action onConfirm)
    {
        string claimedNote = mail is { HasReward: true, IsReceived: true } ? $"({MenuManager.Localization("已领取")})"
            : "";
        Show(mail.Title + claimedNote, mail.Content, mail.HasUnclaimedReward ? "领取" : "删除", "关闭", onConfirm);
        // An amount that couldn't be read leaves Count at 0 and the mail unknown, so no "x0"
        // appears.
        coinView.Visible = mail.IsMoney && mail.IsKnown;
        coin.Look = mail.Kind == Mail.RewardType.Coins ? "coin" : "voucher";
        heroSkinView.Visible = mail.Hero != null;
        coinCount.Text = "x" + Numbers.Format(mail.Count);
        heroSkinView.Find<Widget>("portraitImg").Look = GetPortraitLook(mail);
        // A mail keeps the short text area even after its reward has been claimed, as the reward
        // stays visible. With a reward, the centre is 103 below the top edge, otherwise 215.
        float height = mail.HasReward ? HeightWithReward : Height;
        (scrollView.Size.Y, scrollView.Position.Y) = (height, messageTop + height / 2);
        // Only texts with at least one Chinese character are sent for translation. The window
        // shows the untranslated text in the meantime.
        if (mail.Content.Any(static letter => letter is >= '一' and <= '鿿'))
            _ = Cloud.RunAndLogErrors(() => Translate(mail.Content));
    }

    public void Show(ClaimedRewards rewards)
    {
        // ShowPrize reads this field, so it must be set before the list gets its count and is
        // refreshed.
        this.claimedRewards = rewards;
        Show(MenuManager.Localization("奖励"), "", "确定", "", null);
        coinView.Visible = false;
        heroSkinView.Visible = false;
        receivedAllRewardView.Visible = true;
        receivedAllRewardView.Count = rewards.Money.Count + rewards.HeroesAndSkins.Count;
        // Centres a first row that isn't full. With 4 columns and 2 rewards, 2 columns are empty,
        // so the list moves right by one step; with 4 or more rewards it stays at rewardsX.
        int emptyColumns = Math.Max(0, receivedAllRewardView.Columns - receivedAllRewardView.Count);
        receivedAllRewardView.Position.X = rewardsX + emptyColumns * receivedAllRewardView.Step.X / 2;
        receivedAllRewardView.Refresh();
    }

    /// <param name="cancel">label of the button that cancels; "" for no such button</param>
    void Show(string title, string message, string confirm, string cancel, Action? onConfirm)
    {
        popTitle.Text = title;
        messageWidget.Text = message;
        confirmLabel.Text = MenuManager.Localization(confirm);
        cancelLabel.Text = MenuManager.Localization(cancel);
        cancelLabel.Visible = cancel != "";
        CloseButton = cancelLabel.Visible ? cancelLabel : confirmLabel;
        // A lone confirm button moves to the middle.
        confirmLabel.Position.X = cancelLabel.Visible ? confirmX : 0;
        FitMessage();
        confirmAction = onConfirm;
        receivedAllRewardView.Visible = false;
        Open();
    }

    void FitMessage()
    {
        // Measures the text at its current width with practically unlimited height. The result
        // becomes the row's height and step, so that the list can scroll through all of it. Call
        // this after each change of the text.
        messageWidget.Size.Y = messageWidget.GetSizeForText(messageWidget.Size with { Y = MaxHeight }).Y;
        scrollView.Step.Y = messageWidget.Size.Y;
        scrollView.Offset = 0;
    }

    /// <summary>Translates the text, because mails to all players are written in Chinese.</summary>
    async Task Translate(string content)
    {
        if (await MenuManager.TranslateText(messageWidget, content)) FitMessage();
    }

    void ShowPrize(Node row, int i)
    {
        // Money comes first, then heroes and skins. With 2 money rewards, entry 2 is therefore the
        // first hero or skin.
        var money = i < claimedRewards.Money.Count ? RewardInfo.Of(claimedRewards.Money[i]) : null;
        (row.Find("coinObj").Visible, row.Find("heroOrSkinObj").Visible) = (money != null, money == null);
        row.Find<Widget>("coinTxt").Text = money != null ? "x" + Numbers.Format(money.count) : "";
        if (money != null) row.Find<Widget>("coinObj").Look = money.icon;
        else row.Find<Widget>("portraitImg").Look =
            GetPortraitLook(claimedRewards.HeroesAndSkins[i - claimedRewards.Money.Count]);
    }

    // Returns "" for a mail without a known hero. The skin is 0 for a plain hero.
    static string GetPortraitLook(Mail mail) =>
        mail.Hero is { } hero ? "cat/" + HeroCollection.GetArtName(hero, mail.Skin) : "";
}
