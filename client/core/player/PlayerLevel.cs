namespace Velmora.Client.Core;

/// <param name="nextLevelXP">what the level needs in all</param>
/// <param name="levelUp">he has just reached it</param>
public readonly record struct LevelInfo(int currentXp, int playerLevel, int nextLevelXP, bool levelUp);

/// <summary>The player's level, from 1 to 99, as his row says. What gives experience is a deed, or the end of a match.</summary>
public static class PlayerLevel
{
    static readonly Own<Action<LevelInfo>?> heard = new();
    static readonly Own<string> owner = new(static () => "");

    static UserManager Player => UserManager.Instance;

    /// <summary>The level of who is signed in is known.</summary>
    public static bool IsKnown => owner.Value.Length > 0 && owner.Value == Player.ObjectId;

    public static LevelInfo GetLevelInfo() => new(Player.PlayerXP, Player.PlayerLevel, Levels.Need(Player.PlayerLevel), levelUp: false);

    /// <summary>It hears the present state at once, if that is known, and every change until it is removed.</summary>
    public static void AddOnXpChangeListener(Action<LevelInfo> listener)
    {
        heard.Value += listener;
        if (IsKnown) listener(GetLevelInfo());
    }

    public static void RemoveOnXpChangeListener(Action<LevelInfo> listener) => heard.Value -= listener;

    internal static void Take(Row row)
    {
        int before = IsKnown ? Player.PlayerLevel : Levels.Highest;
        (owner.Value, Player.PlayerLevel, Player.PlayerXP) = (Player.ObjectId, row.Int("xpLevel", 1), row.Int("xpValue"));
        Player.PlayerNextLevelXP = Levels.Need(Player.PlayerLevel);
        heard.Value?.Invoke(GetLevelInfo() with { levelUp = Player.PlayerLevel > before });
    }
}
