namespace Velmora.Rules;

/// <summary>Begins a purchase for money. Whoever takes it names this order, so the server knows whose the money is, and what for.</summary>
/// <param name="Channel">who takes it, as "vesk"</param>
/// <param name="Product">its id there</param>
/// <param name="Title">what it was called on the screen</param>
public sealed record PlaceOrder([Most(Most.Id)] string Channel, [Most(Most.Id)] string Product, [Most(500)] string Title) : IChange<string>;

/// <summary>Takes everything that was paid for and hasn't arrived.</summary>
/// <param name="Hero">what he has chosen from the starter pack; null: nothing yet, so it waits. Empty: he owns all of that row</param>
public sealed record TakePaid([Most(Most.Id)] string? Hero = null, [Most(Most.Id)] string? Skin = null) : IChange<Done<string[]>>;

/// <summary>What was bought for money, once it is paid.</summary>
public static class PaidGoods
{
    const int PackCoins = 5000;

    /// <summary>What lies in the starter pack: one of each row.</summary>
    public static readonly string[] PackHeroes = ["小胖", "悟空", "魂魔"], PackSkins = ["电猫_1", "小胖_1", "虎妞_1"];

    /// <param name="key">of a product, or its id where it has none</param>
    /// <returns>false: it waits for his choice</returns>
    public static bool Hand(Books books, string key, string? hero, string? skin)
    {
        switch (key)
        {
            case Products.MonthlyCard:
                var card = books.Own<MonthlyCard>();
                var period = CardPeriod.Extend(card.endTime is { } end ? new(card.startTime ?? books.Today.Date, end) : null, books.Today, books.Today);
                (card.startTime, card.endTime) = (period.Start, period.End);
                return true;
            case Products.NoviceGiftPack:
                if (books.Account.isBuyNoviceGiftPack || !Fits(hero, PackHeroes) || !Fits(skin, PackSkins)) return false;
                foreach (string look in (string[])[hero!, skin!])
                    if (look != "") books.Give(Gift.Look(look));
                books.Give(new(GiftKind.Coins, PackCoins));
                books.Account.isBuyNoviceGiftPack = true;
                return true;
            default:
                if ((Products.OfKey(key) ?? Products.Find(key)) is not { Vouchers: > 0 } product) return false;
                books.Give(new(GiftKind.Vouchers, product.Vouchers));
                return true;
        }

        bool Fits(string? choice, string[] row) => choice == "" ? row.All(books.Owns) : row.Contains(choice);
    }
}
