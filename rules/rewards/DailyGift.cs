namespace Velmora.Rules;

/// <summary>Claims some coins, once a day.</summary>
public sealed record TakeDailyGift() : Deed<Gift>()
{
    const int LuckyDraws = 100, LuckyCoins = 666, MinCoins = 10, MaxCoins = 159;

    /// <param name="today">the current time in Beijing</param>
    public static bool IsTaken(Account account, DateTime today) => account.dailyGiftPackDate == Beijing.Day(today);

    public override Gift Do(Books books)
    {
        if (IsTaken(books.Account, books.Today)) throw new CloudException(Refused.Already, "today's gift has been claimed");
        books.Account.dailyGiftPackDate = Beijing.Day(books.Today);
        return books.Give(new(GiftKind.Coins, books.Chance.Next(LuckyDraws) == 0 ? LuckyCoins : books.Chance.Next(MinCoins, MaxCoins + 1)));
    }
}
