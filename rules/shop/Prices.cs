namespace Velmora.Rules;

// These types are stored in the database, so their names and fields can't be renamed.

/// <summary>A hero that costs fewer vouchers for a while.</summary>
public sealed class Discount
{
    /// <summary>The hero's name.</summary>
    public string name = "";

    /// <summary>In vouchers. currentPrice: the price for now. originalPrice: the usual one.</summary>
    public int currentPrice, originalPrice;
}

/// <summary>The prices of a hero's skins.</summary>
public sealed class Skin
{
    /// <summary>The hero's name.</summary>
    public string heroName = "";

    /// <summary>The skins, in the order of their numbers.</summary>
    public List<SkinInfo> skins = [];
}

/// <summary>The price of a skin.</summary>
/// <param name="name">"HERO_1" for the hero's first skin</param>
/// <param name="describe">how players get it if it isn't sold</param>
/// <param name="price">in coins; negative if it isn't sold</param>
/// <param name="voucher">in vouchers</param>
public readonly record struct SkinInfo(string name, string describe, int price, int voucher);

/// <summary>The prices in the shop. All players share this row.</summary>
public sealed class Prices : IRow
{
    public static string Class => "HeroPriceList";

    /// <summary>Price in vouchers of each emote for which the data doesn't set another price.</summary>
    public const int Emoticon = 80;

    /// <summary>Price in vouchers of each pack of emotes.</summary>
    public const int EmoticonPack = 488;

    /// <summary>
    /// By the hero's name. heroPrice: in coins. heroVoucher: in vouchers. Heroes without a price belong to all players.
    /// </summary>
    public Dictionary<string, int> heroPrice = [], heroVoucher = [];

    /// <summary>
    /// Heroes that all players can use for now, except on the ladder. Only the names count, because the numbers have no
    /// meaning.
    /// </summary>
    public Dictionary<string, int> limitedHeroExemption = [];

    /// <summary>Whether all players can use all heroes in rooms that players have opened.</summary>
    public bool roomHeroExemption;

    /// <summary>Heroes that cost fewer vouchers for now.</summary>
    public List<Discount> discounts = [];

    /// <summary>The prices of skins, by hero.</summary>
    public List<Skin> skins = [];

    /// <summary>The emotes in each pack, by the pack's name.</summary>
    public Dictionary<string, string[]> emoticonPacks = [];

    /// <summary>The price in vouchers of each emote alone.</summary>
    public Dictionary<string, int> emoticonVoucher = [];

    /// <summary>
    /// Returns whether the player has no reason to buy a pack: they own all its emotes, or the missing ones cost less
    /// than the pack.
    /// </summary>
    public bool IsUnlockEmoticonGiftPack(string pack, Dictionary<string, bool> unlockedEmoticons)
    {
        if (!emoticonPacks.TryGetValue(pack, out var emoticons)) return false;
        var missingEmoticons = emoticons.Where(emoticon => !unlockedEmoticons.GetValueOrDefault(emoticon));
        return missingEmoticons.Sum(emoticonVoucher.GetValueOrDefault) < EmoticonPack;
    }

    /// <returns>0 if the item isn't sold for this currency</returns>
    public int GetPrice(RewardKind kind, string key, bool inVouchers)
    {
        switch (kind)
        {
            case RewardKind.Hero when inVouchers:
                return discounts.Find(offer => offer.name == key)?.currentPrice ?? heroVoucher.GetValueOrDefault(key);
            case RewardKind.Hero: return heroPrice.GetValueOrDefault(key);
            case RewardKind.Skin:
                var skin = skins.SelectMany(static hero => hero.skins).FirstOrDefault(skin => skin.name == key);
                if (skin.price < 0) return 0;
                return inVouchers ? skin.voucher : skin.price;
            case RewardKind.Emoticon: return inVouchers ? emoticonVoucher.GetValueOrDefault(key) : 0;
            case RewardKind.EmoticonPack: return inVouchers && emoticonPacks.ContainsKey(key) ? EmoticonPack : 0;
            default: return 0;
        }
    }
}

/// <summary>Buys a hero, a skin, an emote or a pack of emotes.</summary>
/// <param name="Price">the price that the player saw</param>
public sealed record BuyItem(RewardKind Kind, [MaxSize(MaxSize.Id)] string Key, bool WithVouchers,
    [MaxSize(1_000_000)] int Price) : PlayerAction<bool>()
{
    const int MaxKeyLength = 40;

    public override bool Apply(ActionContext context)
    {
        if (Key.Length > MaxKeyLength || Kind == RewardKind.Hero && Key.Contains('_'))
            throw new CloudException(CloudError.BadRequest, "this key is unknown");
        if (context.Owns(Kind, Key)) throw new CloudException(CloudError.AlreadyDone, "the player already has it");
        int price = context.Get<Prices>().GetPrice(Kind, Key, WithVouchers);
        if (price <= 0) throw new CloudException(CloudError.NotAvailable, "this isn't for sale");
        if (price != Price) throw new CloudException(CloudError.Changed, "the price has changed");
        ref int balance = ref WithVouchers ? ref context.Account.voucher : ref context.Account.coin;
        ActionContext.Charge(ref balance, price);
        context.Grant(new(Kind, 1, Key));
        return true;
    }
}
