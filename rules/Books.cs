namespace Velmora.Rules;

/// <summary>
/// A player's rows for the time of one deed, the rows of everybody, and the server's time and chance. What is set in his rows
/// is written when the deed is done: all of it, or nothing.
/// </summary>
/// <param name="now">world time</param>
public sealed class Books(DateTime now, Random chance, IEnumerable<Row> rows)
{
    readonly ILookup<string, Row> rows = rows.ToLookup(static row => row.Class);

    public DateTime Now => now;

    /// <summary>The wall clock of Beijing.</summary>
    public DateTime Today => Beijing.Time(now);

    public Random Chance => chance;

    public Account Account => Own<Account>();

    /// <summary>A row of a class that the deed has named. One that he hasn't yet is empty, and made when something is set in it.</summary>
    public Row this[string className] => rows[className].First();

    /// <summary>What such a row holds. What is changed there is written when the deed is done.</summary>
    public T Own<T>() where T : class, IRow, new() => this[T.Class].As<T>();

    /// <summary>What everybody has of a kind, when there are several rows of it.</summary>
    public IEnumerable<T> All<T>() where T : class, IRow, new() => rows[T.Class].Select(static row => row.As<T>());

    public IEnumerable<Row> Changed => rows.SelectMany(static rows => rows).Where(static row => row.Changed.Count > 0);

    /// <summary>Takes what something costs: <c>Books.Pay(ref books.Account.coin, 300)</c></summary>
    public static void Pay(ref int balance, int price)
    {
        if (price < 0) throw new ArgumentOutOfRangeException(nameof(price));
        if (balance < price) throw new CloudException(Refused.TooLittle, "there is too little of it");
        balance -= price;
    }

    /// <returns>what he has got: coins in place of a look that he had before</returns>
    public Gift Give(Gift gift)
    {
        if (gift.IsLook && Owns(gift.Key)) gift = gift.InPlace;
        switch (gift.Kind)
        {
            case GiftKind.Coins: Account.coin += gift.Count; break;
            case GiftKind.Vouchers: Account.voucher += gift.Count; break;
            case GiftKind.Tickets: Account.cash += gift.Count; break;
            case GiftKind.Xp: Own<Experience>().Gain(gift.Count); break;
            case GiftKind.Hero: Account.unlockHero[gift.Key] = true; break;
            case GiftKind.Skin: Account.unlockSkins[gift.Key] = true; break;
            case GiftKind.Emoticon: Account.unlockEmoticon[gift.Key] = true; break;
            case GiftKind.EmoticonPack:
                foreach (string emoticon in Own<Prices>().emoticonPacks[gift.Key]) Account.unlockEmoticon[emoticon] = true;
                break;
            default: throw new ArgumentOutOfRangeException(nameof(gift));
        }
        return gift;
    }

    /// <param name="look">as "圣女" or "圣女_1"</param>
    public bool Owns(string look) => Owns(look.Contains('_') ? GiftKind.Skin : GiftKind.Hero, look);

    /// <summary>Heroes without a price belong to everybody.</summary>
    public bool Owns(GiftKind kind, string key) => kind switch
    {
        GiftKind.Hero => Account.unlockHero.GetValueOrDefault(key) || !Own<Prices>().heroPrice.ContainsKey(key),
        GiftKind.Skin => Account.unlockSkins.GetValueOrDefault(key),
        GiftKind.Emoticon => Account.unlockEmoticon.GetValueOrDefault(key),
        GiftKind.EmoticonPack => Own<Prices>().IsUnlockEmoticonGiftPack(key, Account.unlockEmoticon),
        _ => false
    };
}
