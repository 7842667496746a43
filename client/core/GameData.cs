using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Core;

/// <summary>
/// Heroes, equipment, map and bots from the data files. The menu and all matches share them.
/// </summary>
public static class GameData
{
    static readonly Lazy<Task<Content>> content = new(static () => Task.Run(static () => Content.Load(DataPath.Root)));

    /// <exception cref="Engine.DataException">The data files contain errors.</exception>
    public static Content Content => content.Value.GetAwaiter().GetResult();

    /// <summary>The <see cref="Content"/>, for callers that can wait asynchronously.</summary>
    public static Task<Content> ContentTask => content.Value;

    /// <summary>Starts reading the data in the background.</summary>
    public static void Prepare() => _ = content.Value;

    public static HeroInfo[] Heroes => Content.Heroes;

    /// <summary>How the map is drawn.</summary>
    public static MapLook Map => map.Value;

    static readonly Lazy<MapLook> map = new(static () => Content.Assets.Find<MapLook>("map/view")!);

    /// <summary>Returns the hero that match records store with this number, or null if there is none.</summary>
    public static HeroInfo? HeroOf(long heroGuid) => Array.Find(Heroes, hero => hero.Player.Id == heroGuid);

    /// <summary>The equipment that heroes can buy in a match, in the shop's order.</summary>
    public static IEnumerable<CommodityInfo> ShopEquipment =>
        Content.Assets.Find(Content.NewConfig().ShopInfo)!.ShopInfos.Select(Content.Assets.Find)
            .OfType<CommodityInfo>();
}
