namespace Velmora.Client.Shop;

/// <summary>The goods of the shop: first what the player can still buy, then what the player owns.</summary>
static class ShopCatalogue
{
    static UserManager CurrentUser => UserManager.Instance;

    public static List<Offer> Heroes() => Sort(GameData.Heroes.Select(Offer.OfHero));

    /// <summary>Skins that only come from a season or an event are left out.</summary>
    public static List<Offer> Skins() => Sort(
        from hero in GameData.Heroes
        from skin in Enumerable.Range(1, hero.Skins.Length)
        let offer = Offer.OfSkin(hero, skin)
        where offer.Coins > 0 || offer.Vouchers > 0 || offer.IsOwned
        select offer);

    public static List<Offer> Discounts() => Sort(
        from discount in CurrentUser.discounts
        let hero = GameData.Heroes.FirstOrDefault(hero => hero.HeroName == discount.name)
        where hero != null
        select Offer.OfDiscount(hero, discount));

    /// <summary>
    /// Packs come first. A pack is left out if its emoticons that the player doesn't own are cheaper one by one.
    /// </summary>
    public static List<Offer> Emoticons() =>
    [
        .. EmoticonList.emoticonPacks.Select(Offer.OfPack).Where(static pack => !pack.IsOwned),
        .. Sort(EmoticonList.All.Select(Offer.OfEmoticon))
    ];

    /// <summary>Returns the newest items first, and the items that the player owns last.</summary>
    static List<Offer> Sort(IEnumerable<Offer> offers)
    {
        var offersByOwnership = offers.ToLookup(static offer => offer.IsOwned);
        return [.. offersByOwnership[false].Reverse(), .. offersByOwnership[true]];
    }
}
