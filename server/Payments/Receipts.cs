using Dapper;

namespace Velmora.Server;

/// <param name="key">of the goods, see <see cref="Products"/></param>
sealed record Receipt(string key) : IRow { public static string Class => "_Receipt"; }

/// <summary>
/// What was paid for and not yet handed out. Whoever takes the money leaves a receipt; each serves once.
/// </summary>
sealed class Receipts(Database database, RowStore store, Deeds deeds)
{
    public void Open(Desk desk)
    {
        desk.Answers<ListPaid, string[]>((who, _) => database.Read(async c =>
            (await c.QueryAsync<Stored>($"{Stored.Any<Receipt>()} and owner = @who order by created, id", new { who })).Select(KeyOf).ToArray()));
        desk.Changes<TakePaid, Done<string[]>>((who, take, work) => Hand(work, who, take));
    }

    /// <summary>A receipt is used up in the same moment that gives the goods.</summary>
    public async Task<Done<string[]>> Hand(Work work, string who, TakePaid take)
    {
        await store.Lock<Account>(work, of: who);
        var receipts = await RowStore.AllOf<Receipt>(work, who);
        if (receipts.Length == 0) return new([], []);
        var used = new List<Stored>();
        var done = await deeds.Do(work, who, nameof(TakePaid), [MonthlyCard.Class], books =>
        {
            used.AddRange(receipts.Where(receipt => PaidGoods.Hand(books, KeyOf(receipt), take.Hero, take.Skin)));
            return used.Select(KeyOf).ToArray();
        });
        foreach (var receipt in used) await RowStore.Remove<Receipt>(work, receipt.Id);
        return done;
    }

    static string KeyOf(Stored receipt) => receipt.Read<Receipt>().key;

    /// <summary>For the payment side: a payment that it reports twice counts once.</summary>
    public async Task<bool> Leave(Work work, string account, string key, string transaction) =>
        await store.Add(work, account, new Receipt(key), transaction) != null;
}
