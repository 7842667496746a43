namespace Velmora.Rules;

/// <summary>
/// The chests, in the order in which players reach them. Their numbers are fixed, so a new chest goes to
/// the end. It also needs an entry in <see cref="TreasureChestInfo"/>.
/// </summary>
public enum TreasureChestType { Common, Rare, Epic, Legendary, Stellar }

/// <summary>The content of a chest: tickets, and heirloom parts of three qualities (common, rare and epic).</summary>
/// <param name="name">key of the chest's name in the texts</param>
/// <param name="cashRange">minimum and maximum number of tickets, in steps of ten</param>
/// <param name="cardCounts">number of parts, by quality</param>
/// <param name="cardStacks">number of different heirlooms that these parts belong to, by quality</param>
/// <param name="countRange">minimum and maximum number of parts for one heirloom, by quality</param>
public sealed record TreasureChestInfo(string name, int[] cashRange, int[] cardCounts, int[] cardStacks,
    (int Min, int Max)[] countRange)
{
    /// <summary>
    /// Number of small chests that a player opens before this big one; 0 if it isn't part of the sequence.
    /// </summary>
    public int SmallChestsNeeded { get; init; }

    public static readonly string[] Qualities = ["普通", "稀有", "史诗"];

    // CS8524 is about numbers that have no name in the enum. If a chest has no entry, the build fails with CS8509.
#pragma warning disable CS8524
    /// <param name="count">number of small chests that are opened at once; always 1 for big ones</param>
    public static TreasureChestInfo Of(TreasureChestType type, int count = 1) => type switch
    {
        TreasureChestType.Common => new("普通宝箱", cashRange: [20 * count, 40 * count],
            cardCounts: [9 * count, count, 0], cardStacks: [count + 1, (count + 1) / 2, 0],
            countRange: count switch
            {
                1 => [(2, 7), (1, 4)],
                2 => [(4, 8), (1, 5)],
                <= 5 => [(5, 9), (1, 5)],
                _ => [(5, 11), (1, 5)]
            }),
        TreasureChestType.Rare => new("稀有宝箱", [30, 60], [9, 5, 1], [2, 2, 1], [(2, 7), (1, 4), (1, 4)])
            { SmallChestsNeeded = 2 },
        TreasureChestType.Epic => new("史诗宝箱", [40, 80], [6, 8, 6], [2, 2, 2], [(2, 7), (2, 7), (2, 7)])
            { SmallChestsNeeded = 4 },
        TreasureChestType.Legendary => new("传说宝箱", [80, 160], [8, 16, 16], [2, 3, 3], [(2, 7), (3, 8), (3, 8)])
            { SmallChestsNeeded = 8 },
        TreasureChestType.Stellar => new("星辰宝箱", [160, 320], [8, 32, 40], [2, 4, 4], [(2, 7), (5, 10), (6, 13)])
    };
#pragma warning restore CS8524
}

/// <summary>
/// A player's progress with chests. Thirty keys open a small chest, and several small chests lead to the next big one.
/// </summary>
/// <param name="Stage">index of the next big chest in <see cref="BigChests"/></param>
/// <param name="Opened">number of small chests that the player has opened since the last big one</param>
public readonly record struct ChestStage(int Keys, int Stage, int Opened)
{
    public const int KeysPerChest = 30;

    /// <summary>The big chests in their order. After the last one, the sequence starts again.</summary>
    public static readonly TreasureChestType[] BigChests =
        [.. Enum.GetValues<TreasureChestType>().Where(static type => TreasureChestInfo.Of(type).SmallChestsNeeded > 0)];

    public static ChestStage Of(HeirloomInventory inventory) =>
        new(inventory.keyCount, Math.Clamp(inventory.chestIndex, 0, BigChests.Length - 1), inventory.openChestCount);

    public TreasureChestType BigChest => BigChests[Stage];

    /// <summary>The type of chest that the player opens next.</summary>
    public TreasureChestType NextChest => IsFull ? BigChest : TreasureChestType.Common;
    public int SmallChestsNeeded => TreasureChestInfo.Of(BigChest).SmallChestsNeeded;

    /// <summary>Whether the player has opened all small chests that lead to the next big one.</summary>
    public bool IsFull => Opened >= SmallChestsNeeded;

    /// <summary>
    /// Number of small chests that the player can open now. It is limited by the player's keys, and by the number of
    /// small chests before the next big one.
    /// </summary>
    public int Openable => Math.Max(0, Math.Min(Keys / KeysPerChest, SmallChestsNeeded - Opened));
}

