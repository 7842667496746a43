using System.Globalization;
using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Shop;

/// <summary>What an <see cref="Offer"/> sells.</summary>
public enum UnlockType { Hero, Skin, Emoticon, EmoticonPack }

/// <summary>
/// A hero, a skin, an emoticon or a pack of emoticons for sale, with its current price and its key in the account.
/// </summary>
/// <param name="Key">the item's key among the player's unlocked items</param>
/// <param name="Name">name of the hero, even for a skin</param>
/// <param name="Look">the item's image, as in the tables of the screens</param>
/// <param name="Coins">0 if it isn't sold for coins</param>
/// <param name="Vouchers">0 if it isn't sold for vouchers</param>
/// <param name="OriginalVouchers">the price in vouchers before the discount, or 0</param>
public sealed record Offer(UnlockType Type, string Key, string Name, string Look, int Coins, int Vouchers,
    int OriginalVouchers)
{
    static UserManager Player => UserManager.Instance;

    /// <summary>How to get an item that isn't for sale.</summary>
    public string HowToGet { get; private init; } = "";

    /// <summary>The member of the same name in <see cref="RewardKind"/>.</summary>
    public RewardKind Kind => Enum.Parse<RewardKind>(Type.ToString());

    /// <summary>The player's unlocked items of this type, by key.</summary>
    public Dictionary<string, bool> UnlockedItems => Type switch
    {
        UnlockType.Hero => Player.unlockHero,
        UnlockType.Skin => Player.unlockSkin,
        _ => Player.unlockEmoticon
    };

    /// <summary>Whether the player owns the item. Heroes without a price belong to everybody.</summary>
    public bool IsOwned =>
        Type == UnlockType.EmoticonPack ? Player.Prices.IsUnlockEmoticonGiftPack(Key, Player.unlockEmoticon)
        : UnlockedItems.GetValueOrDefault(Key) || Type == UnlockType.Hero && !Player.herosPrice.ContainsKey(Key);

    /// <summary>
    /// The name on a card. Several heroes have a skin of the same name, so the title of a skin begins with the hero's
    /// name.
    /// </summary>
    public string Title { get; private init; } = MenuManager.Localization(Name);

    /// <summary>The title with the hero's name in the first line, and the skin's name in the second line.</summary>
    public string TitleInTwoLines
    {
        get
        {
            string hero = MenuManager.Localization(Name);
            return Title.Replace(hero + " ", hero + "\n");
        }
    }

    /// <summary>The image for a large view of the item.</summary>
    public string Portrait => IsEmoticon ? Look : Look + ":show";

    bool IsEmoticon => Type is UnlockType.Emoticon or UnlockType.EmoticonPack;

    /// <summary>The same offer at the current price.</summary>
    public Offer AtCurrentPrice
    {
        get
        {
            if (IsEmoticon) return this with { Vouchers = Player.Prices.GetPrice(Kind, Key, inVouchers: true) };
            var hero = GameData.Heroes.First(hero => hero.HeroName == Name);
            return Type == UnlockType.Hero
                ? OfHero(hero) : OfSkin(hero, int.Parse(Key[(Name.Length + 1)..], CultureInfo.InvariantCulture));
        }
    }

    public static Offer OfHero(HeroInfo hero)
    {
        string name = hero.HeroName;
        var discount = Player.discounts.Find(offer => offer.name == name);
        int vouchers = discount?.currentPrice ?? Player.heroVoucher.GetValueOrDefault(name);
        return new(UnlockType.Hero, name, name, "cat/" + hero.Folder, Player.herosPrice.GetValueOrDefault(name),
            vouchers, discount?.originalPrice ?? 0);
    }

    /// <summary>Returns the discounted offer, which is sold for vouchers only.</summary>
    public static Offer OfDiscount(HeroInfo hero, Discount discount) =>
        OfHero(hero) with { Coins = 0, Vouchers = discount.currentPrice, OriginalVouchers = discount.originalPrice };

    /// <param name="skin">number of the skin, from 1</param>
    public static Offer OfSkin(HeroInfo hero, int skin)
    {
        string key = $"{hero.HeroName}_{skin}", name = hero.Skins[skin - 1].Name;
        var price =
            Player.skinInfos.Find(heroSkins => heroSkins.heroName == hero.HeroName)?.skins.Find(info =>
                info.name == key)
            ?? default;
        bool isSold = price.price >= 0;
        int coins = isSold ? price.price : 0;
        int vouchers = isSold ? price.voucher : 0;
        return new(UnlockType.Skin, key, hero.HeroName, "cat/" + HeroCollection.GetArtName(hero, skin), coins, vouchers,
            0)
        {
            Title = $"{MenuManager.Localization(hero.HeroName)} {MenuManager.Localization(name)}",
            HowToGet = price.describe ?? ""
        };
    }

    public static Offer OfEmoticon(EmoticonInfo info) =>
        new Offer(UnlockType.Emoticon, info.Key, info.name, info.icon, 0, 0, 0).AtCurrentPrice;

    public static Offer OfPack(EmoticonPack pack) =>
        new Offer(UnlockType.EmoticonPack, pack.name, pack.name, pack.emoticons[0].icon, 0, 0, 0).AtCurrentPrice with
        {
            Title = $"{MenuManager.Localization(pack.name)} ×{pack.emoticons.Length}"
        };
}
