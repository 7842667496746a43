using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>What a match shows of how its players behaved, and what that costs them when somebody complains.</summary>
public static class FairPlay
{
    public const int FullCredit = 100;
    const int Curses = 3, FewestDeaths = 7;

    public static string ModeText(MatchModeType mode) => mode switch { MatchModeType.Matching => "匹配模式", MatchModeType.Qualifying => "排位赛", MatchModeType.LadderMatching => "天梯模式", _ => "" };

    /// <param name="swearings">masked words by the player's id</param>
    public static List<ReduceCreditScoreInfo> Watch(MatchScores scores, IReadOnlyDictionary<string, int>? swearings) => [.. scores.Heroes.Select(hero => new ReduceCreditScoreInfo
    {
        nickname = hero.Nickname, userId = hero.UserId, mode = ModeText(scores.Mode), isWin = hero.Team == scores.WinTeam,
        isHangUp = Prizes.IsHangUp(scores.GameTime, hero.Did.HangUpTime), lowRating = hero.Score <= Mean(scores, hero) - 2.4f,
        isMultipleDeaths = hero.Did.Deaths >= FewestDeaths && DeathShare(scores, hero) >= .55f, isSwearing = swearings != null && swearings.TryGetValue(hero.UserId, out int said) && said > Curses
    })];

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

    /// <summary>All reasons go to the server, whatever was ticked: which of them cost something is decided by what the match has shown.</summary>
    /// <param name="seen">what the system saw of the player</param>
    /// <param name="explanation">the last reason, in the player's own words</param>
    public static List<AccusationInfo> Accuse(MatchScores scores, HeroResult who, ReduceCreditScoreInfo seen, IReadOnlyList<string> reasons, string explanation)
    {
        var infos = reasons.Select(static (reason, i) => new AccusationInfo { index = i, content = reason }).ToList();
        Weigh(infos[0], seen.isHangUp, -6, -4);
        infos[0].systemScore = -10;
        int Cost(bool isSingle) => Math.Min(seen.isMultipleDeaths ? GetMultipleDeathsScore(scores, who, isSingle) : 0, seen.lowRating ? GetLowRatingScore(scores, who, isSingle) : 0);
        Weigh(infos[1], seen.isMultipleDeaths || seen.lowRating, Cost(isSingle: true), Cost(isSingle: false));
        Weigh(infos[2], seen.isSwearing, -4, -2);
        infos[3].content = explanation;
        return infos;

        static void Weigh(AccusationInfo reason, bool costs, int single, int several) =>
            (reason.isDeductsCreditScore, reason.singleAccusationScore, reason.multipleAccusationScores) = (costs, single, several);
    }
}
