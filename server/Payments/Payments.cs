namespace Velmora.Server;

/// <summary>
/// Orders, and the reports of publishers, stores and the payment gateway that one was paid. An order names the player and the product. It is
/// paid once, however often that is reported.
/// </summary>
sealed class Payments(RowStore store, Receipts receipts, Ids ids, bool isTrial)
{
    public void Open(Desk desk)
    {
        desk.Changes<PlaceOrder, string>(Order);
        desk.Changes<PayOrderOnTrial, bool>((who, pay, work) => isTrial ? Take(work, pay.Order, pay.Product, pay.Transaction, who) : throw Closed);
        desk.Changes<BuyOnTrial, string>(async (who, buy, work) =>
        {
            if (!isTrial) throw Closed;
            var sold = Products.OfKey(buy.Key) ?? throw Unsold;
            string transaction = "trial-" + ids.Next();
            if (buy.Order != "") await Mark(work, await Find(work, buy.Order, who), sold, transaction);
            await receipts.Leave(work, who, sold.Key, transaction);
            return transaction;
        });
    }

    static CloudException Closed => new(Refused.NotAvailable, "purchases aren't available on this server");
    static CloudException Unsold => new(Refused.BadRequest, "unknown product");

    /// <returns>The order's ID.</returns>
    async Task<string> Order(string who, PlaceOrder asked, Work work)
    {
        var sold = Products.Find(asked.Product) ?? throw Unsold;
        var account = await store.Lock<Account>(work, of: who) ?? throw new CloudException(Refused.NotFound, "this player hasn't entered the game yet");
        string order = ids.Next();
        await store.Add(work, who, new Purchase
        {
            userName = account.As<Account>().userName, channel = Limits.Check(asked.Channel, Limits.Nickname, "a channel"), product = sold.id,
            productPrice = sold.priceString.Replace("US$", ""), productName = Limits.Check(asked.Title, Limits.RoomName, "a title")
        }, order);
        return order;
    }

    /// <summary>Gives the player what they have paid for.</summary>
    /// <param name="product">The product's ID with the seller.</param>
    /// <param name="transaction">The seller's ID of the payment.</param>
    /// <param name="by">If given, the order must belong to this account.</param>
    /// <returns>False if the payment was known already.</returns>
    public async Task<bool> Take(Work work, string order, string product, string transaction, string? by = null)
    {
        var sold = Products.Find(product) ?? throw Unsold;
        var row = await Find(work, order, by);
        if (!await Mark(work, row, sold, transaction)) return false;
        await receipts.Leave(work, row.Owner, sold.Key != "" ? sold.Key : sold.id, transaction);
        await receipts.Hand(work, row.Owner, new());              // a starter pack waits until the player has chosen its contents
        return true;
    }

    async Task<Stored> Find(Work work, string order, string? by) =>
        await store.Lock<Purchase>(work, order) is { } row && (by ?? row.Owner) == row.Owner ? row
            : throw new CloudException(Refused.NotFound, "there is no such order");

    /// <returns>False if the order was paid before.</returns>
    async Task<bool> Mark(Work work, Stored order, ProductInfo sold, string transaction)
    {
        var before = order.As<Purchase>();
        if (before.state == Purchase.Paid) return false;
        if (before.product != "" && before.product != sold.id) throw new CloudException(Refused.BadRequest, "this order is for something else");
        await store.Keep(work, Purchase.Class, order.Owner, order, new Fields
        {
            [nameof(before.state)] = Purchase.Paid, [nameof(before.rechargeAmount)] = $"{sold.price} USD", [nameof(before.thirdPartyOrderNumber)] = transaction
        });
        return true;
    }
}
