namespace Velmora.Client.Rewards;

/// <summary>What came of claiming tasks: only what has arrived.</summary>
/// <param name="Failed">tasks that can be claimed again</param>
public sealed record TaskGain(int Coins, int Vouchers, int Xp, int Claimed, int Failed)
{
    public static TaskGain operator +(TaskGain a, TaskGain b) => new(a.Coins + b.Coins, a.Vouchers + b.Vouchers, a.Xp + b.Xp, a.Claimed + b.Claimed, a.Failed + b.Failed);
}

/// <summary>
/// Pays for tasks that are done, one after the other. The account remembers which ones it was paid for: so a task pays once,
/// however often somebody presses, and also when the game ends before this device knows of it.
/// </summary>
public static class TaskRewards
{
    public const int Xp = 100;

    static readonly TaskGain nothing = new(0, 0, 0, 0, 0);

    static readonly Own<Task> taking = new(static () => Task.CompletedTask);

    static UserManager Player => UserManager.Instance;

    static string Today => DateTimeUtil.ShortDate(DateTimeUtil.GetBeiJingTime());

    /// <summary>The card's reward of today was taken before, perhaps on another device.</summary>
    public static void KnowCard()
    {
        if (Player.monthlyCardCollectionDate != Today) return;
        foreach (var (_, task) in DailyChallenges.GetChallengesWithChallengeId(TaskConstants.MonthlyCard)) task.rewardReceived = true;
        DailyChallenges.Save();
    }

    public static Task<TaskGain> Take(params DailyChallenge[] tasks)
    {
        var turn = TakeInTurn(taking.Value, tasks);
        taking.Value = turn;
        return turn;
    }

    /// <summary>Answers may take longer than he plays, and than the day lasts: the tasks are his who pressed, and of that day.</summary>
    static async Task<TaskGain> TakeInTurn(Task before, DailyChallenge[] tasks)
    {
        var (who, set) = (Player.ObjectId, DailyChallenges.instance?.SetId ?? "");
        await before.ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        var all = nothing;
        foreach (var task in tasks)
        {
            if (!task.IsWaiting || who != Player.ObjectId) continue;
            var gain = task.rewardId == "coin" ? await TakeCoins(task, set) : await TakeOfCard();
            if (gain.Failed == 0)
            {
                task.rewardReceived = true;
                DailyChallenges.Save();
            }
            all += gain;
        }
        return all;
    }

    static async Task<TaskGain> TakeCoins(DailyChallenge task, string set)
    {
        var paid = new Change("UserForm") { Put = new() { ["taskRewards"] = new Fields { [task.challengeId] = set } } };
        return await TapDataStorage.Instance.Pay(Balance.Coin, -task.rewardAmount, paid, TapDataStorage.GainXp(Xp)) switch
        {
            Payment.Done => new(task.rewardAmount, 0, Xp, 1, 0),
            Payment.Already => nothing with { Claimed = 1 },
            _ => nothing with { Failed = 1 }
        };
    }

    /// <summary>The server pays the card's vouchers once a day. Who has had them, on whatever device, has done this task.</summary>
    static async Task<TaskGain> TakeOfCard()
    {
        string today = Today;
        if (Player.monthlyCardCollectionDate == today) return nothing with { Xp = Xp, Claimed = 1 };
        int had = Player.Voucher;
        var collected = new Change("MonthlyCardForm") { Set = new Fields { ["recentCollectionDate"] = today } };
        var payment = await TapCloud.Instance.ChangeVoucher(ChangeVoucherKey.MonthlyCardReward30, "月卡奖励", buys: [collected, TapDataStorage.GainXp(Xp)]);
        if (payment == Payment.Done)
        {
            Player.monthlyCardCollectionDate = today;
            MenuManager.Instance?.UpdateVoucher();
            return new(0, Player.Voucher - had, Xp, 1, 0);
        }
        if ((await TapDataStorage.Instance.GetMonthlyCardInfo(isNewRequest: true))?.Text("recentCollectionDate") != today) return nothing with { Failed = 1 };
        Player.monthlyCardCollectionDate = today;
        return nothing with { Xp = Xp, Claimed = 1 };
    }
}
