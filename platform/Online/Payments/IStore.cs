namespace Velmora.Online;

/// <summary>
/// The purchasing service of the store that sold the game. What was paid is delivered again in each later run, until somebody
/// says that it is complete.
/// </summary>
public interface IStore
{
    /// <summary>Paid in an earlier run, and not complete.</summary>
    IReadOnlyList<StorePurchase> Undelivered { get; }

    /// <summary>It may say so twice, late, or for something else than was asked for last.</summary>
    event Action<StorePurchase> Purchased;

    /// <summary>With the product's id: nothing was paid.</summary>
    event Action<string> PurchaseFailed;

    /// <param name="payload">comes back with the purchase</param>
    void Buy(string product, string payload);

    void Complete(StorePurchase purchase);
}

/// <param name="product">its id</param>
public sealed record StorePurchase(string product, string transaction, string payload);
