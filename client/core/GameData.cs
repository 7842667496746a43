using Velmora.Sim;

namespace Velmora.Client.Core;

/// <summary>Heroes, equipment, garden and bots as the data have them: read once, for the menu and all matches.</summary>
public static class GameData
{
    static Content? content;

    public static Content Content => content ??= Content.Load();

    public static HeroInfo[] Heroes => Content.Heroes;

    /// <summary>What heroes buy in a match, in the shop's order.</summary>
    public static IEnumerable<CommodityInfo> Goods =>
        Content.Assets.Find(Content.NewConfig().ShopInfo)!.ShopInfos.Select(Content.Assets.Find).OfType<CommodityInfo>();
}
