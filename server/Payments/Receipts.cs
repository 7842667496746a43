using Dapper;

namespace Velmora.Server;

/// <param name="key">The product's key, see <see cref="Products"/>.</param>
sealed record Receipt(string key) : IRow { public static string Class => "_Receipt"; }

/// <summary>The purchases that were paid for but not delivered yet. Each payment leaves a receipt, which is valid once.</summary>
sealed class Receipts(Database database, RowStore store, Deeds deeds)
{
    public void Open(Desk desk)
    {
        desk.Answers<ListPaid, string[]>((who, _) => database.Read(async c =>
            (await c.QueryAsync<Stored>($"{Stored.Any<Receipt>()} and owner = @who order by created, id", new { who })).Select(KeyOf).ToArray()));
        desk.Changes<TakePaid, Done<string[]>>((who, take, work) => Hand(work, who, take));
    }

    /// <summary>Delivers purchases. Their receipts are deleted in the same transaction.</summary>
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

    /// <summary>Adds a receipt for a payment. A payment that is reported twice counts once.</summary>
    public async Task<bool> Leave(Work work, string account, string key, string transaction) =>
        await store.Add(work, account, new Receipt(key), transaction) != null;
}
