using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>A player's gains from a match. A gain is null if the match doesn't give it.</summary>
/// <param name="HasLeft">
/// whether the player wasn't there at the end, even if only the connection was lost. The match then gives no rewards,
/// but a defeat counts
/// </param>
public sealed record MatchOutcome(int? Coin = null, int? Xp = null, int? Keys = null, int? Cash = null,
    int? LadderScore = null, RankChange? Rank = null, bool HasLeft = false) : IRow
{
    public static string Class => "_Settled";
}

/// <summary>Saves the rewards and penalties of a match for one of its players.</summary>
public static class Settlement
{
    const int MinMatchesForStreak = 4;

    public static readonly string[] Classes =
        [Experience.Class, MatchStatistics.Class, HeirloomInventory.Class, PlayerRank.Class, Credit.Class,
            RankLevel.Class, PlayerProfile.Class, SeasonPass.Class, .. DailyTasks.Classes];

    public static MatchOutcome Apply(ActionContext context, MatchResult result, string player)
    {
        var scores = result.GetScoresFor(player);
        var rewards = MatchMode.Of(result.Mode).Rewards;
        var seat = result.FindSeat(player);
        bool isValidMatch = scores.LocalHero != null && result.IsFull;
        bool hasLeft = seat is { SawEnd: false };
        // Players who stayed until the end of a very short match get their tickets back as their share of the pot.
        bool isRefunded = !isValidMatch || hasLeft && !scores.LastedLongEnough;
        if (isRefunded) context.Grant(new(RewardKind.Tickets, seat?.Raised ?? 0));
        if (!isValidMatch) return new();
        if (!hasLeft) return SettleCompletedMatch(context, scores, rewards, seat);
        // If all players have left, bots have won. That mustn't count, or players could climb by starting one match
        // after the other and leaving.
        if (scores.IsWin && !result.Seats.Any(static other => other.SawEnd)) return new();
        return SettleAbandonedMatch(context, scores, rewards) with { HasLeft = true };
    }

    static MatchOutcome SettleCompletedMatch(ActionContext context, MatchScores scores, MatchRewards rewards,
        MatchParticipant? seat)
    {
        var outcome = new MatchOutcome();
        if (!rewards.HasFlag(MatchRewards.Match)) return outcome;
        bool isLadderMatch = rewards.HasFlag(MatchRewards.Pot), isRankedMatch = rewards.HasFlag(MatchRewards.Tickets);
        var idle = scores.LocalHero!.Did.HangUpTime;
        bool isCounted = RewardCalculator.IsCounted(scores.GameTime, idle);
        var opponents = MatchMode.Of(scores.Mode).Opponents;
        var (coin, xp) = RewardCalculator.GetCoinsAndXp(scores.Seconds, scores.IsWin, idle,
            scores.GetLocalScore(), opponents);
        outcome = outcome with { Coin = context.Grant(new(RewardKind.Coins, coin)).Count };
        if (xp != null) outcome = outcome with { Xp = context.Grant(new(RewardKind.Xp, xp.Value)).Count };
        ResetCalledOffMatches(context.Get<MatchStatistics>(), rewards, context.Now);
        UpdateExperience(context.Get<MatchStatistics>(), scores.IsWin, isCounted);
        if (isLadderMatch)
        {
            if (scores.LastedLongEnough)
            {
                int change = scores.IsScoreImpunity() ? 0 : UpdateLadderScore(context.Get<PlayerProfile>(), scores);
                outcome = outcome with { LadderScore = change };
            }
            int netTickets = scores.GetTickets(scores.LocalHero);
            outcome = outcome with { Cash = netTickets };
            // The player has already paid the tickets that they added to the pot, so the payout includes them.
            int payout = scores.LocalHero.Raise.FloorToInt + netTickets;
            context.Grant(new(RewardKind.Tickets, Math.Max(payout, 0)));
        }
        if (isRankedMatch)
        {
            var rank = context.Get<PlayerRank>().Rank;
            int tickets = isCounted ? RewardCalculator.GetRankedTickets(rank.Level, scores.IsWin) : 0;
            outcome = outcome with { Cash = context.Grant(new(RewardKind.Tickets, tickets)).Count };
            // A win needs a match that counts. A defeat always counts.
            if (isCounted || !scores.IsWin) outcome = outcome with { Rank = MoveRank(context, rank, scores) };
        }
        if (rewards.HasFlag(MatchRewards.AgainstStrangers))
        {
            MatchTasks.AddMatch(context, scores, seat);
            if (scores.GameTime >= RewardCalculator.MinCountedSeconds)
                outcome = outcome with { Keys = GrantKeys(context, scores) };
        }
        if (rewards.HasFlag(MatchRewards.Credit)) RestoreCredit(context.Get<Credit>(), scores, seat, context.Now);
        return outcome;
    }

