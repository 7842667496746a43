namespace Velmora.Client.Core;

/// <summary>Inherited gear, and the keys of treasure chests.</summary>
public partial class TapDataStorage
{
    const string Pages = "inheritPageInfos";

    /// <summary>Sets of pieces are the player's own: he may be changing them at this moment.</summary>
    static void HasGear(Row row)
    {
        (Player.keyCount, Player.chestIndex, Player.openChestCount) = (row.Int("keyCount"), row.Int("chestIndex"), row.Int("openChestCount"));
        Player.inheritInfos = row.As<List<InheritInfo>>("infos") ?? [];
    }

    public Task<Row?> GetInheritData() => Get(inheritData);

    /// <summary>Anew, after all that is being written.</summary>
    public Task<Row?> ReadInheritData() => If(() => inheritData.InLine(() => inheritData.Read(isFresh: true)));

    /// <summary>What stands where in a set, and what it is called.</summary>
    public Task UpdateInheritPage(int page) => Tell(inheritData, new() { [$"{Pages}/{page}"] = Player.inheritPageInfos[page] });

    Task SetPages(Fields pages) => Together([Books.AccountClass, inheritData.Class],
        () => Cloud.Connection.Ask(new SetPages(pages.ToDictionary(static page => int.Parse(page.Key[(Pages.Length + 1)..]), static page => CloudJson.Read<InheritPage>(page.Value)))), static done => done.Rows);
}
