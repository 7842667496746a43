namespace Velmora.Rules;

/// <summary>
/// The data that a player action works with: the player's rows, the rows that all players share, the time, and random
/// numbers. Changes are saved together when the action succeeds, or not at all.
/// </summary>
/// <param name="now">the server's time, in UTC</param>
public sealed class ActionContext(DateTime now, Random random, IEnumerable<Row> rows)
{
    readonly ILookup<string, Row> rows = rows.ToLookup(static row => row.Class);

    public DateTime Now => now;

    /// <summary>The current time in Beijing.</summary>
    public DateTime BeijingNow => Beijing.FromUtc(now);

    public Random Random => random;

    public Account Account => Get<Account>();

    /// <summary>
    /// A row of a class that the action has declared. If the player doesn't have it yet, it is empty, and is created
    /// when a field is set.
    /// </summary>
    public Row this[string className] => rows[className].First();

    /// <summary>Returns whether the player already has a row of this class.</summary>
    public bool Has<T>() where T : IRow => this[T.Class].Id != "";

    /// <summary>
    /// Returns the content of the player's row of this class. Changes are saved when the action succeeds.
    /// </summary>
    public T Get<T>() where T : class, IRow, new() => this[T.Class].As<T>();

    /// <summary>All shared rows of a class that has several.</summary>
    public IEnumerable<T> GetSharedRows<T>() where T : class, IRow, new() =>
        rows[T.Class].Select(static row => row.As<T>());

    internal IEnumerable<Row> ChangedRows =>
        rows.SelectMany(static rows => rows).Where(static row => row.ChangedFields.Count > 0);

    /// <summary>Charges a price: <c>ActionContext.Charge(ref context.Account.coin, 300)</c></summary>
    public static void Charge(ref int balance, int price)
    {
        if (price < 0) throw new ArgumentOutOfRangeException(nameof(price));
        if (balance < price) throw new CloudException(CloudError.InsufficientBalance, "the balance is too low");
        balance -= price;
    }

    /// <summary>Gives the player a reward.</summary>
    /// <returns>what the player gets: coins instead of a hero or skin that they already have</returns>
    public Reward Grant(Reward reward)
    {
        if (reward.IsHeroOrSkin && Owns(reward.Key)) reward = reward.DuplicateCompensation;
        switch (reward.Kind)
        {
            case RewardKind.Coins: Account.coin += reward.Count; break;
            case RewardKind.Vouchers: Account.voucher += reward.Count; break;
            case RewardKind.Tickets: Account.cash += reward.Count; break;
            case RewardKind.Xp: Get<Experience>().Add(reward.Count); break;
            case RewardKind.Hero: Account.unlockHero[reward.Key] = true; break;
            case RewardKind.Skin: Account.unlockSkins[reward.Key] = true; break;
            case RewardKind.Emoticon: Account.unlockEmoticon[reward.Key] = true; break;
            case RewardKind.EmoticonPack:
                foreach (string emoticon in Get<Prices>().emoticonPacks[reward.Key])
                    Account.unlockEmoticon[emoticon] = true;
                break;
            default: throw new ArgumentOutOfRangeException(nameof(reward));
        }
        return reward;
    }

    /// <summary>Returns whether the player owns a hero or skin.</summary>
    /// <param name="heroOrSkinKey">the key of a hero or skin, such as "圣女" or "圣女_1"</param>
    public bool Owns(string heroOrSkinKey) =>
        Owns(heroOrSkinKey.Contains('_') ? RewardKind.Skin : RewardKind.Hero, heroOrSkinKey);

    /// <summary>Returns whether the player owns an item. Heroes without a price belong to all players.</summary>
    public bool Owns(RewardKind kind, string key) => kind switch
    {
        RewardKind.Hero => Account.unlockHero.GetValueOrDefault(key) || !Get<Prices>().heroPrice.ContainsKey(key),
        RewardKind.Skin => Account.unlockSkins.GetValueOrDefault(key),
        RewardKind.Emoticon => Account.unlockEmoticon.GetValueOrDefault(key),
        RewardKind.EmoticonPack => Get<Prices>().IsUnlockEmoticonGiftPack(key, Account.unlockEmoticon),
        _ => false
    };
}
