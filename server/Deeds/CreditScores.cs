using Velmora.Sim;

namespace Velmora.Server;

/// <summary>What a player has said of another after a match. The id names match, accused and reporter.</summary>
/// <param name="cost">the credit that it took</param>
sealed record Report(int[] reasons, string words, int? cost = null) : IRow { public static string Class => "_Report"; }

/// <summary>
/// Takes credit from players who spoil matches: the system once a match, each reporter once, and all of them together no more than
/// one alone may. What somebody did is seen in how the match ended, whatever is said about him.
/// </summary>
sealed class CreditScores(RowStore store, Edition edition)
{
    const int MostForReports = 12, MatchesBeforeJudging = 6;

    public void Open(Desk desk) => desk.Changes<Accuse, bool>(Hear);

    public async Task Judge(Work work, MatchResult result)
    {
        if (edition.IsTestUser) return;
        foreach (var seen in Watch(result).Where(seen => result.SeatOf(seen.Hero.UserId) != null)
            .OrderBy(static seen => seen.Hero.UserId, StringComparer.Ordinal))
        {
            var faults = FairPlay.Faults(seen).ToArray();
            if (faults.Length == 0 || await IsBeginner(work, seen.Hero.UserId)) continue;
            var (cut, _) = await Take(work, seen.Hero, faults.Sum(static fault => fault.Cut));
            await Write(work, seen.Hero.UserId, "举报反馈4", result.Mode, faults.Select(static fault => fault.Reason), null, cut, null);
        }
    }

    static Conduct[] Watch(MatchResult result) =>
        FairPlay.Watch(result.ScoresOf(""), result.Seats.ToDictionary(static seat => seat.Player, static seat => seat.Curses));

    /// <returns>false: beginners and testers judge nobody, and nobody judges himself or a bot</returns>
    async Task<bool> Hear(string who, Accuse report, Work work)
    {
        if (report.Words.Length > Accuse.LongestWords || report.Reasons.Length > FairPlay.Reasons.Length)
            throw new CloudException(Refused.BadRequest, "a report is shorter");
        if (await Settlements.Find(work, report.Match) is not { } result)
            throw await Seats.HasLeft(work, report.Match, who) == null ? new CloudException(Refused.NotFound, "this player was in no such match")
                : new(Refused.Later, "this match isn't judged yet");
        if (result.SeatOf(who) == null) throw new CloudException(Refused.Forbidden, "this player had no seat in the match");
        if (report.Player == who || result.SeatOf(report.Player) == null || edition.IsTestUser || await IsBeginner(work, who)) return false;
        string about = $"{report.Match}:{report.Player}";
        await store.Lock<Account>(work, of: report.Player);             // or two who report him at once don't know of each other
        var before = await RowStore.Under<Report>(work, about);
        var said = new Report(report.Reasons, report.Words);
        var own = await store.Add(work, report.Player, said, $"{about}:{who}")
            ?? throw new CloudException(Refused.Already, "he has reported this");

        var seen = Watch(result).First(seen => seen.Hero.UserId == report.Player);
        var proven = FairPlay.Proven(result.ScoresOf(report.Player), seen, isSingle: before.Length == 0);
        int cut = proven.Select(static r => r.Cut).DefaultIfEmpty(0).Max();
        if (cut <= 0 || await IsBeginner(work, report.Player))
        {
            await Write(work, who, "举报反馈2", result.Mode, [], seen.Hero.Nickname, null, null);
            return true;
        }
        string[] reasons = [.. proven.Select(static r => r.Reason)];
        int spent = before.Sum(static row => row.Read<Report>().cost ?? 0);
        (cut, int total) = await Take(work, seen.Hero, Math.Min(cut, MostForReports - spent));
        await store.Replace(work, own, said with { cost = cut });
        if (cut > 0) await Write(work, report.Player, "举报反馈1", result.Mode, reasons, null, cut, total);
        await Write(work, who, "举报反馈3", result.Mode, reasons, seen.Hero.Nickname, cut, total);
        return true;
    }

    /// <summary>He learns: he judges nobody, and nothing that he does costs him credit. Whoever leaves each match doesn't learn for ever.</summary>
    static async Task<bool> IsBeginner(Work work, string who) => ((await RowStore.Read<Battles>(work, who))?.Begun ?? 0) < MatchesBeforeJudging;

    /// <returns>what was taken, and all that was ever taken</returns>
    async Task<(int, int)> Take(Work work, HeroResult who, int cut)
    {
        int total = 0;
        await store.Change<Credit>(work, who.UserId, credit =>
        {
            cut = Math.Min(cut, credit.At(store.WorldTime));
            if (credit.userName == "") credit.userName = who.Nickname;
            credit.Change(-cut, store.WorldTime);
            total = credit.deducted += cut;
        });
        return (cut, total);
    }

    Task Write(Work work, string to, string key, MatchModeType mode, IEnumerable<string> reasons, string? target, int? cut, int? total) =>
        store.Add(work, to, new PlayerMail
        {
            title = "举报反馈", content = key, key = key, gameMode = FairPlay.ModeText(mode), accusationType = string.Join('/', reasons),
            targetName = target, deductScore = cut, deductTotalScore = total
        });
}