/// <summary>What a player has found in chests.</summary>
/// <param name="Parts">the number of parts for each heirloom</param>
public sealed record ChestContents(int Tickets, ChestPart[] Parts);

public sealed record ChestPart(int Id, int Count);

/// <summary>Opens all small chests for which the player has keys, or the big chest if it is next.</summary>
/// <param name="Stage">the stage that the player saw</param>
/// <param name="Opened">the number of opened small chests that the player saw</param>
public sealed record OpenChests([MaxSize(1_000_000)] int Stage, [MaxSize(1_000_000)] int Opened)
    : PlayerAction<ChestContents>(HeirloomInventory.Class)
{
    const int TicketStep = 10;

    public override ChestContents Apply(ActionContext context)
    {
        var inventory = context.Get<HeirloomInventory>();
        var progress = ChestStage.Of(inventory);
        if ((progress.Stage, progress.Opened) != (Stage, Opened))
            throw new CloudException(CloudError.AlreadyDone, "chests have been opened on another device");
        int count = progress.IsFull ? 1 : progress.Openable;
        if (count == 0) throw new CloudException(CloudError.InsufficientBalance, "not enough keys");
        var info = TreasureChestInfo.Of(progress.NextChest, count);
        int minSteps = info.cashRange[0] / TicketStep, maxSteps = info.cashRange[1] / TicketStep;
        int tickets = TicketStep * context.Random.Next(minSteps, maxSteps + 1);
        var contents = new ChestContents(tickets, DrawParts(info, context.Random));
        if (progress.IsFull)
        {
            inventory.chestIndex = (progress.Stage + 1) % ChestStage.BigChests.Length;
            inventory.openChestCount = 0;
        }
        else
        {
            inventory.keyCount -= count * ChestStage.KeysPerChest;
            inventory.chestIndex = progress.Stage;
            inventory.openChestCount = progress.Opened + count;
        }
        foreach (var part in contents.Parts)
            if (inventory.infos.Find(heirloom => heirloom.id == part.Id) is { } heirloom) heirloom.debris += part.Count;
            else inventory.infos.Add(new() { id = part.Id, level = 1, debris = part.Count });
        context.Grant(new(RewardKind.Tickets, tickets));
        return contents;
    }

    public static ChestPart[] DrawParts(TreasureChestInfo info, Random random)
    {
        var parts = new List<ChestPart>();
        for (int quality = 0; quality < info.cardCounts.Length; quality++)
        {
            int partCount = info.cardCounts[quality], heirloomCount = info.cardStacks[quality];
            if (partCount <= 0 || heirloomCount <= 0) continue;
            int[] heirloomIds = Heirlooms.GetIdsOfQuality(quality + 1);
            parts.AddRange(DrawParts(partCount, heirloomCount, info.countRange[quality], heirloomIds, random));
        }
        return [.. parts];
    }

    /// <summary>
    /// Draws random heirlooms. Each gets the minimum number of parts. The other parts are distributed at random, up to
    /// the maximum.
    /// </summary>
    /// <param name="heirloomIds">the heirlooms to draw from, in any order; the method shuffles them</param>
    static IEnumerable<ChestPart> DrawParts(int partCount, int heirloomCount, (int Min, int Max) range,
        int[] heirloomIds, Random random)
    {
        random.Shuffle(heirloomIds);
        int[] drawnHeirlooms = heirloomIds[..Math.Min(heirloomCount, heirloomIds.Length)];
        int[] counts = [.. drawnHeirlooms.Select(_ => range.Min)];
        while (counts.Sum() < partCount && counts.Any(count => count < range.Max))
        {
            int index = random.Next(counts.Length);
            if (counts[index] < range.Max) counts[index]++;
        }
        return drawnHeirlooms.Select((id, i) => new ChestPart(id, counts[i]));
    }
}
