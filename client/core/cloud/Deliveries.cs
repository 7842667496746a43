namespace Velmora.Client.Core;

/// <summary>
/// Gets what was paid for. The server keeps a receipt for each payment and uses it up in the moment that gives the goods, so it
/// doesn't matter who asks, how often, or where the game broke off before.
/// </summary>
public sealed partial class TapCloud
{
    readonly Dictionary<string, int> handedOut = [];

    /// <summary>How many of this product have arrived since the start. Who has paid sees by it that his has come.</summary>
    public int HandedOut(string key) => handedOut.GetValueOrDefault(key);

    /// <summary>Gets everything that was paid for and hasn't arrived.</summary>
    /// <returns>what is still due, such as a pack whose contents the player has to choose; null: nobody knows</returns>
    public async Task<List<string>?> CollectPaid()
    {
        string who = Player.ObjectId;
        var (outcome, came) = await TapDataStorage.Instance.Do(new TakePaid(PendingPurchase.Pack?.Hero, PendingPurchase.Pack?.Skin), MonthlyCard.Class);
        if (outcome != Outcome.Done || who != Player.ObjectId) return null;
        foreach (string key in came!) handedOut[key] = HandedOut(key) + 1;
        if (came.Contains(Products.NoviceGiftPack)) PendingPurchase.Pack = null;
        return await Cloud.OrNone(async () => (await Cloud.Connection.Ask(new ListPaid())).ToList());
    }
}
