namespace Velmora.Rules;

/// <summary>
/// The content of a dice board square or a card. On <see cref="RandomDraw"/>, the player draws a card: a strip of
/// cards passes by, and the card at which it stops is the prize. <see cref="Trap"/> and the collection cards
/// (Collect...) pay nothing.
/// </summary>
public enum CardRarityEnum
{
    RandomDraw, Trap, Diamond, SilverFish, GoldFishLoss, GoldFishFew, GoldFishSome, GoldFishMany,
    GoldFishLot, GoldFishPlenty,
    CollectCommon, CollectUncommon, CollectRare, CollectEpic, CollectLegendary
}
