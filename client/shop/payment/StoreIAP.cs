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
    const int Looks = 4, Pause = 1000;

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
        if (Store is not { } store) return NotOpen;
        string order = await Order(product, title);
        if (store != Store) return Failed;  // another player has signed in, who would be asked for the money
        int before = Server.CountDelivered(product.Key);
        var answer = new TaskCompletionSource<bool>();
        onBuyProductCallback = (product.id, answer);
        store.Buy(product.id, order);
        foreach (int pause in CheckDelays)
        {
            await Task.WhenAny(answer.Task, Wait(pause));
            bool? isPaid = answer.Task.IsCompleted ? answer.Task.Result : null;
            for (int look = isPaid == true ? 0 : Looks - 1; look < Looks; look++)
            {
                await Server.CollectPaid();
                if (Server.CountDelivered(product.Key) > before) return null;
                if (look < Looks - 1) await Wait(Pause);
            }
            if (isPaid != null) return isPaid == true ? Unknown : Failed;
        }
        onBuyProductCallback = null;
        return Unknown;
    }

    /// <summary>Creates an order on the server, if this store uses orders.</summary>
    protected virtual Task<string> Order(ProductInfo product, string title) => Task.FromResult("");

    void Deliver(StorePurchase purchase) => _ = Cloud.RunAndLogErrors(() => ProcessPurchase(purchase));

    /// <summary>
    /// Completes a purchase only when the goods have arrived. Otherwise the store reports it again after the next
    /// start.
    /// </summary>
    async Task ProcessPurchase(StorePurchase purchase)
    {
        if (Products.FirstOrDefault(product => product.id == purchase.product) is not { } product
            || !await LoginManager.PlayerLoaded) return;
        bool isAwaited = onBuyProductCallback is { } asked && asked.Product == purchase.product;
        if (isAwaited)
        {
            onBuyProductCallback!.Value.IsPaid.TrySetResult(true);
            onBuyProductCallback = null;
        }
        int before = Server.CountDelivered(product.Key);
        if (await Server.CollectPaid() is not { } due || due.Contains(product.Key)) return;
        Store?.Complete(purchase);
        if (!isAwaited && Server.CountDelivered(product.Key) > before) AnnounceLatePayment();
    }

    void OnPurchaseFailed(string product)
    {
        if (onBuyProductCallback is not { } asked || asked.Product != product) return;
        onBuyProductCallback = null;
        asked.IsPaid.TrySetResult(false);
    }
}
