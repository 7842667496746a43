using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Core;

/// <summary>Heroes, equipment, garden and bots as the data have them: read once, for the menu and all matches.</summary>
public static class GameData
{
    static readonly Lazy<Task<Content>> content = new(static () => Task.Run(static () => Content.Load(DataPath.Root)));

    /// <exception cref="Engine.DataException">Some of the data are broken.</exception>
    public static Content Content => content.Value.GetAwaiter().GetResult();

    /// <summary>For who can wait.</summary>
    public static Task<Content> Reading => content.Value;

    /// <summary>Begins to read, beside whatever else a start has to do.</summary>
    public static void Prepare() => _ = content.Value;

    public static HeroInfo[] Heroes => Content.Heroes;

    /// <summary>How the garden is shown.</summary>
    public static MapLook Map => map.Value;

    static readonly Lazy<MapLook> map = new(static () => Content.Assets.Find<MapLook>("map/view")!);

    /// <summary>The hero of whom a match's record has only this number; null: no such hero.</summary>
    public static HeroInfo? HeroOf(long heroGuid) => Array.Find(Heroes, hero => hero.Player.Id == heroGuid);

    /// <summary>What heroes buy in a match, in the shop's order.</summary>
    public static IEnumerable<CommodityInfo> Goods =>
        Content.Assets.Find(Content.NewConfig().ShopInfo)!.ShopInfos.Select(Content.Assets.Find).OfType<CommodityInfo>();
}