    /// <summary>
    /// Settles the match for a player who left early: they get no rewards, but their rank or ladder score can change.
    /// </summary>
    static MatchOutcome SettleAbandonedMatch(ActionContext context, MatchScores scores, MatchRewards rewards)
    {
        if (!rewards.HasFlag(MatchRewards.AgainstStrangers)) return new();
        var statistics = context.Get<MatchStatistics>();
        ResetCalledOffMatches(statistics, rewards, context.Now);
        // This affects the player's experience level, but not the number of matches.
        MatchLevel.AddMatch(statistics.matchData, scores.IsWin, countsForStreak: scores.CountsFor(scores.LocalHero!));
        if (rewards.HasFlag(MatchRewards.Pot))
            return new(LadderScore: UpdateLadderScore(context.Get<PlayerProfile>(), scores));
        bool isRankedMatch = rewards.HasFlag(MatchRewards.Tickets);
        bool changesRank = isRankedMatch && (!scores.IsWin || scores.CountsFor(scores.LocalHero!));
        if (!changesRank) return new();
        // A win that raises the rank also counts as a match. Otherwise players could climb to any rank as newcomers,
        // who only meet bots.
        if (scores.IsWin) statistics.CountMatch();
        var rank = context.Get<PlayerRank>().Rank;
        var newRank = RankRules.AfterLeaving(rank, scores.IsWin,
            level => RankLevel.Find(GetRankLevels(context), level));
        SaveRank(context, newRank);
        return new();
    }

    /// <summary>
    /// Resets the number of matches that were called off in a row, because this match took place. This also applies to
    /// players who have left it.
    /// </summary>
    static void ResetCalledOffMatches(MatchStatistics statistics, MatchRewards rewards, DateTime currentTime)
    {
        if (statistics.IsOwedBotMatch && rewards.HasFlag(MatchRewards.Tickets))
            statistics.letDown = statistics.letDown.With(currentTime);
        statistics.calledOff = 0;
    }

    /// <summary>Updates the player's experience level, which determines their opponents.</summary>
    static void UpdateExperience(MatchStatistics statistics, bool isWin, bool isPlayed)
    {
        statistics.CountMatch();
        if (!isPlayed) statistics.matchData.unplayed++;
        bool countsForStreak = isPlayed && statistics.matchData.Played >= MinMatchesForStreak;
        MatchLevel.AddMatch(statistics.matchData, isWin, countsForStreak);
    }

    static int UpdateLadderScore(PlayerProfile player, MatchScores scores)
    {
        int change = scores.GetLadderChange(scores.LocalHero!);
        player.score = (player.score ?? 0) + change;
        if (scores.IsWin) player.win = (player.win ?? 0) + 1;
        else player.fail = (player.fail ?? 0) + 1;
        return change;
    }

    static RankChange? MoveRank(ActionContext context, Rank rank, MatchScores scores)
    {
        if (RankLevel.Find(GetRankLevels(context), rank.Level) is not { } tier) return null;
        var change = RankRules.AfterMatch(rank, tier, scores.IsWin, wins => RankRules.GetIntegral(scores, wins));
        SaveRank(context, change.After);
        return change;
    }

    static IEnumerable<RankLevel> GetRankLevels(ActionContext context) =>
        context.GetSharedRows<RankLevel>().OrderBy(static tier => tier.level);

    static void SaveRank(ActionContext context, Rank rank)
    {
        var playerRank = context.Get<PlayerRank>();
        playerRank.Rank = rank;
        playerRank.userName = context.Account.userName;
        playerRank.userAvatar = context.Account.userAvatar;
        if (playerRank.seasonCompetition == "") playerRank.seasonCompetition = Rank.Season;
    }

    /// <summary>Adds chest keys. The first win of a day brings more.</summary>
    static int GrantKeys(ActionContext context, MatchScores scores)
    {
        var statistics = context.Get<MatchStatistics>();
        bool isFirstWin = scores.IsWin && !statistics.lastWin.Includes(context.Now);
        if (isFirstWin) statistics.lastWin = statistics.lastWin.With(context.Now);
        float averageScore = scores.GetTeamAverageScore(isContainSelf: false, out float minScore);
        int keys = RewardCalculator.GetChestKeys(scores.IsWin, scores.GetLocalScore(), scores.GetLocalScoreRanking(),
            averageScore, minScore, isFirstWin);
        context.Get<HeirloomInventory>().keyCount += keys;
        return keys;
    }

    /// <summary>
    /// Raises the credit of a player who behaved well. Players who lose credit for this match get nothing.
    /// </summary>
    static void RestoreCredit(Credit credit, MatchScores scores, MatchParticipant? seat, DateTime currentTime)
    {
        if (credit.creditScore >= FairPlay.FullCredit) return;
        var conduct = FairPlay.Assess(scores, scores.LocalHero!, seat?.Curses ?? 0);
        if (conduct.WasIdle) return;
        bool isAmongStrangers = MatchMode.Of(scores.Mode).Opponents == Opponents.Strangers;
        if (isAmongStrangers && FairPlay.GetAutomaticPenalties(conduct).Any()) return;
        int winPoints = scores.IsWin ? 1 : 0;
        int lengthPoints = scores.GameTime > RewardCalculator.MinCountedSeconds ? 2 : 0;
        credit.AddPoints(winPoints + lengthPoints, currentTime);
    }
}

/// <summary>
/// Asks what a finished match has brought this player. The server settles each match by itself, and only once, so
/// clients can repeat the request.
/// </summary>
/// <param name="Match">the match ID</param>
public sealed record GetMatchOutcome([MaxSize(MaxSize.Id)] string Match) : IRequest<ActionResult<MatchOutcome>>;
