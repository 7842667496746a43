/*
 * Names what a card can show and sorts the kinds into fish and collectible groups by their
 * position in the enum.
 */
namespace Velmora.Client.PetHome;

/// <summary>What a card of the board or of the strip shows.</summary>
public enum CardRarityEnum
{
    /// <summary>
    /// Order matters: the range checks compare positions, so a new gold fish amount belongs between
    /// GoldFishFew and GoldFishPlenty.
    /// </summary>
    RandomDraw, Trap, Diamond, SilverFish, GoldFishLoss, GoldFishFew, GoldFishSome, GoldFishMany, GoldFishLot, GoldFishPlenty,
    CollectCommon, CollectUncommon, CollectRare, CollectEpic, CollectLegendary
}

public static class CardRarityUtils
{
    public static string GetFishCardDesc(CardRarityEnum kind) => kind switch
    {
        CardRarityEnum.SilverFish => "银鱼干",
        CardRarityEnum.GoldFishFew => "少量",
        CardRarityEnum.GoldFishSome => "一些",
        CardRarityEnum.GoldFishMany => "较多",
        CardRarityEnum.GoldFishLot => "大量",
        CardRarityEnum.GoldFishPlenty => "超大量",
        _ => ""
    };

    /// <summary>
    /// GoldFishLoss stands just before this range, so it is no fish card and its description is
    /// empty.
    /// </summary>
    public static bool IsGoldFishCard(CardRarityEnum kind) => kind is >= CardRarityEnum.GoldFishFew and <= CardRarityEnum.GoldFishPlenty;
    public static bool IsFishCard(CardRarityEnum kind) => kind == CardRarityEnum.SilverFish || IsGoldFishCard(kind);
    public static bool IsCollectCard(CardRarityEnum kind) => kind >= CardRarityEnum.CollectCommon;
}
