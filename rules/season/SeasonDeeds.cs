namespace Velmora.Rules;

// Each names its season: the next one may have begun before the server hears of it.

/// <summary>Takes what levels of a season give.</summary>
/// <param name="Levels">of what everybody gets</param>
/// <param name="Elite">of what the elite pass adds. The hero chest isn't among them: see <see cref="ChooseHero"/></param>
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
        if (got.Count == 0) throw new CloudException(Refused.Already, "nothing of this is open");
        return [.. got.GroupBy(static gift => (gift.Kind, gift.Key))
            .Select(static alike => alike.First() with { Count = alike.Sum(static gift => gift.Count) })];
    }
}

/// <summary>Takes one thing out of the season's hero chest.</summary>
/// <param name="Name">of a hero; empty: coins</param>
public sealed record ChooseHero([Most(1000)] int Season, [Most(Most.Id)] string Name) : Deed<Gift>(SeasonPass.Class, BattlePassRewardConfig.Class)
{
    public const int Coins = 3000;

    /// <summary>What lies in it.</summary>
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

/// <summary>Once a week for nothing; with the elite pass it is worth more.</summary>
public sealed record SignInWeek([Most(1000)] int Season) : Deed<int>(SeasonPass.Class)
{
    public override int Do(Books books)
    {
        var pass = SeasonPass.Of(books, Season);
        if (pass.currentWeeklyTasks.isSignin) throw new CloudException(Refused.Already, "he has signed in this week");
        int worth = pass.isBuyElite ? SeasonPass.EliteSigninExp : SeasonPass.SigninExp;
        pass.currentWeeklyTasks.isSignin = true;
        pass.AddExp(worth);
        return worth;
    }
}

/// <param name="Price">the higher one brings levels, too</param>
public sealed record BuyElite([Most(1000)] int Season, [Most(1_000_000)] int Price) : Deed<bool>(SeasonPass.Class)
{
    public override bool Do(Books books)
    {
        if (Price is not (SeasonPass.ElitePrice or SeasonPass.EliteLevelsPrice)) throw new CloudException(Refused.BadRequest, "the pass has no such price");
        var pass = SeasonPass.Of(books, Season);
        if (pass.isBuyElite) throw new CloudException(Refused.Already, "he has the elite pass");
        Books.Pay(ref books.Account.voucher, Price);
        // Who has signed in this week before gets what it would have been worth.
        if (pass.currentWeeklyTasks.isSignin) pass.AddExp(SeasonPass.EliteSigninExp - SeasonPass.SigninExp);
        if (Price == SeasonPass.EliteLevelsPrice) pass.level += pass.EliteLevels;
        pass.isBuyElite = true;
        return true;
    }
}

/// <param name="From">the level that he saw</param>
/// <param name="Price">for all of them, as he saw it</param>
public sealed record BuyLevels([Most(1000)] int Season, [Most(1_000_000)] int From, [Most(1_000_000)] int To, [Most(1_000_000)] int Price)
    : Deed<bool>(SeasonPass.Class)
{
    public override bool Do(Books books)
    {
        var pass = SeasonPass.Of(books, Season);
        if (pass.level != From) throw new CloudException(Refused.Changed, "he has another level by now");
        if (To <= From || To > SeasonPass.maxLevel) throw new CloudException(Refused.BadRequest, "there is no such level");
        if (Price != (To - From) * SeasonPass.unitPrice) throw new CloudException(Refused.Changed, "they have another price");
        Books.Pay(ref books.Account.voucher, Price);
        pass.level = To;
        return true;
    }
}
