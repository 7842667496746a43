using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>What a match has brought its player. Null: this match doesn't give it.</summary>
public sealed record MatchGains(int? Coin = null, int? Xp = null, int? Keys = null, int? Cash = null, int? LadderScore = null, RankChange? Rank = null);

/// <summary>Books a match for one of its players: all that it gives, and what it says of him from now on.</summary>
public static class Settlement
{
    const int KeysFrom = 180, RowsFrom = 4;
    const string LastWin = "lastWin";

    public static readonly string[] Classes = [Levels.Class, "BattleData", Gear.Class, "QualifyingForm", "CreditScoreForm", "RankData", "_User", SeasonPass.Class, DailyTasks.Class, DailyTasks.Catalogue, DailyTasks.Card];

    public static MatchGains Book(Books books, MatchResult result, string player)
    {
        var (scores, gains) = (result.ScoresOf(player), MatchMode.Of(result.Mode).Gains);
        if (scores.Own == null || !result.IsFull) return new();
        var seat = result.SeatOf(player);
        if (seat is not { SawEnd: false }) return Stay(books, scores, gains, seat);
        // Where nobody was left, bots have won: else whoever begins match after match and goes would climb by luck.
        return scores.IsWin && !result.Seats.Any(static other => other.SawEnd) ? new() : Leave(books, scores, gains);
    }

    static MatchGains Stay(Books books, MatchScores scores, Gains gains, Seat? seat)
    {
        var all = new MatchGains();
        if (!gains.HasFlag(Gains.Match)) return all;
        var idle = scores.Own!.Did.HangUpTime;
        bool isCounted = Prizes.IsCounted(scores.GameTime, idle);
        var (coin, xp) = Prizes.OfMatch(scores.Seconds, scores.IsWin, idle, scores.GetLocalScore());
        all = all with { Coin = books.Give(new(GiftKind.Coins, coin)).Count, Xp = xp == null ? null : books.Give(new(GiftKind.Xp, xp.Value)).Count };
        Count(books["BattleData"], scores.IsWin);
        if (gains.HasFlag(Gains.Stakes))
        {
            if (scores.CountsForLadder) all = all with { LadderScore = scores.IsScoreImpunity() ? 0 : Climb(books["_User"], scores) };
            all = all with { Cash = scores.GetLocalCashIncome() };
            // Raises were paid when they were made, so stake and income come back together.
            books.Give(new(GiftKind.Tickets, Math.Max(scores.GetLocalInvestmentCash() + all.Cash.Value, 0)));
        }
        if (gains.HasFlag(Gains.Tickets))
        {
            var rank = Rank.Of(books["QualifyingForm"]);
            all = all with { Cash = books.Give(new(GiftKind.Tickets, isCounted ? Prizes.RankedCash(rank.Level, scores.IsWin) : 0)).Count, Rank = Move(books, rank, scores) };
        }
        if (gains.HasFlag(Gains.Open)) MatchTasks.Tell(books, scores, seat);
        if (gains.HasFlag(Gains.Open) && scores.GameTime >= KeysFrom) all = all with { Keys = GiveKeys(books, scores) };
        if (gains.HasFlag(Gains.Trust)) Trust(books["CreditScoreForm"], scores);
        return all;
    }

    /// <summary>Who has left before the end gets nothing, and still bears what became of it.</summary>
    static MatchGains Leave(Books books, MatchScores scores, Gains gains)
    {
        if (!gains.HasFlag(Gains.Open)) return new();
        Count(books["BattleData"], scores.IsWin);
        if (gains.HasFlag(Gains.Stakes)) return new(LadderScore: Climb(books["_User"], scores));
        if (!gains.HasFlag(Gains.Tickets)) return new();
        var rank = Rank.Of(books["QualifyingForm"]);
        Write(books, RankRules.AfterRestart(rank, scores.IsWin, level => Tier.Of(Ranks(books), level)));
        return new();
    }

    /// <summary>By these numbers players of like experience meet.</summary>
    static void Count(Row battles, bool isWin)
    {
        var data = battles.As<Dictionary<string, int>>("matchData") ?? [];
        int played = data["totalField"] = data.GetValueOrDefault("totalField") + 1;
        MatchLevel.Count(data, isWin, countsRow: played >= RowsFrom);
        battles.Set("matchData", data);
        battles.Set("totalField", played);
    }

    static int Climb(Row user, MatchScores scores)
    {
        int change = Prizes.LadderScore(scores.GetLocalScore(), scores.GetLocalScoreRanking() == 1, scores.IsWin);
        user.Add("score", change);
        user.Add(scores.IsWin ? "win" : "fail", 1);
        return change;
    }

    static RankChange? Move(Books books, Rank rank, MatchScores scores)
    {
        if (Tier.Of(Ranks(books), rank.Level) is not { } tier) return null;
        var change = RankRules.AfterMatch(rank, tier, scores.IsWin, wins => RankRules.GetIntegral(scores, wins));
        Write(books, change.After);
        return change;
    }

    static IEnumerable<Row> Ranks(Books books) => books.All("RankData").OrderBy(static rank => rank.Int("level"));

    static void Write(Books books, Rank rank)
    {
        var row = books["QualifyingForm"];
        (string, int)[] numbers = [("level", Math.Clamp(rank.Level, 1, Rank.Highest)), ("maxLevel", Math.Min(rank.MaxLevel, Rank.Highest)), ("stars", rank.Stars), ("integral", rank.Integral), ("consecutiveWins", rank.ConsecutiveWins)];
        foreach (var (name, value) in numbers) row.Set(name, value);
        row.Set("userName", books.Account.userName);
        row.Set("userAvatar", books.Account.userAvatar);
        if (!row.Has("seasonCompetition")) row.Set("seasonCompetition", Rank.Season);
    }

    /// <summary>The first victory of a day brings more.</summary>
    static int GiveKeys(Books books, MatchScores scores)
    {
        var (battles, today) = (books["BattleData"], Beijing.Day(books.Now));
        bool isFirstWin = scores.IsWin && battles.Text(LastWin) != today;
        if (isFirstWin) battles.Set(LastWin, today);
        float mean = scores.GetTeamAverageScore(isContainSelf: false, out float lowest);
        int keys = Prizes.Keys(scores.IsWin, scores.GetLocalScore(), scores.GetLocalScoreRanking(), mean, lowest, isFirstWin);
        books.Own<Gear>().keyCount += keys;
        return keys;
    }

    /// <summary>Who has played properly is trusted a little more.</summary>
    static void Trust(Row credit, MatchScores scores)
    {
        int had = credit.Int("creditScore", FairPlay.FullCredit);
        if (had >= FairPlay.FullCredit || MatchMode.Of(scores.Mode).Foes == Foes.Strangers && Prizes.IsHangUp(scores.GameTime, scores.Own!.Did.HangUpTime)) return;
        credit.Set("creditScore", Math.Min(had + (scores.IsWin ? 1 : 0) + (scores.GameTime > KeysFrom ? 2 : 0), FairPlay.FullCredit));
    }
}

/// <summary>
/// What a match that has ended brought this player. The server books it by itself, once, so it can be asked as often as one likes.
/// </summary>
/// <param name="Match">its id</param>
public sealed record EndMatch([Most(Most.Id)] string Match) : IRequest<Done<MatchGains>>;
