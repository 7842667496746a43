namespace Velmora.Rules;

/// <summary>The day's tasks of a player. They are new with each day in Beijing.</summary>
public static class DailyTasks
{
    public const int Xp = 100;

    /// <summary>What they are read from.</summary>
    public static readonly string[] Classes = [TodaysTasks.Class, TaskCatalogue.Class, MonthlyCard.Class];

    /// <param name="card">a monthly card does its task by itself, while it runs</param>
    /// <param name="today">in Beijing</param>
    public static DC Read(TodaysTasks own, TaskCatalogue catalogue, MonthlyCard card, DateTime today)
    {
        var tasks = new DC();
        tasks.Copy(own.day == Beijing.Day(today) && own.challenges.Count > 0 ? own.challenges : catalogue.challenges);
        foreach (var task in tasks.challenges.Where(static task => task.challengeId == TaskConstants.MonthlyCard))
        {
            (task.completed, task.rewardReceived) = (card.endTime > today, card.recentCollectionDate == Beijing.Day(today));
            task.progress = task.completed ? task.maxProgress : 0;
        }
        return tasks;
    }

    public static DC Of(Books books) => Read(books.Own<TodaysTasks>(), books.Own<TaskCatalogue>(), books.Own<MonthlyCard>(), books.Today);

    public static void Write(Books books, DC tasks) =>
        (books.Own<TodaysTasks>().day, books.Own<TodaysTasks>().challenges) = (Beijing.Day(books.Today), tasks.challenges);

    /// <summary>Something was done that tasks may wait for.</summary>
    public static void Act(this DC tasks, string actionId, int increment)
    {
        foreach (var task in tasks.challenges)
            if (task.actionId == actionId && !task.completed) task.completed = (task.progress += increment) >= task.maxProgress;
    }
}

/// <summary>All tasks that a day has. The list belongs to everybody.</summary>
public sealed class TaskCatalogue : IRow
{
    public static string Class => "DailyTasks";

    public List<DailyChallenge> challenges = [];
}

/// <summary>What came of claiming tasks.</summary>
public sealed record TaskGain(int Coins, int Vouchers, int Xp, int Claimed);

/// <param name="Ids">of tasks that are done</param>
public sealed record TakeTasks([Most(100, Each = Most.Id)] params string[] Ids) : Deed<TaskGain>([.. DailyTasks.Classes, Experience.Class])
{
    public override TaskGain Do(Books books)
    {
        var (tasks, all) = (DailyTasks.Of(books), new TaskGain(0, 0, 0, 0));
        foreach (var task in tasks.challenges)
        {
            if (!Ids.Contains(task.challengeId) || !task.IsWaiting) continue;
            task.rewardReceived = true;
            bool isCoin = task.rewardId == "coin";
            if (task.challengeId == TaskConstants.MonthlyCard) books.Own<MonthlyCard>().recentCollectionDate = Beijing.Day(books.Today);
            books.Give(new(isCoin ? GiftKind.Coins : GiftKind.Vouchers, task.rewardAmount));
            books.Give(new(GiftKind.Xp, DailyTasks.Xp));
            all = new(all.Coins + (isCoin ? task.rewardAmount : 0), all.Vouchers + (isCoin ? 0 : task.rewardAmount), all.Xp + DailyTasks.Xp, all.Claimed + 1);
        }
        if (all.Claimed == 0) throw new CloudException(Refused.Already, "none of these waits");
        DailyTasks.Write(books, tasks);
        return all;
    }
}
