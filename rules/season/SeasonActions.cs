namespace Velmora.Rules;

// The actions in this file name their season, because the next one may have begun before the server receives the
// request.

/// <summary>Claims the rewards of season pass levels.</summary>
/// <param name="Levels">levels of the free rewards</param>
/// <param name="Elite">
/// levels of the elite rewards. The hero chest isn't one of them: see <see cref="ClaimHeroChest"/>
/// </param>
public sealed record ClaimSeasonRewards([MaxSize(1000)] int Season,
    [MaxSize(SeasonPass.maxLevel, Each = SeasonPass.maxLevel)] int[] Levels,
    [MaxSize(SeasonPass.maxLevel, Each = SeasonPass.maxLevel)] int[] Elite)
    : PlayerAction<Reward[]>(SeasonPass.Class, BattlePassRewardConfig.Class, Experience.Class)
{
    public override Reward[] Apply(ActionContext context)
    {
        var pass = SeasonPass.Of(context, Season);
        var config = context.Get<BattlePassRewardConfig>();
        var grantedRewards = new List<Reward>();
        var levels = Levels.Select(static level => (level, false)).Concat(Elite.Select(static level => (level, true)));
        foreach (var (level, isElite) in levels.Distinct())
        {
            if (!pass.IsClaimable(level, isElite)) continue;
            if (config.GetLevelReward(level, isElite) is not { rewardType: not BattlePassRewardInfo.Chest } reward)
                continue;
            grantedRewards.Add(context.Grant(config.GetReward(reward, Season)));
            pass.GetClaimedLevels(isElite).Add(level);
        }
        if (grantedRewards.Count == 0)
            throw new CloudException(CloudError.AlreadyDone, "none of these rewards can be claimed");
        return [.. grantedRewards.GroupBy(static reward => (reward.Kind, reward.Key))
            .Select(static alike => alike.First() with { Count = alike.Sum(static reward => reward.Count) })];
    }
}

/// <summary>Claims one reward from the season's hero chest.</summary>
/// <param name="Name">the hero's name; empty for coins</param>
public sealed record ClaimHeroChest([MaxSize(1000)] int Season,
    [MaxSize(MaxSize.Id)] string Name) : PlayerAction<Reward>(SeasonPass.Class, BattlePassRewardConfig.Class)
{
    public const int Coins = 3000;

    /// <summary>The heroes in the chest.</summary>
    public static readonly string[] Heroes = ["仙龙", "小胖", "幽影", "悟空", "戒灵", "花木兰"];

    public override Reward Apply(ActionContext context)
    {
        var pass = SeasonPass.Of(context, Season);
        var chest = context.Get<BattlePassRewardConfig>().elite
            .FirstOrDefault(reward => reward.rewardType == BattlePassRewardInfo.Chest
                && pass.IsClaimable(reward.level, isElite: true))
            ?? throw new CloudException(CloudError.AlreadyDone, "there is no chest to open");
        if (Name != "" && !Heroes.Contains(Name))
            throw new CloudException(CloudError.BadRequest, "this hero isn't in the chest");
        pass.eliteReceivedLevels.Add(chest.level);
        return context.Grant(Name == "" ? new(RewardKind.Coins, Coins) : Reward.HeroOrSkin(Name));
    }
}

/// <summary>Claims the free experience of the week. The elite pass increases it.</summary>
public sealed record ClaimWeeklyExperience([MaxSize(1000)] int Season) : PlayerAction<int>(SeasonPass.Class)
{
    public override int Apply(ActionContext context)
    {
        var pass = SeasonPass.Of(context, Season);
        if (pass.currentWeeklyTasks.isSignin)
            throw new CloudException(CloudError.AlreadyDone, "this week's experience has been claimed");
        int experience = pass.isBuyElite ? SeasonPass.EliteSigninExp : SeasonPass.SigninExp;
        pass.currentWeeklyTasks.isSignin = true;
        pass.AddExp(experience);
        return experience;
    }
}

/// <summary>Buys the elite pass.</summary>
/// <param name="Price">one of the two prices of the pass. The higher one includes levels</param>
public sealed record BuyElite([MaxSize(1000)] int Season, [MaxSize(1_000_000)] int Price)
    : PlayerAction<bool>(SeasonPass.Class)
{
    public override bool Apply(ActionContext context)
    {
        if (Price is not (SeasonPass.ElitePrice or SeasonPass.EliteLevelsPrice))
            throw new CloudException(CloudError.BadRequest, "the pass has no such price");
        var pass = SeasonPass.Of(context, Season);
        if (pass.isBuyElite) throw new CloudException(CloudError.AlreadyDone, "the player already has the elite pass");
        ActionContext.Charge(ref context.Account.voucher, Price);
        // This week's experience was claimed without the elite pass. Add the difference.
        if (pass.currentWeeklyTasks.isSignin) pass.AddExp(SeasonPass.EliteSigninExp - SeasonPass.SigninExp);
        if (Price == SeasonPass.EliteLevelsPrice) pass.level += pass.EliteLevels;
        pass.isBuyElite = true;
        return true;
    }
}

/// <summary>Buys levels of the season pass.</summary>
/// <param name="From">the level that the player saw</param>
/// <param name="To">the level after the purchase</param>
/// <param name="Price">the total price that the player saw</param>
public sealed record BuyLevels([MaxSize(1000)] int Season, [MaxSize(1_000_000)] int From,
    [MaxSize(1_000_000)] int To, [MaxSize(1_000_000)] int Price)
    : PlayerAction<bool>(SeasonPass.Class)
{
    public override bool Apply(ActionContext context)
    {
        var pass = SeasonPass.Of(context, Season);
        if (pass.level != From) throw new CloudException(CloudError.Changed, "the level has changed");
        if (To <= From || To > SeasonPass.maxLevel)
            throw new CloudException(CloudError.BadRequest, "these levels can't be bought");
        if (Price != (To - From) * SeasonPass.unitPrice)
            throw new CloudException(CloudError.Changed, "the price has changed");
        ActionContext.Charge(ref context.Account.voucher, Price);
        pass.level = To;
        return true;
    }
}
