/*
 * Sells products without a real payment and keeps each purchase on the device until the game
 * confirms it. Buy starts Sell, which asks the player, gets a transaction ID from the server,
 * saves the purchase and only then raises Purchased. Complete later removes it from the saved
 * list, which both methods rewrite through Save.
 */
using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Shop;

/// <summary>
/// Replaces the store in editions that take no money: asks the player whether to pay, and reports the payment to the
/// server. It can be as unreliable as a real store, see <see cref="PaymentSimulator.Behaviour"/>.
/// </summary>
public sealed class SimulatedStore(Preferences preferences) : IStore
{
    const string PurchasesKey = "trial-purchases";

    public event Action<StorePurchase>? Purchased;
    public event Action<string>? PurchaseFailed;

    /// <summary>
    /// Parsed anew on each access, so a returned list doesn't change with later purchases.
    /// </summary>
    public IReadOnlyList<StorePurchase> Undelivered =>
        preferences.GetText(PurchasesKey) is { Length: > 0 } text ? JsonSerializer.Deserialize<StorePurchase[]>(text)!
            : [];

    public void Buy(string product, string payload) =>
        _ = Cloud.RunAndLogErrors(() => Sell(Products.Find(product)!, payload));

    async Task Sell(ProductInfo product, string payload)
    {
        if (!await PaymentSimulator.Ask(product))
        {
            PurchaseFailed?.Invoke(product.id);
            return;
        }
        string transactionId;
        // NoResponse isn't caught: the server may have recorded the purchase, so PurchaseFailed
        // isn't raised.
        try { transactionId = await Cloud.Connection.Request(new BuyInTestShop(product.Key, payload)); }
        catch (CloudException exception) when (exception.Code != CloudError.NoResponse)
        {
            Cloud.Log(exception);
            PurchaseFailed?.Invoke(product.id);
            return;
        }
        var purchase = new StorePurchase(product.id, transactionId, payload);
        // Saved before the event, so an unreported purchase stays in Undelivered.
        Save([.. Undelivered, purchase]);
        // Differs only in the product; the transaction ID and payload stay the same.
        var wrongPurchase = purchase with { product = Products.Store.First(other => other != product).id };
        await PaymentSimulator.Respond(() => Purchased?.Invoke(purchase), () => Purchased?.Invoke(wrongPurchase));
    }

    /// <summary>
    /// Matches by transaction ID, so repeating the call changes nothing.
    /// </summary>
    public void Complete(StorePurchase purchase) =>
        Save(Undelivered.Where(other => other.transaction != purchase.transaction));

    void Save(IEnumerable<StorePurchase> purchases)
    {
        preferences.SetText(PurchasesKey, JsonSerializer.Serialize(purchases));
        preferences.Save();
    }
}
