using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>What a change of the player's experience has made of it.</summary>
/// <param name="nextLevelXP">what the level needs in all</param>
/// <param name="oldXP">before, within the level; 0 when a level was gained</param>
public readonly record struct LevelInfo(int currentXp, int playerLevel, int nextLevelXP, bool levelUp, int oldXP, int xpGained);

/// <summary>
/// The player's level, from 1 to 99. Whatever gives experience calls <see cref="AddXP"/>, in the menu or in a match; it is
/// written down from here, so that nothing depends on which screen is open.
/// </summary>
public static class PlayerLevel
{
    public const int Highest = Levels.Highest;
    const string Level = "PLAYER_LEVEL", Experience = "PLAYER_XP", Owner = "PLAYER_LEVEL-userId";

    sealed class Known
    {
        public Preferences? device;
        public string owner = "";
        public int playerLevel, currentXP;

        /// <summary>Gained before anybody knew the player's level.</summary>
        public (string Player, int Xp) early = ("", 0);

        public Action<LevelInfo>? OnXpChange;
    }

    static readonly Own<Known> own = new(static () => new());
    static ref Preferences? device => ref own.Value.device;
    static ref string owner => ref own.Value.owner;
    static ref int playerLevel => ref own.Value.playerLevel;
    static ref int currentXP => ref own.Value.currentXP;
    static ref (string Player, int Xp) early => ref own.Value.early;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>The level of who is signed in has been read.</summary>
    public static bool IsKnown => owner.Length > 0 && owner == Player.ObjectId;

    public static int Need(int level) => Levels.Need(level);

    public static LevelInfo GetLevelInfo() => new(currentXP, playerLevel, Need(playerLevel), false, currentXP, 0);

    /// <summary>It hears the present state at once, if that is known, and every change until it is removed.</summary>
    public static void AddOnXpChangeListener(Action<LevelInfo> listener)
    {
        own.Value.OnXpChange += listener;
        if (IsKnown) listener(GetLevelInfo());
    }

    public static void RemoveOnXpChangeListener(Action<LevelInfo> listener) => own.Value.OnXpChange -= listener;

    /// <summary>Who is signed in has this level, as his row says; null: he has no row yet.</summary>
    public static async Task Begin(Row? row, Preferences preferences)
    {
        (device, owner) = (preferences, Player.ObjectId);
        (playerLevel, currentXP) = row != null ? (row.Int("xpLevel", 1), row.Int("xpValue")) : OnDevice(preferences);
        (playerLevel, currentXP) = (Math.Clamp(playerLevel, 1, Highest), Math.Max(currentXP, 0));
        if (row == null)
        {
            await Store.InitPlayerXpInfo();
            if (!IsKnown) return;                            // somebody else is here by now
            if (playerLevel > 1 || currentXP > 0) Write(isNewLevel: true);
        }
        AddXP(0);                                            // what came together with something else isn't counted into levels yet
        if (early.Player == owner && early.Xp > 0) AddXP(early.Xp);
        early = ("", 0);
    }

    /// <summary>This device's copy, unless it is another player's.</summary>
    static (int, int) OnDevice(Preferences preferences) =>
        preferences.GetText(Owner, Player.ObjectId) == Player.ObjectId ? (preferences.GetInt(Level, 1), preferences.GetInt(Experience)) : (1, 0);

    /// <summary>One gain can lift the player by several levels; what is left counts for the next one.</summary>
    public static LevelInfo AddXP(int xp)
    {
        if (!IsKnown)
        {
            early = (Player.ObjectId, xp + (early.Player == Player.ObjectId ? early.Xp : 0));
            return default;
        }
        int old = currentXP, before = playerLevel;
        bool isUp = false;
        for (currentXP += xp; currentXP >= Need(playerLevel); isUp = true)
        {
            if (playerLevel == Highest)
            {
                currentXP = Need(Highest);
                isUp = true;
                break;
            }
            currentXP -= Need(playerLevel++);
            old = 0;
        }
        if (xp != 0 || playerLevel != before) Write(playerLevel != before);
        var info = new LevelInfo(currentXP, playerLevel, Need(playerLevel), isUp, old, xp);
        Tell(info);
        return info;
    }

    /// <summary>Experience that is written down together with something else, or not at all. Then it is told by <see cref="AddXP"/>.</summary>
    public static Change Gain(int xp) => TapDataStorage.GainXp(xp);

    static void Write(bool isNewLevel)
    {
        device!.SetText(Owner, owner);
        device.SetInt(Level, playerLevel);
        device.SetInt(Experience, currentXP);
        _ = Store.SetPlayerXpValue(currentXP);
        if (isNewLevel) _ = Store.SetPlayerXpLevel(playerLevel);
    }

    static void Tell(LevelInfo info)
    {
        (Player.PlayerLevel, Player.PlayerXP, Player.PlayerNextLevelXP) = (info.playerLevel, info.currentXp, info.nextLevelXP);
        own.Value.OnXpChange?.Invoke(info);
    }
}
