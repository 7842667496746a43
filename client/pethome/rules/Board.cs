using static Velmora.Client.PetHome.CardRarityEnum;

namespace Velmora.Client.PetHome;

/// <summary>What a roll was, where it led, and what it paid.</summary>
public sealed record DiceRoll(int Die, int Position, CardRarityEnum Kind, long Amount);

/// <summary>The dice board: diamonds become fish.</summary>
public partial class Household
{
    /// <summary>What one may play for, and the diamonds that one has to have for it.</summary>
    static readonly (int Multiple, int Diamonds)[] multiples = [(1, 0), (2, 0), (3, 10), (5, 30), (10, 100), (20, 200)];

    /// <summary>What the strip holds, and how often. Collection cards share the last part when they are unlocked.</summary>
    static readonly (CardRarityEnum Kind, int Weight)[] prizes = [(GoldFishLot, 30), (GoldFishPlenty, 30), (SilverFish, 10), (Diamond, 10)];
    static readonly int[] collectWeights = [15, 25, 35, 15, 10];
    const int CollectShare = 10;

    /// <summary>Costs as many diamonds as it counts for. Null: there are too few.</summary>
    public DiceRoll? Roll(int position, int multiple)
    {
        if (Info.diamond < multiple) return null;
        int die = chance.Next(1, 7);
        position = DiceRuleManager.MoveDice(position, die);
        var slot = DiceRuleManager.GetCurrentSlot(position);
        long amount = (long)slot.GetReward(Info.homeLevel, chance) * multiple;
        Info.diamond -= multiple;
        Take(slot.cardRarity, amount);
        return new(die, position, slot.cardRarity, amount);
    }

    public int NextMultiple(int multiple)
    {
        int next = (Array.FindIndex(multiples, one => one.Multiple == multiple) + 1) % multiples.Length;
        return Info.diamond >= multiples[next].Diamonds ? multiples[next].Multiple : 1;
    }

    /// <summary>What the strip will stop at, or a card that passes.</summary>
    /// <param name="unlocked">the rarities of collection cards that may come</param>
    public CardRarityEnum GetRandomRarity(bool[] unlocked)
    {
        int all = collectWeights.Where((_, i) => unlocked[i]).Sum();
        var open = prizes.Concat(collectWeights.Select((weight, i) => (CollectCommon + i, unlocked[i] ? weight * CollectShare / all : 0))).ToArray();
        int drawn = chance.Next(open.Sum(static card => card.Item2));
        return Array.Find(open, card => (drawn -= card.Item2) < 0).Item1;
    }

    /// <summary>Pays the card that rests under the frame. Diamonds don't count with the multiple.</summary>
    public long PayPrize(CardRarityEnum kind, int multiple)
    {
        long amount = kind switch
        {
            Diamond => chance.Next(10, 31),
            SilverFish => chance.Next(30, 81) * 10L * multiple,
            GoldFishLot => (long)new WheelSlot(kind, 16).GetReward(Info.homeLevel, chance) * multiple,
            GoldFishPlenty => (long)new WheelSlot(kind, 30).GetReward(Info.homeLevel, chance) * multiple,
            _ => 0
        };
        Take(kind, amount);
        return amount;
    }

    void Take(CardRarityEnum kind, long amount)
    {
        if (kind == Diamond) Info.diamond = Sum(Info.diamond, amount);
        else if (kind == SilverFish) Info.silverfish = Sum(Info.silverfish, amount);
        else Info.goldfish = Sum(Info.goldfish, amount);
    }
}
