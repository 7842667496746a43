namespace Velmora.Client.Shop;

/// <summary>The items in the shop. Those that the player doesn't own come first.</summary>
static class ShopCatalogue
{
    static UserManager Player => UserManager.Instance;

    public static List<Offer> GetHeroes() => Sort(GameData.Heroes.Select(Offer.OfHero));

    /// <summary>Returns the skins, without those that players can only get in a season or an event.</summary>
    public static List<Offer> GetSkins() => Sort(
        from hero in GameData.Heroes
        from skin in Enumerable.Range(1, hero.Skins.Length)
        let offer = Offer.OfSkin(hero, skin)
        where offer.Coins > 0 || offer.Vouchers > 0 || offer.IsOwned
        select offer);

    public static List<Offer> GetDiscounts() => Sort(
        from discount in Player.discounts
        let hero = GameData.Heroes.FirstOrDefault(hero => hero.HeroName == discount.name)
        where hero != null
        select Offer.OfDiscount(hero, discount));

    /// <summary>
    /// Returns the packs, then the single emoticons. A pack is left out if the player can get its missing emoticons
    /// cheaper one by one.
    /// </summary>
    public static List<Offer> GetEmoticons() =>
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
