namespace Velmora.Client.Heroes;

/// <summary>How a piece of heirlooms rises.</summary>
public static class GearLevel
{
    public const int Highest = 9;

    static readonly int[] debris = [1, 5, 10, 20, 30, 50, 80, 120, 160, 200];

    /// <summary>What a piece needs to leave a level.</summary>
    public static int GetUpgradeDebris(int level) => level >= 0 && level < debris.Length ? debris[level] : 99999;
}
