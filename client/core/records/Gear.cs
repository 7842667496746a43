namespace Velmora.Client.Core;

/// <summary>Inherited gear, and the keys of treasure chests.</summary>
public partial class TapDataStorage
{
    static Fields Gear(List<InheritPage> pages, List<InheritInfo> pieces) =>
        new() { ["userId"] = Player.ObjectId, ["infos"] = pieces, ["inheritPageInfos"] = pages };

    public Task InitInheritData(List<InheritPage> inheritPageInfos, List<InheritInfo> inheritInfos) =>
        Init(inheritData, new(Gear(inheritPageInfos, inheritInfos)) { ["userName"] = Player.UserName });

    public Task<Row?> GetInheritData() => Get(inheritData);

    /// <summary>Anew, after all that is being written.</summary>
    public Task<Row?> ReadInheritData() => If(() => inheritData.InLine(() => inheritData.Read(isFresh: true)));

    public Task UpdateInheritData(List<InheritPage> inheritPageInfos, List<InheritInfo> inheritInfos) =>
        Set(inheritData, Gear(inheritPageInfos, inheritInfos), new() { ["userName"] = Player.UserName });

    /// <summary>What stands where, and what sets are called. The pieces stay as they are: some may be rising at this moment.</summary>
    public Task UpdateInheritPages() => Set(inheritData, new() { ["inheritPageInfos"] = Player.inheritPageInfos });

    public Task UpdateChestData() =>
        Set(inheritData, new() { ["keyCount"] = Player.keyCount, ["chestIndex"] = Player.chestIndex, ["openChestCount"] = Player.openChestCount });
}
