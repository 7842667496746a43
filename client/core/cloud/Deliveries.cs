namespace Velmora.Client.Core;

public sealed partial class TapCloud
{
    readonly Dictionary<string, int> deliveredCounts = [];

    /// <summary>
    /// Returns how many of this product the player has received since the client started. The shop compares two results
    /// to see whether a purchase has arrived.
    /// </summary>
    public int CountDelivered(string key) => deliveredCounts.GetValueOrDefault(key);

    /// <summary>
    /// Collects all products that the player has paid for but not received. The server hands out one product for each
    /// payment, so repeated calls do no harm, even after the client has crashed.
    /// </summary>
    /// <returns>
    /// the products that the server couldn't hand out, such as a pack whose contents the player must choose; null if a
    /// request has failed or the player has signed out
    /// </returns>
    public async Task<List<string>?> CollectPaidProducts()
    {
        string accountId = Player.ObjectId;
        var collection = new CollectPurchases(PendingPurchase.Pack?.Hero, PendingPurchase.Pack?.Skin);
        var (outcome, deliveredKeys) = await TapDataStorage.Instance.Execute(collection, MonthlyCard.Class);
        if (outcome != Outcome.Done || accountId != Player.ObjectId) return null;
        foreach (string key in deliveredKeys!) deliveredCounts[key] = CountDelivered(key) + 1;
        if (deliveredKeys.Contains(Products.NoviceGiftPack)) PendingPurchase.Pack = null;
        return await Cloud.TryRequest(async () =>
        {
            var undeliveredProducts = await Cloud.Connection.Request(new ListUndeliveredPurchases());
            return undeliveredProducts.ToList();
        });
    }
}
