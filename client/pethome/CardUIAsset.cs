/*
 * Maps each kind of card to one of seven shared image sets, whose image names are the set's prefix
 * plus a fixed suffix.
 */
using static Velmora.Rules.CardRarityEnum;

namespace Velmora.Client.PetHome;

/// <summary>The images of a card.</summary>
/// <param name="set">the beginning of the images' names, which several kinds of cards share</param>
public sealed record CardUIAsset(string set)
{
    /// <summary>
    /// Created once and shared by all callers, so looking up a card's images creates no new set.
    /// </summary>
    static readonly CardUIAsset
        defaultAssets = new("default"), commonAssets = new("common"), uncommonAssets = new("uncommon"),
            rareAssets = new("rare"),
        epicAssets = new("epic"), legendaryAssets = new("legendary"), randomDrawAssets = new("draw");

    /// <summary>
    /// The name is joined at each read: the set "rare" gives "rare_border".
    /// </summary>
    public string border => set + "_border";
    public string background => set + "_background";
    public string backIcon => set + "_back";
    public string separator => set + "_separator";

    public static CardUIAsset GetDefaultAsset() => defaultAssets;

    /// <summary>
    /// Goldfish and collection cards of the same tier look alike: GoldFishMany and CollectRare both
    /// get the "rare" set. Kinds without an arm, such as SilverFish and Diamond, get the default
    /// set instead of an exception.
    /// </summary>
    public static CardUIAsset GetAsset(CardRarityEnum kind) => kind switch
    {
        RandomDraw or Trap => randomDrawAssets,
        GoldFishLoss or GoldFishFew or CollectCommon => commonAssets,
        GoldFishSome or CollectUncommon => uncommonAssets,
        GoldFishMany or CollectRare => rareAssets,
        GoldFishLot or CollectEpic => epicAssets,
        GoldFishPlenty or CollectLegendary => legendaryAssets,
        _ => defaultAssets
    };
}
