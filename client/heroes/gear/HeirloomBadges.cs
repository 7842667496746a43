using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>
/// Finds what could be improved in a set. A red dot means that the slot itself can be improved now. A green
/// number counts other heirlooms for this slot that can be upgraded.
/// </summary>
public static class HeirloomBadges
{
    static bool IsExistTypeInherit(InheritType type) =>
        UserManager.Instance.Heirlooms.infos.Exists(heirloom => HeirloomSets.FindHeirloom(heirloom.id)?.Type == type);

    static int GetCanUpgradeCount(InheritType type) =>
        HeirloomSets.GetHeirlooms(type)
            .Count(static piece => HeirloomSets.FindOwned(piece.PieceId) is { } heirloom
                && HeirloomLevel.CanUpgrade(heirloom));

    /// <param name="place">the slot in the set, from 0; each slot has its own type</param>
    /// <param name="id">the heirloom in this slot</param>
    public static (bool IsRed, int Green) GetBadges(int place, int id)
    {
        bool isRed = HeirloomSets.FindHeirloom(id) == null ? IsExistTypeInherit((InheritType)place)
            : HeirloomSets.FindOwned(id) is { } heirloom && HeirloomLevel.CanUpgrade(heirloom);
        return (isRed, isRed ? 0 : GetCanUpgradeCount((InheritType)place));
    }

    /// <summary>Returns the dots for a whole set. Red hides green.</summary>
    public static void GetRedDotData(InheritPage? page, out bool isRedDot, out int canUpgradeCount)
    {
        (isRedDot, canUpgradeCount) = (false, 0);
        for (int place = 0; place < page?.ids.Count && !isRedDot; place++)
        {
            (isRedDot, int green) = GetBadges(place, page.ids[place]);
            canUpgradeCount += green;
        }
        if (isRedDot) canUpgradeCount = 0;
    }
}
