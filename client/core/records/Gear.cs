namespace Velmora.Client.Core;

/// <summary>Inherited gear, and the keys of treasure chests.</summary>
public partial class TapDataStorage
{
    /// <summary>Sets of pieces are the player's own: he may be changing them at this moment.</summary>
    static void HasGear(Row row)
    {
        (Player.keyCount, Player.chestIndex, Player.openChestCount) = (row.Int("keyCount"), row.Int("chestIndex"), row.Int("openChestCount"));
        Player.inheritInfos = row.As<List<InheritInfo>>("infos") ?? [];
    }

    public Task<Row?> GetInheritData() => Get(inheritData);

    /// <summary>Anew, after all that is being written.</summary>
    public Task<Row?> ReadInheritData() => If(() => inheritData.InLine(() => inheritData.Read(isFresh: true)));

    /// <summary>What stands where, and what sets are called.</summary>
    public Task UpdateInheritPages()
    {
        var set = Do(new SetPages([.. Player.inheritPageInfos]));
        earning = Task.WhenAll(earning, set);
        return set;
    }
}
