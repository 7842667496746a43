namespace Velmora.Rules;

/// <summary>What a card on the dice board or on the strip shows.</summary>
public enum CardRarityEnum
{
    RandomDraw, Trap, Diamond, SilverFish, GoldFishLoss, GoldFishFew, GoldFishSome, GoldFishMany,
    GoldFishLot, GoldFishPlenty,
    CollectCommon, CollectUncommon, CollectRare, CollectEpic, CollectLegendary
}
