using Velmora.Client.Core;
using Velmora.Sim;

namespace Velmora.Client.Shop;

/// <summary>A hero or skin for sale: its price now, and what the account writes down when it is bought.</summary>
/// <param name="Key">what it is called among what the player has unlocked</param>
/// <param name="Name">the hero's, also for his skins</param>
/// <param name="Coins">0: not sold for coins</param>
/// <param name="Pays">what the server takes vouchers by; null: not sold for vouchers</param>
/// <param name="Original">its price in vouchers before it was on offer, or 0</param>
public sealed record Offer(bool IsHero, string Key, string Name, string Look, int Coins, int Vouchers, ChangeVoucherKey? Pays, int Original, string Note)
{
    static UserManager Player => UserManager.Instance;

    /// <summary>How to get what isn't sold.</summary>
    public string Describe { get; init; } = "";

    public Change Unlocks => IsHero ? Unlock.Hero(Key) : Unlock.Skin(Key);
    public Dictionary<string, bool> Owned => IsHero ? Player.unlockHero : Player.unlockSkin;

    public static Offer OfHero(HeroInfo hero)
    {
        string name = hero.HeroName;
        var discount = Player.discounts.Find(offer => offer.name == name);
        int vouchers = discount?.currentPrice ?? Player.heroVoucher.GetValueOrDefault(name);
        return new(true, name, name, hero.Folder, Player.herosPrice.GetValueOrDefault(name), vouchers, KeyOf(vouchers, "BuyDiscountHero", "BuyHero"), discount?.originalPrice ?? 0, $"购买英雄《{name}》，-{vouchers}点券");
    }

    /// <param name="skin">from 1</param>
    public static Offer OfSkin(HeroInfo hero, int skin)
    {
        string key = $"{hero.HeroName}_{skin}";
        var price = Player.skinInfos.Find(all => all.heroName == hero.HeroName)?.skins.Find(info => info.name == key) ?? default;
        bool isSold = price.price >= 0;
        return new(false, key, hero.HeroName, $"{hero.Folder}_{skin}", isSold ? price.price : 0, price.voucher, isSold ? KeyOf(price.voucher, "BuySkin") : null, 0, $"购买皮肤《{hero.Skins[skin - 1].Name}》，-{price.voucher}点券") { Describe = price.describe ?? "" };
    }

    // A price that the server doesn't know would take another one than the button says.
    static ChangeVoucherKey? KeyOf(int price, params string[] kinds)
    {
        foreach (string kind in kinds)
            if (Enum.TryParse<ChangeVoucherKey>(kind + price, out var key)) return key;
        return null;
    }
}
