namespace Velmora.Client.Core;

/// <summary>The monthly card, and orders for real money.</summary>
public partial class TapDataStorage
{
    /// <param name="isNewRequest">the held row may be older than a purchase</param>
    public Task<Row?> GetMonthlyCardInfo(bool isNewRequest) => If(() => monthlyCardData.Read(isFresh: isNewRequest));

    /// <returns>the order's id; empty when it couldn't be made</returns>
    public async Task<string> PlaceOrder(string channel, ProductInfo product, string title) => await Cloud.OrNone(() => Cloud.Connection.Ask(new PlaceOrder(channel, product.id, title))!) ?? "";

    public async Task<bool> IsPaid(string order) => (await Cloud.OrNone(() => Find(Rules.PlaceOrder.Class, order)))?.Text("state") == Rules.PlaceOrder.Paid;
}
