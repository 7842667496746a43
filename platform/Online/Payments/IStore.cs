namespace Velmora.Online;

/// <summary>
/// The purchasing service of the store that sold the game. Each run delivers paid purchases again until
/// <see cref="Complete"/> is called for them.
/// </summary>
public interface IStore
{
    /// <summary>Purchases that were paid in an earlier run and aren't complete.</summary>
    IReadOnlyList<StorePurchase> Undelivered { get; }

    /// <summary>
    /// Reports a paid purchase. It may come twice or late, or for another product than the last one requested.
    /// </summary>
    event Action<StorePurchase> Purchased;

    /// <summary>Reports the product's ID if nothing was paid.</summary>
    event Action<string> PurchaseFailed;

    /// <param name="payload">Comes back with the purchase.</param>
    void Buy(string product, string payload);

    void Complete(StorePurchase purchase);
}

/// <param name="product">The product's ID.</param>
public sealed record StorePurchase(string product, string transaction, string payload);
