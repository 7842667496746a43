namespace Velmora.Client.Core;

/// <param name="nextLevelXP">experience between this level and the next</param>
/// <param name="levelUp">whether the player has just reached the level</param>
public readonly record struct LevelInfo(int currentXp, int playerLevel, int nextLevelXP, bool levelUp);

/// <summary>
/// The player's level, from 1 to 99. The server calculates it from the experience that players gain in matches and by
/// other actions.
/// </summary>
public static class PlayerLevel
{
    static readonly PerGame<Action<LevelInfo>?> listeners = new();
    static readonly PerPlayer<(string Owner, int Level)> lastLevel = new(static () => ("", 0));

    static UserManager Player => UserManager.Instance;

    /// <summary>Whether the level of the signed-in player has been loaded.</summary>
    public static bool IsKnown => lastLevel.Value.Owner != "" && lastLevel.Value.Owner == Player.ObjectId;

    public static LevelInfo GetLevelInfo() =>
        new(Player.PlayerXP, Player.PlayerLevel, PlayerLevels.XpToNextLevel(Player.PlayerLevel), levelUp: false);

    /// <summary>
    /// Adds a listener for all changes. If the level has been loaded, the listener is also called at once.
    /// </summary>
    public static void AddOnXpChangeListener(Action<LevelInfo> listener)
    {
        listeners.Value += listener;
        if (IsKnown) listener(GetLevelInfo());
    }

    public static void RemoveOnXpChangeListener(Action<LevelInfo> listener) => listeners.Value -= listener;

    /// <summary>Called when the player's experience record has changed.</summary>
    internal static void OnRecordChanged()
    {
        // The first level after the sign-in is no new level.
        int previousLevel = IsKnown ? lastLevel.Value.Level : PlayerLevels.MaxLevel;
        lastLevel.Value = (Player.ObjectId, Player.PlayerLevel);
        listeners.Value?.Invoke(GetLevelInfo() with { levelUp = Player.PlayerLevel > previousLevel });
    }
}
