namespace Velmora.Rules;

/// <summary>Player levels from 1 to 99, and the experience that each one requires.</summary>
public static class PlayerLevels
{
    public const int MaxLevel = 99;

    /// <summary>
    /// Experience from each level to the next. Levels beyond the last entry require as much as the last entry.
    /// </summary>
    static readonly int[] xpToNextLevel =
    [
        100, 300, 500, 1000, 1500, 2000, 2500, 3000, 3500, 4000, 5000, 6000, 7000, 8000, 10000, 12000,
        14000, 16000, 18000, 20000, 24000, 28000, 32000, 36000, 40000, 48000, 56000, 64000, 72000, 80000, 80000
    ];

    public static int XpToNextLevel(int level) => xpToNextLevel[Math.Clamp(level, 1, xpToNextLevel.Length) - 1];

    /// <summary>
    /// Converts experience into levels, possibly several at once. The rest counts towards the next level. At the
    /// highest level, experience only fills the bar.
    /// </summary>
    public static (int Level, int Xp) Normalize(int level, int xp)
    {
        level = Math.Clamp(level, 1, MaxLevel);
        for (; xp >= XpToNextLevel(level) && level < MaxLevel; level++) xp -= XpToNextLevel(level);
        return (level, Math.Clamp(xp, 0, XpToNextLevel(level)));
    }
}
