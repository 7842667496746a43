namespace Velmora.Rules;

// Records that the cloud keeps by these very names.

/// <summary>A hero on offer for vouchers.</summary>
public sealed class Discount
{
    public string name = "";
    public int currentPrice, originalPrice;
}

/// <summary>What a hero's skins cost.</summary>
public sealed class Skin
{
    public string heroName = "";
    public List<SkinInfo> skins = [];
}

/// <param name="name">"HERO_1" is the hero's first skin</param>
/// <param name="price">in coins; below 0 it isn't sold, and <paramref name="describe"/> says how to get it</param>
public readonly record struct SkinInfo(string name, string describe, int price, int voucher);

/// <summary>What things in the shop cost, as the list has it that belongs to everybody.</summary>
public sealed class Prices(Row list)
{
    public const int Emoticon = 80;

    /// <returns>0: it isn't sold so</returns>
    public int Of(GiftKind kind, string key, bool inVouchers)
    {
        switch (kind)
        {
            case GiftKind.Hero when inVouchers: return list.As<List<Discount>>("discounts")?.Find(offer => offer.name == key)?.currentPrice ?? list.Entry<int>("heroVoucher", key);
            case GiftKind.Hero: return list.Entry<int>("heroPrice", key);
            case GiftKind.Skin:
                var skin = list.As<List<Skin>>("skins")?.SelectMany(static hero => hero.skins).FirstOrDefault(skin => skin.name == key) ?? default;
                return skin.price < 0 ? 0 : inVouchers ? skin.voucher : skin.price;
            case GiftKind.Emoticon: return inVouchers ? Emoticon : 0;
            default: return 0;
        }
    }
}

/// <summary>Buys a hero, a skin or a feeling.</summary>
/// <param name="Price">that he was shown</param>
public sealed record Buy(GiftKind Kind, [Most(Most.Id)] string Key, bool WithVouchers, [Most(1_000_000)] int Price) : Deed<bool>()
{
    const int LongestKey = 40;

    public override bool Do(Books books)
    {
        if (Key.Length > LongestKey || Kind == GiftKind.Hero && Key.Contains('_')) throw new CloudException(Refused.BadRequest, "nothing is called so");
        if (books.Owns(Kind, Key)) throw new CloudException(Refused.Already, "he has it already");
        int price = new Prices(books[Books.Prices]).Of(Kind, Key, WithVouchers);
        if (price <= 0) throw new CloudException(Refused.NotAvailable, "this isn't sold");
        if (price != Price) throw new CloudException(Refused.BadRequest, "this has another price");
        Books.Pay(ref WithVouchers ? ref books.Account.voucher : ref books.Account.coin, price);
        books.Give(new(Kind, 1, Key));
        return true;
    }
}
