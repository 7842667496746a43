using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>How a player behaved in a match, according to the data of the match.</summary>
public sealed record Conduct(HeroResult Hero, bool WasIdle, bool FedOpponents, bool PlayedBadly, bool InsultedOthers);

/// <summary>Finds misconduct in the data of a match, and determines how much credit it costs.</summary>
public static class FairPlay
{
    /// <summary>The reasons for which a player can be reported. The last one needs an explanation.</summary>
    public static readonly string[] Reasons = ["挂机，长时间无操作", "故意多次送死，消极比赛", "辱骂、广告等违规言论", "其他行为"];

    /// <summary>The credit of a new player, which is also the maximum.</summary>
    public const int FullCredit = 100;
    const int MaxInsults = 3, MinDeaths = 7, IdlePenalty = 10, FeedingPenalty = 5, InsultPenalty = 2;
    const float MinDeathShare = .55f, MaxRatingGap = 2.4f;

    public static string GetModeName(MatchModeType mode) => MatchMode.Of(mode).CreditRequirement?.Name ?? "";

    /// <param name="insultCount">number of insulting messages, by player ID</param>
    public static Conduct[] Assess(MatchScores scores, IReadOnlyDictionary<string, int> insultCount) =>
        [.. scores.Heroes.Select(hero => Assess(scores, hero, insultCount.GetValueOrDefault(hero.UserId)))];

    public static Conduct Assess(MatchScores scores, HeroResult hero, int insultCount) => new(hero,
        WasIdle: RewardCalculator.IsHangUp(scores.GameTime, hero.Did.HangUpTime),
        FedOpponents: hero.Did.Deaths >= MinDeaths && GetDeathShare(scores, hero) >= MinDeathShare,
        PlayedBadly: hero.Score <= GetAverageScore(scores, hero) - MaxRatingGap,
        InsultedOthers: insultCount > MaxInsults);

    /// <summary>Returns the misconduct that costs credit even if nobody reports it.</summary>
    public static IEnumerable<(string Reason, int Cut)> GetAutomaticPenalties(Conduct conduct)
    {
        if (conduct.WasIdle) yield return (Reasons[0], IdlePenalty);
        if (conduct is { FedOpponents: true, PlayedBadly: true }) yield return (Reasons[1], FeedingPenalty);
        if (conduct.InsultedOthers) yield return (Reasons[2], InsultPenalty);
    }

    static float GetAverageScore(MatchScores scores, HeroResult hero) =>
        scores.GetTeam(hero.Team).Sum(static teamMate => teamMate.Score) / scores.TeamSize;

    /// <summary>Returns the share of the opponents' kills that were deaths of this hero.</summary>
    static float GetDeathShare(MatchScores scores, HeroResult hero) =>
        (float)hero.Did.Deaths / scores.Kills[1 - hero.Team];

    /// <summary>Returns how much credit a player loses for a rating far below the team's average; 0 or less.</summary>
    /// <param name="isSingle">
    /// whether nobody else has reported the hero in this match; each further report costs less, and is added
    /// </param>
    public static int GetLowRatingScore(MatchScores scores, HeroResult hero, bool isSingle)
    {
        float average = GetAverageScore(scores, hero);
        var (firstReportScore, furtherReportScore) = hero.Score switch
        {
            var score when score <= average - 3 => (-12, -6),
            var score when score <= average - 2.7f => (-9, -5),
            var score when score <= average - 2.4f => (-6, -4),
            _ => (0, 0)
        };
        return isSingle ? firstReportScore : furtherReportScore;
    }

    /// <summary>Returns how much credit a player loses for many deaths; 0 or less.</summary>
    public static int GetMultipleDeathsScore(MatchScores scores, HeroResult hero, bool isSingle)
    {
        var (firstReportScore, furtherReportScore) = (hero.Did.Deaths, GetDeathShare(scores, hero)) switch
        {
            ( >= 9, >= .6f) => (-8, -5), ( >= 9, >= .55f) => (-6, -4), ( >= 9, >= .52f) => (-5, -3),
            ( >= 8, >= .6f) => (-6, -4),
            ( >= 7, >= .68f) => (-10, -6), ( >= 7, >= .55f) => (-5, -3),
            ( >= 6, >= .7f) => (-8, -5),
            _ => (0, 0),
        };
        return isSingle ? firstReportScore : furtherReportScore;
    }

    /// <summary>
    /// Returns the reasons that the data of the match confirm, with the credit that each one costs. All reasons are
    /// checked, not only those that the reporter has selected.
    /// </summary>
    /// <param name="isSingle">
    /// whether nobody else has reported the hero in this match; each further report costs less, and is added
    /// </param>
    public static (string Reason, int Cut)[] GetProvenPenalties(MatchScores scores, Conduct conduct, bool isSingle)
    {
        var penalties = new List<(string, int)>();
        if (conduct.WasIdle) penalties.Add((Reasons[0], isSingle ? 6 : 4));
        if (conduct.FedOpponents || conduct.PlayedBadly)
        {
            int deathsScore = conduct.FedOpponents ? GetMultipleDeathsScore(scores, conduct.Hero, isSingle) : 0;
            int ratingScore = conduct.PlayedBadly ? GetLowRatingScore(scores, conduct.Hero, isSingle) : 0;
            penalties.Add((Reasons[1], -Math.Min(deathsScore, ratingScore)));
        }
        if (conduct.InsultedOthers) penalties.Add((Reasons[2], isSingle ? 4 : 2));
        return [.. penalties];
    }
}

/// <summary>
/// Reports a player's behaviour in a match. Every report is accepted, but a player only loses credit for misconduct
/// that the data of the match confirm.
/// </summary>
/// <param name="Match">the match ID</param>
/// <param name="Player">ID of the reported player</param>
/// <param name="Reasons">indices of <see cref="FairPlay.Reasons"/></param>
/// <param name="Words">the reporter's explanation of the last reason</param>
public sealed record Accuse([MaxSize(MaxSize.Id)] string Match, [MaxSize(MaxSize.Id)] string Player,
    [MaxSize(20, Each = 100)] int[] Reasons, [MaxSize(1000)] string Words)
    : IQueuedChange<bool>
{
    public const int MaxExplanationLength = 100;
}
