/*
 * Keeps a sorted snapshot of the player's daily tasks together with the day they belong to, and
 * draws each row from it by index. Refresh replaces snapshot and day at once, when the panel is
 * shown, when data changes and after a claim. A claim sends that day and the challenge IDs to the
 * storage, for one task after a confirmation or for all waiting tasks in one request. The rewards
 * that come back then drive the toast, the sound, the pop-up and the flying rewards.
 */
namespace Velmora.Client.Rewards;

/// <summary>
/// The panel with the daily tasks. Tasks with rewards that can be claimed come first. The others show their progress.
/// </summary>
public sealed class TaskView() : Panel("tasks", "TaskView", opens: static sounds => sounds.PlayEnterTaskListSound())
{
    /// <summary>The list of tasks.</summary>
    [Id] readonly ScrollList itemParent = null!;
    [Id] readonly Widget receiveAllBtn = null!;
    TaskPopUp taskPopUp = null!;

    /// <summary>The tasks that are shown, those with unclaimed rewards first.</summary>
    DailyChallenge[] todaysChallenges = [];

    /// <summary>The day to which the tasks belong.</summary>
    string day = "";

    protected override void OnCreate()
    {
        taskPopUp = AddWindow("taskPopUp", new TaskPopUp());
        BalanceBar.AddTo(Widgets);
        itemParent.Bind = ShowTask;
        // Looks the task up at the moment of the tap, so the handler stays valid when Refresh
        // replaces the array.
        itemParent.OnTap(i => ConfirmClaim(todaysChallenges[i]), "receiveButton");
        receiveAllBtn.OnTapAsync(ReceivedAllReward);
    }

    protected override void OnShow()
    {
        taskPopUp.Widgets.Visible = false;
        Refresh();
    }

    protected override void OnDataChanged() => Refresh();

    void Refresh()
    {
        var tasks = UserManager.Instance.todaysChallenges;
        day = tasks?.day ?? "";
        // False sorts before true, so unreceived tasks lead, and among those the completed ones.
        // With A received, B unfinished and C completed but unreceived, the order is C, B, A.
        // Equal tasks keep their given order.
        todaysChallenges = [.. (tasks?.challenges ?? []).OrderBy(static task => task.rewardReceived)
            .ThenByDescending(static task => task.completed)];
        // The array must be replaced before this, because ShowTask indexes it for each row.
        itemParent.Count = todaysChallenges.Length;
        itemParent.Refresh();
        receiveAllBtn.Enabled = todaysChallenges.Any(static task => task.IsWaiting);
    }

    void ShowTask(Node row, int i)
    {
        var task = todaysChallenges[i];
        (((Widget)row).Look, row.Alpha) = (task.IsWaiting ? "row_own" : "row", task.rewardReceived ? .45f : 1);
        row.Find<Widget>("title").Text =
            MenuManager.Localization(task.name).Replace("{0}", Numbers.Format((int)task.maxProgress));
        var bar = row.Find<Widget>("bar");
        // Progress can exceed the goal: 7 of 5 gives a full bar, while the text below still reads
        // 7/5.
        bar.Fill = Math.Clamp(task.progress / task.maxProgress, 0, 1);
        bar.Visible = task.progress > 0;
        row.Find<Widget>("progress").Text = $"{task.progress}/{task.maxProgress}";
        row.Find<Widget>("coin").Look = task.rewardId == "coin" ? "coin" : "voucher";
        row.Find<Widget>("coinNum").Text = Numbers.Format(task.rewardAmount);
        row.Find("receiveButton").Visible = task.IsWaiting;
        var state = row.Find<Widget>("receivedText");
        state.Text = MenuManager.Localization(task.completed ? "已完成" : "未完成");
        state.Visible = !task.IsWaiting;
    }

    void ConfirmClaim(DailyChallenge task)
    {
        var (coins, vouchers) = task.rewardId == "coin" ? (task.rewardAmount, 0) : (0, task.rewardAmount);
        // Nothing is claimed yet; the pop-up receives the claim as a callback. One of the two
        // amounts is always 0.
        taskPopUp.Show(coins, vouchers, DailyTasks.Xp, () => Claim(task));
    }

    async Task Claim(DailyChallenge task)
    {
        var (outcome, rewards) = await TapDataStorage.Instance.Execute(new ClaimTaskRewards(day, task.challengeId));
        // The panel may have been destroyed while the request ran, and its widgets must not be
        // touched then.
        if (!IsDestroyed) ShowOutcome(outcome, rewards);
    }

    /// <summary>Claims the rewards of all completed tasks.</summary>
    async Task ReceivedAllReward()
    {
        receiveAllBtn.Enabled = false;                          // until the server has responded
        // Day and IDs come from the same snapshot, so the request names the day for which these
        // tasks were listed.
        var (outcome, rewards) = await TapDataStorage.Instance.Execute(
            new ClaimTaskRewards(day,
                [.. todaysChallenges.Where(static task => task.IsWaiting).Select(static task => task.challengeId)]));
        if (IsDestroyed) return;
        if (rewards == null) ShowOutcome(outcome, rewards);
        else
        {
            // Also sets the claim button again, which stays enabled only if a task is still
            // waiting. In the other branch ShowOutcome does this.
            Refresh();
            GUISoundManager.Instance?.PlayReceivingRewardSound();
            // Runs before the pop-up appears, whereas the matching flights start only once it is
            // closed.
            foreach (var reward in ToRewardInfos(rewards)) RewardFlight.DelayBalance(Scene, reward);
            taskPopUp.Show(rewards.Coins, rewards.Vouchers, rewards.Xp, onClosed: () => ShowFlyingRewards(rewards));
        }
    }

    /// <summary>
    /// Without rewards only the list and the toast change. Sound and flights follow just for a
    /// single claim, since claiming all comes here only with null.
    /// </summary>
    void ShowOutcome(Outcome outcome, TaskRewards? rewards)
    {
        Refresh();
        ShowToast(outcome == Outcome.Done ? "领取成功" : outcome.GetFailureText(FailureTexts.Reward));
        if (rewards == null) return;
        GUISoundManager.Instance?.PlayReceivingRewardSound();
        ShowFlyingRewards(rewards);
    }

    void ShowFlyingRewards(TaskRewards rewards)
    {
        foreach (var reward in ToRewardInfos(rewards)) RewardFlight.LetFly(Scene, reward, Widgets.Bounds.Middle);
    }

    /// <summary>
    /// Leaves out amounts of 0: 50 coins, 0 vouchers and 100 XP yield two entries, so no empty
    /// reward flies.
    /// </summary>
    static IEnumerable<RewardInfo> ToRewardInfos(TaskRewards rewards) =>
        ((RewardInfo[])[RewardInfo.Coins(rewards.Coins), RewardInfo.Vouchers(rewards.Vouchers),
            RewardInfo.Experience(rewards.Xp)]).Where(static reward => reward.count > 0);
}
