using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>What a match has brought its player. Null for what it doesn't give.</summary>
/// <param name="HasLeft">
/// whether the player wasn't there at the end, even if only the connection was lost. The match then gives no rewards, but a defeat counts
/// </param>
public sealed record MatchGains(int? Coin = null, int? Xp = null, int? Keys = null, int? Cash = null, int? LadderScore = null, RankChange? Rank = null,
    bool HasLeft = false) : IRow
{
    public static string Class => "_Settled";
}

/// <summary>Books the rewards and the consequences of a match for one of its players.</summary>
public static class Settlement
{
    const int StreaksFromMatch = 4;

    public static readonly string[] Classes =
        [Experience.Class, Battles.Class, Gear.Class, PlayerRank.Class, Credit.Class, Tier.Class, Person.Class, SeasonPass.Class, .. DailyTasks.Classes];

    public static MatchGains Book(Books books, MatchResult result, string player)
    {
        var (scores, gains, seat) = (result.ScoresOf(player), MatchMode.Of(result.Mode).Gains, result.SeatOf(player));
        bool isMatch = scores.Own != null && result.IsFull, hasLeft = seat is { SawEnd: false };
        // A match that doesn't count refunds the player's tickets. Players who stayed get them back as their share of the pot.
        if (!isMatch || hasLeft && !scores.IsPlayed) books.Give(new(GiftKind.Tickets, seat?.Raised ?? 0));
        if (!isMatch) return new();
        if (!hasLeft) return SettleStayed(books, scores, gains, seat);
        // If all players have left, bots have won. That mustn't count, or players could climb by starting one match after the other and leaving.
        return scores.IsWin && !result.Seats.Any(static other => other.SawEnd) ? new() : SettleLeft(books, scores, gains) with { HasLeft = true };
    }

    static MatchGains SettleStayed(Books books, MatchScores scores, Gains gains, Seat? seat)
    {
        var all = new MatchGains();
        if (!gains.HasFlag(Gains.Match)) return all;
        var idle = scores.Own!.Did.HangUpTime;
        bool isCounted = Prizes.IsCounted(scores.GameTime, idle);
        var (coin, xp) = Prizes.OfMatch(scores.Seconds, scores.IsWin, idle, scores.GetLocalScore(), MatchMode.Of(scores.Mode).Foes);
        all = all with { Coin = books.Give(new(GiftKind.Coins, coin)).Count, Xp = xp == null ? null : books.Give(new(GiftKind.Xp, xp.Value)).Count };
        NoteMatchTookPlace(books.Own<Battles>(), gains, books.Now);
        Count(books.Own<Battles>(), scores.IsWin, isCounted);
        if (gains.HasFlag(Gains.Stakes))
        {
            if (scores.IsPlayed) all = all with { LadderScore = scores.IsScoreImpunity() ? 0 : Climb(books.Own<Person>(), scores) };
            all = all with { Cash = scores.GetTickets(scores.Own) };
            // The player's own tickets were paid when they were added to the pot, so they are returned as well.
            books.Give(new(GiftKind.Tickets, Math.Max(scores.Own.Raise.FloorToInt + all.Cash.Value, 0)));
        }
        if (gains.HasFlag(Gains.Tickets))
        {
            var rank = books.Own<PlayerRank>().Rank;
            all = all with { Cash = books.Give(new(GiftKind.Tickets, isCounted ? Prizes.RankedCash(rank.Level, scores.IsWin) : 0)).Count,
                Rank = isCounted || !scores.IsWin ? MoveRank(books, rank, scores) : null };
        }
        if (gains.HasFlag(Gains.Open)) MatchTasks.Tell(books, scores, seat);
        if (gains.HasFlag(Gains.Open) && scores.GameTime >= Prizes.Counted) all = all with { Keys = GiveKeys(books, scores) };
        if (gains.HasFlag(Gains.Trust)) Trust(books.Own<Credit>(), scores, seat, books.Now);
        return all;
    }

