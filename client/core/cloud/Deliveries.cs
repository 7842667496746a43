namespace Velmora.Client.Core;

public sealed partial class TapCloud
{
    readonly Dictionary<string, int> handedOut = [];

    /// <summary>Returns how many of this product have arrived since the client started. This tells players that their purchase is there.</summary>
    public int HandedOut(string key) => handedOut.GetValueOrDefault(key);

    /// <summary>
    /// Collects everything that was paid for and hasn't arrived. The server keeps a receipt for each payment and uses it up as it hands out the
    /// product. So it doesn't matter who calls this, how often, or at what point the client stopped before.
    /// </summary>
    /// <returns>what is still due, such as a pack whose contents the player has to choose; null if that is unknown</returns>
    public async Task<List<string>?> CollectPaid()
    {
        string who = Player.ObjectId;
        var (outcome, arrived) = await TapDataStorage.Instance.Do(new TakePaid(PendingPurchase.Pack?.Hero, PendingPurchase.Pack?.Skin), MonthlyCard.Class);
        if (outcome != Outcome.Done || who != Player.ObjectId) return null;
        foreach (string key in arrived!) handedOut[key] = HandedOut(key) + 1;
        if (arrived.Contains(Products.NoviceGiftPack)) PendingPurchase.Pack = null;
        return await Cloud.OrNone(async () => (await Cloud.Connection.Ask(new ListPaid())).ToList());
    }
}
