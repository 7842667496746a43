namespace Velmora.Rules;

/// <summary>
/// What a card shows on the dice board or on the strip. <see cref="RandomDraw"/> lets the player draw a card from the
/// strip. <see cref="Trap"/> and the collection cards (Collect...) pay nothing.
/// </summary>
public enum CardRarityEnum
{
    RandomDraw, Trap, Diamond, SilverFish, GoldFishLoss, GoldFishFew, GoldFishSome, GoldFishMany,
    GoldFishLot, GoldFishPlenty,
    CollectCommon, CollectUncommon, CollectRare, CollectEpic, CollectLegendary
}
