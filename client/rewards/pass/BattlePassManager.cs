namespace Velmora.Client.Rewards;

/// <summary>The player's season, as his row says, and what he does in it. One thing is done at a time.</summary>
public sealed class BattlePassManager
{
    static readonly PerPlayer<BattlePassManager> own = new(static () => new());
    public static BattlePassManager Instance => own.Value;

    Task busy = Task.CompletedTask;

    static UserManager Player => UserManager.Instance;

    (Panel Window, int Season)? buying;

    /// <summary>
    /// The one that he sees. If it ends while he is here, it stays until he has taken what it had for him, or signs in anew, and while he is
    /// about to buy something for it.
    /// </summary>
    public SeasonPass Season =>
        buying is ({ IsOpen: true }, var wanted) && Player.Season.Numbered(wanted) is { } held ? held
            : Player.Season.Numbered(Rules.Season.At(Player.Begun).Id) is { Waiting: > 0 } own ? own : Player.Season;

    /// <summary>What this window sells is for the season that he sees now, until it is closed.</summary>
    public void SellIn(Panel window) => buying = (window, Season.seasonId);

    /// <summary>Its presents wait, and nothing more is sold for it.</summary>
    public bool IsOver => Season.seasonEndTime <= DateTimeUtil.GetWorldTime();

    static TapDataStorage Store => TapDataStorage.Instance;
    static BattlePassRewardConfig Config => BattlePassRewards.Shipped;

    /// <summary>The row of who is signed in has been read.</summary>
    public bool IsKnown => Store.Own(SeasonPass.Class) != null;

    /// <summary>Something is on its way: until then a second press does nothing.</summary>
    public bool IsBusy => !busy.IsCompleted;

    /// <summary>What was pressed before is over, however it went.</summary>
    public async Task Rest()
    {
        while (IsBusy) await busy.ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
    }

    public bool IsExistReward() => CanClaimLevelRewardsCount() > 0;

    /// <summary>A level with two open rewards counts once.</summary>
    public int CanClaimLevelRewardsCount() => IsKnown ? Season.Waiting : 0;

    /// <summary>Everything that is open, the ordinary rewards first.</summary>
    public BattlePassRewardInfo[] Open => [.. Config.ordinary.Concat(Config.elite).Where(reward => Season.IsClaimable(reward.level, reward.isElite))];

    /// <summary>What further levels would bring him.</summary>
    public List<RewardInfo> Gained(int levels) =>
        Merge(Config.ordinary.Concat(Season.isBuyElite ? Config.elite : [])
            .Where(reward => reward.level > Season.level && reward.level <= Season.level + levels).Select(BattlePassRewards.Shown));

    static List<RewardInfo> Merge(IEnumerable<RewardInfo> rewards) =>
        [.. rewards.GroupBy(static reward => reward.name).Select(static alike => alike.First() with { count = alike.Sum(static reward => reward.count) })];

    // ---- what he does

    async Task<(Outcome, T?)> Alone<T>(Deed<T> deed)
    {
        if (IsBusy || !IsKnown) return (Outcome.Failed, default);
        var doing = Store.Do(deed);
        busy = doing;
        return await doing;
    }

    /// <returns>and what came of it, alike things as one. A hero chest is among them, but counts as taken only when the player has chosen.</returns>
    public async Task<(Outcome, List<RewardInfo>)> ClaimRewards(params BattlePassRewardInfo[] wanted)
    {
        var (chests, others) = (wanted.Where(static reward => reward.rewardType == BattlePassRewardInfo.Chest)
            .ToArray(), wanted.Where(static reward => reward.rewardType != BattlePassRewardInfo.Chest)
                .ToLookup(static reward => reward.isElite, static reward => reward.level));
        var (outcome, got) = others.Count == 0
            ? (chests.Any(chest => Season.IsClaimable(chest.level, chest.isElite))
                ? Outcome.Done : Outcome.Already, []) : await Alone(new ClaimLevels(Season.seasonId, [.. others[false]], [.. others[true]]));
        return (outcome, outcome != Outcome.Done ? [] : Merge([.. chests.Select(BattlePassRewards.Shown), .. got!.Select(RewardInfo.Of)]));
    }

    /// <summary>What lies in the hero chest.</summary>
    /// <param name="hero">his name; empty: coins</param>
    public async Task<Outcome> TakeChest(string hero) => (await Alone(new ChooseHero(Season.seasonId, hero))).Item1;

    public async Task<Outcome> Signin() => (await Alone(new SignInWeek(Season.seasonId))).Item1;

    public async Task<Outcome> BuyElite(int price) => (await Alone(new BuyElite(Season.seasonId, price))).Item1;

    public async Task<Outcome> BuyLevels(int count)
    {
        int to = Math.Min(Season.level + count, SeasonPass.maxLevel);
        return (await Alone(new BuyLevels(Season.seasonId, Season.level, to, (to - Season.level) * SeasonPass.unitPrice))).Item1;
    }
}
