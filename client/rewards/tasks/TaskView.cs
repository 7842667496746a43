namespace Velmora.Client.Rewards;

/// <summary>The daily tasks. Completed ones come first and can be claimed, the others show their progress.</summary>
public sealed class TaskView() : Panel("tasks", "TaskView", opens: static sounds => sounds.PlayEnterTaskListSound())
{
    [Id] readonly ScrollList itemParent = null!;
    [Id] readonly Widget receiveAllBtn = null!;
    TaskPopUp taskPopUp = null!;

    /// <summary>The tasks that are shown, those with unclaimed rewards first.</summary>
    DailyChallenge[] todaysChallenges = [];
    string day = "";

    protected override void OnCreate()
    {
        taskPopUp = AddWindow("taskPopUp", new TaskPopUp());
        BalanceBar.AddTo(Widgets);
        itemParent.Bind = ShowTask;
        itemParent.OnTap(i => Ask(todaysChallenges[i]), "receiveButton");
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
        todaysChallenges = [.. (tasks?.challenges ?? []).OrderBy(static task => task.rewardReceived)
            .ThenByDescending(static task => task.completed)];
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
        (bar.Fill, bar.Visible) = (Math.Clamp(task.progress / task.maxProgress, 0, 1), task.progress > 0);
        row.Find<Widget>("progress").Text = $"{task.progress}/{task.maxProgress}";
        row.Find<Widget>("coin").Look = task.rewardId == "coin" ? "coin" : "voucher";
        row.Find<Widget>("coinNum").Text = Numbers.Format(task.rewardAmount);
        row.Find("receiveButton").Visible = task.IsWaiting;
        var state = row.Find<Widget>("receivedText");
        (state.Text, state.Visible) = (MenuManager.Localization(task.completed ? "已完成" : "未完成"), !task.IsWaiting);
    }

    void Ask(DailyChallenge task)
    {
        bool isCoin = task.rewardId == "coin";
        taskPopUp.Show(isCoin ? task.rewardAmount : 0, isCoin ? 0 : task.rewardAmount, DailyTasks.Xp, () => Take(task));
    }

    async Task Take(DailyChallenge task)
    {
        var (outcome, gain) = await TapDataStorage.Instance.Execute(new ClaimTaskRewards(day, task.challengeId));
        if (!IsDestroyed) Tell(outcome, gain);
    }

    async Task ReceivedAllReward()
    {
        receiveAllBtn.Enabled = false;                          // until it is known what is left to claim
        var (outcome, gain) = await TapDataStorage.Instance.Execute(
            new ClaimTaskRewards(day,
                [.. todaysChallenges.Where(static task => task.IsWaiting).Select(static task => task.challengeId)]));
        if (IsDestroyed) return;
        if (gain == null) Tell(outcome, gain);
        else
        {
            Refresh();
            GUISoundManager.Instance?.PlayReceivingRewardSound();
            foreach (var got in Of(gain)) RewardFlight.DelayBalance(Scene, got);
            taskPopUp.Show(gain.Coins, gain.Vouchers, gain.Xp, left: () => Fly(gain));
        }
    }

    void Tell(Outcome outcome, TaskRewards? gain)
    {
        Refresh();
        ShowToast(outcome == Outcome.Done ? "领取成功" : outcome.GetFailureText(FailureTexts.Reward));
        if (gain == null) return;
        GUISoundManager.Instance?.PlayReceivingRewardSound();
        Fly(gain);
    }

    void Fly(TaskRewards gain)
    {
        foreach (var got in Of(gain)) RewardFlight.Send(Scene, got, Widgets.Bounds.Middle);
    }

    static IEnumerable<RewardInfo> Of(TaskRewards gain) =>
        ((RewardInfo[])[RewardInfo.Coins(gain.Coins), RewardInfo.Vouchers(gain.Vouchers),
            RewardInfo.Experience(gain.Xp)]).Where(static got => got.count > 0);
}
