namespace Velmora.Rules;

/// <summary>Some coins for everybody who looks in, once a day.</summary>
public sealed record TakeDailyGift() : Deed<Gift>()
{
    const int Luck = 100, Lucky = 666, Least = 10, Most = 159;
    const string Date = "dailyGiftPackDate";

    /// <param name="today">in Beijing</param>
    public static bool IsTaken(Row account, DateTime today) => account.Text(Date) == Beijing.Day(today);

    public override Gift Do(Books books)
    {
        if (IsTaken(books.Account, books.Today)) throw new CloudException(Refused.Already, "he has had today's");
        books.Account.Set(Date, Beijing.Day(books.Today));
        return books.Give(new(GiftKind.Coins, books.Chance.Next(Luck) == 0 ? Lucky : books.Chance.Next(Least, Most + 1)));
    }
}
