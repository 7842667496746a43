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
        dispatcher.HandleChange<CollectPurchases, ActionResult<string[]>>((accountId, request, transaction) =>
            Deliver(transaction, accountId, request));
    }

    /// <summary>Delivers purchases. Their receipts are deleted in the same transaction.</summary>
    public async Task<ActionResult<string[]>> Deliver(Transaction transaction, string accountId,
        CollectPurchases request)
    {
        await store.Lock<Account>(transaction, owner: accountId);
        var receipts = await RowStore.GetAll<Receipt>(transaction, accountId);
        if (receipts.Length == 0) return new([], []);
        var deliveredReceipts = new List<StoredRow>();
        string[] classes = [MonthlyCard.Class];
        var result = await playerActions.Execute(transaction, accountId, nameof(CollectPurchases), classes, context =>
        {
            foreach (var receipt in receipts)
            {
                string key = GetProductKey(receipt);
                bool isDelivered = PurchaseDelivery.Deliver(context, key, request.Hero, request.Skin);
                if (isDelivered) deliveredReceipts.Add(receipt);
            }
            return deliveredReceipts.Select(GetProductKey).ToArray();
        });
        foreach (var receipt in deliveredReceipts) await RowStore.Remove<Receipt>(transaction, receipt.Id);
        return result;
    }

    static string GetProductKey(StoredRow receipt) => receipt.Read<Receipt>().key;

    /// <summary>Adds a receipt for a payment. A payment that is reported twice counts once.</summary>
    public async Task<bool> Add(Transaction transaction, string account, string key, string paymentId) =>
        await store.Add(transaction, account, new Receipt(key), paymentId) != null;
}
