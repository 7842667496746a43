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

/// <summary>Where a player stands with his chests: thirty keys open a small one, and some of these the next big one.</summary>
/// <param name="Stage">at which of <see cref="Way"/> he is, and how many small ones he has opened for it</param>
public readonly record struct ChestStage(int Keys, int Stage, int Opened)
{
    public const int KeysOfChest = 30;

    /// <summary>The big ones. Behind the last one it begins anew.</summary>
    public static readonly TreasureChestType[] Way = [.. Enum.GetValues<TreasureChestType>().Where(static type => TreasureChestInfo.Of(type).After > 0)];

    public static ChestStage Of(Gear gear) => new(gear.keyCount, Math.Clamp(gear.chestIndex, 0, Way.Length - 1), gear.openChestCount);

    public TreasureChestType Big => Way[Stage];

    /// <summary>Which one is opened now.</summary>
    public TreasureChestType Next => IsFull ? Big : TreasureChestType.Common;
    public int Need => TreasureChestInfo.Of(Big).After;
    public bool IsFull => Opened >= Need;

    /// <summary>Small chests that keys and stage allow.</summary>
    public int Openable => Math.Max(0, Math.Min(Keys / KeysOfChest, Need - Opened));
}

/// <param name="Parts">of heirlooms, by piece</param>
public sealed record ChestGift(int Tickets, ChestPart[] Parts);

public sealed record ChestPart(int Id, int Count);

/// <summary>All small chests that can be opened, or the big one of a full stage.</summary>
/// <param name="Stage">as he sees it, and how many he has opened in it</param>
public sealed record OpenChests([Most(1_000_000)] int Stage, [Most(1_000_000)] int Opened) : Deed<ChestGift>(Gear.Class)
{
    const int TicketStep = 10;

    public override ChestGift Do(Books books)
    {
        var gear = books.Own<Gear>();
        var now = ChestStage.Of(gear);
        if ((now.Stage, now.Opened) != (Stage, Opened)) throw new CloudException(Refused.Already, "he has opened chests elsewhere");
        int count = now.IsFull ? 1 : now.Openable;
        if (count == 0) throw new CloudException(Refused.TooLittle, "there are too few keys");
        var info = TreasureChestInfo.Of(now.Next, count);
        var got = new ChestGift(TicketStep * books.Chance.Next(info.cashRange[0] / TicketStep, info.cashRange[1] / TicketStep + 1), Roll(info, books.Chance));
        if (!now.IsFull) gear.keyCount -= count * ChestStage.KeysOfChest;
        (gear.chestIndex, gear.openChestCount) = now.IsFull ? ((now.Stage + 1) % ChestStage.Way.Length, 0) : (now.Stage, now.Opened + count);
        foreach (var part in got.Parts)
            if (gear.infos.Find(own => own.id == part.Id) is { } own) own.debris += part.Count;
            else gear.infos.Add(new() { id = part.Id, level = 1, debris = part.Count });
        books.Give(new(GiftKind.Tickets, got.Tickets));
        return got;
    }

    public static ChestPart[] Roll(TreasureChestInfo info, Random chance)
    {
        var all = new List<ChestPart>();
        for (int i = 0; i < info.cardCounts.Length; i++)
            if (info.cardCounts[i] > 0 && info.cardStacks[i] > 0)
                all.AddRange(Roll(info.cardCounts[i], info.cardStacks[i], info.countRange[i], Heirlooms.OfQuality(i + 1), chance));
        return [.. all];
    }

    /// <summary>Different pieces by chance, each with its least number of parts; the others go wherever there is room.</summary>
    static IEnumerable<ChestPart> Roll(int cardCount, int cardStacking, (int Least, int Most) range, int[] pieces, Random chance)
    {
        chance.Shuffle(pieces);
        int[] chosen = pieces[..Math.Min(cardStacking, pieces.Length)], counts = [.. chosen.Select(_ => range.Least)];
        while (counts.Sum() < cardCount && counts.Any(count => count < range.Most))
            if (chance.Next(counts.Length) is var i && counts[i] < range.Most) counts[i]++;
        return chosen.Select((piece, i) => new ChestPart(piece, counts[i]));
    }
}
