namespace Velmora.Rules;

// Records that the cloud keeps by these very names.

/// <summary>A hero on offer for vouchers.</summary>
public sealed class Discount
{
    /// <summary>The hero's.</summary>
    public string name = "";

    /// <summary>In vouchers, now and otherwise.</summary>
    public int currentPrice, originalPrice;
}

/// <summary>What a hero's skins cost.</summary>
public sealed class Skin
{
    /// <summary>Whose they are.</summary>
    public string heroName = "";

    /// <summary>In their order.</summary>
    public List<SkinInfo> skins = [];
}

/// <summary>What a skin costs.</summary>
/// <param name="name">"HERO_1" is the hero's first skin</param>
/// <param name="describe">how to get it when it isn't sold</param>
/// <param name="price">in coins; below 0 it isn't sold</param>
/// <param name="voucher">in vouchers</param>
public readonly record struct SkinInfo(string name, string describe, int price, int voucher);

/// <summary>What things in the shop cost. The list belongs to everybody.</summary>
public sealed class Prices : IRow
{
    public static string Class => "HeroPriceList";

    public const int Emoticon = 80, EmoticonPack = 488;

    /// <summary>In coins and in vouchers, by the hero's name. Who has no price belongs to everybody.</summary>
    public Dictionary<string, int> heroPrice = [], heroVoucher = [];

    /// <summary>Heroes whom everybody may play for now, though not on the ladder.</summary>
    public Dictionary<string, int> limitedHeroExemption = [];

    /// <summary>In rooms that players open everybody may play every hero.</summary>
    public bool roomHeroExemption;

    /// <summary>Heroes who cost fewer vouchers for now.</summary>
    public List<Discount> discounts = [];

    /// <summary>What looks cost, by the hero.</summary>
    public List<Skin> skins = [];

    /// <summary>The emoticons that lie in a pack, by its name.</summary>
    public Dictionary<string, string[]> emoticonPacks = [];

    /// <summary>What each emoticon costs alone, in vouchers.</summary>
    public Dictionary<string, int> emoticonVoucher = [];

    /// <summary>He has a pack, or so much of it that the rest costs less alone.</summary>
    public bool IsUnlockEmoticonGiftPack(string pack, Dictionary<string, bool> unlocked) =>
        emoticonPacks.TryGetValue(pack, out var all)
            && all.Where(emoticon => !unlocked.GetValueOrDefault(emoticon)).Sum(emoticonVoucher.GetValueOrDefault) < EmoticonPack;

    /// <returns>0: it isn't sold so</returns>
    public int Of(GiftKind kind, string key, bool inVouchers)
    {
        switch (kind)
        {
            case GiftKind.Hero when inVouchers: return discounts.Find(offer => offer.name == key)?.currentPrice ?? heroVoucher.GetValueOrDefault(key);
            case GiftKind.Hero: return heroPrice.GetValueOrDefault(key);
            case GiftKind.Skin:
                var skin = skins.SelectMany(static hero => hero.skins).FirstOrDefault(skin => skin.name == key);
                return skin.price < 0 ? 0 : inVouchers ? skin.voucher : skin.price;
            case GiftKind.Emoticon: return inVouchers ? emoticonVoucher.GetValueOrDefault(key) : 0;
            case GiftKind.EmoticonPack: return inVouchers && emoticonPacks.ContainsKey(key) ? EmoticonPack : 0;
            default: return 0;
        }
    }
}

/// <summary>Buys a hero, a skin, an emoticon or a pack of them.</summary>
/// <param name="Price">that he was shown</param>
public sealed record Buy(GiftKind Kind, [Most(Most.Id)] string Key, bool WithVouchers, [Most(1_000_000)] int Price) : Deed<bool>()
{
    const int LongestKey = 40;

    public override bool Do(Books books)
    {
        if (Key.Length > LongestKey || Kind == GiftKind.Hero && Key.Contains('_')) throw new CloudException(Refused.BadRequest, "nothing is called so");
        if (books.Owns(Kind, Key)) throw new CloudException(Refused.Already, "he has it already");
        int price = books.Own<Prices>().Of(Kind, Key, WithVouchers);
        if (price <= 0) throw new CloudException(Refused.NotAvailable, "this isn't sold");
        if (price != Price) throw new CloudException(Refused.Changed, "this has another price");
        Books.Pay(ref WithVouchers ? ref books.Account.voucher : ref books.Account.coin, price);
        books.Give(new(Kind, 1, Key));
        return true;
    }
}
