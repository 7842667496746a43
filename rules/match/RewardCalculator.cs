using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>Calculates the rewards of a match.</summary>
public static class RewardCalculator
{
    /// <summary>Seconds that a match must last for the full reward.</summary>
    const int FullRewardSeconds = 900;

    /// <summary>
    /// Seconds that a match must last for the full bonus for performance, if the players have chosen their opponents.
    /// </summary>
    const int FullBonusSeconds = 600;

    /// <summary>A match must last longer than this to count, in seconds.</summary>
    public const int MinCountedSeconds = 180;

    /// <summary>
    /// The share of a match for which a player may be idle: just below a third, as a raw fixed-point number.
    /// </summary>
    const long MaxIdleShare = 21845;
    static readonly Fp maxIdleSeconds = 90;

    /// <summary>The reward of the tutorial.</summary>
    public static readonly (int Coin, int Xp) TutorialReward = (50, 50);

    /// <summary>
    /// Returns whether a match counts for rank, tickets and tasks: it lasted long enough, and the player wasn't idle
    /// for too long.
    /// </summary>
    public static bool IsCounted(Fp gameTime, Fp idleTime) =>
        gameTime > MinCountedSeconds && Fp.SafeDiv(idleTime, gameTime).Raw <= MaxIdleShare
            && idleTime <= maxIdleSeconds;

    /// <summary>
    /// Returns whether the player was idle for too long. In the first two minutes, only the total time matters.
    /// </summary>
    public static bool IsHangUp(Fp gameTime, Fp idleTime) =>
        gameTime > 120 && Fp.SafeDiv(idleTime, gameTime).Raw > MaxIdleShare || idleTime > maxIdleSeconds;

    /// <summary>
    /// Returns whether the player was idle for so long that the match gives neither coins nor experience. Like
    /// <see cref="IsHangUp"/>, but calculated with whole seconds, so the two can differ at the limit.
    /// </summary>
    public static bool ForfeitsReward(int seconds, Fp idleTime) =>
        seconds >= 121 && idleTime.Raw / seconds > MaxIdleShare || idleTime > maxIdleSeconds;

    /// <param name="opponents">
    /// whom the player met. If players have chosen their opponents, short matches give a smaller bonus. Otherwise they
    /// could let each other win many short matches
    /// </param>
    /// <returns>no coins for idle players, and null for their experience</returns>
    public static (int Coin, int? Xp) GetCoinsAndXp(int seconds, bool isWin, Fp idleTime, float score,
        Opponents opponents = Opponents.Strangers)
    {
        if (ForfeitsReward(seconds, idleTime)) return (0, null);
        if (opponents == Opponents.RoomMembers) score *= Math.Min(1, (float)seconds / FullBonusSeconds);
        var (coin, xp) = (seconds >= FullRewardSeconds, isWin) switch
        {
            (true, true) => (90, Round(score * 10) + 90),
            (true, false) => (75, Round(score * 10) + 75),
            (false, true) => (seconds / 60 * 6, Round(score * 10) + seconds / 3),
            (false, false) => (seconds / 60 * 5, Round(score * 10) + seconds / 4),
        };
        return (coin + Round(score * 3), seconds < 60 ? 0 : xp);
    }

    /// <param name="place">the place in the team</param>
    /// <param name="averageScore">average rating of the team mates</param>
    /// <param name="isFirstWin">whether it is the player's first win of the day</param>
    /// <param name="minScore">lowest rating of the team mates</param>
    public static int GetChestKeys(bool isWin, float score, int place, float averageScore, float minScore,
        bool isFirstWin)
    {
        int bonus = score switch { < 8 => 0, < 9 => 1, < 11 => 2, < 13 => 3, _ => 4 };
        if (isWin)
        {
            int winKeys = score >= 8 && place == 1 ? 18 : 15;
            return bonus + winKeys + (isFirstWin ? 15 : 0);
        }
        bool outplayedTeam = place == 1 && score >= 6 && (score >= averageScore + 2.8f || score >= minScore + 3.5f);
        return bonus + 5 + (outplayedTeam ? 10 : 0);
    }

    /// <summary>Returns the tickets for a ranked match.</summary>
    public static int GetRankedTickets(int level, bool isWin)
    {
        int tier = level switch { <= 3 => 1, <= 6 => 2, <= 10 => 3, <= 14 => 4, <= 19 => 5, <= 24 => 6, _ => 7 };
        return (50 + 10 * tier) / (isWin ? 1 : 2);
    }

    /// <summary>
    /// Returns how a match changes the ladder score. The best hero of a team gets one point more if it played well.
    /// </summary>
    public static int GetLadderScoreChange(float score, bool isBest, bool isWin)
    {
        int change = isWin
            ? score switch { < 9 => 3, < 11 => 4, < 13 => 5, _ => 6 }
            : score switch { < 7 => -5, < 9 => -4, < 11 => -3, _ => -2 };
        return isBest && score >= (isWin ? 8 : 6) ? change + 1 : change;
    }

    /// <summary>Rounds halves to the nearest even number.</summary>
    static int Round(float number) => (int)Math.Round((double)number);
}
