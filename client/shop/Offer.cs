using System.Globalization;
using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Shop;

public enum UnlockType { Hero, Skin, Emoticon, EmoticonPack }

/// <summary>A hero, a skin, an emoticon or a pack of them for sale: its price now, and what the account writes down when it is bought.</summary>
/// <param name="Key">what it is called among what the player has unlocked</param>
/// <param name="Name">the hero's, also for his skins</param>
/// <param name="Look">its picture, in the words of the screens' tables</param>
/// <param name="Coins">0: not sold for coins</param>
/// <param name="Vouchers">0: not sold for vouchers</param>
/// <param name="Original">its price in vouchers before it was on offer, or 0</param>
public sealed record Offer(UnlockType Type, string Key, string Name, string Look, int Coins, int Vouchers, int Original)
{
    static UserManager Player => UserManager.Instance;

    /// <summary>How to get what isn't sold.</summary>
    public string Describe { get; private init; } = "";

    public GiftKind Kind => Enum.Parse<GiftKind>(Type.ToString());
    public Dictionary<string, bool> Owned =>
        Type switch { UnlockType.Hero => Player.unlockHero, UnlockType.Skin => Player.unlockSkin, _ => Player.unlockEmoticon };

    /// <summary>Heroes without a price belong to everybody.</summary>
    public bool IsOwned => Type == UnlockType.EmoticonPack ? Player.Prices.IsUnlockEmoticonGiftPack(Key, Player.unlockEmoticon)
        : Owned.GetValueOrDefault(Key) || Type == UnlockType.Hero && !Player.herosPrice.ContainsKey(Key);

    /// <summary>What a card calls it. Several heroes have a skin of the same name, so a skin's has his in front.</summary>
    public string Title { get; private init; } = MenuManager.Localization(Name);

    /// <summary>The same at its best, for who looks closer.</summary>
    public string Portrait => IsEmoticon ? Look : Look + ":show";

    bool IsEmoticon => Type is UnlockType.Emoticon or UnlockType.EmoticonPack;

    /// <summary>The same at today's price.</summary>
    public Offer Now
    {
        get
        {
            if (IsEmoticon) return this with { Vouchers = Player.Prices.Of(Kind, Key, inVouchers: true) };
            var hero = GameData.Heroes.First(hero => hero.HeroName == Name);
            return Type == UnlockType.Hero ? OfHero(hero) : OfSkin(hero, int.Parse(Key[(Name.Length + 1)..], CultureInfo.InvariantCulture));
        }
    }

    public static Offer OfHero(HeroInfo hero)
    {
        string name = hero.HeroName;
        var discount = Player.discounts.Find(offer => offer.name == name);
        int vouchers = discount?.currentPrice ?? Player.heroVoucher.GetValueOrDefault(name);
        return new(UnlockType.Hero, name, name, "cat/" + hero.Folder, Player.herosPrice.GetValueOrDefault(name), vouchers, discount?.originalPrice ?? 0);
    }

    /// <summary>On sale, for vouchers alone.</summary>
    public static Offer OfDiscount(HeroInfo hero, Discount discount) =>
        OfHero(hero) with { Coins = 0, Vouchers = discount.currentPrice, Original = discount.originalPrice };

    /// <param name="skin">from 1</param>
    public static Offer OfSkin(HeroInfo hero, int skin)
    {
        string key = $"{hero.HeroName}_{skin}", name = hero.Skins[skin - 1].Name;
        var price = Player.skinInfos.Find(all => all.heroName == hero.HeroName)?.skins.Find(info => info.name == key) ?? default;
        bool isSold = price.price >= 0;
        return new(UnlockType.Skin, key, hero.HeroName, "cat/" + Wardrobe.Picture(hero, skin), isSold ? price.price : 0, isSold ? price.voucher : 0, 0)
        {
            Title = $"{MenuManager.Localization(hero.HeroName)} {MenuManager.Localization(name)}", Describe = price.describe ?? ""
        };
    }

    public static Offer OfEmoticon(EmoticonInfo info) => new Offer(UnlockType.Emoticon, info.Key, info.name, info.icon, 0, 0, 0).Now;

    public static Offer OfPack(EmoticonPack pack) =>
        new Offer(UnlockType.EmoticonPack, pack.name, pack.name, pack.emoticons[0].icon, 0, 0, 0).Now with
        {
            Title = $"{MenuManager.Localization(pack.name)} ×{pack.emoticons.Length}"
        };
}
