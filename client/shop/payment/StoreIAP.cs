namespace Velmora.Client.Shop;

/// <summary>
/// Payments in the store from which the player has the client. The store reports payments to the client and to the
/// server, and the server delivers the products. So nothing is lost if the client receives no report, and nothing is
/// delivered twice if it receives two.
/// </summary>
public abstract class StoreIAP : PaymentChannel
{
    /// <summary>
    /// Maximum number of times to ask the server about a payment that the store has reported to the client. The server
    /// may receive the report a little later.
    /// </summary>
    const int MaxChecks = 4;

    /// <summary>Milliseconds between two requests that ask the server about a payment.</summary>
    const int CheckInterval = 1000;

    /// <summary>
    /// The product that the player is buying, and whether it has been paid. Null as soon as the store has responded.
    /// The name was given: it isn't a callback.
    /// </summary>
    (string Product, TaskCompletionSource<bool> IsPaid)? onBuyProductCallback;

    static TapCloud Server => TapCloud.Instance;

    /// <summary>The store; null if this device has none.</summary>
    protected IStore? Store { get; private set; }

    public override IReadOnlyList<ProductInfo> Products => Rules.Products.Store;

    /// <summary>Connects to this store and disconnects from the previous one.</summary>
    public void Connect(IStore? store)
    {
        if (Store != null)
        {
            Store.Purchased -= Deliver;
            Store.PurchaseFailed -= OnPurchaseFailed;
        }
        Store = store;
        onBuyProductCallback = null;
        if (store == null) return;
        store.Purchased += Deliver;
        store.PurchaseFailed += OnPurchaseFailed;
        foreach (var purchase in SelectLatePurchases(store.Undelivered)) Deliver(purchase);
    }

    /// <summary>Selects the purchases from earlier runs of the client that are delivered now.</summary>
    protected virtual IEnumerable<StorePurchase> SelectLatePurchases(IReadOnlyList<StorePurchase> undelivered) =>
        undelivered.ToArray();

    protected override async Task<string?> BuyProduct(ProductInfo product, string title)
    {
        if (Store is not { } store) return NotAvailable;
        string order = await CreateOrder(product, title);
        if (store != Store) return Failed;  // another player has signed in, who would be asked for the money
        int deliveredBefore = Server.CountDelivered(product.Key);
        var storeResponse = new TaskCompletionSource<bool>();
        onBuyProductCallback = (product.id, storeResponse);
        store.Buy(product.id, order);
        foreach (int pause in CheckDelays)
        {
            await Task.WhenAny(storeResponse.Task, Wait(pause));
            bool? isPaid = storeResponse.Task.IsCompleted ? storeResponse.Task.Result : null;
            // The server may hear of a payment a little later than the client, so ask several times.
            int checks = isPaid == true ? MaxChecks : 1;
            for (int check = 1; check <= checks; check++)
            {
                await Server.CollectPaidProducts();
                if (Server.CountDelivered(product.Key) > deliveredBefore) return null;
                if (check < checks) await Wait(CheckInterval);
            }
            if (isPaid != null) return isPaid == true ? UnknownResult : Failed;
        }
        onBuyProductCallback = null;
        return UnknownResult;
    }

    /// <summary>Creates an order on the server, if this store uses orders.</summary>
    protected virtual Task<string> CreateOrder(ProductInfo product, string title) => Task.FromResult("");

    void Deliver(StorePurchase purchase) => _ = Cloud.RunAndLogErrors(() => ProcessPurchase(purchase));

    /// <summary>
    /// Completes a purchase in the store as soon as the player has received the product. Until then, the store reports
    /// the purchase again at each start of the client.
    /// </summary>
    async Task ProcessPurchase(StorePurchase purchase)
    {
        if (Products.FirstOrDefault(product => product.id == purchase.product) is not { } product
            || !await LoginManager.PlayerLoaded) return;
        bool isAwaited = onBuyProductCallback is { } request && request.Product == purchase.product;
        if (isAwaited)
        {
            onBuyProductCallback!.Value.IsPaid.TrySetResult(true);
            onBuyProductCallback = null;
        }
        int deliveredBefore = Server.CountDelivered(product.Key);
        if (await Server.CollectPaidProducts() is not { } undelivered || undelivered.Contains(product.Key)) return;
        Store?.Complete(purchase);
        if (!isAwaited && Server.CountDelivered(product.Key) > deliveredBefore) AnnounceLatePayment();
    }

    void OnPurchaseFailed(string product)
    {
        if (onBuyProductCallback is not { } request || request.Product != product) return;
        onBuyProductCallback = null;
        request.IsPaid.TrySetResult(false);
    }
}
