namespace Velmora.Rules;

/// <summary>
/// What a player action works with: the player's rows, the rows that all players share, the time, and random
/// numbers. Changes are saved together when the action succeeds, or not at all.
/// </summary>
/// <param name="now">the server's time, in UTC</param>
public sealed class Books(DateTime now, Random chance, IEnumerable<Row> rows)
{
    readonly ILookup<string, Row> rows = rows.ToLookup(static row => row.Class);

    public DateTime Now => now;

    /// <summary>The current time in Beijing.</summary>
    public DateTime Today => Beijing.Time(now);

    public Random Chance => chance;

    public Account Account => Own<Account>();

    /// <summary>
    /// A row of a class that the action has declared. If the player doesn't have it yet, it is empty, and is created when a field is set.
    /// </summary>
    public Row this[string className] => rows[className].First();

    /// <summary>Returns the content of the player's row of this class. Changes are saved when the action succeeds.</summary>
    public T Own<T>() where T : class, IRow, new() => this[T.Class].As<T>();

    /// <summary>All shared rows of a class that has several.</summary>
    public IEnumerable<T> All<T>() where T : class, IRow, new() => rows[T.Class].Select(static row => row.As<T>());

    public IEnumerable<Row> Changed => rows.SelectMany(static rows => rows).Where(static row => row.Changed.Count > 0);

    /// <summary>Charges a price: <c>Books.Pay(ref books.Account.coin, 300)</c></summary>
    public static void Pay(ref int balance, int price)
    {
        if (price < 0) throw new ArgumentOutOfRangeException(nameof(price));
        if (balance < price) throw new CloudException(Refused.TooLittle, "the balance is too low");
        balance -= price;
    }

    /// <returns>what the player really gets: coins instead of a hero or skin that they already have</returns>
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

    /// <param name="look">the key of a hero or skin, such as "圣女" or "圣女_1"</param>
    public bool Owns(string look) => Owns(look.Contains('_') ? GiftKind.Skin : GiftKind.Hero, look);

    /// <summary>Heroes without a price belong to all players.</summary>
    public bool Owns(GiftKind kind, string key) => kind switch
    {
        GiftKind.Hero => Account.unlockHero.GetValueOrDefault(key) || !Own<Prices>().heroPrice.ContainsKey(key),
        GiftKind.Skin => Account.unlockSkins.GetValueOrDefault(key),
        GiftKind.Emoticon => Account.unlockEmoticon.GetValueOrDefault(key),
        GiftKind.EmoticonPack => Own<Prices>().IsUnlockEmoticonGiftPack(key, Account.unlockEmoticon),
        _ => false
    };
}
