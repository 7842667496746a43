namespace Velmora.Client.Core;

/// <summary>Inherited gear, and the keys of treasure chests.</summary>
public partial class TapDataStorage
{
    static Fields Gear(List<InheritPage> pages, List<InheritInfo> pieces) =>
        new() { ["userId"] = Player.ObjectId, ["infos"] = pieces, ["inheritPageInfos"] = pages };

    public Task InitInheritData(List<InheritPage> inheritPageInfos, List<InheritInfo> inheritInfos) =>
        Init(inheritData, new(Gear(inheritPageInfos, inheritInfos)) { ["userName"] = Player.UserName });

    public Task<Row?> GetInheritData() => Get(inheritData);

    public Task UpdateInheritData(List<InheritPage> inheritPageInfos, List<InheritInfo> inheritInfos) =>
        Set(inheritData, Gear(inheritPageInfos, inheritInfos), new() { ["userName"] = Player.UserName });

    public Task UpdateChestData() =>
        Set(inheritData, new() { ["keyCount"] = Player.keyCount, ["chestIndex"] = Player.chestIndex, ["openChestCount"] = Player.openChestCount });
}
