using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.History;

/// <summary>
/// Shows old matches in lists. Other versions of the game may have stored them, so they may contain heroes and
/// equipment that this version doesn't have. Their images stay empty.
/// </summary>
static class MatchRows
{
    public static void ShowHero(this Widget image, long heroGuid) =>
        image.Look = GameData.HeroOf(heroGuid) is { } hero ? "bust/" + hero.Folder : "";

    /// <summary>Fills the equipment slots of a row.</summary>
    /// <param name="ids">commodity numbers, separated by "/"</param>
    public static void ShowEquipment(this Node row, string ids)
    {
        var commodities = ids.Split('/').Select(static id =>
            int.TryParse(id, NumberStyles.None, CultureInfo.InvariantCulture, out int index) ? index : 0);
        string[] icons = [.. commodities.Where(static index => index > 0).Select(IconOf)];
        var slots = row.Find<ScrollList>("equipImgs");
        slots.Count = Inventory.MAX_ITEMS;
        slots.Bind = (slot, i) => slot.Find<Widget>("item").Look = i < icons.Length ? icons[i] : "";
        slots.Refresh();
    }

    static string IconOf(int commodity) =>
        GameData.ShopEquipment.Any(info => info.Index == commodity) ? "item/" + commodity : "";

    public static string GetGameMode(string type) =>
        Enum.TryParse<MatchModeType>(type, out var mode) && Enum.IsDefined(mode)
            ? MenuManager.Localization(MatchMode.Of(mode).Name) : PlayerText.ToSingleLine(type);
}
