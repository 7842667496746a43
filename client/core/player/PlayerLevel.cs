namespace Velmora.Client.Core;

/// <param name="nextLevelXP">what the level needs in all</param>
/// <param name="levelUp">he has just reached it</param>
public readonly record struct LevelInfo(int currentXp, int playerLevel, int nextLevelXP, bool levelUp);

/// <summary>The player's level, from 1 to 99, as his row says. What gives experience is a deed, or the end of a match.</summary>
public static class PlayerLevel
{
    static readonly PerGame<Action<LevelInfo>?> heard = new();
    static readonly PerPlayer<(string Owner, int Level)> known = new(static () => ("", 0));

    static UserManager Player => UserManager.Instance;

    /// <summary>The level of who is signed in is known.</summary>
    public static bool IsKnown => known.Value.Owner != "" && known.Value.Owner == Player.ObjectId;

    public static LevelInfo GetLevelInfo() => new(Player.PlayerXP, Player.PlayerLevel, Levels.Need(Player.PlayerLevel), levelUp: false);

    /// <summary>It hears the present state at once, if that is known, and every change until it is removed.</summary>
    public static void AddOnXpChangeListener(Action<LevelInfo> listener)
    {
        heard.Value += listener;
        if (IsKnown) listener(GetLevelInfo());
    }

    public static void RemoveOnXpChangeListener(Action<LevelInfo> listener) => heard.Value -= listener;

    /// <summary>His row has changed.</summary>
    internal static void Take()
    {
        int before = IsKnown ? known.Value.Level : Levels.Highest;
        known.Value = (Player.ObjectId, Player.PlayerLevel);
        heard.Value?.Invoke(GetLevelInfo() with { levelUp = Player.PlayerLevel > before });
    }
}
