using static Velmora.Rules.CardRarityEnum;

namespace Velmora.Rules;

/// <summary>The squares of the dice board, which form a ring.</summary>
public static class DiceRuleManager
{
    // squares with few, some and many goldfish
    static readonly WheelSlot few = new(GoldFishFew), some = new(GoldFishSome, 3), many = new(GoldFishMany, 8);

    /// <summary>All squares, in the direction in which the marker moves.</summary>
    public static readonly WheelSlot[] wheelSlots =
    [
        few, some, few, many, new(GoldFishLoss, -6), few, new(RandomDraw), few, few, some,
        few, many, few, few, some, new(SilverFish), few, new(Diamond), some, new(Trap)
    ];

    /// <summary>Returns the square at a position.</summary>
    public static WheelSlot GetCurrentSlot(int position) => wheelSlots[position];

    /// <returns>the marker's new position</returns>
    public static int MoveDice(int position, int die) => (position + die) % wheelSlots.Length;
}
