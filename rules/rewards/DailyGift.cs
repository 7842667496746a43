/*
 * Pays a random number of coins and stores the Beijing date on the account, which is what makes a
 * second claim that day throw.
 */
namespace Velmora.Rules;

/// <summary>Claims some coins, once a day.</summary>
public sealed record ClaimDailyCoins() : PlayerAction<Reward>()
{
    const int DrawsPerLuckyOne = 100, LuckyCoins = 666, MinCoins = 10, MaxCoins = 159;

    /// <param name="beijingTime">the current time in Beijing</param>
    public static bool IsClaimed(Account account, DateTime beijingTime) =>
        account.dailyGiftPackDate.Includes(beijingTime);

    public override Reward Apply(ActionContext context)
    {
        if (IsClaimed(context.Account, context.BeijingNow))
            throw new CloudException(CloudError.AlreadyDone, "today's gift has been claimed");
        context.Account.dailyGiftPackDate = context.Account.dailyGiftPackDate.With(context.BeijingNow);
        bool isLucky = context.Random.Next(DrawsPerLuckyOne) == 0;
        // Next excludes its upper bound, so the + 1 lets 159 be drawn: 99 claims in 100 give 10 to
        // 159.
        int coins = isLucky ? LuckyCoins : context.Random.Next(MinCoins, MaxCoins + 1);
        return context.Grant(new(RewardKind.Coins, coins));
    }
}
