namespace Velmora.Client.Rewards;

/// <summary>The player's current season, and the actions with which they claim and buy its rewards.</summary>
public sealed class BattlePassManager
{
    static readonly PerPlayer<BattlePassManager> instance = new(static () => new());
    public static BattlePassManager Instance => instance.Value;

    Task currentAction = Task.CompletedTask;

    static UserManager Player => UserManager.Instance;

    /// <summary>The window in which the player can buy something for a season, and the ID of that season.</summary>
    (Panel Window, int Season)? openSale;

    /// <summary>
    /// The season that the player sees. If it ends while the client runs, it stays visible until the player has claimed
    /// its rewards or signs in again, and while a purchase window for the season is open.
    /// </summary>
    public SeasonPass Season
    {
        get
        {
            if (openSale is ({ IsOpen: true }, var seasonId)
                && Player.Season.FindSeason(seasonId) is { } soldSeason)
                return soldSeason;
            var signInSeason = Player.Season.FindSeason(Rules.Season.At(Player.SignedInAt).Id);
            return signInSeason is { UnclaimedLevels: > 0 } ? signInSeason : Player.Season;
        }
    }

    /// <summary>
    /// Makes purchases in this window count for the season that is shown now, until the window closes.
    /// </summary>
    public void SellCurrentSeasonIn(Panel window) => openSale = (window, Season.seasonId);

    /// <summary>
    /// Whether the season has ended. Players can claim its rewards, but can't buy anything for it.
    /// </summary>
    public bool IsOver => Season.seasonEndTime <= DateTimeUtil.GetWorldTime();

    static TapDataStorage Store => TapDataStorage.Instance;
    static BattlePassRewardConfig Config => BattlePassRewards.CurrentConfig;

    /// <summary>Whether the signed-in player's season has loaded.</summary>
    public bool IsKnown => Store.GetOwn(SeasonPass.Class) != null;

    /// <summary>Whether an action is in progress. Further presses are ignored until it has ended.</summary>
    public bool IsBusy => !currentAction.IsCompleted;

    /// <summary>Waits until the current action has ended, successfully or not.</summary>
    public async Task WaitUntilIdle()
    {
        while (IsBusy)
            await currentAction.ConfigureAwait(
                ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
    }

    /// <summary>Returns whether the player can claim rewards.</summary>
    public bool IsExistReward() => CanClaimLevelRewardsCount() > 0;

    /// <summary>Returns the number of levels with unclaimed rewards.</summary>
    public int CanClaimLevelRewardsCount() => IsKnown ? Season.UnclaimedLevels : 0;

    /// <summary>All rewards that can be claimed, free ones first.</summary>
    public BattlePassRewardInfo[] ClaimableRewards =>
        [.. Config.ordinary.Concat(Config.elite).Where(reward => Season.IsClaimable(reward.level, reward.isElite))];

    /// <summary>Returns the rewards that the next levels would bring.</summary>
    public List<RewardInfo> GetRewardsOfNextLevels(int levels) =>
        Merge(Config.ordinary.Concat(Season.isBuyElite ? Config.elite : [])
            .Where(reward => reward.level > Season.level && reward.level <= Season.level + levels)
            .Select(BattlePassRewards.ToRewardInfo));

    static List<RewardInfo> Merge(IEnumerable<RewardInfo> rewards) =>
        [.. rewards.GroupBy(static reward => reward.name)
            .Select(static alike => alike.First() with { count = alike.Sum(static reward => reward.count) })];

    // ---- actions

    /// <summary>Sends an action to the server, unless another one is in progress.</summary>
    async Task<(Outcome Outcome, T? Result)> RunUnlessBusy<T>(PlayerAction<T> action)
    {
        if (IsBusy || !IsKnown) return (Outcome.Failed, default);
        var request = Store.Execute(action);
        currentAction = request;
        return await request;
    }

    /// <returns>
    /// the outcome, and the rewards, with those of the same kind combined. A hero chest among them counts as claimed
    /// only after the player's choice
    /// </returns>
    public async Task<(Outcome, List<RewardInfo>)> ClaimRewards(params BattlePassRewardInfo[] requestedRewards)
    {
        var chests = requestedRewards.Where(static reward => reward.rewardType == BattlePassRewardInfo.Chest).ToArray();
        var levelsByPass = requestedRewards.Where(static reward => reward.rewardType != BattlePassRewardInfo.Chest)
            .ToLookup(static reward => reward.isElite, static reward => reward.level);
        // If only a chest is left, there is no request: it is claimed later, together with the player's choice.
        if (levelsByPass.Count == 0)
        {
            if (!chests.Any(chest => Season.IsClaimable(chest.level, chest.isElite))) return (Outcome.AlreadyDone, []);
            return (Outcome.Done, Merge(chests.Select(BattlePassRewards.ToRewardInfo)));
        }
        var claim = new ClaimSeasonRewards(Season.seasonId, [.. levelsByPass[false]], [.. levelsByPass[true]]);
        var (outcome, rewards) = await RunUnlessBusy(claim);
        if (outcome != Outcome.Done) return (outcome, []);
        return (outcome, Merge([.. chests.Select(BattlePassRewards.ToRewardInfo), .. rewards!.Select(RewardInfo.Of)]));
    }

    /// <summary>Claims the player's choice from the hero chest.</summary>
    /// <param name="hero">name of the hero; "" for coins</param>
    public async Task<Outcome> ClaimChest(string hero) =>
        (await RunUnlessBusy(new ClaimHeroChest(Season.seasonId, hero))).Outcome;

    /// <summary>Claims the experience that players get once a week.</summary>
    public async Task<Outcome> Signin() => (await RunUnlessBusy(new ClaimWeeklyExperience(Season.seasonId))).Outcome;

    public async Task<Outcome> BuyElite(int price) =>
        (await RunUnlessBusy(new BuyElite(Season.seasonId, price))).Outcome;

    public async Task<Outcome> BuyLevels(int count)
    {
        int newLevel = Math.Min(Season.level + count, SeasonPass.maxLevel);
        return (await RunUnlessBusy(new BuyLevels(Season.seasonId, Season.level, newLevel,
            (newLevel - Season.level) * SeasonPass.unitPrice))).Outcome;
    }
}
