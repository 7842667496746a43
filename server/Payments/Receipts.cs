using Dapper;

namespace Velmora.Server;

/// <summary>
/// A payment for something that the player hasn't got yet. The row's ID is the seller's ID of the payment.
/// </summary>
/// <param name="key">The product's key, see <see cref="Products"/>.</param>
sealed record Receipt(string key) : IRow { public static string Class => "_Receipt"; }

/// <summary>
/// The purchases that were paid for but not delivered yet. Each payment adds a receipt, which is deleted when the
/// purchase is delivered.
/// </summary>
sealed class Receipts(Database database, RowStore store, PlayerActions playerActions)
{
    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<ListUndeliveredPurchases, string[]>((accountId, _) => database.Read(async connection =>
        {
            var receipts = await connection.QueryAsync<StoredRow>(
                $"{StoredRow.SelectFrom<Receipt>()} and owner = @accountId order by created, id", new { accountId });
            return receipts.Select(GetProductKey).ToArray();
        }));
        dispatcher.HandleChange<CollectPurchases, ActionResult<string[]>>((accountId, request, work) =>
            Deliver(work, accountId, request));
    }

    /// <summary>Delivers purchases. Their receipts are deleted in the same transaction.</summary>
    public async Task<ActionResult<string[]>> Deliver(UnitOfWork work, string accountId,
        CollectPurchases request)
    {
        await store.Lock<Account>(work, owner: accountId);
        var receipts = await RowStore.GetAll<Receipt>(work, accountId);
        if (receipts.Length == 0) return new([], []);
        var delivered = new List<StoredRow>();
        string[] classes = [MonthlyCard.Class];
        var result = await playerActions.Execute(work, accountId, nameof(CollectPurchases), classes, context =>
        {
            foreach (var receipt in receipts)
            {
                string key = GetProductKey(receipt);
                bool isDelivered = PurchaseDelivery.Deliver(context, key, request.Hero, request.Skin);
                if (isDelivered) delivered.Add(receipt);
            }
            return delivered.Select(GetProductKey).ToArray();
        });
        foreach (var receipt in delivered) await RowStore.Remove<Receipt>(work, receipt.Id);
        return result;
    }

    static string GetProductKey(StoredRow receipt) => receipt.Read<Receipt>().key;

    /// <summary>Adds a receipt for a payment. A payment that is reported twice counts once.</summary>
    public async Task<bool> Add(UnitOfWork work, string account, string key, string paymentId) =>
        await store.Add(work, account, new Receipt(key), paymentId) != null;
}
