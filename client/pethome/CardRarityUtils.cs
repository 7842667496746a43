using static Velmora.Rules.CardRarityEnum;

namespace Velmora.Client.PetHome;

/// <summary>Texts and groups for the kinds of cards on the dice board.</summary>
public static class CardRarityUtils
{
    /// <summary>Returns the text of a card that pays fish: "silverfish", or how many goldfish it pays.</summary>
    public static string GetFishCardDesc(CardRarityEnum kind) => kind switch
    {
        SilverFish => "银鱼干",
        GoldFishFew => "少量",
        GoldFishSome => "一些",
        GoldFishMany => "较多",
        GoldFishLot => "大量",
        GoldFishPlenty => "超大量",
        _ => ""
    };

    public static bool IsGoldFishCard(CardRarityEnum kind) => kind is >= GoldFishFew and <= GoldFishPlenty;
    [PartnerApi] public static bool IsFishCard(CardRarityEnum kind) => kind == SilverFish || IsGoldFishCard(kind);

    /// <summary>Whether it is a collection card, which pays nothing.</summary>
    public static bool IsCollectCard(CardRarityEnum kind) => kind >= CollectCommon;
}
