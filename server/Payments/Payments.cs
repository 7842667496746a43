namespace Velmora.Server;

/// <summary>
/// Creates orders, and handles reports from publishers, stores and the payment gateway that an order was paid. An order
/// names the player and the product. It counts as paid once, however often the payment is reported.
/// </summary>
/// <param name="isTrial">Whether players can get everything without money, to try out the shop.</param>
sealed class Payments(RowStore store, Receipts receipts, IdGenerator ids, bool isTrial)
{
    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.HandleChange<PlaceOrder, string>(CreateOrder);
        dispatcher.HandleChange<PayOrderInTestShop, bool>((accountId, request, transaction) => isTrial
            ? ConfirmPayment(transaction, request.Order, request.Product, request.Transaction, accountId)
            : throw Unavailable);
        dispatcher.HandleChange<BuyInTestShop, string>(async (accountId, request, transaction) =>
        {
            if (!isTrial) throw Unavailable;
            var product = Products.FindByKey(request.Key) ?? throw UnknownProduct;
            string paymentId = "trial-" + ids.Next();
            if (request.Order != "")
            {
                var order = await Find(transaction, request.Order, accountId);
                await MarkPaid(transaction, order, product, paymentId);
            }
            await receipts.Add(transaction, accountId, product.Key, paymentId);
            return paymentId;
        });
    }

    static CloudException Unavailable => new(CloudError.NotAvailable, "purchases aren't available on this server");
    static CloudException UnknownProduct => new(CloudError.BadRequest, "unknown product");

    /// <returns>The order's ID.</returns>
    async Task<string> CreateOrder(string accountId, PlaceOrder request, Transaction transaction)
    {
        var product = Products.Find(request.Product) ?? throw UnknownProduct;
        var account = await store.Lock<Account>(transaction, owner: accountId)
            ?? throw new CloudException(CloudError.NotFound, "this player hasn't entered the game yet");
        string order = ids.Next();
        await store.Add(transaction, accountId, new Purchase
        {
            userName = account.As<Account>().userName,
            channel = Limits.CheckText(request.Channel, Limits.MaxNicknameLength, "a channel"),
            product = product.id,
            productPrice = product.priceString.Replace("US$", ""),
            productName = Limits.CheckText(request.Title, Limits.MaxRoomTitleLength, "a title")
        }, order);
        return order;
    }

    /// <summary>Gives the player what they have paid for.</summary>
    /// <param name="product">The product's ID with the seller.</param>
    /// <param name="paymentId">The seller's ID of the payment.</param>
    /// <param name="accountId">If given, the order must belong to this account.</param>
    /// <returns>False if the payment was reported before.</returns>
    public async Task<bool> ConfirmPayment(Transaction transaction, string order, string product, string paymentId,
        string? accountId = null)
    {
        var productInfo = Products.Find(product) ?? throw UnknownProduct;
        var row = await Find(transaction, order, accountId);
        if (!await MarkPaid(transaction, row, productInfo, paymentId)) return false;
        await receipts.Add(transaction, row.Owner, productInfo.Key != "" ? productInfo.Key : productInfo.id, paymentId);
        // A starter pack waits until the player has chosen its contents.
        await receipts.Deliver(transaction, row.Owner, new());
        return true;
    }

    async Task<StoredRow> Find(Transaction transaction, string order, string? accountId)
    {
        var row = await store.Lock<Purchase>(transaction, order);
        if (row == null || (accountId ?? row.Owner) != row.Owner)
            throw new CloudException(CloudError.NotFound, "there is no such order");
        return row;
    }

    /// <returns>False if the order was paid before.</returns>
    async Task<bool> MarkPaid(Transaction transaction, StoredRow order, ProductInfo product, string paymentId)
    {
        var purchase = order.As<Purchase>();
        if (purchase.state == Purchase.Paid) return false;
        if (purchase.product != "" && purchase.product != product.id)
            throw new CloudException(CloudError.BadRequest, "this order is for another product");
        await store.SaveFields(transaction, Purchase.Class, order.Owner, order, new Fields
        {
            [nameof(purchase.state)] = Purchase.Paid,
            [nameof(purchase.rechargeAmount)] = $"{product.price} USD",
            [nameof(purchase.thirdPartyOrderNumber)] = paymentId
        });
        return true;
    }
}
