namespace Velmora.Rules;

/// <summary>What a card of the board or of the strip shows.</summary>
public enum CardRarityEnum
{
    RandomDraw, Trap, Diamond, SilverFish, GoldFishLoss, GoldFishFew, GoldFishSome, GoldFishMany, GoldFishLot, GoldFishPlenty,
    CollectCommon, CollectUncommon, CollectRare, CollectEpic, CollectLegendary
}
