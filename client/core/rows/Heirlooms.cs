namespace Velmora.Client.Core;

/// <summary>The player's sets of heirlooms.</summary>
public partial class TapDataStorage
{
    const string Pages = nameof(HeirloomInventory.inheritPageInfos);

    /// <summary>Saves a set of heirlooms: its name, and which heirloom is in which slot.</summary>
    public Task UpdateInheritPage(int page, App? app = null) =>
        SaveFields<HeirloomInventory>(new() { [$"{Pages}/{page}"] = Player.Heirlooms.inheritPageInfos[page] }, app);

    Task SetPages(Fields pages) => RunInOrder([Account.Class, HeirloomInventory.Class], () =>
    {
        var sets = pages.ToDictionary(static page => int.Parse(page.Key[(Pages.Length + 1)..]),
            static page => CloudJson.Read<InheritPage>(page.Value));
        return Cloud.Connection.Request(new UpdateHeirloomSets(sets));
    }, static result => result.Rows);
}
