using static Velmora.Rules.CardRarityEnum;

namespace Velmora.Rules;

/// <summary>The result of a roll: the number on the die, the marker's new position, and what the player gets.</summary>
public sealed record DiceRoll(int Die, int Position, CardRarityEnum Kind, long Amount);

/// <summary>A card that the player has drawn, and what it paid.</summary>
public sealed record CardPrize(CardRarityEnum Kind, long Amount);

// The dice board, on which players turn diamonds into fish.
public partial class PetHomeRules
{
    /// <summary>The stakes, and the number of diamonds that a player needs for each.</summary>
    static readonly (int Multiple, int Diamonds)[] multiples = [(1, 0), (2, 0), (3, 10), (5, 30), (10, 100), (20, 200)];

    /// <summary>
    /// The cards on the strip that pay something, and how often each is drawn compared with the others.
    /// </summary>
    static readonly (CardRarityEnum Kind, int Weight)[] prizes =
        [(GoldFishLot, 30), (GoldFishPlenty, 30), (SilverFish, 10), (Diamond, 10)];

    /// <summary>How often each collection card is drawn compared with the other collection cards, by rarity.</summary>
    static readonly int[] collectWeights = [15, 25, 35, 15, 10];

    /// <summary>The weight of all collection cards together, compared with <see cref="prizes"/>.</summary>
    const int CollectionCardWeight = 10;

    /// <summary>Rolls the die. The stake is paid in diamonds, and multiplies what the player gets.</summary>
    public DiceRoll Roll(int multiple)
    {
        if (!Array.Exists(multiples, stake => stake.Multiple == multiple))
            throw new CloudException(CloudError.BadRequest, "there is no such stake");
        if (Info.diamond < multiple) throw new CloudException(CloudError.InsufficientBalance, "not enough diamonds");
        int die = context.Random.Next(1, 7);
        Info.dicePosition = DiceRuleManager.MoveDice(Info.dicePosition, die);
        var slot = DiceRuleManager.GetCurrentSlot(Info.dicePosition);
        long amount = (long)slot.GetReward(Info.homeLevel, context.Random) * multiple;
        Info.diamond -= multiple;
        if (slot.cardRarity == RandomDraw) Info.draw = multiple;
        AddCardReward(slot.cardRarity, amount);
        return new(die, Info.dicePosition, slot.cardRarity, amount);
    }

    /// <summary>
    /// Returns the next higher stake. After the highest one, or if the player has too few diamonds, returns 1.
    /// </summary>
    public static int NextMultiple(int multiple, int diamonds)
    {
        int nextIndex = (Array.FindIndex(multiples, stake => stake.Multiple == multiple) + 1) % multiples.Length;
        return diamonds >= multiples[nextIndex].Diamonds ? multiples[nextIndex].Multiple : 1;
    }

    /// <summary>Returns a random card for the strip: the player's prize, or a card that only passes by.</summary>
    /// <param name="unlocked">the rarities of collection cards that can appear</param>
    public static CardRarityEnum GetRandomRarity(bool[] unlocked, Random random)
    {
        int unlockedWeight = collectWeights.Where((_, i) => unlocked[i]).Sum();
        var collectCards = collectWeights.Select((weight, i) =>
            (Kind: CollectCommon + i, Weight: unlocked[i] ? weight * CollectionCardWeight / unlockedWeight : 0));
        var cards = prizes.Concat(collectCards).ToArray();
        int randomWeight = random.Next(cards.Sum(static card => card.Weight));
        foreach (var (kind, weight) in cards)
        {
            randomWeight -= weight;
            if (randomWeight < 0) return kind;
        }
        return default;
    }

    /// <summary>
    /// Draws the card at which the strip stops, and pays its reward. The reward is multiplied by the stake of the roll
    /// that led to the draw, unless it is diamonds.
    /// </summary>
    public CardPrize Draw(bool[] unlocked)
    {
        var kind = GetRandomRarity(unlocked, context.Random);
        long amount = kind switch
        {
            Diamond => context.Random.Next(10, 31),
            SilverFish => context.Random.Next(30, 81) * 10L * Info.draw,
            GoldFishLot => (long)new WheelSlot(kind, 16).GetReward(Info.homeLevel, context.Random) * Info.draw,
            GoldFishPlenty => (long)new WheelSlot(kind, 30).GetReward(Info.homeLevel, context.Random) * Info.draw,
            _ => 0
        };
        Info.draw = 0;
        AddCardReward(kind, amount);
        return new(kind, amount);
    }

    void AddCardReward(CardRarityEnum kind, long amount)
    {
        if (kind == Diamond) Info.diamond = AddToBalance(Info.diamond, amount);
        else if (kind == SilverFish) Info.silverfish = AddToBalance(Info.silverfish, amount);
        else Info.goldfish = AddToBalance(Info.goldfish, amount);
    }
}
