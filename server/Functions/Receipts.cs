using Dapper;

namespace Velmora.Server;

/// <summary>
/// What was paid for and not yet handed out. Whoever takes the money leaves a receipt; each serves once.
/// </summary>
sealed class Receipts(Database database, RowStore store, Deeds deeds)
{
    const string Receipt = "_Receipt";

    public void Open(Desk desk)
    {
        desk.Answers<ListPaid, string[]>((who, _) => database.Read(async c =>
            (await c.QueryAsync<string>("select data->>'key' from record where class = '_Receipt' and owner = @who order by created, id",
                new { who })).ToArray()));
        desk.Changes<TakePaid, Done<string[]>>((who, take, work) => Hand(work, who, take));
    }

    /// <summary>A receipt is used up in the same moment that gives the goods.</summary>
    public async Task<Done<string[]>> Hand(Work work, string who, TakePaid take)
    {
        await store.Lock(work, Account.Class, null, who);
        var receipts = (await work.All<Stored>($"{Stored.Where} class = '_Receipt' and owner = @who order by created, id", new { who })).ToArray();
        if (receipts.Length == 0) return new([], []);
        var used = new List<Stored>();
        var done = await deeds.Do(work, who, nameof(TakePaid), [MonthlyCard.Class], books =>
        {
            used.AddRange(receipts.Where(receipt => PaidGoods.Hand(books, KeyOf(receipt), take.Hero, take.Skin)));
            return used.Select(KeyOf).ToArray();
        });
        foreach (var receipt in used) await work.Execute("delete from record where class = '_Receipt' and id = @Id", new { receipt.Id });
        return done;
    }

    static string KeyOf(Stored receipt) => receipt.Fields["key"].GetString()!;

    /// <summary>For the payment side: a payment that it reports twice counts once.</summary>
    public async Task<bool> Leave(Work work, string account, string key, string transaction) =>
        await store.Insert(work, Receipt, transaction, account, new Fields { ["key"] = key }, isOnly: false) != null;
}
