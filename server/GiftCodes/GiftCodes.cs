namespace Velmora.Server;

/// <summary>A gift code that an operator has created. The row's ID is the code itself.</summary>
/// <param name="until">When the code expires, in UTC; null means never.</param>
/// <param name="most">How many players can use the code; null means any number.</param>
/// <param name="used">
/// How many players have used the code. Null if they must be counted, because the operator has just changed the code.
/// </param>
sealed record GiftCode(GiftCodeReward[] prizes, DateTime? until, int? most, int? used = null) : IRow
{
    public static string Class => "GiftCode";
}

/// <summary>A player's use of a gift code. The row's owner is the code.</summary>
sealed record GiftCodeUse : IRow { public static string Class => "_GiftUse"; }

/// <summary>
/// Redeems gift codes: those that operators create with <see cref="OperatorCommands"/>, or those of an external service
/// if the edition names one.
/// </summary>
sealed class GiftCodes(Database database, RowStore store, PlayerActions playerActions, WrongCodeLimiter limiter,
    TimeProvider clock, GiftCodeService externalService, ILogger log)
{
    /// <summary>The names of the prizes in <see cref="GiftCodeReward"/>.</summary>
    public const string Coins = "金币", Vouchers = "点券";

    /// <summary>Error codes for the client. The external service uses the same ones.</summary>
    public const int UnknownCode = 100006;
    const int ExpiredCode = 100008, UsedCode = PlatformCodeService.UsedCode, NoneLeft = 100025;

    /// <summary>Our own error code: the player must play a match first.</summary>
    const int PlayFirst = 1;

    PlatformCodes? platformCodes;

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        if (externalService.Address == "")
        {
            dispatcher.HandleChange<RedeemGiftCode, GiftCodeResult>((accountId, request, transaction) =>
                Redeem(transaction, accountId, request));
            return;
        }
        platformCodes = new(database, store, new(externalService, clock), GrantPrizes, limiter, log);
        platformCodes.RegisterHandlers(dispatcher);
    }

    /// <summary>Completes when the server ends and all requests to the external service have been settled.</summary>
    public async Task Run(CancellationToken shutdownToken)
    {
        await Task.Delay(Timeout.Infinite, shutdownToken).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (platformCodes != null) await platformCodes.WaitForPending()
            .ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
    }

    Task<ActionResult<Reward>> GrantPrizes(Transaction transaction, string accountId, GiftCodeReward[] prizes) =>
        playerActions.Execute(transaction, accountId, nameof(RedeemGiftCode), [], context =>
        {
            int Sum(string name) => prizes.Where(prize => prize.name == name).Sum(static prize => prize.number);
            context.Grant(new(RewardKind.Vouchers, Sum(Vouchers)));
            return context.Grant(new(RewardKind.Coins, Sum(Coins)));
        });

    async Task<GiftCodeResult> Redeem(Transaction transaction, string accountId, RedeemGiftCode request)
    {
        limiter.ThrowIfLimited(accountId);
        string code = request.Code;
        // Operators give out codes in capitals, and players may type them in any way.
        var row = await RowStore.Find<GiftCode>(transaction, code)
            ?? await RowStore.Find<GiftCode>(transaction, code.ToUpperInvariant());
        if (row == null)
        {
            limiter.CountWrongCode(accountId);
            return new(UnknownCode, []);
        }
        var gift = row.Read<GiftCode>();
        if (clock.GetUtcNow().UtcDateTime > gift.until) return new(ExpiredCode, []);
        string useId = $"{row.Id}:{accountId}";
        if (await RowStore.Has<GiftCodeUse>(transaction, useId)) return new(UsedCode, []);
        int useCount = gift.most == null ? 0 : await CountUses(transaction, row);
        if (useCount >= gift.most) return new(NoneLeft, []);
        if (await MustPlayFirst(transaction, accountId, gift, useCount)) return new(PlayFirst, []);
        // The player may be redeeming the code on another device at the same moment.
        if (await store.Add(transaction, row.Id, new GiftCodeUse(), useId) == null) return new(UsedCode, []);
        await GrantPrizes(transaction, accountId, gift.prizes);
        if (gift.most != null) await AddUse(transaction, row.Id, accountId);
        return new(0, gift.prizes);
    }

    /// <summary>
    /// The second half of the uses is reserved for accounts that have played a match. Otherwise somebody with many new
    /// accounts could take them all. Anybody can redeem a code for a single player.
    /// </summary>
    static async Task<bool> MustPlayFirst(Transaction transaction, string accountId, GiftCode gift, int useCount) =>
        useCount > 0 && useCount >= gift.most / 2 && !await Accounts.HasPlayed(transaction, accountId);

    static async Task<int> CountUses(Transaction transaction, StoredRow row) =>
        row.Read<GiftCode>().used ?? await RowStore.Count<GiftCodeUse>(transaction, row.Id);

    /// <summary>
    /// Adds one to the number of uses. This is the last step, because it locks the code's row, and all players who are
    /// redeeming the same code have to wait.
    /// </summary>
    async Task AddUse(Transaction transaction, string code, string accountId)
    {
        var row = await store.Lock<GiftCode>(transaction, code);
        var gift = row!.Read<GiftCode>();
        // The player's own use has been stored, so it is included if the uses are counted.
        int used = gift.used + 1 ?? await RowStore.Count<GiftCodeUse>(transaction, code);
        // Others may have redeemed the code since the first check. The client repeats the request, and gets the reason.
        if (used > gift.most || await MustPlayFirst(transaction, accountId, gift, used - 1))
            throw new CloudException(CloudError.TryLater, "another player has taken the last use");
        await store.Replace(transaction, row, gift with { used = used });
    }
}
