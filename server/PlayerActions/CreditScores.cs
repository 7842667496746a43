using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// A player's report about another one after a match. The row's ID contains the match, the accused and the reporter.
/// </summary>
/// <param name="cost">The credit that the accused has lost because of this report.</param>
sealed record ConductReport(int[] reasons, string words, int? cost = null) : IRow
{
    public static string Class => "_Report";
}

/// <summary>
/// The credit of players, which decreases when they spoil matches. After a match, the server deducts credit
/// automatically. It deducts more when other players report the player. All reports about a player in one match
/// together cost at most as much as a single report. Reports only count if the match's result confirms them.
/// </summary>
sealed class CreditScores(RowStore store, LostMatches lostMatches, Edition edition)
{
    const int MaxReportPenalty = 12, BeginnerMatches = 6;

    // Keys of the mails' texts.
    const string ReportedPlayerMail = "举报反馈1", NothingFoundMail = "举报反馈2", ReportConfirmedMail = "举报反馈3",
        AutomaticPenaltyMail = "举报反馈4", BeginnerReportedMail = "举报反馈5";

    public void RegisterHandlers(RequestDispatcher dispatcher) => dispatcher.HandleChange<Accuse, bool>(HandleReport);

    public async Task PenalizeMisconduct(Transaction transaction, MatchResult result)
    {
        if (edition.IsTestUser) return;
        // Lock the players always in the same order, to prevent deadlocks.
        foreach (var conduct in Assess(result).Where(conduct => result.FindSeat(conduct.Hero.UserId) != null)
            .OrderBy(static conduct => conduct.Hero.UserId, StringComparer.Ordinal))
        {
            var penalties = FairPlay.GetAutomaticPenalties(conduct).ToArray();
            if (penalties.Length == 0 || await IsBeginner(transaction, conduct.Hero.UserId)) continue;
            var (deduction, _) =
                await DeductCredit(transaction, conduct.Hero, penalties.Sum(static penalty => penalty.Cut));
            var reasons = penalties.Select(static penalty => penalty.Reason);
            await SendMail(transaction, conduct.Hero.UserId, AutomaticPenaltyMail, result.Mode, reasons,
                deduction: deduction);
        }
    }

    static Conduct[] Assess(MatchResult result) =>
        FairPlay.Assess(result.GetScoresFor(""),
            result.Seats.ToDictionary(static seat => seat.Player, static seat => seat.Curses));

    /// <returns>
    /// False if the report doesn't count: beginners and testers can't report, and nobody can report themselves or a
    /// bot.
    /// </returns>
    async Task<bool> HandleReport(string accountId, Accuse report, Transaction transaction)
    {
        if (report.Words.Length > Accuse.MaxExplanationLength || report.Reasons.Length > FairPlay.Reasons.Length)
            throw new CloudException(CloudError.BadRequest, "the report is too long");
        if (await Settlements.Find(transaction, report.Match) is not { } result)
        {
            bool hadSeat = await MatchSeats.HasLeft(transaction, report.Match, accountId) != null;
            if (!hadSeat)
                throw new CloudException(CloudError.NotFound, "the player wasn't in this match");
            if (await lostMatches.IsLost(report.Match, await RowStore.Find<RunningMatch>(transaction, report.Match)))
                throw new CloudException(CloudError.Gone, "the match will never have a result");
            throw new CloudException(CloudError.TryLater, "the match has no result yet");
        }
        if (result.FindSeat(accountId) == null)
            throw new CloudException(CloudError.Forbidden, "this player had no seat in the match");
        if (report.Player == accountId || result.FindSeat(report.Player) == null) return false;
        if (edition.IsTestUser || await IsBeginner(transaction, accountId)) return false;
        string reportPrefix = $"{report.Match}:{report.Player}";
        await store.Lock<Account>(transaction, owner: report.Player);        // simultaneous reports wait for each other
        var earlierReports = await RowStore.GetByIdPrefix<ConductReport>(transaction, reportPrefix);
        var conductReport = new ConductReport(report.Reasons, report.Words);
        var reportRow = await store.Add(transaction, report.Player, conductReport, $"{reportPrefix}:{accountId}")
            ?? throw new CloudException(CloudError.AlreadyDone, "the player has reported this before");

        var conduct = Assess(result).First(conduct => conduct.Hero.UserId == report.Player);
        var provenPenalties = FairPlay.GetProvenPenalties(result.GetScoresFor(report.Player), conduct,
            isSingle: earlierReports.Length == 0);
        int deduction = provenPenalties.Select(static r => r.Cut).DefaultIfEmpty(0).Max();
        if (deduction <= 0)
        {
            await SendMail(transaction, accountId, NothingFoundMail, result.Mode, [], conduct.Hero.Nickname);
            return true;
        }
        string[] reasons = [.. provenPenalties.Select(static r => r.Reason)];
        if (await IsBeginner(transaction, report.Player))
        {
            await SendMail(transaction, accountId, BeginnerReportedMail, result.Mode, reasons, conduct.Hero.Nickname);
            return true;
        }
        int earlierCost = earlierReports.Sum(static row => row.Read<ConductReport>().cost ?? 0);
        var (deducted, total) =
            await DeductCredit(transaction, conduct.Hero, Math.Min(deduction, MaxReportPenalty - earlierCost));
        await store.Replace(transaction, reportRow, conductReport with { cost = deducted });
        if (deducted > 0)
            await SendMail(transaction, report.Player, ReportedPlayerMail, result.Mode, reasons,
                deduction: deducted, total: total);
        // Earlier reports may have cost the player the maximum, but this one was right, too.
        await SendMail(transaction, accountId, ReportConfirmedMail, result.Mode, reasons, conduct.Hero.Nickname,
            earlierCost + deducted, total);
        return true;
    }

    /// <summary>
    /// Returns whether the player has only started a few matches. Beginners can't report others and lose no credit.
    /// Matches that they leave count as well, so nobody stays a beginner forever.
    /// </summary>
    static async Task<bool> IsBeginner(Transaction transaction, string accountId) =>
        ((await RowStore.Read<MatchStatistics>(transaction, accountId))?.MatchesStarted ?? 0) < BeginnerMatches;

    /// <returns>The credit that was taken now, and in total.</returns>
    async Task<(int Deducted, int Total)> DeductCredit(Transaction transaction, HeroResult hero, int deduction)
    {
        int total = 0;
        await store.Update<Credit>(transaction, hero.UserId, credit =>
        {
            deduction = Math.Min(deduction, credit.ScoreAt(store.UtcNow));
            if (credit.userName == "") credit.userName = hero.Nickname;
            credit.AddPoints(-deduction, store.UtcNow);
            credit.deducted += deduction;
            total = credit.deducted;
        });
        return (deduction, total);
    }

    Task SendMail(Transaction transaction, string accountId, string key, MatchModeType mode,
        IEnumerable<string> reasons, string? target = null, int? deduction = null, int? total = null) =>
        store.Add(transaction, accountId, new PlayerMail
        {
            title = "举报反馈",
            content = "举报反馈",                         // for older clients, which don't know every key
            key = key,
            gameMode = FairPlay.GetModeName(mode),
            accusationType = string.Join('/', reasons),
            targetName = target,
            deductScore = deduction,
            deductTotalScore = total
        });
}
