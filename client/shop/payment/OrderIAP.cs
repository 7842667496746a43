namespace Velmora.Client.Shop;

/// <summary>
/// Payments that somebody else takes, who tells our server. The game only has the order, and looks whether it was paid. Without
/// one nobody would know whose the money is: then nothing is opened.
/// </summary>
/// <param name="channel">as the orders call it</param>
public abstract class OrderIAP(string channel) : PaymentChannel
{
    protected const int Pause = 1000, Looks = 4;

    protected override async Task<string?> BuyProduct(ProductInfo product, string title)
    {
        if (!await IsOpen()) return NotOpen;
        string order = await TapDataStorage.Instance.PlaceOrder(channel, product, title);
        if (order == "") return Failed;
        string? failure = await Pay(product, order);
        return await Receive(product) ?? failure;
    }

    protected abstract Task<bool> IsOpen();

    /// <summary>Takes the player to where he pays, and waits until that is done.</summary>
    protected abstract Task<string?> Pay(ProductInfo product, string order);

    /// <summary>The server has seen to the rest; a starter pack waits for what the player has chosen.</summary>
    protected static async Task<string?> Receive(ProductInfo product)
    {
        var due = await TapCloud.Instance.CollectPaid();
        await Cloud.OrNone(async () => await TapDataStorage.Instance.GetVoucher());
        await TapDataStorage.Instance.GetMonthlyCardInfo(isNewRequest: true);
        return product.Key == Rules.Products.NoviceGiftPack && due?.Contains(product.Key) != false ? Unknown : null;
    }
}
