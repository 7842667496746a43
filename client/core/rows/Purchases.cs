namespace Velmora.Client.Core;

/// <summary>The monthly card and orders for real money.</summary>
public partial class TapDataStorage
{
    /// <param name="isNewRequest">whether to reload the row, which may be older than a purchase</param>
    public Task<MonthlyCard?> GetMonthlyCardInfo(bool isNewRequest) => Get<MonthlyCard>(isFresh: isNewRequest);

    /// <returns>the order ID; empty if the order failed</returns>
    public async Task<string> PlaceOrder(string channel, ProductInfo product, string title) =>
        await Cloud.OrNone(() => Cloud.Connection.Ask(new PlaceOrder(channel, product.id, title))!) ?? "";

    public async Task<bool> IsPaid(string order) => (await Cloud.OrNone(() => Find(Purchase.Class, order)))?.As<Purchase>().state == Purchase.Paid;
}
