namespace Velmora.Client.Shop;

/// <summary>
/// Buys in the store that sold the game. The store says that somebody has paid; the goods come from the server, which knows
/// it, too. So nothing is lost when the store says nothing, and nothing is doubled when it says all twice.
/// </summary>
public abstract class StoreIAP : PaymentChannel
{
    /// <summary>The server may hear of a payment later than the game.</summary>
    const int Looks = 4, Pause = 1000;

    /// <summary>Who waits, and for which product. An answer is forgotten once it was given.</summary>
    (string Product, TaskCompletionSource<bool> IsPaid)? onBuyProductCallback;

    static TapCloud Server => TapCloud.Instance;

    /// <summary>Null: this device has none.</summary>
    protected IStore? Store { get; private set; }

    public override IReadOnlyList<ProductInfo> Products => Rules.Products.Store;

    /// <summary>Hears this store from now on, and no other.</summary>
    public void Use(IStore? store)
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
        foreach (var purchase in Late(store.Undelivered)) Deliver(purchase);
    }

    /// <summary>What to see to now of all that was paid for in earlier runs.</summary>
    protected virtual IEnumerable<StorePurchase> Late(IReadOnlyList<StorePurchase> undelivered) => undelivered.ToArray();

    protected override async Task<string?> BuyProduct(ProductInfo product, string title)
    {
        if (Store is not { } store) return NotOpen;
        string order = await Order(product, title);
        if (store != Store) return Failed;                              // somebody else plays by now, and would be asked for the money
        int had = Server.HandedOut(product.Key);
        var said = new TaskCompletionSource<bool>();
        onBuyProductCallback = (product.id, said);
        store.Buy(product.id, order);
        foreach (int pause in Patience)
        {
            await Task.WhenAny(said.Task, Wait(pause));
            bool? isPaid = said.Task.IsCompleted ? said.Task.Result : null;
            for (int look = isPaid == true ? 0 : Looks - 1; look < Looks; look++)
            {
                await Server.CollectPaid();
                if (Server.HandedOut(product.Key) > had) return null;
                if (look < Looks - 1) await Wait(Pause);
            }
            if (isPaid != null) return isPaid == true ? Unknown : Failed;
        }
        onBuyProductCallback = null;
        return Unknown;
    }

    /// <summary>The server's note of the purchase, where there is one.</summary>
    protected virtual Task<string> Order(ProductInfo product, string title) => Task.FromResult("");

    void Deliver(StorePurchase purchase) => _ = Cloud.Alone(() => ProcessPurchase(purchase));

    /// <summary>A purchase is complete when the goods are there and not before: the store brings it again after the next start.</summary>
    async Task ProcessPurchase(StorePurchase purchase)
    {
        if (Products.FirstOrDefault(product => product.id == purchase.product) is not { } product || !await LoginManager.Record) return;
        bool isAwaited = onBuyProductCallback is { } asked && asked.Product == purchase.product;
        if (isAwaited)
        {
            onBuyProductCallback!.Value.IsPaid.TrySetResult(true);
            onBuyProductCallback = null;
        }
        int had = Server.HandedOut(product.Key);
        if (await Server.CollectPaid() is not { } due || due.Contains(product.Key)) return;
        Store?.Complete(purchase);
        if (!isAwaited && Server.HandedOut(product.Key) > had) TellLate();
    }

    void OnPurchaseFailed(string product)
    {
        if (onBuyProductCallback is not { } asked || asked.Product != product) return;
        onBuyProductCallback = null;
        asked.IsPaid.TrySetResult(false);
    }
}
