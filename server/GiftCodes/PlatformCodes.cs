using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>A player's attempt to redeem a gift code of the store platform.</summary>
/// <param name="number">
/// The ID of the player's request. If the client repeats the request, the ID stays the same.
/// </param>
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
    Func<Transaction, string, GiftCodeReward[], Task> grantPrizes, WrongCodeLimiter limiter, ILogger log)
{
    const int MaxPolls = 5;

    static readonly TimeSpan pollInterval = TimeSpan.FromSeconds(1);

    readonly ConcurrentDictionary<string, Lazy<Task<GiftCodeResult>>> pendingRequests = [];

    /// <summary>
    /// Completes when all current requests have been settled. No response may be lost, because the platform returns the
    /// reward of a code only once. Later it only reports that the code has been used.
    /// </summary>
    public Task WaitForPending() => Task.WhenAll(pendingRequests.Values.Select(static request => request.Value));

    public void RegisterHandlers(RequestDispatcher dispatcher) =>
        dispatcher.Handle<RedeemGiftCode, GiftCodeResult>(async (accountId, number, request) =>
    {
        string redemptionId = $"{request.Code}:{accountId}";
        var pendingRequest = pendingRequests.GetOrAdd(redemptionId,
            _ => new(() => Redeem(accountId, number, request.Code, redemptionId)));
        try { return await pendingRequest.Value; }
        finally { pendingRequests.TryRemove(new(redemptionId, pendingRequest)); }
    });

    async Task<GiftCodeResult> Redeem(string accountId, Guid number, string code, string redemptionId)
    {
        var (row, isNew) =
            await database.RunTransaction(transaction => RecordAttempt(transaction, accountId, number, redemptionId));
        if (!isNew && row.Read<PlatformCode>().number == number && GetKnownResult(row) is { } knownResult)
            return knownResult;
        bool wasPending = !isNew && GetKnownResult(row) == null;
        var (result, isFirst) = await service.Redeem(code, accountId);
        if (result.Error == GiftCodes.UnknownCode) limiter.CountWrongCode(accountId);
        if (result.Error == 0)
        {
            await database.RunTransactionWithRetry(transaction =>
                GrantOnce(transaction, accountId, new(number, result.Prizes), redemptionId));
            return result;
        }
        if (result.Error == PlatformCodeService.UsedCode && (wasPending || !isFirst))
            return await AwaitOtherServer(redemptionId, accountId, wasPending ? MaxPolls : 0);
        if (isNew)
            await database.RunTransaction(transaction => RowStore.Remove<PlatformCode>(transaction, redemptionId));
        return result;
    }

    /// <summary>
    /// Records the attempt before the service gets the request, because the server may be killed before it has stored
    /// the response.
    /// </summary>
    async Task<(StoredRow Row, bool IsNew)> RecordAttempt(Transaction transaction, string accountId, Guid number,
        string redemptionId)
    {
        // Don't use up a code while the account or the whole database isn't available.
        if (await store.Lock<Account>(transaction, owner: accountId) == null)
            throw new CloudException(CloudError.NotFound, "this player hasn't entered the game yet");
        if (await store.Lock<PlatformCode>(transaction, redemptionId) is { } row) return (row, false);
        limiter.ThrowIfLimited(accountId);
        var newRow = await store.Add(transaction, accountId, new PlatformCode(number), redemptionId);
        return (newRow!, true);
    }

    /// <summary>
    /// Gives the player the prizes of a request, unless they have them already: the connection to the database may
    /// break after it has stored the prizes, and before it confirms that.
    /// </summary>
    /// <returns>False if the player had the prizes already.</returns>
    async Task<bool> GrantOnce(Transaction transaction, string accountId, PlatformCode redemption, string redemptionId)
    {
        await store.Lock<Account>(transaction, owner: accountId);
        var row = await store.Lock<PlatformCode>(transaction, redemptionId);
        bool hasPrizes = row?.Read<PlatformCode>() is { prizes: not null } lastRedemption
            && lastRedemption.number == redemption.number;
        if (hasPrizes) return false;
        await grantPrizes(transaction, accountId, redemption.prizes!);
        if (row != null) await store.Replace(transaction, row, redemption);
        else await store.Add(transaction, accountId, redemption, redemptionId);
        return true;
    }

    /// <summary>Returns null as long as the outcome is unknown.</summary>
    static GiftCodeResult? GetKnownResult(StoredRow row) =>
        row.Read<PlatformCode>().prizes is { } prizes ? new(0, prizes) : null;

    /// <summary>
    /// Handles a code that the service reports as used, though the player has no reward for it. Another server may be
    /// about to give the reward, or the response was lost.
    /// </summary>
    async Task<GiftCodeResult> AwaitOtherServer(string redemptionId, string accountId, int polls)
    {
        for (; polls > 0; polls--)
        {
            var row = await database.RunTransaction(transaction => store.Lock<PlatformCode>(transaction, redemptionId));
            if (row != null && GetKnownResult(row) is { } result) return result;
            await Task.Delay(pollInterval);
        }
        log.LogWarning("Player {Player} has used the gift code \"{Code}\", but the response was lost. "
            + "Give them the reward", accountId, redemptionId[..^(accountId.Length + 1)]);
        throw new CloudException(CloudError.NotAvailable, "the reward of this code is unknown");
    }
}
