using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Rewards;

/// <summary>
/// Thirty keys open a small chest, two, four and then eight of these a big one. What comes out, what it cost and how far one
/// is are written in one save.
/// </summary>
/// <param name="random">what lies in a chest is decided when it is opened</param>
public sealed class TreasureChest(Random random)
{
    public const int KeysOfChest = 30;
    const int TicketStep = 10;

    /// <summary>Small chests of each stage.</summary>
    public static readonly int[] treasureChestCounts = [2, 4, 8];

    static readonly Own<Task?> opening = new();

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    public static int Need => treasureChestCounts[Math.Clamp(Player.chestIndex, 0, treasureChestCounts.Length - 1)];
    public static bool IsStageFull => Player.openChestCount >= Need;

    /// <summary>Small chests that keys and stage allow.</summary>
    public static int Openable => Math.Max(0, Math.Min(Player.keyCount / KeysOfChest, Need - Player.openChestCount));

    /// <summary>The big chest at the end of a stage.</summary>
    public static TreasureChestType BigOf(int stage) => (TreasureChestType)(stage + 1);

    public static bool IsBusy => opening.Value is { IsCompleted: false };

    /// <summary>All small ones that can be opened, or the big one of a full stage.</summary>
    /// <returns>what was in it; null: nothing was opened, and nothing is lost</returns>
    public async Task<IReadOnlyList<RewardInfo>?> Open()
    {
        if (IsBusy) return null;
        var done = new TaskCompletionSource();
        opening.Value = done.Task;
        try { return await Store.ChangePieces(async () => await Know() ? await OpenNow() : null); }
        finally { done.SetResult(); }
    }

    /// <summary>Another device may have been here.</summary>
    static async Task<bool> Know()
    {
        if (await Store.ReadInheritData() is not { } row) return false;
        (Player.keyCount, Player.chestIndex, Player.openChestCount) = (row.Int("keyCount"), row.Int("chestIndex"), row.Int("openChestCount"));
        Player.inheritInfos = row.As<List<InheritInfo>>("infos") ?? [];
        return true;
    }

    async Task<IReadOnlyList<RewardInfo>?> OpenNow()
    {
        bool isBig = IsStageFull;
        int count = isBig ? 1 : Openable, keys = isBig ? 0 : count * KeysOfChest;
        if (count == 0) return null;
        var info = TreasureChestInfo.Of(isBig ? BigOf(Player.chestIndex) : TreasureChestType.Common, count);
        int tickets = TicketStep * random.Next(info.cashRange[0] / TicketStep, info.cashRange[1] / TicketStep + 1);
        var parts = Roll(info);
        var (stage, opened) = isBig ? ((Player.chestIndex + 1) % treasureChestCounts.Length, 0) : (Player.chestIndex, Player.openChestCount + count);
        List<InheritInfo> pieces = [.. Player.inheritInfos.Select(static own => new InheritInfo { id = own.id, level = own.level, debris = own.debris })];
        foreach (var part in parts)
            if (pieces.Find(own => own.id == part.id) is { } own) own.debris += part.count;
            else pieces.Add(new() { id = part.id, level = 1, debris = part.count });
        var change = new Change("InheritForm") { Set = new Fields { ["infos"] = pieces, ["chestIndex"] = stage, ["openChestCount"] = opened }, Add = new() { ["keyCount"] = -keys } };
        if (await Store.Pay(Balance.Cash, -tickets, change) != Payment.Done) return null;
        (Player.inheritInfos, Player.keyCount, Player.chestIndex, Player.openChestCount) = (pieces, Player.keyCount - keys, stage, opened);
        return [RewardInfo.Tickets(tickets), .. parts];
    }

    public List<RewardInheritInfo> Roll(TreasureChestInfo info)
    {
        List<RewardInheritInfo> all = [];
        for (int i = 0; i < info.cardCounts.Length; i++)
            if (info.cardCounts[i] > 0 && info.cardStacks[i] > 0) all.AddRange(GetRewardCardInfos(info.cardCounts[i], info.cardStacks[i], info.countRange[i], GearPage.PiecesOf((InheritQuality)(i + 1))));
        return all;
    }

    /// <summary>Different pieces by chance, each with its least number of parts; the others go wherever there is room.</summary>
    List<RewardInheritInfo> GetRewardCardInfos(int cardCount, int cardStacking, (int Least, int Most) range, IEnumerable<InheritInfoAsset> pieces)
    {
        var all = pieces.ToArray();
        random.Shuffle(all);
        var chosen = all.Take(cardStacking).ToArray();
        int[] counts = [.. chosen.Select(_ => range.Least)];
        while (counts.Sum() < cardCount && counts.Any(count => count < range.Most))
            if (random.Next(counts.Length) is var i && counts[i] < range.Most) counts[i]++;
        return [.. chosen.Select((piece, i) => RewardInheritInfo.Of(piece, counts[i]))];
    }
}
