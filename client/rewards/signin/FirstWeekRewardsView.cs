/*
 * Fills the panel of the first seven rewards and passes taps on to whoever created it. The
 * constructor wires the widgets and both lists once. Show then takes a progress, derives the
 * arrays rewards and heroesAndSkins from it and refreshes the lists, whose rows are filled by
 * ShowReward and ShowLook. Claiming itself is left to the claim callback, so the rows change only
 * with another Show.
 */
using System.Globalization;

namespace Velmora.Client.Rewards;

/// <summary>
/// The daily rewards of a new account's first week. All seven are in a line. The heroes and skins among them are also
/// shown on a stage above.
/// </summary>
sealed class FirstWeekRewardsView
{
    static readonly string[] numerals = ["一", "二", "三", "四", "五", "六", "七"];

    // the heroes and skins, and all rewards
    [Id] readonly ScrollList displayRewardsItems = null!, rewardsItems = null!;
    [Id] readonly Widget tipsTxt = null!, receiveBtn = null!;

    readonly Node panel;
    /// <summary>
    /// Set by Show; the tap handler and ShowReward read it, so Show has to come before either.
    /// </summary>
    DailyRewardProgress progress = null!;
    /// <summary>
    /// Indexed by day from 0, with null where the progress has no reward for that day.
    /// </summary>
    RewardInfo?[] rewards = [];
    (int Day, RewardHeroInfo Look)[] heroesAndSkins = [];

    public FirstWeekRewardsView(Node panel, Action close, Action<Widget> claim)
    {
        this.panel = panel;
        IdAttribute.Bind(this, panel);
        var closeButton = panel.Find<Widget>("close");
        closeButton.Clicked += close;
        closeButton.Attach(new KeyShortcut());
        receiveBtn.Clicked += () => claim(receiveBtn);
        rewardsItems.Bind = ShowReward;
        // Only the row of the reward that is due reacts. When NextReward is null, no day equals it
        // and every tap is ignored.
        rewardsItems.OnTap(day => { if (day == progress.NextReward) claim((Widget)rewardsItems.Children[day]); });
        displayRewardsItems.Bind = ShowLook;
    }

    public bool IsShown { set => panel.Visible = value; }

    public void Show(DailyRewardProgress progress)
    {
        this.progress = progress;
        rewards = [.. Enumerable.Range(0, DailyRewardProgress.Length)
            .Select(day => progress.GetReward(day) is { } reward ? RewardInfo.Of(reward) : null)];
        // Keeps the day beside each look, as a row of the stage isn't a day: with heroes on days 0
        // and 5 only, row 1 stands for day 5.
        heroesAndSkins = [.. rewards.Index().Where(static entry => entry.Item is RewardHeroInfo)
            .Select(static entry => (entry.Index, (RewardHeroInfo)entry.Item!))];
        // The pattern fails when EventPeriod is null, and the text is then empty.
        tipsTxt.Text = progress.EventPeriod is var (start, end)
            ? string.Format(CultureInfo.InvariantCulture, "{0}{1:yyyy.MM.dd}~{2:yyyy.MM.dd}",
                MenuManager.Localization("活动时间")
                + LocalizationUtil.Colon, DateTimeUtil.ToLocalTime(start), DateTimeUtil.ToLocalTime(end)) : "";
        receiveBtn.Enabled = progress.NextReward != null;
        (rewardsItems.Count, displayRewardsItems.Count) = (DailyRewardProgress.Length, heroesAndSkins.Length);
        rewardsItems.Refresh();
        displayRewardsItems.Refresh();
    }

    /// <summary>
    /// Days count from 0 but titles from 1, so day 0 asks for the text "第一天".
    /// </summary>
    static string GetDayTitle(int day) => MenuManager.Localization("第" + ChangeNumeralsToChinese(day + 1) + "天");

    /// <summary>Returns a number from 1 to 7 as a Chinese character.</summary>
    public static string ChangeNumeralsToChinese(int value) =>
        value >= 1 && value <= numerals.Length ? numerals[value - 1] : "";

    void ShowReward(Node row, int day)
    {
        var rewardInfo = rewards[day];
        // Highlight today's reward, whether it is waiting or has been claimed.
        bool isClaimed = day < progress.ClaimedCount;
        // With three claimed and NextReward null, this is 3 - 1 = 2, the row claimed last; once
        // NextReward is 3, the light moves on to row 3.
        bool isToday = day == (progress.NextReward ?? progress.ClaimedCount - 1);
        (row.Find("checkMark").Visible, row.Find("lightObj").Visible) = (isClaimed, isToday);
        row.Find<Widget>("face").Look = isToday ? "row_own" : "row";
        row.Find("heroImg").Alpha = isClaimed ? .35f : 1;
        row.Find<Widget>("titleTxt").Text = GetDayTitle(day);
        row.Find<Widget>("heroImg").Look = rewardInfo?.icon ?? "";
        row.Find<Widget>("contentTxt").Text = rewardInfo switch
        {
            null => "",
            RewardHeroInfo => MenuManager.Localization(rewardInfo.name),
            _ => Numbers.Format(rewardInfo.count)
        };
    }

    void ShowLook(Node row, int i)
    {
        var (day, look) = heroesAndSkins[i];
        row.Find<Widget>("titleTxt").Text = GetDayTitle(day);
        var puppet = row.Scene!.App.PuppetFiles.Get("puppets/" + look.Look);
        // A row starts with a plain widget as its image, which gives way to a puppet that loops
        // "idle". When the row is filled again, the puppet node is there already and only its
        // puppet is exchanged.
        if (row.FindOrNull("image") is Widget image)
            PuppetNode.Replace(image, puppet).ClipPlayer.Play("idle", loops: true);
        else row.Find<PuppetNode>("image").ClipPlayer.Puppet = puppet;
    }
}
