namespace Velmora.Rules;

/// <summary>The day's tasks of a player. They are new with each day in Beijing.</summary>
public static class DailyTasks
{
    public const string Class = "TaskForm", Catalogue = "DailyTasks", Card = PaidGoods.Card;
    public const int Xp = 100;
    const string Day = "day", Tasks = "challenges", Collected = "recentCollectionDate";

    /// <param name="card">a monthly card does its task by itself, while it runs</param>
    /// <param name="today">in Beijing</param>
    public static DC Read(Row own, Row catalogue, Row card, DateTime today)
    {
        var tasks = new DC { challenges = (own.Text(Day) == Beijing.Day(today) ? own.As<List<DailyChallenge>>(Tasks) : null) ?? catalogue.As<List<DailyChallenge>>(Tasks) ?? [] };
        foreach (var task in tasks.challenges.Where(static task => task.challengeId == TaskConstants.MonthlyCard))
        {
            (task.completed, task.rewardReceived) = (card.Time("endTime") > today, card.Text(Collected) == Beijing.Day(today));
            task.progress = task.completed ? task.maxProgress : 0;
        }
        return tasks;
    }

    public static DC Of(Books books) => Read(books[Class], books[Catalogue], books[Card], books.Today);

    public static void Write(Books books, DC tasks)
    {
        books[Class].Set(Day, Beijing.Day(books.Today));
        books[Class].Set(Tasks, tasks.challenges);
    }

    /// <summary>Something was done that tasks may wait for.</summary>
    public static void Act(this DC tasks, string actionId, int increment)
    {
        foreach (var task in tasks.challenges)
            if (task.actionId == actionId && !task.completed) task.completed = (task.progress += increment) >= task.maxProgress;
    }
}

/// <summary>What came of claiming tasks.</summary>
public sealed record TaskGain(int Coins, int Vouchers, int Xp, int Claimed);

/// <param name="Ids">of tasks that are done</param>
public sealed record TakeTasks([Most(100, Each = Most.Id)] params string[] Ids) : Deed<TaskGain>(DailyTasks.Class, DailyTasks.Catalogue, DailyTasks.Card, Levels.Class)
{
    public override TaskGain Do(Books books)
    {
        var (tasks, all) = (DailyTasks.Of(books), new TaskGain(0, 0, 0, 0));
        foreach (var task in tasks.challenges)
        {
            if (!Ids.Contains(task.challengeId) || !task.IsWaiting) continue;
            task.rewardReceived = true;
            bool isCoin = task.rewardId == "coin";
            if (task.challengeId == TaskConstants.MonthlyCard) books[DailyTasks.Card].Set("recentCollectionDate", Beijing.Day(books.Today));
            books.Give(new(isCoin ? GiftKind.Coins : GiftKind.Vouchers, task.rewardAmount));
            books.Give(new(GiftKind.Xp, DailyTasks.Xp));
            all = new(all.Coins + (isCoin ? task.rewardAmount : 0), all.Vouchers + (isCoin ? 0 : task.rewardAmount), all.Xp + DailyTasks.Xp, all.Claimed + 1);
        }
        if (all.Claimed == 0) throw new CloudException(Refused.Already, "none of these waits");
        DailyTasks.Write(books, tasks);
        return all;
    }
}
