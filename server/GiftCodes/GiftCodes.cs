namespace Velmora.Server;

/// <param name="until">UTC; null: without end.</param>
/// <param name="most">How many players can use the code; null: any number.</param>
sealed record GiftCode(Prize[] prizes, DateTime? until, int? most) : IRow { public static string Class => "GiftCode"; }

/// <summary>A player's use of a gift code. The row's owner is the code.</summary>
sealed record GiftUse : IRow { public static string Class => "_GiftUse"; }

/// <summary>The service that redeems operators' gift codes, see <see cref="Operator"/>. The row's ID is the code.</summary>
sealed class GiftCodes(Database database, RowStore store, Deeds deeds, TimeProvider clock, GiftCodeService outside, ILogger log)
{
    public const string Coins = "金币", Vouchers = "点券";
    const int Unknown = 100006, Expired = 100008, Used = CodeService.Used, NoneLeft = 100025;

    /// <summary>Our own error code: the player must play a match first.</summary>
    const int PlayFirst = 1;

    OutsideCodes? others;

    public void Open(Desk desk)
    {
        if (outside.Address == "") desk.Changes<ExchangeCode, CodeAnswer>((who, exchange, work) => Exchange(work, who, exchange));
        else (others = new(database, store, new(outside, clock), Give, log)).Open(desk);
    }

    /// <summary>Completes when the server ends and all codes of the outside service have been settled.</summary>
    public async Task Run(CancellationToken end)
    {
        await Task.Delay(Timeout.Infinite, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (others != null) await others.Booked().ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
    }

    Task<Done<Gift>> Give(Work work, string who, Prize[] prizes) =>
        deeds.Do(work, who, nameof(ExchangeCode), [], books =>
        {
            int Sum(string name) => prizes.Where(prize => prize.name == name).Sum(static prize => prize.number);
            books.Give(new(GiftKind.Vouchers, Sum(Vouchers)));
            return books.Give(new(GiftKind.Coins, Sum(Coins)));
        });

    async Task<CodeAnswer> Exchange(Work work, string who, ExchangeCode exchange)
    {
        // The lock makes players wait for each other if they enter the same code at the same moment.
        string code = exchange.Code ?? "";
        // Operators give out codes in capitals, and players may type them in any way.
        if ((await store.Lock<GiftCode>(work, code) ?? await store.Lock<GiftCode>(work, code.ToUpperInvariant())) is not { } row) return new(Unknown, []);
        var gift = row.Read<GiftCode>();
        if (clock.GetUtcNow().UtcDateTime > gift.until) return new(Expired, []);
        string use = $"{row.Id}:{who}";
        if (await RowStore.Has<GiftUse>(work, use)) return new(Used, []);
        int taken = gift.most == null ? 0 : await RowStore.Count<GiftUse>(work, row.Id);
        if (taken >= gift.most) return new(NoneLeft, []);
        // The second half is for accounts that have played, or somebody with many new accounts would take it all. A code for a single player is
        // exempt.
        if (taken > 0 && taken >= gift.most / 2 && (await RowStore.Read<Battles>(work, who))?.matchData.Played is not > 0) return new(PlayFirst, []);
        await store.Add(work, row.Id, new GiftUse(), use);
        await Give(work, who, gift.prizes);
        return new(0, gift.prizes);
    }
}
