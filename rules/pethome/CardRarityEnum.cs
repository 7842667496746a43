namespace Velmora.Rules;

/// <summary>The picture of a card on the dice board or on the strip.</summary>
public enum CardRarityEnum
{
    RandomDraw, Trap, Diamond, SilverFish, GoldFishLoss, GoldFishFew, GoldFishSome, GoldFishMany,
    GoldFishLot, GoldFishPlenty,
    CollectCommon, CollectUncommon, CollectRare, CollectEpic, CollectLegendary
}
