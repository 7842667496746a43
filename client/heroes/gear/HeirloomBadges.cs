using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>
/// Finds what could be improved in a set. A red dot means that the player can fill an empty slot, or upgrade the
/// heirloom in it. A green number counts the other heirlooms for this slot that can be upgraded.
/// </summary>
public static class HeirloomBadges
{
    /// <summary>Returns whether the player has an heirloom of this type.</summary>
    static bool IsExistTypeInherit(InheritType type) =>
        UserManager.Instance.Heirlooms.infos.Exists(heirloom => HeirloomSets.FindHeirloom(heirloom.id)?.Type == type);

    /// <summary>Returns how many heirlooms of this type can be upgraded.</summary>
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

    /// <summary>Returns the dots for a whole set. If there is a red dot, the green number is 0.</summary>
    public static void GetRedDotData(InheritPage? page, out bool isRedDot, out int canUpgradeCount)
    {
        isRedDot = false;
        canUpgradeCount = 0;
        for (int place = 0; place < page?.ids.Count && !isRedDot; place++)
        {
            (isRedDot, int green) = GetBadges(place, page.ids[place]);
            canUpgradeCount += green;
        }
        if (isRedDot) canUpgradeCount = 0;
    }
}
