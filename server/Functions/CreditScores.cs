/*
 * Lowers players' credit scores on two paths that share Take and Write. Judge goes through a
 * finished match and adds up what FairPlay noticed about each seated player. Accuse handles one
 * player's report on another from the reporter's newest match, and takes credit only if FairPlay's
 * findings bear it out. Take changes the score row and returns what was really taken; Write then
 * tells the players by letter.
 */
using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// Takes credit from players who spoil matches: the system once a match, each reporter once. What somebody did is seen in how the
/// match ended, whatever is said about him.
/// </summary>
sealed class CreditScores(Records records, Ids ids)
{
    /// <summary>
    /// In Judge the cuts add up, so one match can cost 10 + 5 + 2 = 17. MostForReport limits only
    /// what a single report takes.
    /// </summary>
    const int FirstScore = 100, Idle = 10, Feeding = 5, Swearing = 2, MostForReport = 12;
    const string Idles = "挂机，长时间无操作", Feeds = "故意多次送死，消极比赛", Swears = "辱骂、广告等违规言论";

    public async Task Judge(Work work, MatchResult result)
    {
        // Take locks a row for each player. Going by ID gives works with the same players the same
        // order, so they can't wait for each other in a circle.
        foreach (var player in Watch(result).Where(seen => result.SeatOf(seen.userId) != null).OrderBy(static seen => seen.userId, StringComparer.Ordinal))
        {
            var reasons = new List<(string Text, int Cut)>();
            if (player.isHangUp) reasons.Add((Idles, Idle));
            if (player is { isMultipleDeaths: true, lowRating: true }) reasons.Add((Feeds, Feeding));
            if (player.isSwearing) reasons.Add((Swears, Swearing));
            if (reasons.Count == 0) continue;
            // The letter states the cut that Take returns, which is smaller than the sum when the
            // score is nearly used up.
            var (cut, _) = await Take(work, player.userId, player.nickname, reasons.Sum(static r => r.Cut));
            await Write(work, player.userId, "举报反馈4", player.mode, string.Join('/', reasons.Select(static r => r.Text)), null, cut, null);
        }
    }

    static List<ReduceCreditScoreInfo> Watch(MatchResult result) => FairPlay.Watch(result.ScoresOf(""), result.Seats.ToDictionary(static seat => seat.Player, static seat => seat.Curses));

    public async Task<object> Accuse(string who, JsonElement parameters, Work work)
    {
        string target = CloudJson.Read<PlayerReport>(parameters).target.userId;
        if (await Seats.Newest(work, who) is not { } match || target == who) return false;
        // Thrown before the report is stored, so the player can send it again once the match is
        // judged.
        var result = await Settlements.Find(work, match) ?? throw new CloudException(Refused.Later, "this match isn't judged yet");
        var scores = result.ScoresOf(target);
        if (result.SeatOf(who) == null || result.SeatOf(target) == null || scores.Own is not { } accused) return false;
        // The ID joins match, accused and reporter, so a second report by the same player finds it
        // taken and ends here.
        if (await records.Insert(work, "_Report", $"{match}:{target}:{who}", target, [], isOnly: false) == null) return false;
        // The character ";" comes right after ":", so the range holds just the IDs that begin with
        // this match and target. The new report is already among them, hence 1 means the first.
        bool isFirst = await work.First<int>("select count(*) from record where class = '_Report' and id > @from and id < @to", new { from = $"{match}:{target}:", to = $"{match}:{target};" }) == 1;

        var seen = Watch(result).First(seen => seen.userId == target);
        var proven = FairPlay.Accuse(scores, accused, seen, [Idles, Feeds, Swears, ""], "").Where(static r => r.isDeductsCreditScore).ToArray();
        // The configured scores are negative, and the minus turns them into cuts. Only the
        // heaviest proven reason counts: -8 and -5 give 8, not 13. With nothing proven the cut is
        // 0.
        int cut = proven.Select(r => -(isFirst ? r.singleAccusationScore : r.multipleAccusationScores)).DefaultIfEmpty(0).Max();
        // The report is used up all the same, but only the reporter gets a letter.
        if (cut <= 0)
        {
            await Write(work, who, "举报反馈2", seen.mode, "", accused.Nickname, null, null);
            return true;
        }
        string reasons = string.Join('/', proven.Select(static r => r.content));
        (cut, int total) = await Take(work, target, accused.Nickname, Math.Min(cut, MostForReport));
        // No name is passed here, so the accused isn't told who reported him.
        await Write(work, target, "举报反馈1", seen.mode, reasons, null, cut, total);
        await Write(work, who, "举报反馈3", seen.mode, reasons, accused.Nickname, cut, total);
        return true;
    }

    /// <returns>what was taken, and all that was ever taken</returns>
    async Task<(int, int)> Take(Work work, string player, string name, int cut)
    {
        // Another work may insert the row between the first Lock and the Insert. Insert then
        // returns null, and the second Lock gets that row.
        var row = await records.Lock(work, "CreditScoreForm", null, player)
            ?? await records.Insert(work, "CreditScoreForm", ids.Next(), player, new Fields { ["userId"] = player, ["userName"] = name, ["creditScore"] = FirstScore }, isOnly: true)
            ?? (await records.Lock(work, "CreditScoreForm", null, player))!;
        var before = new Row(row.In("CreditScoreForm"));
        // Only what is left can be taken: with a score of 8 and a cut of 12, the score becomes 0
        // and the total grows by 8.
        int score = before.Int("creditScore"), total = before.Int("deducted") + Math.Min(cut, score);
        await records.Write(work, "CreditScoreForm", row, new Fields { ["creditScore"] = Math.Max(score - cut, 0), ["deducted"] = total });
        return (Math.Min(cut, score), total);
    }

    Task Write(Work work, string to, string key, string mode, string reasons, string? target, int? cut, int? total)
    {
        var mail = new Fields
        {
            ["userId"] = to, ["title"] = "举报反馈", ["content"] = key, ["rewardType"] = 0, ["rewardContent"] = "", ["type"] = 0, ["isReceive"] = false,
            ["key"] = key, ["gameMode"] = mode, ["accusationType"] = reasons
        };
        // Fields that don't apply are left out of the letter instead of being stored as null; a
        // cut of 0 is still written.
        if (target != null) mail["targetName"] = target;
        if (cut != null) mail["deductScore"] = cut;
        if (total != null) mail["deductTotalScore"] = total;
        return records.Insert(work, "MailForm", ids.Next(), to, mail, isOnly: false);
    }
}
