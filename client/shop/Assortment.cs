namespace Velmora.Client.Shop;

/// <summary>What lies on the shop's shelves: first what can still be bought, then what the player has.</summary>
static class Assortment
{
    static UserManager Player => UserManager.Instance;

    public static List<Offer> Heroes() => Lay(GameData.Heroes.Select(Offer.OfHero));

    /// <summary>Skins that only a season or a feast brings aren't sold.</summary>
    public static List<Offer> Skins() => Lay(
        from hero in GameData.Heroes
        from skin in Enumerable.Range(1, hero.Skins.Length)
        let offer = Offer.OfSkin(hero, skin)
        where offer.Coins > 0 || offer.Vouchers > 0 || offer.IsOwned
        select offer);

    public static List<Offer> Discounts() => Lay(
        from discount in Player.discounts
        let hero = GameData.Heroes.FirstOrDefault(hero => hero.HeroName == discount.name)
        where hero != null
        select Offer.OfDiscount(hero, discount));

    /// <summary>Whole packs come first, as long as each costs less than what he lacks of it.</summary>
    public static List<Offer> Emoticons() =>
    [
        .. EmoticonList.emoticonPacks.Select(Offer.OfPack).Where(static pack => !pack.IsOwned),
        .. Lay(EmoticonList.All.Select(Offer.OfEmoticon))
    ];

    /// <summary>The newest of what is for sale lies in front.</summary>
    static List<Offer> Lay(IEnumerable<Offer> offers)
    {
        var all = offers.ToLookup(static offer => offer.IsOwned);
        return [.. all[false].Reverse(), .. all[true]];
    }
}
