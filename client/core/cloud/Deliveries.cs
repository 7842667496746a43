namespace Velmora.Client.Core;

public sealed partial class TapCloud
{
    readonly Dictionary<string, int> handedOut = [];

    /// <summary>
    /// Returns how many of this product have arrived since the client started. This tells players that their purchase
    /// is there.
    /// </summary>
    public int CountDelivered(string key) => handedOut.GetValueOrDefault(key);

    /// <summary>
    /// Collects everything that was paid for and hasn't arrived. The server keeps a receipt for each payment and uses
    /// it up as it hands out the product. So it doesn't matter who calls this, how often, or at what point the client
    /// stopped before.
    /// </summary>
    /// <returns>
    /// what is still due, such as a pack whose contents the player has to choose; null if that is unknown
    /// </returns>
    public async Task<List<string>?> CollectPaid()
    {
        string accountId = CurrentUser.ObjectId;
        var collection = new CollectPurchases(PendingPurchase.Pack?.Hero, PendingPurchase.Pack?.Skin);
        var (outcome, arrived) = await TapDataStorage.Instance.Execute(collection, MonthlyCard.Class);
        if (outcome != Outcome.Done || accountId != CurrentUser.ObjectId) return null;
        foreach (string key in arrived!) handedOut[key] = CountDelivered(key) + 1;
        if (arrived.Contains(Products.NoviceGiftPack)) PendingPurchase.Pack = null;
        return await Cloud.OrDefault(async () =>
        {
            var undelivered = await Cloud.Connection.Request(new ListUndeliveredPurchases());
            return undelivered.ToList();
        });
    }
}
