namespace Velmora.Client.Core;

/// <summary>The monthly card and orders for real money.</summary>
public partial class TapDataStorage
{
    /// <param name="isNewRequest">whether to request the row even if the client has it</param>
    public async Task<MonthlyCard?> GetMonthlyCardInfo(bool isNewRequest) =>
        (await TryRequestIfSignedIn(() => isNewRequest ? GetCache<MonthlyCard>().Request()
            : Read<MonthlyCard>(null)))?.As<MonthlyCard>();

    /// <returns>the order ID; empty if the order failed</returns>
    public async Task<string> PlaceOrder(string channel, ProductInfo product, string title) =>
        await Cloud.TryRequest(() => Cloud.Connection.Request(new PlaceOrder(channel, product.id, title))!) ?? "";

    public async Task<bool> IsPaid(string order) =>
        (await Cloud.TryRequest(() => Find(Purchase.Class, order)))?.As<Purchase>().state == Purchase.Paid;
}
