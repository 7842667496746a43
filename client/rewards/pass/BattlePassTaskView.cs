/*
 * Shows the tasks of one week, chosen with the arrows, and lets the player claim the weekly
 * experience. The chosen week is the only state kept here; the rest is read from the manager's
 * Season at each Refresh, which sets the number of rows that ShowTask then fills. OnShow returns
 * to the current week. The claim concerns the current week whichever week is shown, and onChanged
 * then redraws the whole panel.
 */
namespace Velmora.Client.Rewards;

/// <summary>
/// The season's tasks, one week at a time, and the button that claims the experience of the current week.
/// </summary>
public sealed class BattlePassTaskView(Action onChanged) : Component
{
    const string Yellow = "<color=#FED702>", Green = "<color=#70CE61>";

    [Id] readonly Widget levelTxt = null!, levelNameTxt = null!, expOnlineTxt = null!, cycleTxt = null!,
        tipsTxt = null!, leftArrow = null!, rightArrow = null!, signin = null!;

    /// <summary>Shown if the player has claimed the experience of the current week.</summary>
    [Id] readonly Node signinIcon = null!;
    [Id] readonly Node nextWeekTips = null!;
    [Id] readonly ScrollList tasks = null!;

    /// <summary>The week that is shown.</summary>
    int cycle = 1;

    static BattlePassManager Pass => BattlePassManager.Instance;

    /// <summary>The week whose tasks count now. The tasks of the last week count until the season ends.</summary>
    static int CurrentWeek => Math.Min(Pass.Season.cycle, BattlePassTasks.Weeks);

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        tasks.Bind = ShowTask;
        leftArrow.Clicked += () => OnChangeCycle(-1);
        rightArrow.Clicked += () => OnChangeCycle(1);
        signin.OnTapAsync(OnSignin);
    }

    protected override void OnShow()
    {
        cycle = CurrentWeek;
        Refresh();
    }

    void OnChangeCycle(int step)
    {
        // The limits keep GetWeeklyTasks within the season's weeks, even if an arrow is pressed at
        // either end.
        cycle = Math.Clamp(cycle + step, 1, BattlePassTasks.Weeks);
        Refresh();
    }

    public void Refresh()
    {
        var week = Pass.Season.GetWeeklyTasks(cycle);
        levelTxt.Text = Numbers.Format(Pass.Season.level);
        levelNameTxt.Text = MenuManager.Localization("战令等级") + Numbers.Format(Pass.Season.level);
        expOnlineTxt.Text =
            $"{MenuManager.Localization("本周经验上限")}{Yellow}{week.exp}</color>/{SeasonPass.canGainedMaxExp}";
        cycleTxt.Text = string.Format(MenuManager.Localization("第{0}周任务"), cycle);
        var remainingTime = Pass.Season.thisWeekEndTime - DateTimeUtil.GetWorldTime();
        // The week can end before new data arrives; this shows 0 days and 0 hours instead of
        // negative numbers.
        if (remainingTime < TimeSpan.Zero) remainingTime = default;
        // These are parts, not totals: 2 days, 5 hours and 40 minutes appear as 2 and 5.
        tipsTxt.Text = string.Format(MenuManager.Localization("本周剩余{0}天{1}小时"), remainingTime.Days,
            remainingTime.Hours);
        tipsTxt.Visible = cycle == CurrentWeek;
        // Reads the current week, not the shown one, so the button stays available while the
        // player looks at other weeks.
        signin.Visible = !Pass.Season.currentWeeklyTasks.isSignin;
        signinIcon.Visible = Pass.Season.currentWeeklyTasks.isSignin;
        (leftArrow.Visible, rightArrow.Visible) = (cycle != 1, cycle <= CurrentWeek && cycle != BattlePassTasks.Weeks);
        // The player can look one week ahead: if week 3 is current, the right arrow is visible in
        // week 3 but not in week 4. There this notice replaces the tasks.
        nextWeekTips.Visible = cycle > CurrentWeek;
        tasks.Count = cycle > CurrentWeek ? 0 : week.taskInfos.Count;
        tasks.Refresh();
    }

    void ShowTask(Node row, int i)
    {
        var task = Pass.Season.GetWeeklyTasks(cycle).taskInfos[i];
        if (BattlePassTasks.GetBattlePassTask(task.id, out bool isWeekly) is not { } rules) return;
        row.Find<Widget>("label").Look = isWeekly ? "calendar" : "refresh";  // once a week, or repeatable
        row.Find<Widget>("expTxt").Text =
            Numbers.Format(isWeekly ? SeasonPass.weeklyTaskExpValue : SeasonPass.dailyTaskExpValue);
        string goal = string.Format(MenuManager.Localization(rules.content), rules.maxProgress);
        // Progress can exceed the goal; 7 of 5 is shown as 5/5.
        row.Find<Widget>("titleTxt").Text =
            $"{goal} ({Yellow}{Math.Clamp(task.progress, 0, rules.maxProgress)}</color>/{rules.maxProgress})";
        var result = row.Find<Widget>("resultTxt");
        // This case comes first, so a past week's tasks read as ended even if they were completed.
        // CurrentWeek stops at the last week, whose tasks therefore never get this text.
        if (cycle < CurrentWeek) result.Text = MenuManager.Localization("已结束");
        else if (!isWeekly)
            result.Text = string.Format(MenuManager.Localization("完成次数{0}"), $"{Yellow}{task.count}</color>");
        else if (task.progress < rules.maxProgress) result.Text = MenuManager.Localization("未完成");
        else result.Text = $"{Green}{MenuManager.Localization("已完成")}</color>";
    }

    /// <summary>Claims the experience that players get once a week.</summary>
    async Task OnSignin()
    {
        // Signin returns only an outcome, so the amount to show is worked out here, before the
        // wait, from the pass the player has at the press.
        int experience = Pass.Season.isBuyElite ? SeasonPass.EliteSigninExp : SeasonPass.SigninExp;
        var outcome = await Pass.Signin();
        if (IsDestroyed) return;
        onChanged();
        if (outcome != Outcome.Done)
            MessagesUI.AddTo(Scene).AddMessage(outcome.GetFailureText(FailureTexts.Reward), "", MessageLevel.None);
        else Panel.GetOrCreate<ClaimRewardsView>(Scene).Show(RewardInfo.Experience(experience));
    }
}
