using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>How somebody behaved, as the match has shown it.</summary>
public sealed record Conduct(HeroResult Hero, bool WasIdle, bool Fed, bool PlayedBadly, bool Swore);

/// <summary>What a match shows of how its players behaved, and what that costs them when somebody complains.</summary>
public static class FairPlay
{
    /// <summary>What somebody can be accused of. The last one the player explains himself.</summary>
    public static readonly string[] Reasons = ["挂机，长时间无操作", "故意多次送死，消极比赛", "辱骂、广告等违规言论", "其他行为"];

    /// <summary>With it everybody begins, and nobody has more.</summary>
    public const int FullCredit = 100;
    const int Curses = 3, FewestDeaths = 7, Idle = 10, Feeding = 5, Swearing = 2;

    public static string ModeText(MatchModeType mode) => MatchMode.Of(mode).Gate?.Name ?? "";

    /// <param name="curses">masked words by the player's id</param>
    public static Conduct[] Watch(MatchScores scores, IReadOnlyDictionary<string, int> curses) =>
        [.. scores.Heroes.Select(hero => Watch(scores, hero, curses.GetValueOrDefault(hero.UserId)))];

    public static Conduct Watch(MatchScores scores, HeroResult hero, int curses) => new(hero,
        WasIdle: Prizes.IsHangUp(scores.GameTime, hero.Did.HangUpTime), Fed: hero.Did.Deaths >= FewestDeaths && DeathShare(scores, hero) >= .55f,
        PlayedBadly: hero.Score <= Mean(scores, hero) - 2.4f, Swore: curses > Curses);

    /// <summary>What costs him credit though nobody complains.</summary>
    public static IEnumerable<(string Reason, int Cut)> Faults(Conduct seen)
    {
        if (seen.WasIdle) yield return (Reasons[0], Idle);
        if (seen is { Fed: true, PlayedBadly: true }) yield return (Reasons[1], Feeding);
        if (seen.Swore) yield return (Reasons[2], Swearing);
    }

    static float Mean(MatchScores scores, HeroResult hero) => scores.Team(hero.Team).Sum(static mate => mate.Score) / scores.TeamSize;

    /// <summary>How many of the foes' kills were his deaths.</summary>
    static float DeathShare(MatchScores scores, HeroResult hero) => (float)hero.Did.Deaths / scores.Kills[1 - hero.Team];

    /// <param name="isSingle">he is the only one who complains</param>
    public static int GetLowRatingScore(MatchScores scores, HeroResult hero, bool isSingle)
    {
        float below = Mean(scores, hero);
        var (single, several) = hero.Score <= below - 3 ? (-12, -6) : hero.Score <= below - 2.7f ? (-9, -5) : hero.Score <= below - 2.4f ? (-6, -4) : (0, 0);
        return isSingle ? single : several;
    }

    public static int GetMultipleDeathsScore(MatchScores scores, HeroResult hero, bool isSingle)
    {
        var (single, several) = (hero.Did.Deaths, DeathShare(scores, hero)) switch
        {
            ( >= 9, >= .6f) => (-8, -5), ( >= 9, >= .55f) => (-6, -4), ( >= 9, >= .52f) => (-5, -3),
            ( >= 8, >= .6f) => (-6, -4),
            ( >= 7, >= .68f) => (-10, -6), ( >= 7, >= .55f) => (-5, -3),
            ( >= 6, >= .7f) => (-8, -5),
            _ => (0, 0),
        };
        return isSingle ? single : several;
    }

    /// <summary>What of a report the match has shown, and the credit that each reason costs. Whatever was ticked, all of them are looked at.</summary>
    /// <param name="isSingle">he is the only one who complains</param>
    public static (string Reason, int Cut)[] Proven(MatchScores scores, Conduct seen, bool isSingle)
    {
        var all = new List<(string, int)>();
        if (seen.WasIdle) all.Add((Reasons[0], isSingle ? 6 : 4));
        if (seen.Fed || seen.PlayedBadly)
            all.Add((Reasons[1], -Math.Min(seen.Fed ? GetMultipleDeathsScore(scores, seen.Hero, isSingle) : 0,
                seen.PlayedBadly ? GetLowRatingScore(scores, seen.Hero, isSingle) : 0)));
        if (seen.Swore) all.Add((Reasons[2], isSingle ? 4 : 2));
        return [.. all];
    }
}

/// <summary>Reports what somebody has done in a match. It is heard; what it costs him is what the match itself has shown.</summary>
/// <param name="Match">its id</param>
/// <param name="Player">who has done it</param>
/// <param name="Reasons">which of <see cref="FairPlay.Reasons"/></param>
/// <param name="Words">his own, for the last of them</param>
public sealed record Accuse([Most(Most.Id)] string Match, [Most(Most.Id)] string Player, [Most(20, Each = 100)] int[] Reasons, [Most(1000)] string Words)
    : IPosted<bool>
{
    public const int LongestWords = 100;
}
