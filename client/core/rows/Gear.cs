namespace Velmora.Client.Core;

/// <summary>Heirlooms, and the keys of treasure chests.</summary>
public partial class TapDataStorage
{
    const string Pages = nameof(Gear.inheritPageInfos);

    /// <summary>What stands where in a set, and what it is called.</summary>
    public Task UpdateInheritPage(int page, App? app = null) => Tell<Gear>(new() { [$"{Pages}/{page}"] = Player.Gear.inheritPageInfos[page] }, app);

    Task SetPages(Fields pages) => Together([Account.Class, Gear.Class],
        () => Cloud.Connection.Ask(
            new SetPages(pages.ToDictionary(static page => int.Parse(page.Key[(Pages.Length + 1)..]), static page =>
                CloudJson.Read<InheritPage>(page.Value)))), static done => done.Rows);
}
