namespace Velmora.Online;

/// <summary>
/// The purchasing service of the store that sold the game. At every start of the game, it reports the paid purchases
/// for which <see cref="Complete"/> hasn't been called.
/// </summary>
public interface IStore
{
    /// <summary>Purchases that were paid in an earlier run and aren't complete.</summary>
    IReadOnlyList<StorePurchase> Undelivered { get; }

    /// <summary>
    /// Reports a paid purchase. A store may report a purchase late, twice, or after the player has requested another
    /// product.
    /// </summary>
    event Action<StorePurchase> Purchased;

    /// <summary>Reports the product's ID if nothing was paid.</summary>
    event Action<string> PurchaseFailed;

    /// <param name="payload">A text that the store returns in <see cref="StorePurchase"/>.</param>
    void Buy(string product, string payload);

    void Complete(StorePurchase purchase);
}

/// <param name="product">The product's ID.</param>
public sealed record StorePurchase(string product, string transaction, string payload);
