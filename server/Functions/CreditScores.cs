using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// Takes credit from players who spoil matches. The clients say what they saw; only people of the caller's newest match can
/// be judged, by the system once a match, by each reporter once.
/// </summary>
sealed class CreditScores(Records records, Ids ids)
{
    const int FirstScore = 100, Idle = 10, Feeding = 5, Swearing = 2, MostForReport = 12;

    public async Task<object> Judge(string who, JsonElement parameters, Work work)
    {
        var infos = CloudJson.Read<SystemReport>(parameters).infos;
        var (match, players) = await Seats.Newest(work, who);
        if (match == null || await records.Insert(work, "_Judged", match, who, [], isOnly: false) == null) return false;
        foreach (var player in infos.Where(i => players.Contains(i.userId)).DistinctBy(i => i.userId).OrderBy(i => i.userId))
        {
            var reasons = new List<(string Text, int Cut)>();
            if (player.isHangUp) reasons.Add(("挂机，长时间无操作", Idle));
            if (player is { isMultipleDeaths: true, lowRating: true }) reasons.Add(("故意多次送死，消极比赛", Feeding));
            if (player.isSwearing) reasons.Add(("辱骂、广告等违规言论", Swearing));
            if (reasons.Count == 0) continue;
            var (cut, _) = await Take(work, player.userId, player.nickname, reasons.Sum(r => r.Cut));
            await Write(work, player.userId, "举报反馈4", player.mode, string.Join('/', reasons.Select(r => r.Text)), null, cut, null);
        }
        return true;
    }

    public async Task<object> Accuse(string who, JsonElement parameters, Work work)
    {
        var report = CloudJson.Read<PlayerReport>(parameters);
        if (report.owner.userId != who) throw new CloudException(Refused.Forbidden, "everybody reports in his own name");
        var (match, players) = await Seats.Newest(work, who);
        string target = report.target.userId;
        if (match == null || target == who || !players.Contains(target)) return false;
        if (await records.Insert(work, "_Report", $"{match}:{target}:{who}", target, [], isOnly: false) == null) return false;
        bool isFirst = await work.First<int>("select count(*) from record where class = '_Report' and id > @from and id < @to", new { from = $"{match}:{target}:", to = $"{match}:{target};" }) == 1;

        var proven = report.accusationInfos.Where(r => r.isDeductsCreditScore).ToArray();
        int cut = proven.Select(r => -(isFirst ? r.singleAccusationScore : r.multipleAccusationScores)).DefaultIfEmpty(0).Max();
        if (cut <= 0)
        {
            await Write(work, who, "举报反馈2", report.mode, "", report.target.nickname, null, null);
            return true;
        }
        string reasons = string.Join('/', proven.Select(r => r.content));
        (cut, int total) = await Take(work, target, report.target.nickname, Math.Min(cut, MostForReport));
        await Write(work, target, "举报反馈1", report.mode, reasons, null, cut, total);
        await Write(work, who, "举报反馈3", report.mode, reasons, report.target.nickname, cut, total);
        return true;
    }

    /// <returns>what was taken, and all that was ever taken</returns>
    async Task<(int, int)> Take(Work work, string player, string name, int cut)
    {
        var row = await records.Lock(work, "CreditScoreForm", null, player)
            ?? await records.Insert(work, "CreditScoreForm", ids.Next(), player, new Fields { ["userId"] = player, ["userName"] = name, ["creditScore"] = FirstScore }, isOnly: true)
            ?? (await records.Lock(work, "CreditScoreForm", null, player))!;
        var before = new Row(row.In("CreditScoreForm"));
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
        if (target != null) mail["targetName"] = target;
        if (cut != null) mail["deductScore"] = cut;
        if (total != null) mail["deductTotalScore"] = total;
        return records.Insert(work, "MailForm", ids.Next(), to, mail, isOnly: false);
    }
}
