using Velmora.Sim;

namespace Velmora.Server;

/// <summary>A player's report about another one after a match. The row's ID contains the match, the accused and the reporter.</summary>
/// <param name="cost">The credit that the accused has lost by it.</param>
sealed record Report(int[] reasons, string words, int? cost = null) : IRow { public static string Class => "_Report"; }

/// <summary>
/// The credit of players, which decreases when they spoil matches: once per match by the server, and once by each reporter. All reports
/// together cost no more than a single one can. What counts is how the match ended, not what reporters say.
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

    /// <returns>False if the report doesn't count: beginners and testers can't report, and nobody can report themselves or a bot.</returns>
    async Task<bool> Hear(string who, Accuse report, Work work)
    {
        if (report.Words.Length > Accuse.LongestWords || report.Reasons.Length > FairPlay.Reasons.Length)
            throw new CloudException(Refused.BadRequest, "the report is too long");
        if (await Settlements.Find(work, report.Match) is not { } result)
            throw await Seats.HasLeft(work, report.Match, who) == null ? new CloudException(Refused.NotFound, "the player wasn't in this match")
                : new(Refused.Later, "the match has no result yet");
        if (result.SeatOf(who) == null) throw new CloudException(Refused.Forbidden, "this player had no seat in the match");
        if (report.Player == who || result.SeatOf(report.Player) == null || edition.IsTestUser || await IsBeginner(work, who)) return false;
        string about = $"{report.Match}:{report.Player}";
        await store.Lock<Account>(work, of: report.Player);             // simultaneous reports wait for each other
        var before = await RowStore.Under<Report>(work, about);
        var said = new Report(report.Reasons, report.Words);
        var own = await store.Add(work, report.Player, said, $"{about}:{who}")
            ?? throw new CloudException(Refused.Already, "the player has reported this before");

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

    /// <summary>
    /// Returns whether the player is still learning. Beginners can't report others and lose no credit. Matches that they leave count as well, so
    /// nobody stays a beginner forever.
    /// </summary>
    static async Task<bool> IsBeginner(Work work, string who) => ((await RowStore.Read<Battles>(work, who))?.Begun ?? 0) < MatchesBeforeJudging;

    /// <returns>The credit that was taken now, and in total.</returns>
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
