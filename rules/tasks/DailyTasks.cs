namespace Velmora.Rules;

/// <summary>A player's daily tasks. They are replaced at midnight in Beijing.</summary>
public static class DailyTasks
{
    /// <summary>Experience for each task.</summary>
    public const int Xp = 100;

    /// <summary>The rows from which the tasks are read.</summary>
    public static readonly string[] Classes = [DailyTaskProgress.Class, TaskCatalogue.Class, MonthlyCard.Class];

    /// <summary>Returns the tasks of a day with the player's progress.</summary>
    /// <param name="card">
    /// the player's monthly card. While it is valid, one of the tasks is completed automatically
    /// </param>
    /// <param name="beijingTime">the current time in Beijing</param>
    /// <param name="day">null for today, or the last earlier day on which the player signed in</param>
    public static DC Read(DailyTaskProgress progress, TaskCatalogue catalogue, MonthlyCard card, DateTime beijingTime,
        string? day = null)
    {
        string currentDay = Beijing.FormatDay(beijingTime);
        bool isPreviousDay = day != null && day != currentDay;
        if (isPreviousDay && (day == "" || progress.SwitchTo(currentDay).lastDay != day))
            throw new CloudException(CloudError.NotAvailable, "this day's tasks can't be claimed any more");
        var savedTasks = isPreviousDay ? progress.lastChallenges : progress.SwitchTo(currentDay).challenges;
        var tasks = new DC { day = day ?? currentDay };
        tasks.Copy(savedTasks.Count > 0 ? savedTasks : catalogue.challenges);
        foreach (var task in tasks.challenges.Where(static task => task.challengeId == TaskConstants.MonthlyCard))
        {
            // For the tasks of an earlier day, the card must have been valid on that day. If a card seems to begin
            // after today, the clock was ahead when the player bought it.
            var validAt = isPreviousDay ? Beijing.ParseDay(day!) : beijingTime;
            bool hasBegun = !isPreviousDay || !(card.startTime?.Date > validAt);
            task.completed = card.endTime > validAt && hasBegun || card.formerEnd > validAt;
            task.rewardReceived = card.recentCollectionDate.Includes(validAt);
            task.progress = task.completed ? task.maxProgress : 0;
        }
        return tasks;
    }

    public static DC Get(ActionContext context, string? day = null) =>
        Read(context.Get<DailyTaskProgress>(), context.Get<TaskCatalogue>(), context.Get<MonthlyCard>(),
            context.BeijingNow, day);

    public static void Save(ActionContext context, DC tasks)
    {
        var progress = context.Get<DailyTaskProgress>().SwitchTo(Beijing.FormatDay(context.BeijingNow));
        if (tasks.day == progress.day) progress.challenges = tasks.challenges;
        else progress.lastChallenges = tasks.challenges;
    }

    /// <summary>Adds to the progress of the tasks that count an action.</summary>
    public static void AddProgress(this DC tasks, string actionId, int increment)
    {
        foreach (var task in tasks.challenges)
        {
            if (task.actionId != actionId || task.completed) continue;
            task.progress += increment;
            task.completed = task.progress >= task.maxProgress;
        }
    }
}

/// <summary>All daily tasks. All players share this row.</summary>
public sealed class TaskCatalogue : IRow
{
    public static string Class => "DailyTasks";

    /// <summary>The tasks, in the order in which they are shown.</summary>
    public List<DailyChallenge> challenges = [];
}

/// <summary>The rewards for completed tasks.</summary>
public sealed record TaskRewards(int Coins, int Vouchers, int Xp, int Claimed);

/// <summary>Claims the rewards of completed tasks.</summary>
/// <param name="Day">
/// the day of the tasks, because the next day may begin before the server receives the request
/// </param>
/// <param name="Ids">the tasks to claim</param>
public sealed record ClaimTaskRewards([MaxSize(MaxSize.Id)] string Day,
    [MaxSize(100, Each = MaxSize.Id)] params string[] Ids)
    : PlayerAction<TaskRewards>([.. DailyTasks.Classes, Experience.Class])
{
    public override TaskRewards Apply(ActionContext context)
    {
        var tasks = DailyTasks.Get(context, Day);
        int coins = 0, vouchers = 0, xp = 0, claimed = 0;
        foreach (var task in tasks.challenges)
        {
            if (!Ids.Contains(task.challengeId) || !task.IsWaiting) continue;
            task.rewardReceived = true;
            bool isCoin = task.rewardId == "coin";
            if (task.challengeId == TaskConstants.MonthlyCard)
            {
                var card = context.Get<MonthlyCard>();
                card.recentCollectionDate = card.recentCollectionDate.With(Beijing.ParseDay(tasks.day));
            }
            context.Grant(new(isCoin ? RewardKind.Coins : RewardKind.Vouchers, task.rewardAmount));
            context.Grant(new(RewardKind.Xp, DailyTasks.Xp));
            if (isCoin) coins += task.rewardAmount;
            else vouchers += task.rewardAmount;
            xp += DailyTasks.Xp;
            claimed++;
        }
        if (claimed == 0) throw new CloudException(CloudError.AlreadyDone, "none of these tasks can be claimed");
        DailyTasks.Save(context, tasks);
        return new(coins, vouchers, xp, claimed);
    }
}
