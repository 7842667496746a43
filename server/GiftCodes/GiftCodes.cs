namespace Velmora.Server;

/// <param name="until">in UTC; null: for ever</param>
/// <param name="most">how many players may use it; null: all</param>
sealed record GiftCode(Prize[] prizes, DateTime? until, int? most) : IRow { public static string Class => "GiftCode"; }

/// <summary>A player has used a code, to which this row belongs.</summary>
sealed record GiftUse : IRow { public static string Class => "_GiftUse"; }

/// <summary>Exchanges the codes that an operator gives out, see <see cref="Operator"/>. The code is its row's id.</summary>
sealed class GiftCodes(Database database, RowStore store, Deeds deeds, TimeProvider clock, GiftCodeService outside, ILogger log)
{
    public const string Coins = "金币", Vouchers = "点券";
    const int Unknown = 100006, Expired = 100008, Used = CodeService.Used, NoneLeft = 100025;

    /// <summary>The service has no such number.</summary>
    const int PlayFirst = 1;

    OutsideCodes? others;

    public void Open(Desk desk)
    {
        if (outside.Address == "") desk.Changes<ExchangeCode, CodeAnswer>((who, exchange, work) => Exchange(work, who, exchange));
        else (others = new(database, store, new(outside, clock), Give, log)).Open(desk);
    }

    /// <summary>Until the server ends, and what it has asked elsewhere is booked.</summary>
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
        // Holding the code's row puts those who type it at the same moment in line.
        string code = exchange.Code ?? "";
        // They are given out in capitals, and typed as one likes.
        if ((await store.Lock<GiftCode>(work, code) ?? await store.Lock<GiftCode>(work, code.ToUpperInvariant())) is not { } row) return new(Unknown, []);
        var gift = row.Read<GiftCode>();
        if (clock.GetUtcNow().UtcDateTime > gift.until) return new(Expired, []);
        string use = $"{row.Id}:{who}";
        if (await RowStore.Has<GiftUse>(work, use)) return new(Used, []);
        int taken = gift.most == null ? 0 : await RowStore.Count<GiftUse>(work, row.Id);
        if (taken >= gift.most) return new(NoneLeft, []);
        // The last half is for players: else whoever makes accounts takes it all. A code for one is his, however new he is.
        if (taken > 0 && taken >= gift.most / 2 && (await RowStore.Read<Battles>(work, who))?.matchData.Played is not > 0) return new(PlayFirst, []);
        await store.Add(work, row.Id, new GiftUse(), use);
        await Give(work, who, gift.prizes);
        return new(0, gift.prizes);
    }
}
