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

    /// <summary>
    /// What stands where, and what sets are called, as it is when its turn comes: a new set may be on its way. The pieces stay
    /// as they are: some may be rising at this moment.
    /// </summary>
    public Task UpdateInheritPages() => Change(inheritData, () => inheritData.Write(new() { ["inheritPageInfos"] = Player.inheritPageInfos }));

    Task changing = Task.CompletedTask;

    /// <summary>
    /// Levels and chests read the pieces, change some and write all of them. One after the other: otherwise the second would
    /// write over what the first has brought.
    /// </summary>
    public async Task<T> ChangePieces<T>(Func<Task<T>> change)
    {
        var (before, mine) = (changing, new TaskCompletionSource(TaskCreationOptions.RunContinuationsAsynchronously));
        changing = mine.Task;
        try
        {
            await before;
            return await change();
        }
        finally { mine.SetResult(); }
    }

    public Task UpdateChestData() =>
        Set(inheritData, new() { ["keyCount"] = Player.keyCount, ["chestIndex"] = Player.chestIndex, ["openChestCount"] = Player.openChestCount });
}