    /// <summary>Settles the match for a player who left early: without rewards, but with its consequences.</summary>
    static MatchGains SettleLeft(Books books, MatchScores scores, Gains gains)
    {
        if (!gains.HasFlag(Gains.Open)) return new();
        var battles = books.Own<Battles>();
        NoteMatchTookPlace(battles, gains, books.Now);
        // This affects the player's experience level, but not the number of matches.
        MatchLevel.Count(battles.matchData, scores.IsWin, countsRow: scores.HasPlayed(scores.Own!));
        if (gains.HasFlag(Gains.Stakes)) return new(LadderScore: Climb(books.Own<Person>(), scores));
        if (!gains.HasFlag(Gains.Tickets) || scores.IsWin && !scores.HasPlayed(scores.Own!)) return new();
        // A win that raises the rank also counts as a match. Otherwise the player would still be a newcomer at every rank, and only meet bots.
        if (scores.IsWin) battles.totalField = ++battles.matchData.totalField;
        var rank = books.Own<PlayerRank>().Rank;
        Write(books, RankRules.AfterRestart(rank, scores.IsWin, level => Tier.Of(Ranks(books), level)));
        return new();
    }

    /// <summary>Notes that this match wasn't called off, even if the player has left it.</summary>
    static void NoteMatchTookPlace(Battles battles, Gains gains, DateTime now)
    {
        if (battles.IsLetDown && gains.HasFlag(Gains.Tickets)) battles.letDown = Beijing.Day(now);
        battles.calledOff = 0;
    }

    /// <summary>Counts the match for the player's experience, by which players are matched.</summary>
    static void Count(Battles battles, bool isWin, bool isPlayed)
    {
        battles.totalField = ++battles.matchData.totalField;
        if (!isPlayed) battles.matchData.unplayed++;
        MatchLevel.Count(battles.matchData, isWin, countsRow: isPlayed && battles.matchData.Played >= StreaksFromMatch);
    }

    static int Climb(Person player, MatchScores scores)
    {
        int change = scores.GetLadderChange(scores.Own!);
        player.score = (player.score ?? 0) + change;
        if (scores.IsWin) player.win = (player.win ?? 0) + 1;
        else player.fail = (player.fail ?? 0) + 1;
        return change;
    }

    static RankChange? MoveRank(Books books, Rank rank, MatchScores scores)
    {
        if (Tier.Of(Ranks(books), rank.Level) is not { } tier) return null;
        var change = RankRules.AfterMatch(rank, tier, scores.IsWin, wins => RankRules.GetIntegral(scores, wins));
        Write(books, change.After);
        return change;
    }

    static IEnumerable<Tier> Ranks(Books books) => books.All<Tier>().OrderBy(static tier => tier.level);

    static void Write(Books books, Rank rank)
    {
        var own = books.Own<PlayerRank>();
        (own.Rank, own.userName, own.userAvatar) = (rank, books.Account.userName, books.Account.userAvatar);
        if (own.seasonCompetition == "") own.seasonCompetition = Rank.Season;
    }

    /// <summary>Adds chest keys. The first win of a day brings more.</summary>
    static int GiveKeys(Books books, MatchScores scores)
    {
        var (battles, today) = (books.Own<Battles>(), Beijing.Day(books.Now));
        bool isFirstWin = scores.IsWin && battles.lastWin != today;
        if (isFirstWin) battles.lastWin = today;
        float mean = scores.GetTeamAverageScore(isContainSelf: false, out float lowest);
        int keys = Prizes.Keys(scores.IsWin, scores.GetLocalScore(), scores.GetLocalScoreRanking(), mean, lowest, isFirstWin);
        books.Own<Gear>().keyCount += keys;
        return keys;
    }

    /// <summary>Raises the credit of a player who behaved well. Players whom this match costs credit get none.</summary>
    static void Trust(Credit credit, MatchScores scores, Seat? seat, DateTime now)
    {
        if (credit.creditScore >= FairPlay.FullCredit
            || FairPlay.Watch(scores, scores.Own!, seat?.Curses ?? 0) is var seen && seen.WasIdle
            || MatchMode.Of(scores.Mode).Foes == Foes.Strangers && FairPlay.Faults(seen).Any())
            return;
        credit.Change((scores.IsWin ? 1 : 0) + (scores.GameTime > Prizes.Counted ? 2 : 0), now);
    }
}

/// <summary>
/// Asks what a finished match has brought this player. The server settles each match by itself, and only once, so this can be repeated.
/// </summary>
/// <param name="Match">the match ID</param>
public sealed record EndMatch([Most(Most.Id)] string Match) : IRequest<Done<MatchGains>>;
