using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>A player's attempt to redeem a code of the outside service.</summary>
/// <param name="number">The number of the player's request.</param>
/// <param name="prizes">Null as long as the outcome is unknown.</param>
sealed record PlatformCode(Guid number, GiftCodeReward[]? prizes = null) : IRow
{
    public static string Class => "_Exchanged";
}

/// <summary>
/// The service that redeems codes of the store platform. A request to the platform uses up the code, and may take long.
/// If players repeat the request because they haven't received the response, they get the same response, and the reward
/// only once.
/// </summary>
sealed class PlatformCodes(Database database, RowStore store, PlatformCodeService service,
    Func<UnitOfWork, string, GiftCodeReward[], Task> give, WrongCodeLimiter limiter, ILogger log)
{
    const int MaxPolls = 5;

    static readonly TimeSpan second = TimeSpan.FromSeconds(1);

    readonly ConcurrentDictionary<string, Lazy<Task<GiftCodeResult>>> pendingRequests = [];

    /// <summary>
    /// Completes when all current requests have been settled. The service returns the reward of a code only once. Later
    /// it only reports that the code has been used.
    /// </summary>
    public Task WaitForPending() => Task.WhenAll(pendingRequests.Values.Select(static answer => answer.Value));

    public void RegisterHandlers(RequestDispatcher dispatcher) =>
        dispatcher.Handle<RedeemGiftCode, GiftCodeResult>(async (accountId, number, exchange) =>
    {
        string use = $"{exchange.Code}:{accountId}";
        var answer = pendingRequests.GetOrAdd(use, _ => new(() => Redeem(accountId, number, exchange.Code, use)));
        try { return await answer.Value; }
        finally { pendingRequests.TryRemove(new(use, answer)); }
    });

    async Task<GiftCodeResult> Redeem(string accountId, Guid number, string code, string use)
    {
        var (row, isNew) = await database.RunTransaction(work => RecordAttempt(work, accountId, number, use));
        if (!isNew && row.Read<PlatformCode>().number == number && GetKnownResult(row) is { } knownResult)
            return knownResult;
        bool wasOpen = !isNew && GetKnownResult(row) == null;
        var (answer, isFirst) = await service.Redeem(code, accountId);
        if (answer.Error == GiftCodes.Unknown) limiter.Add(accountId);
        if (answer.Error == 0)
        {
            await database.RunTransactionWithRetry(async work =>
            {
                await give(work, accountId, answer.Prizes);
                return await store.Replace(work, row, new PlatformCode(number, answer.Prizes));
            });
            return answer;
        }
        if (answer.Error == PlatformCodeService.Used && (wasOpen || !isFirst))
            return await AwaitOtherServer(use, accountId, wasOpen ? MaxPolls : 0);
        if (isNew) await database.RunTransaction(work => RowStore.Remove<PlatformCode>(work, use));
        return answer;
    }

    /// <summary>
    /// Records the attempt before the service gets the request, because the server may be killed before it has stored
    /// the response.
    /// </summary>
    async Task<(StoredRow Row, bool IsNew)> RecordAttempt(UnitOfWork work, string accountId, Guid number, string use)
    {
        // Don't use up a code while the account or the whole database isn't available.
        if (await store.Lock<Account>(work, of: accountId) == null)
            throw new CloudException(CloudError.NotFound, "this player hasn't entered the game yet");
        if (await store.Lock<PlatformCode>(work, use) is { } row) return (row, false);
        limiter.Check(accountId);
        var newRow = await store.Add(work, accountId, new PlatformCode(number), use);
        return (newRow!, true);
    }

    /// <summary>Returns null as long as the outcome is unknown.</summary>
    static GiftCodeResult? GetKnownResult(StoredRow row) =>
        row.Read<PlatformCode>().prizes is { } prizes ? new(0, prizes) : null;

    /// <summary>
    /// Handles a code that the service reports as used, though the player has no reward for it. Another server may be
    /// about to give the reward, or the response was lost.
    /// </summary>
    async Task<GiftCodeResult> AwaitOtherServer(string use, string accountId, int polls)
    {
        for (; polls > 0; polls--)
        {
            var row = await database.RunTransaction(work => store.Lock<PlatformCode>(work, use));
            if (row != null && GetKnownResult(row) is { } result) return result;
            await Task.Delay(second);
        }
        log.LogWarning("Player {Player} has used the gift code \"{Code}\", but the response was lost. "
            + "Give them the reward", accountId, use[..^(accountId.Length + 1)]);
        throw new CloudException(CloudError.NotAvailable, "the reward of this code is unknown");
    }
}
