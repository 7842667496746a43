namespace Velmora.Client.Core;

/// <summary>Heirlooms, and the keys of treasure chests.</summary>
public partial class TapDataStorage
{
    const string Pages = nameof(Gear.inheritPageInfos);

    /// <summary>Reloads the heirlooms without blocking other changes in the meantime.</summary>
    public Task<Gear?> LookAtGear() => Get<Gear>(isFresh: true);

    /// <summary>Reloads the heirlooms after all pending changes have been sent.</summary>
    public Task<Row?> ReadInheritData() => If(() => Of<Gear>().InLine(() => Of<Gear>().Read(isFresh: true)));

    /// <summary>Saves the name and the contents of a set.</summary>
    public Task UpdateInheritPage(int page, App? app = null) => Tell<Gear>(new() { [$"{Pages}/{page}"] = Player.Gear.inheritPageInfos[page] }, app);

    Task SetPages(Fields pages) => Together([Account.Class, Gear.Class],
        () => Cloud.Connection.Ask(
            new SetPages(pages.ToDictionary(static page => int.Parse(page.Key[(Pages.Length + 1)..]), static page =>
                CloudJson.Read<InheritPage>(page.Value)))), static done => done.Rows);
}
