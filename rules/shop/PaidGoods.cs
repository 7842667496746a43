namespace Velmora.Rules;

/// <summary>Begins a purchase for money. Whoever takes it names this order, so the server knows whose the money is, and what for.</summary>
/// <param name="Channel">who takes it, as "vesk"</param>
/// <param name="Product">its id there</param>
/// <param name="Title">what it was called on the screen</param>
public sealed record PlaceOrder([Most(Most.Id)] string Channel, [Most(Most.Id)] string Product, [Most(500)] string Title) : IChange<string>;

/// <summary>Takes everything that was paid for and hasn't arrived.</summary>
/// <param name="Hero">what he has chosen from the starter pack; null: nothing yet, so it waits. Empty: he owns all of that row</param>
public sealed record TakePaid([Most(Most.Id)] string? Hero = null, [Most(Most.Id)] string? Skin = null) : IChange<Done<string[]>>;

/// <summary>
/// Comes before the starter pack's money is asked for. It is sold once: not on another device meanwhile, and not again while an earlier
/// payment may still come.
/// </summary>
/// <param name="Attempt">names it. One that has ended without money may be repeated</param>
public sealed record BeginPack([Most(Most.Id)] string Attempt) : Deed<bool>
{
    /// <summary>Who pays does so within this time.</summary>
    static readonly TimeSpan longest = TimeSpan.FromMinutes(10);

    public override bool Do(Books books)
    {
        var account = books.Account;
        if (account.isBuyNoviceGiftPack) throw new CloudException(Refused.Already, "he has it already");
        var since = books.Now - account.packAttemptTime;
        if (account.packAttempt != Attempt && since >= TimeSpan.Zero && since < longest)
            throw new CloudException(Refused.Changed, "another payment for it may still come");
        (account.packAttempt, account.packAttemptTime) = (Attempt, books.Now);
        return true;
    }
}

/// <summary>What was bought for money, once it is paid.</summary>
public static class PaidGoods
{
    public const int PackCoins = 5000;

    /// <summary>What lies in the starter pack: one of each row.</summary>
    public static readonly string[] PackHeroes = ["小胖", "悟空", "魂魔"], PackSkins = ["电猫_1", "小胖_1", "虎妞_1"];

    /// <summary>What the pack's money buys otherwise.</summary>
    static int PackInVouchers => Products.Store.Last(static tier => tier.Vouchers > 0 && tier.price <= Products.OfKey(Products.NoviceGiftPack)!.price).Vouchers;

    /// <param name="key">of a product, or its id where it has none</param>
    /// <returns>false: it waits for his choice</returns>
    public static bool Hand(Books books, string key, string? hero, string? skin)
    {
        switch (key)
        {
            case Products.MonthlyCard:
                var card = books.Own<MonthlyCard>();
                var period = CardPeriod.Extend(card.endTime is { } end ? new(card.startTime ?? books.Today.Date, end) : null, books.Today);
                if (period.Start != card.startTime) card.formerEnd = card.endTime;
                (card.startTime, card.endTime) = (period.Start, period.End);
                return true;
            case Products.NoviceGiftPack:
                if (books.Account.isBuyNoviceGiftPack)
                {
                    books.Give(new(GiftKind.Vouchers, PackInVouchers));             // he has paid twice after all
                    return true;
                }
                if (!Fits(hero, PackHeroes) || !Fits(skin, PackSkins)) return false;
                foreach (var (choice, row) in ((string?, string[])[])[(hero, PackHeroes), (skin, PackSkins)])
                    books.Give(Gift.Look(choice is { Length: > 0 } ? choice : row[0]));         // who owns all of a row has coins for it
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
