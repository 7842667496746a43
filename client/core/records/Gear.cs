namespace Velmora.Client.Core;

/// <summary>Inherited gear, and the keys of treasure chests.</summary>
public partial class TapDataStorage
{
    static Fields Gear(List<InheritPage> pages, List<InheritInfo> pieces) =>
        new() { ["userId"] = Player.ObjectId, ["infos"] = pieces, ["inheritPageInfos"] = pages };

    public Task InitInheritData(List<InheritPage> inheritPageInfos, List<InheritInfo> inheritInfos) =>
        Init(inheritData, new(Gear(inheritPageInfos, inheritInfos)) { ["userName"] = Player.UserName });

    /// <summary>Sets of pieces are the player's own: he may be changing them at this moment.</summary>
    static void HasGear(Row row)
    {
        (Player.keyCount, Player.chestIndex, Player.openChestCount) = (row.Int("keyCount"), row.Int("chestIndex"), row.Int("openChestCount"));
        Player.inheritInfos = row.As<List<InheritInfo>>("infos") ?? [];
    }

    public Task<Row?> GetInheritData() => Get(inheritData);

    /// <summary>Anew, after all that is being written.</summary>
    public Task<Row?> ReadInheritData() => If(() => inheritData.InLine(() => inheritData.Read(isFresh: true)));

    public Task UpdateInheritData(List<InheritPage> inheritPageInfos, List<InheritInfo> inheritInfos) =>
        Set(inheritData, Gear(inheritPageInfos, inheritInfos), new() { ["userName"] = Player.UserName });

    /// <summary>What stands where, and what sets are called.</summary>
    public Task UpdateInheritPages()
    {
        var set = Do(new SetPages([.. Player.inheritPageInfos]));
        earning = Task.WhenAll(earning, set);
        return set;
    }
}
