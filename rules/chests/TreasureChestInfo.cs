namespace Velmora.Rules;

/// <summary>In this order they come on the way. It is agreed on: a new one goes to the end, and has its row in <see cref="TreasureChestInfo"/>.</summary>
public enum TreasureChestType { Common, Rare, Epic, Legendary, Stellar }

/// <summary>What lies in a chest. Parts of heirlooms come by quality: plain ones, rare ones, epic ones.</summary>
/// <param name="name">a term of the texts</param>
/// <param name="cashRange">the fewest tickets and the most, in steps of ten</param>
/// <param name="cardCounts">how many parts of each quality</param>
/// <param name="cardStacks">of how many different pieces these are</param>
/// <param name="countRange">how many parts one piece can have, at least and at most</param>
public sealed record TreasureChestInfo(string name, int[] cashRange, int[] cardCounts, int[] cardStacks, (int Least, int Most)[] countRange)
{
    /// <summary>So many small ones lead to it; 0: it isn't on the way.</summary>
    public int After { get; init; }

    public static readonly string[] Qualities = ["普通", "稀有", "史诗"];

#pragma warning disable CS8524        // numbers without a name are no chests; a chest without its row doesn't compile
    /// <param name="count">so many small ones at once; big ones come one by one</param>
    public static TreasureChestInfo Of(TreasureChestType type, int count = 1) => type switch
    {
        TreasureChestType.Common => new("普通宝箱", [20 * count, 40 * count], [9 * count, count, 0], [count + 1, (count + 1) / 2, 0], count switch
        {
            1 => [(2, 7), (1, 4)],
            2 => [(4, 8), (1, 5)],
            <= 5 => [(5, 9), (1, 5)],
            _ => [(5, 11), (1, 5)]
        }),
        TreasureChestType.Rare => new("稀有宝箱", [30, 60], [9, 5, 1], [2, 2, 1], [(2, 7), (1, 4), (1, 4)]) { After = 2 },
        TreasureChestType.Epic => new("史诗宝箱", [40, 80], [6, 8, 6], [2, 2, 2], [(2, 7), (2, 7), (2, 7)]) { After = 4 },
        TreasureChestType.Legendary => new("传说宝箱", [80, 160], [8, 16, 16], [2, 3, 3], [(2, 7), (3, 8), (3, 8)]) { After = 8 },
        TreasureChestType.Stellar => new("星辰宝箱", [160, 320], [8, 32, 40], [2, 4, 4], [(2, 7), (5, 10), (6, 13)])
    };
#pragma warning restore CS8524
}
