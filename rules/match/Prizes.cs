using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>What a match brings its player, by fixed rules.</summary>
public static class Prizes
{
    /// <summary>Seconds: who plays for so long gets all, and who has chosen his foes all that is for how good he was.</summary>
    const int Full = 900, Proven = 600;

    /// <summary>So many seconds a match has to last to count.</summary>
    public const int Counted = 180;

    /// <summary>Just below a third.</summary>
    const long LongestIdleShare = 21845;
    static readonly Fp longestIdle = 90;

    /// <summary>The lesson's.</summary>
    public static readonly (int Coin, int Xp) Lesson = (50, 50);

    /// <summary>He was there: only then a match counts for his rank's tickets, and for tasks.</summary>
    public static bool IsCounted(Fp gameTime, Fp idle) => gameTime > Counted && Fp.SafeDiv(idle, gameTime).Raw <= LongestIdleShare && idle <= longestIdle;

    /// <summary>He stood around for too long. The first two minutes are forgiven.</summary>
    public static bool IsHangUp(Fp gameTime, Fp idle) => gameTime > 120 && Fp.SafeDiv(idle, gameTime).Raw > LongestIdleShare || idle > longestIdle;

    /// <summary>By that a match gives him neither coins nor experience.</summary>
    public static bool WasAway(int seconds, Fp idle) => seconds >= 121 && idle.Raw / seconds > LongestIdleShare || idle > longestIdle;

    /// <param name="foes">guests could let each other win, one short match after the other: that brings no more than a long one</param>
    /// <returns>no experience for who stood around, and no coins</returns>
    public static (int Coin, int? Xp) OfMatch(int seconds, bool isWin, Fp idle, float score, Foes foes = Foes.Strangers)
    {
        if (WasAway(seconds, idle)) return (0, null);
        if (foes == Foes.Guests) score *= Math.Min(1, (float)seconds / Proven);
        var (coin, xp) = (seconds >= Full, isWin) switch
        {
            (true, true) => (90, Round(score * 10) + 90),
            (true, false) => (75, Round(score * 10) + 75),
            (false, true) => (seconds / 60 * 6, Round(score * 10) + seconds / 3),
            (false, false) => (seconds / 60 * 5, Round(score * 10) + seconds / 4),
        };
        return (coin + Round(score * 3), seconds < 60 ? 0 : xp);
    }

    /// <param name="rank">in his team</param>
    /// <param name="mean">of his mates, who also had this lowest score</param>
    /// <param name="isFirstWin">of this day</param>
    public static int Keys(bool isWin, float score, int rank, float mean, float lowest, bool isFirstWin)
    {
        int bonus = score switch { < 8 => 0, < 9 => 1, < 11 => 2, < 13 => 3, _ => 4 };
        if (isWin) return bonus + (score >= 8 && rank == 1 ? 18 : 15) + (isFirstWin ? 15 : 0);
        return bonus + 5 + (rank == 1 && score >= 6 && (score >= mean + 2.8f || score >= lowest + 3.5f) ? 10 : 0);
    }

    /// <summary>Tickets of a ranked match.</summary>
    public static int RankedCash(int level, bool isWin)
    {
        int tier = level switch { <= 3 => 1, <= 6 => 2, <= 10 => 3, <= 14 => 4, <= 19 => 5, <= 24 => 6, _ => 7 };
        return (50 + 10 * tier) / (isWin ? 1 : 2);
    }

    /// <summary>What a ladder match adds to the score. The best of a team gets one more, if he was good.</summary>
    public static int LadderScore(float score, bool isBest, bool isWin)
    {
        int change = isWin
            ? score switch { < 9 => 3, < 11 => 4, < 13 => 5, _ => 6 }
            : score switch { < 7 => -5, < 9 => -4, < 11 => -3, _ => -2 };
        return isBest && score >= (isWin ? 8 : 6) ? change + 1 : change;
    }

    /// <summary>Halves go to the even neighbour.</summary>
    static int Round(float number) => (int)Math.Round((double)number);
}
