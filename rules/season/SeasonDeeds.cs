namespace Velmora.Rules;

// The actions in this file name their season, because the next one may have begun before the server receives the request.

/// <summary>Claims the rewards of season pass levels.</summary>
/// <param name="Levels">levels of the free rewards</param>
/// <param name="Elite">levels of the elite rewards. The hero chest isn't one of them: see <see cref="ChooseHero"/></param>
public sealed record ClaimLevels([Most(1000)] int Season,
    [Most(SeasonPass.maxLevel, Each = SeasonPass.maxLevel)] int[] Levels, [Most(SeasonPass.maxLevel, Each = SeasonPass.maxLevel)] int[] Elite)
    : Deed<Gift[]>(SeasonPass.Class, BattlePassRewardConfig.Class, Experience.Class)
{
    public override Gift[] Do(Books books)
    {
        var (pass, config, got) = (SeasonPass.Of(books, Season), books.Own<BattlePassRewardConfig>(), new List<Gift>());
        foreach (var (level, isElite) in Levels.Select(static level => (level, false)).Concat(Elite.Select(static level => (level, true))).Distinct())
        {
            if (!pass.IsClaimable(level, isElite) || config.Of(level, isElite) is not { rewardType: not BattlePassRewardInfo.Chest } reward) continue;
            got.Add(books.Give(config.GiftOf(reward, Season)));
            pass.Received(isElite).Add(level);
        }
        if (got.Count == 0) throw new CloudException(Refused.Already, "none of these rewards can be claimed");
        return [.. got.GroupBy(static gift => (gift.Kind, gift.Key))
            .Select(static alike => alike.First() with { Count = alike.Sum(static gift => gift.Count) })];
    }
}

/// <summary>Claims one reward from the season's hero chest.</summary>
/// <param name="Name">the hero's name; empty for coins</param>
public sealed record ChooseHero([Most(1000)] int Season, [Most(Most.Id)] string Name) : Deed<Gift>(SeasonPass.Class, BattlePassRewardConfig.Class)
{
    public const int Coins = 3000;

    /// <summary>The heroes in the chest.</summary>
    public static readonly string[] Heroes = ["仙龙", "小胖", "幽影", "悟空", "戒灵", "花木兰"];

    public override Gift Do(Books books)
    {
        var pass = SeasonPass.Of(books, Season);
        var chest = books.Own<BattlePassRewardConfig>().elite
            .FirstOrDefault(reward => reward.rewardType == BattlePassRewardInfo.Chest && pass.IsClaimable(reward.level, isElite: true))
            ?? throw new CloudException(Refused.Already, "there is no chest to open");
        if (Name != "" && !Heroes.Contains(Name)) throw new CloudException(Refused.BadRequest, "this hero isn't in the chest");
        pass.eliteReceivedLevels.Add(chest.level);
        return books.Give(Name == "" ? new(GiftKind.Coins, Coins) : Gift.Look(Name));
    }
}

/// <summary>Claims the free experience of the week. The elite pass increases it.</summary>
public sealed record SignInWeek([Most(1000)] int Season) : Deed<int>(SeasonPass.Class)
{
    public override int Do(Books books)
    {
        var pass = SeasonPass.Of(books, Season);
        if (pass.currentWeeklyTasks.isSignin) throw new CloudException(Refused.Already, "this week's experience has been claimed");
        int worth = pass.isBuyElite ? SeasonPass.EliteSigninExp : SeasonPass.SigninExp;
        pass.currentWeeklyTasks.isSignin = true;
        pass.AddExp(worth);
        return worth;
    }
}

/// <param name="Price">the higher price includes levels</param>
public sealed record BuyElite([Most(1000)] int Season, [Most(1_000_000)] int Price) : Deed<bool>(SeasonPass.Class)
{
    public override bool Do(Books books)
    {
        if (Price is not (SeasonPass.ElitePrice or SeasonPass.EliteLevelsPrice)) throw new CloudException(Refused.BadRequest, "the pass has no such price");
        var pass = SeasonPass.Of(books, Season);
        if (pass.isBuyElite) throw new CloudException(Refused.Already, "the player already has the elite pass");
        Books.Pay(ref books.Account.voucher, Price);
        // Add what this week's claim would have brought with the elite pass.
        if (pass.currentWeeklyTasks.isSignin) pass.AddExp(SeasonPass.EliteSigninExp - SeasonPass.SigninExp);
        if (Price == SeasonPass.EliteLevelsPrice) pass.level += pass.EliteLevels;
        pass.isBuyElite = true;
        return true;
    }
}

/// <param name="From">the level that the player saw</param>
/// <param name="Price">the price for all levels that the player saw</param>
public sealed record BuyLevels([Most(1000)] int Season, [Most(1_000_000)] int From, [Most(1_000_000)] int To, [Most(1_000_000)] int Price)
    : Deed<bool>(SeasonPass.Class)
{
    public override bool Do(Books books)
    {
        var pass = SeasonPass.Of(books, Season);
        if (pass.level != From) throw new CloudException(Refused.Changed, "the level has changed");
        if (To <= From || To > SeasonPass.maxLevel) throw new CloudException(Refused.BadRequest, "these levels can't be bought");
        if (Price != (To - From) * SeasonPass.unitPrice) throw new CloudException(Refused.Changed, "the price has changed");
        Books.Pay(ref books.Account.voucher, Price);
        pass.level = To;
        return true;
    }
}
