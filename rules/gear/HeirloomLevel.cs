using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>The cost of upgrading heirlooms: parts, which come from chests, and tickets or vouchers.</summary>
public static class HeirloomLevel
{
    public const int MaxLevel = 9, TicketsPerVoucher = 10;

    /// <summary>The number of parts for each upgrade. The first one is from level 0.</summary>
    static readonly int[] debris = [1, 5, 10, 20, 30, 50, 80, 120, 160, 200];

    /// <summary>The number of tickets for each upgrade. The first one is from level 1.</summary>
    static readonly int[] cash = [40, 60, 100, 160, 240, 360, 520, 720, 1000];

    /// <summary>For levels without an upgrade: more parts and tickets than any player has.</summary>
    const int UnaffordableDebris = 99_999, UnaffordableCash = 999_999;

    /// <summary>Returns the number of parts that an heirloom needs to reach the next level.</summary>
    public static int GetUpgradeDebris(int level) =>
        level >= 0 && level < debris.Length ? debris[level] : UnaffordableDebris;

    /// <summary>Returns the price in tickets for reaching the next level. Rare and epic heirlooms cost more.</summary>
    public static int GetUpgradeCash(int level, InheritQuality quality)
    {
        int price = level >= 1 && level <= cash.Length ? cash[level - 1] : UnaffordableCash;
        return price * quality switch { InheritQuality.Rare => 2, InheritQuality.Epic => 4, _ => 1 };
    }

    public static bool CanUpgrade(InheritInfo heirloom) =>
        heirloom.level < MaxLevel && heirloom.debris >= GetUpgradeDebris(heirloom.level);
}
