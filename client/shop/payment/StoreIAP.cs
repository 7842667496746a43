namespace Velmora.Client.Shop;

/// <summary>
/// Payments in the store that has sold the client. The store reports payments to the client, but the goods come from
/// the server, which also knows about them. So nothing is lost if the store reports nothing, and nothing is doubled if
/// it reports everything twice.
/// </summary>
public abstract class StoreIAP : PaymentChannel
{
    /// <summary>
    /// Number of checks whether the server knows about a payment, and the milliseconds between them. The store may tell
    /// the client first.
    /// </summary>
    const int MaxChecks = 4, CheckInterval = 1000;

    /// <summary>
    /// The product that the player is buying, and whether it has been paid. Null as soon as the store has responded.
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
        (Store, onBuyProductCallback) = (store, null);
        if (store == null) return;
        store.Purchased += Deliver;
        store.PurchaseFailed += OnPurchaseFailed;
        foreach (var purchase in SelectLatePurchases(store.Undelivered)) Deliver(purchase);
    }

    /// <summary>Chooses which purchases of earlier runs to deliver now.</summary>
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
            for (int check = isPaid == true ? 0 : MaxChecks - 1; check < MaxChecks; check++)
            {
                await Server.CollectPaid();
                if (Server.CountDelivered(product.Key) > deliveredBefore) return null;
                if (check < MaxChecks - 1) await Wait(CheckInterval);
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
    /// Completes a purchase only when the goods have arrived. Otherwise the store reports it again after the next
    /// start.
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
        if (await Server.CollectPaid() is not { } undelivered || undelivered.Contains(product.Key)) return;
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
