namespace Velmora.Rules;

/// <summary>Some coins for everybody who looks in, once a day.</summary>
public sealed record TakeDailyGift() : Deed<Gift>()
{
    const int Luck = 100, Lucky = 666, Least = 10, Most = 159;

    /// <param name="today">in Beijing</param>
    public static bool IsTaken(Account account, DateTime today) => account.dailyGiftPackDate == Beijing.Day(today);

    public override Gift Do(Books books)
    {
        if (IsTaken(books.Account, books.Today)) throw new CloudException(Refused.Already, "he has had today's");
        books.Account.dailyGiftPackDate = Beijing.Day(books.Today);
        return books.Give(new(GiftKind.Coins, books.Chance.Next(Luck) == 0 ? Lucky : books.Chance.Next(Least, Most + 1)));
    }
}
