namespace Velmora.Rules;

/// <summary>The day's tasks of a player. They are new with each day in Beijing.</summary>
public static class DailyTasks
{
    public const int Xp = 100;

    /// <summary>What they are read from.</summary>
    public static readonly string[] Classes = [TodaysTasks.Class, TaskCatalogue.Class, MonthlyCard.Class];

    /// <param name="card">a monthly card does its task by itself, while it runs</param>
    /// <param name="today">in Beijing</param>
    /// <param name="day">null: today; else the last one on which he was here</param>
    public static DC Read(TodaysTasks own, TaskCatalogue catalogue, MonthlyCard card, DateTime today, string? day = null)
    {
        string now = Beijing.Day(today);
        bool isLast = day != null && day != now;
        if (isLast && (day == "" || own.At(now).lastDay != day)) throw new CloudException(Refused.NotAvailable, "this day is over");
        var kept = isLast ? own.lastChallenges : own.At(now).challenges;
        var tasks = new DC { day = day ?? now };
        tasks.Copy(kept.Count > 0 ? kept : catalogue.challenges);
        foreach (var task in tasks.challenges.Where(static task => task.challengeId == TaskConstants.MonthlyCard))
        {
            // Who has bought it after midnight had none the day before.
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

    /// <summary>In the order in which they are shown.</summary>
    public List<DailyChallenge> challenges = [];
}

/// <summary>What came of claiming tasks.</summary>
public sealed record TaskGain(int Coins, int Vouchers, int Xp, int Claimed);

/// <param name="Day">whose tasks they are: the next one may have begun meanwhile</param>
/// <param name="Ids">of tasks that are done</param>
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
        if (all.Claimed == 0) throw new CloudException(Refused.Already, "none of these waits");
        DailyTasks.Write(books, tasks);
        return all;
    }
}
