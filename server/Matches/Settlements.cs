using System.Data.Common;
using Dapper;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Records the results of matches, once for each player, even if they have left. If that fails, the player gets the
/// result when they next enter the game.
/// </summary>
sealed class Settlements(Database database, RowStore store, LostMatches lostMatches, PlayerActions playerActions,
    ConnectedPlayers players, CreditScores credit, ILogger log)
{
    const int MaxPolls = 15;

    static readonly TimeSpan pollInterval = TimeSpan.FromMilliseconds(100), retryDelay = TimeSpan.FromSeconds(2);

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<GetMatchOutcome, ActionResult<MatchOutcome>>(GetOutcome);
        dispatcher.HandleChange<Raise, ActionResult<bool>>(async (accountId, request, transaction) =>
        {
            if (!RuntimeConfig.RaiseSteps.Contains(request.Amount))
                throw new CloudException(CloudError.BadRequest, "this isn't a valid raise");
            var result = await playerActions.Execute(transaction, accountId, nameof(Raise), [], context =>
            {
                ActionContext.Charge(ref context.Account.cash, request.Amount);
                return true;
            });
            await MatchSeats.AddStake(transaction, store, request.Match, accountId, request.Amount);
            // Check this last. The match may have ended while this request waited for the locks. The exception undoes
            // the payment.
            if (await Find(transaction, request.Match) != null)
                throw new CloudException(CloudError.AlreadyDone, "the pot has been divided");
            return result;
        });
    }

    async Task<ActionResult<MatchOutcome>> GetOutcome(string accountId, GetMatchOutcome request)
    {
        // Players see the end of a match a little earlier than the server has simulated it.
        for (int remainingPolls = MaxPolls; ; remainingPolls--)
        {
            if (!await IsResultPending(accountId, request.Match))
                return await database.RunTransaction(transaction => Settle(transaction, accountId, request.Match));
            if (remainingPolls == 0)
            {
                if (!await IsLost(request.Match))
                    throw new CloudException(CloudError.TryLater, "the match has no result yet");
                return await database.RunTransaction(transaction =>
                    SettleWithoutResult(transaction, accountId, request.Match));
            }
            await Task.Delay(pollInterval);
        }
    }

    /// <summary>Returns whether the player had a seat in the match, and it has no result yet.</summary>
    Task<bool> IsResultPending(string accountId, string match) => database.Read(c => c.ExecuteScalarAsync<bool>($"""
        select exists (select 1 from record where class = '{StoredSeat.Class}' and id = @seat)
        and not exists (select 1 from record
            where class = '{MatchResult.Class}' and id = @match or class = '{MatchOutcome.Class}' and id = @seat)
        """, new { match, seat = StoredSeat.GetRowId(match, accountId) }));

    async Task<bool> IsLost(string id)
    {
        string sql = $"{StoredRow.SelectFrom<RunningMatch>()} and id = @id";
        var row = await database.Read(c => c.QueryFirstOrDefaultAsync<StoredRow>(sql, new { id }));
        return await lostMatches.IsLost(id, row);
    }

    /// <summary>
    /// Settles a match without a result. The player gets back what they have paid, no reward, and an entry without a
    /// result in their history. The match may have begun with an older program, whose settings this one can't read.
    /// </summary>
    async Task<ActionResult<MatchOutcome>> SettleWithoutResult(Transaction transaction, string accountId, string match)
    {
        await store.Lock<Account>(transaction, owner: accountId);
        int paid = await MatchSeats.RemoveStake(transaction, store, match, accountId);
        var row = await RowStore.Find<RunningMatch>(transaction, match);
        if (row?.Read<RunningMatch>().Mode is { } mode && MatchMode.Of(mode).Rewards.HasFlag(MatchRewards.Match))
        {
            var entry = new MatchHistoryEntry { competitionInfoId = match, type = mode.ToString() };
            await store.Add(transaction, accountId, entry, StoredSeat.GetRowId(match, accountId));
        }
        return await playerActions.Execute(transaction, accountId, nameof(Raise), [], context =>
        {
            if (paid > 0) context.Grant(new(RewardKind.Tickets, paid));
            return new MatchOutcome();
        });
    }

    /// <summary>
    /// Records the result of a match. It comes from the server's own simulation, and never from a player.
    /// </summary>
    public async Task RecordResult(MatchResult result)
    {
        while (!await TryStep(transaction => SaveResult(transaction, result))) await Task.Delay(retryDelay);
        foreach (var seat in result.Seats) await TryStep(transaction => Settle(transaction, seat.Player, result.Match));

        // Returns whether the step is finished: stored, or refused for good.
        async Task<bool> TryStep<T>(Func<Transaction, Task<T>> step)
        {
            try
            {
                // Retried until it is stored, because players who have left the match don't request their result.
                await database.RunTransactionWithRetry(step);
                return true;
            }
            catch (Exception exception) when (exception is DbException or CloudException)
            {
                log.LogWarning(exception,
                    "The result of match {Match} can't be stored yet. The server tries again later", result.Match);
                return exception is CloudException { IsTransient: false };
            }
        }
    }

    /// <summary>
    /// Records that a match was called off. Suspends the players who weren't ready, and counts it for the others.
    /// Players who have never entered the game have no data and are skipped.
    /// </summary>
    /// <param name="seats">Sorted, so that concurrent changes lock them in the same order.</param>
    public async Task CallOff(Transaction transaction, IEnumerable<(string Player, bool WasReady)> seats)
    {
        foreach (var (accountId, wasReady) in seats)
            try
            {
                if (wasReady)
                    await playerActions.Execute(transaction, accountId, nameof(MatchStatistics),
                        [MatchStatistics.Class], static context => context.Get<MatchStatistics>().calledOff++);
                else
                    await playerActions.Execute(transaction, accountId, nameof(Suspension), [Suspension.Class],
                        Suspension.Suspend);
            }
            catch (CloudException exception) when (exception.Code == CloudError.NotFound) { }
    }

    /// <summary>Settles all matches whose result the player hasn't got yet.</summary>
    public async Task SettleMissed(Transaction transaction, string accountId)
    {
        foreach (string match in await transaction.QueryAll<string>($"""
            select result.id from record seat join record result on result.class = '{MatchResult.Class}'
                and result.id = seat.data->>'{nameof(StoredSeat.match)}'
            where {MatchSeats.IsUnsettledSql}
            """, new { player = accountId }))
        {
            var result = await Find(transaction, match);
            // Players who never connected have a seat, but aren't part of the result.
            if (result!.FindSeat(accountId) != null) await Settle(transaction, accountId, match);
        }
        foreach (string match in await MatchSeats.FindLostMatches(transaction, accountId))
            await SettleWithoutResult(transaction, accountId, match);
    }

    async Task<bool> SaveResult(Transaction transaction, MatchResult result)
    {
        if (MatchMode.Of(result.Mode).Rewards.HasFlag(MatchRewards.Pot))
        {
            var stakes = await MatchSeats.GetStakes(transaction, result.Match);
            result = WithPaidStakes(result, stakes);
        }
        if (await store.Add(transaction, "", result, result.Match) == null) return false;
        if (MatchMode.Of(result.Mode).Opponents == Opponents.Strangers)
            await credit.PenalizeMisconduct(transaction, result);
        var scores = result.GetScoresFor("");           // from nobody's point of view
        var details = new MatchHistoryDetails
        {
            totalScore = scores.KillScore, TeamA = scores.FormatTeam(0), TeamB = scores.FormatTeam(1),
            winTeam = result.Winner, gameDuration = scores.Seconds
        };
        return await store.Add(transaction, "", details, result.Match) != null;
    }

    /// <summary>
    /// Returns what a player has paid into a match's pot. If it can't be read, the raise doesn't count, and the player
    /// gets it back at the end.
    /// </summary>
    public async Task<int> GetStake(string accountId, string match)
    {
        try { return await database.Read(c => MatchSeats.GetStake(c, match, accountId)); }
        catch (DbException exception)
        {
            log.LogWarning(exception, "Payments can't be read, so a raise in match {Match} doesn't count", match);
            return 0;
        }
    }

    /// <summary>
    /// Limits each player's stake to the raises that they have paid and that reached the match in time.
    /// </summary>
    static MatchResult WithPaidStakes(MatchResult result, Dictionary<string, int> paid) => result with
    {
        Seats = [.. result.Seats.Select(seat =>
        {
            int raised = Array.Find(result.Heroes, hero => hero.UserId == seat.Player)?.Raise.FloorToInt ?? 0;
            return seat with { Raised = Math.Min(paid.GetValueOrDefault(seat.Player), raised) };
        })]
    };

    /// <returns>Null if the match has no result yet.</returns>
    public static async Task<MatchResult?> Find(Transaction transaction, string match) =>
        (await RowStore.Find<MatchResult>(transaction, match))?.Read<MatchResult>();

    async Task<ActionResult<MatchOutcome>> Settle(Transaction transaction, string accountId, string match)
    {
        await store.Lock<Account>(transaction, owner: accountId);
        string id = StoredSeat.GetRowId(match, accountId);
        if (await RowStore.Find<MatchOutcome>(transaction, id) is { } outcomeRow)
            return new(outcomeRow.Read<MatchOutcome>(), await GetCurrentRows(transaction, accountId));
        var result = await Find(transaction, match)
            ?? throw new CloudException(CloudError.NotFound, "the player wasn't in this match");
        if (result.FindSeat(accountId) is not { } seat)
            throw new CloudException(CloudError.Forbidden, "this player had no seat in the match");
        int lateStake = await MatchSeats.RemoveStake(transaction, store, match, accountId) - seat.Raised;
        bool hasPlayed = false;
        var actionResult =
            await playerActions.Execute(transaction, accountId, nameof(GetMatchOutcome), Settlement.Classes, context =>
        {
            // A raise that came too late isn't in the pot, so the player gets it back.
            if (lateStake > 0) context.Grant(new(RewardKind.Tickets, lateStake));
            var outcome = Settlement.Apply(context, result, accountId);
            hasPlayed = context.Get<MatchStatistics>().matchData.Played > 0;
            return outcome;
        });
        if (hasPlayed) transaction.AfterCommit(() => players.NewPlayers.Remove(accountId));
        await store.Add(transaction, accountId, actionResult.Result, id);
        await AddToHistory(transaction, accountId, result);
        return actionResult;
    }

    static async Task<RowData[]> GetCurrentRows(Transaction transaction, string accountId)
    {
        string sql = StoredRow.SelectSingleRows(Settlement.Classes.Append(Account.Class));
        var rows = await transaction.QueryAll<StoredRow>(sql, new { accountId });
        return [.. rows.Select(static row => row.AsRowData)];
    }

    /// <summary>Adds the match to the player's history, in place of an entry without a result.</summary>
    async Task AddToHistory(Transaction transaction, string accountId, MatchResult result)
    {
        var scores = result.GetScoresFor(accountId);
        if (scores.LocalHero == null || !MatchMode.Of(result.Mode).Rewards.HasFlag(MatchRewards.Match)) return;
        var info = scores.GetPlayerInfo(scores.LocalHero);
        await RowStore.Remove<MatchHistoryEntry>(transaction, StoredSeat.GetRowId(result.Match, accountId));
        await store.Add(transaction, accountId, new MatchHistoryEntry
        {
            userName = info.userName, competitionInfoId = result.Match, heroGuid = info.heroGuid,
            type = result.Mode.ToString(), teamId = scores.LocalHero.Team, isFinish = true,
            isWin = scores.IsWin, isMvp = result.FindSeat(accountId)!.SawEnd && scores.GetLocalScoreRanking() == 1,
            kda = info.kda, equipmentId = info.equipmentId, gameDuration = scores.Seconds, score = info.score
        });
    }
}
