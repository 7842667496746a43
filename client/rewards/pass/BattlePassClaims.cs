namespace Velmora.Client.Rewards;

/// <summary>
/// What players take and buy in their season. Each time one save has all of it: what is marked, what it gives and what it
/// costs. One thing is done at a time, on what the server has now: another device may have been quicker.
/// </summary>
public partial class BattlePassManager
{
    public const int EliteExtraLevels = 30, SigninExp = 1000, EliteSigninExp = 3000, unitPrice = 20, ElitePrice = 488, EliteLevelsPrice = 988;
    const int ChestLevel = 1;

    Task? busy;

    static BattlePassRewardConfig Config => BattlePassRewardConfig.Shipped;

    /// <summary>Something is being written: until then a second press does nothing.</summary>
    public bool IsBusy => busy is { IsCompleted: false };

    async Task<Payment> Alone(Func<Task<Payment>> change)
    {
        if (IsBusy || !IsKnown) return Payment.Failed;
        var done = new TaskCompletionSource();
        busy = done.Task;
        try
        {
            if (await Store.ReadBattlePassData() is not { } row || !IsKnown) return Payment.Failed;
            if (row.Time("seasonEndTime") == seasonEndTime) Take(row);
            return await change();
        }
        finally { done.SetResult(); }
    }

    static Change InSeason(Fields set) => new("BattlePassForm") { Set = set };

    /// <summary>Everything that is open, the ordinary rewards first.</summary>
    public BattlePassRewardInfo[] Open => [.. Config.ordinary.Concat(Config.elite).Where(reward => IsClaimable(reward.level, reward.isElite))];

    /// <summary>What further levels would bring him.</summary>
    public List<RewardInfo> Gained(int levels)
    {
        List<RewardInfo> all = [];
        foreach (var reward in Config.ordinary.Concat(isBuyElite ? Config.elite : []))
            if (reward.level > level && reward.level <= level + levels) Merge(all, Config.Shown(reward));
        return all;
    }

    /// <returns>and what came of it, alike things as one. A hero chest is among them, but counts as taken only when the player has chosen.</returns>
    public async Task<(Payment, List<RewardInfo>)> ClaimRewards(params BattlePassRewardInfo[] wanted)
    {
        List<RewardInfo> got = [];
        var payment = await Alone(async () =>
        {
            var open = wanted.Where(reward => IsClaimable(reward.level, reward.isElite)).ToArray();
            if (open.Length == 0) return Payment.Already;
            var marked = open.Where(static reward => reward.rewardType != "heroChest").ToArray();
            foreach (var reward in open) Merge(got, Config.Shown(reward));
            return marked.Length == 0 ? Payment.Done : await Take(marked, got);
        });
        return (payment, got);
    }

    async Task<Payment> Take(BattlePassRewardInfo[] marked, List<RewardInfo> got)
    {
        List<int> ordinary = [.. receivedLevels, .. Levels(marked, isElite: false)], elite = [.. eliteReceivedLevels, .. Levels(marked, isElite: true)];
        if (got.OfType<RewardHeroInfo>().FirstOrDefault(Present.IsOwned) is { } owned)
        {
            got.Remove(owned);
            Merge(got, Present.InPlaceOf(owned));
        }
        int coins = got.Find(static reward => reward.type == "goldCoins")?.count ?? 0, xp = got.Find(static reward => reward.type == "experience")?.count ?? 0;
        var look = got.OfType<RewardHeroInfo>().FirstOrDefault();
        List<Change> changes = [InSeason(new() { ["receivedLevels"] = ordinary, ["eliteReceivedLevels"] = elite })];
        if (xp > 0) changes.Add(TapDataStorage.GainXp(xp));
        if (look != null) changes.Add(new("UserForm") { Put = Present.Unlocks(look) });
        var payment = await Store.Pay(Balance.Coin, -coins, [.. changes]);
        if (payment != Payment.Done) return payment;
        (receivedLevels, eliteReceivedLevels) = (ordinary, elite);
        if (look != null) Present.Own(look);
        return payment;
    }

    static IEnumerable<int> Levels(BattlePassRewardInfo[] rewards, bool isElite) => rewards.Where(reward => reward.isElite == isElite).Select(static reward => reward.level);

    static void Merge(List<RewardInfo> all, RewardInfo more)
    {
        int alike = all.FindIndex(known => known.name == more.name);
        if (alike < 0) all.Add(more);
        else all[alike] = all[alike] with { count = all[alike].count + more.count };
    }

    /// <summary>What lies in the hero chest: the choice and its mark are written together.</summary>
    public Task<Payment> TakeChest(RewardInfo choice) => Alone(async () =>
    {
        if (!IsClaimable(ChestLevel, isElite: true)) return Payment.Already;
        List<int> elite = [.. eliteReceivedLevels, ChestLevel];
        var (payment, _) = await Present.Take(choice, InSeason(new() { ["eliteReceivedLevels"] = elite }));
        if (payment == Payment.Done) eliteReceivedLevels = elite;
        return payment;
    });

    /// <summary>Once a week for nothing; with the elite pass it is worth more.</summary>
    public Task<Payment> Signin() => Alone(async () =>
    {
        if (currentWeeklyTasks.isSignin) return Payment.Already;
        currentWeeklyTasks.isSignin = true;
        var after = After(isBuyElite ? EliteSigninExp : SigninExp);
        var payment = await Store.Pay(Balance.Coin, 0, InSeason(new() { ["level"] = after.Level, ["exp"] = after.Exp, ["tasks"] = currentSeasonAllTasks }));
        if (payment == Payment.Done) (level, exp) = after;
        else currentWeeklyTasks.isSignin = false;
        return payment;
    });

    /// <param name="price">the higher one brings levels, too</param>
    public Task<Payment> BuyElite(int price) => Alone(async () =>
    {
        if (isBuyElite) return Payment.Already;
        // Who has signed in this week before gets what it would have been worth.
        var (to, rest) = After(currentWeeklyTasks.isSignin ? EliteSigninExp - SigninExp : 0);
        if (price == EliteLevelsPrice) to = Math.Min(to + EliteExtraLevels, maxLevel);
        var payment = await Pay(price, $"购买精英战令-{price}", new() { ["isBuyElite"] = true, ["level"] = to, ["exp"] = rest });
        if (payment == Payment.Done) (isBuyElite, level, exp) = (true, to, rest);
        return payment;
    });

    public Task<Payment> BuyLevels(int count) => Alone(async () =>
    {
        int to = Math.Min(level + count, maxLevel);
        if (to == level) return Payment.Done;
        var payment = await Pay((to - level) * unitPrice, $"购买战令等级:{to - level}-花费:{(to - level) * unitPrice}", new() { ["level"] = to });
        if (payment == Payment.Done) level = to;
        return payment;
    });

    static async Task<Payment> Pay(int price, string note, Fields set) =>
        Player.Voucher < price ? Payment.TooLittle : await TapCloud.Instance.ReduceVoucher(-price, note, buys: InSeason(set));
}
