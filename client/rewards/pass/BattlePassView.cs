/*
 * Holds the two tabs and the two purchase windows, and keeps them in step. Each of these four gets
 * Refresh as its onChanged, so a claim or purchase in one redraws the header and both tabs.
 * Refresh reads the season, which is why Open stops until it has loaded.
 */
namespace Velmora.Client.Rewards;

/// <summary>The panel of the season. One tab shows the rewards, the other one the tasks that lead to them.</summary>
public sealed class BattlePassView()
    : Panel("pass", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly Node signInRedDots = null!;
    [Id] readonly Widget seasonNameText = null!, endTimeText = null!;
    Pages pages = null!;
    BattlePassRewardsView rewardsView = null!;
    BattlePassTaskView taskView = null!;

    static BattlePassManager Pass => BattlePassManager.Instance;

    protected override void OnCreate()
    {
        rewardsView = Widgets.Find("rewardsView").Attach(new BattlePassRewardsView(Refresh));
        taskView = Widgets.Find("taskView").Attach(new BattlePassTaskView(Refresh));
        pages = new(Widgets, ["toggle0", "toggle1"], ["rewardsView", "taskView"]);
        // The windows belong to this panel, but the buttons that open them are in the rewards tab,
        // which must be attached first.
        rewardsView.AddWindows(AddWindow("BuyBattlePassView", new BuyBattlePassView(Refresh)),
            AddWindow("buyElitePassView", new BuyElitePassView(Refresh)));
    }

    /// <summary>Does nothing before the season has loaded.</summary>
    public override void Open()
    {
        if (!Pass.IsKnown) return;
        pages.Show(0);
        base.Open();
        Refresh();
        // Refresh scrolls only when the level has changed; this call brings the list back to the
        // current level at each opening.
        rewardsView.ScrollToLevel();
    }

    protected override void OnDataChanged() => Refresh();

    void Refresh()
    {
        seasonNameText.Text = MenuManager.Localization("S{0}赛季").Replace("{0}", Numbers.Format(Pass.Season.seasonId));
        string endTime = DateTimeUtil.ShortDate(DateTimeUtil.ToLocalTime(Pass.Season.seasonEndTime));
        endTimeText.Text = $"{MenuManager.Localization("赛季结束时间")} {endTime}";
        // Marks the weekly experience as long as it is unclaimed.
        signInRedDots.Visible = !Pass.Season.currentWeeklyTasks.isSignin;
        rewardsView.Refresh();
        taskView.Refresh();
    }
}
