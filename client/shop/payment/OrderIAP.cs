namespace Velmora.Client.Shop;

/// <summary>
/// Payments to a third party, which reports them to our server. The client creates an order, and asks the server
/// whether the order has been paid. Without an order, the payment page doesn't open, because nobody could tell whose
/// payment it is.
/// </summary>
/// <param name="channel">name of the channel in the orders</param>
public abstract class OrderIAP(string channel) : PaymentChannel
{
    /// <summary>Milliseconds between two requests that ask the server about a payment.</summary>
    protected const int CheckInterval = 1000;

    /// <summary>Maximum number of requests that ask the server about a payment.</summary>
    protected const int MaxChecks = 4;

    protected override async Task<string?> BuyProduct(ProductInfo product, string title)
    {
        if (!await IsOpen()) return NotAvailable;
        string order = await TapDataStorage.Instance.PlaceOrder(channel, product, title);
        if (order == "") return Failed;
        string? failure = await Pay(product, order);
        return await Receive(product) ?? failure;
    }

    /// <summary>Returns whether the payment page can be opened.</summary>
    protected abstract Task<bool> IsOpen();

    /// <summary>Opens the payment page, and waits for the result.</summary>
    /// <returns>null on success, otherwise a message for the player</returns>
    protected abstract Task<string?> Pay(ProductInfo product, string order);

    /// <summary>
    /// Reloads what the server has delivered. The server delivers a starter pack only after the player has chosen a
    /// hero and a skin.
    /// </summary>
    protected static async Task<string?> Receive(ProductInfo product)
    {
        var undelivered = await TapCloud.Instance.CollectPaidProducts();
        await Cloud.TryRequest(async () => await TapDataStorage.Instance.GetVoucher());
        await TapDataStorage.Instance.GetMonthlyCardInfo(isNewRequest: true);
        return product.Key == Rules.Products.NoviceGiftPack && undelivered?.Contains(product.Key) != false
            ? UnknownResult : null;
    }
}
