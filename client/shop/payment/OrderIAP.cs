namespace Velmora.Client.Shop;

/// <summary>
/// Payments that a third party takes and reports to our server. The client creates an order, and asks the server
/// whether the order has been paid. If the server accepts no order, the payment page doesn't open: nobody could tell
/// whose payment it is.
/// </summary>
/// <param name="channel">name of the channel in the orders</param>
public abstract class OrderIAP(string channel) : PaymentChannel
{
    protected const int CheckInterval = 1000, MaxChecks = 4;

    protected override async Task<string?> BuyProduct(ProductInfo product, string title)
    {
        if (!await IsOpen()) return NotAvailable;
        string order = await TapDataStorage.Instance.PlaceOrder(channel, product, title);
        if (order == "") return Failed;
        string? failure = await Pay(product, order);
        return await Receive(product) ?? failure;
    }

    protected abstract Task<bool> IsOpen();

    /// <summary>Takes the player to the payment page, and waits for the result.</summary>
    protected abstract Task<string?> Pay(ProductInfo product, string order);

    /// <summary>
    /// Reloads what the server has delivered. A starter pack is only delivered after the player has chosen a hero and a
    /// skin.
    /// </summary>
    protected static async Task<string?> Receive(ProductInfo product)
    {
        var undelivered = await TapCloud.Instance.CollectPaid();
        await Cloud.TryRequest(async () => await TapDataStorage.Instance.GetVoucher());
        await TapDataStorage.Instance.GetMonthlyCardInfo(isNewRequest: true);
        return product.Key == Rules.Products.NoviceGiftPack && undelivered?.Contains(product.Key) != false
            ? UnknownResult : null;
    }
}
