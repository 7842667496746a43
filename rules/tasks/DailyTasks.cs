namespace Velmora.Rules;

/// <summary>A player's daily tasks. They are replaced at midnight in Beijing.</summary>
public static class DailyTasks
{
    public const int Xp = 100;

    /// <summary>The rows from which the tasks are read.</summary>
    public static readonly string[] Classes = [TodaysTasks.Class, TaskCatalogue.Class, MonthlyCard.Class];

    /// <param name="card">a monthly card completes its task by itself while it is valid</param>
    /// <param name="today">the current time in Beijing</param>
    /// <param name="day">null for today, or the last day before it on which the player was here</param>
    public static DC Read(TodaysTasks own, TaskCatalogue catalogue, MonthlyCard card, DateTime today, string? day = null)
    {
        string now = Beijing.Day(today);
        bool isLast = day != null && day != now;
        if (isLast && (day == "" || own.At(now).lastDay != day)) throw new CloudException(Refused.NotAvailable, "this day's tasks can't be claimed any more");
        var kept = isLast ? own.lastChallenges : own.At(now).challenges;
        var tasks = new DC { day = day ?? now };
        tasks.Copy(kept.Count > 0 ? kept : catalogue.challenges);
        foreach (var task in tasks.challenges.Where(static task => task.challengeId == TaskConstants.MonthlyCard))
        {
            // A card that was bought after midnight doesn't count for the day before.
            var (collected, ran) = (card.recentCollectionDate, isLast ? Beijing.Date(day!) : today);
            (task.completed, task.rewardReceived) =
                (card.endTime > ran && !(card.startTime?.Date > ran) || card.formerEnd > ran, collected == tasks.day || isLast && collected == now);
            task.progress = task.completed ? task.maxProgress : 0;
        }
        return tasks;
    }

    public static DC Of(Books books, string? day = null) =>
        Read(books.Own<TodaysTasks>(), books.Own<TaskCatalogue>(), books.Own<MonthlyCard>(), books.Today, day);

    public static void Write(Books books, DC tasks)
    {
        var own = books.Own<TodaysTasks>().At(Beijing.Day(books.Today));
        if (tasks.day == own.day) own.challenges = tasks.challenges;
        else own.lastChallenges = tasks.challenges;
    }

    /// <summary>Adds to the progress of the tasks that wait for an action.</summary>
    public static void Act(this DC tasks, string actionId, int increment)
    {
        foreach (var task in tasks.challenges)
            if (task.actionId == actionId && !task.completed) task.completed = (task.progress += increment) >= task.maxProgress;
    }
}

/// <summary>All daily tasks. All players share this row.</summary>
public sealed class TaskCatalogue : IRow
{
    public static string Class => "DailyTasks";

    /// <summary>The tasks, in the order in which they are shown.</summary>
    public List<DailyChallenge> challenges = [];
}

/// <summary>What the player gets for completed tasks.</summary>
public sealed record TaskGain(int Coins, int Vouchers, int Xp, int Claimed);

/// <param name="Day">the day of the tasks, because the next one may have begun in the meantime</param>
/// <param name="Ids">the tasks to claim</param>
public sealed record TakeTasks([Most(Most.Id)] string Day, [Most(100, Each = Most.Id)] params string[] Ids)
    : Deed<TaskGain>([.. DailyTasks.Classes, Experience.Class])
{
    public override TaskGain Do(Books books)
    {
        var (tasks, all) = (DailyTasks.Of(books, Day), new TaskGain(0, 0, 0, 0));
        foreach (var task in tasks.challenges)
        {
            if (!Ids.Contains(task.challengeId) || !task.IsWaiting) continue;
            task.rewardReceived = true;
            bool isCoin = task.rewardId == "coin";
            if (task.challengeId == TaskConstants.MonthlyCard) books.Own<MonthlyCard>().recentCollectionDate = Day;
            books.Give(new(isCoin ? GiftKind.Coins : GiftKind.Vouchers, task.rewardAmount));
            books.Give(new(GiftKind.Xp, DailyTasks.Xp));
            all = new(all.Coins + (isCoin ? task.rewardAmount : 0), all.Vouchers + (isCoin ? 0 : task.rewardAmount), all.Xp + DailyTasks.Xp, all.Claimed + 1);
        }
        if (all.Claimed == 0) throw new CloudException(Refused.Already, "none of these tasks can be claimed");
        DailyTasks.Write(books, tasks);
        return all;
    }
}
