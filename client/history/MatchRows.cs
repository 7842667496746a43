using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.History;

/// <summary>
/// What the rows of old matches say, ready to be shown. Other players' programs wrote them, perhaps with other heroes and
/// equipment: what nobody knows stays empty.
/// </summary>
static class MatchRows
{
    public static void ShowHero(this Widget image, long heroGuid) => image.Look = GameData.HeroOf(heroGuid) is { } hero ? "bust/" + hero.Folder : "";

    /// <summary>Fills the slots of a row.</summary>
    /// <param name="ids">numbers of commodities, with "/" between them</param>
    public static void ShowEquipment(this Node row, string ids)
    {
        string[] icons = [.. ids.Split('/').Select(static id => int.TryParse(id, NumberStyles.None, CultureInfo.InvariantCulture, out int index) ? index : 0)
            .Where(static index => index > 0).Select(static index => GameData.Goods.Any(info => info.Index == index) ? "item/" + index : "")];
        var slots = row.Find<ScrollList>("equipImgs");
        (slots.Count, slots.Bind) = (Inventory.MAX_ITEMS, (slot, i) => slot.Find<Widget>("item").Look = i < icons.Length ? icons[i] : "");
        slots.Refresh();
    }

    public static string GetGameMode(string type) =>
        Enum.TryParse<MatchModeType>(type, out var mode) && Enum.IsDefined(mode) ? MenuManager.Localization(MatchMode.Of(mode).Name) : Typed.Line(type);
}
