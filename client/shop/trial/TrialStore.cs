using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Shop;

/// <summary>
/// Replaces the store in editions that take no money: asks the player whether to pay, and reports the payment to the
/// server. It can be as unreliable as a real store, see <see cref="Trial.Manner"/>.
/// </summary>
public sealed class TrialStore(Preferences device) : IStore
{
    const string Kept = "trial-purchases";

    public event Action<StorePurchase>? Purchased;
    public event Action<string>? PurchaseFailed;

    public IReadOnlyList<StorePurchase> Undelivered => device.GetText(Kept) is { Length: > 0 } text ? JsonSerializer.Deserialize<StorePurchase[]>(text)! : [];

    public void Buy(string product, string payload) => _ = Cloud.Alone(() => Sell(Products.Find(product)!, payload));

    async Task Sell(ProductInfo product, string payload)
    {
        if (!await Trial.Ask(product))
        {
            PurchaseFailed?.Invoke(product.id);
            return;
        }
        string transaction;
        try { transaction = await Cloud.Connection.Ask(new BuyOnTrial(product.Key, payload)); }
        catch (CloudException refusal) when (refusal.Code != Refused.NoAnswer)
        {
            Cloud.Log(refusal);
            PurchaseFailed?.Invoke(product.id);
            return;
        }
        var purchase = new StorePurchase(product.id, transaction, payload);
        Keep([.. Undelivered, purchase]);
        await Trial.Say(() => Purchased?.Invoke(purchase),
            () => Purchased?.Invoke(purchase with { product = Products.Store.First(other => other != product).id }));
    }

    public void Complete(StorePurchase purchase) => Keep(Undelivered.Where(kept => kept.transaction != purchase.transaction));

    void Keep(IEnumerable<StorePurchase> purchases)
    {
        device.SetText(Kept, JsonSerializer.Serialize(purchases));
        device.Save();
    }
}
