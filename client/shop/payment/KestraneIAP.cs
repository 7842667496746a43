namespace Velmora.Client.Shop;

/// <summary>
/// Payments on a web page of the provider "kestrane". It opens in the browser while the client waits.
/// </summary>
public sealed class KestraneIAP() : OrderIAP("kestrane")
{
    /// <summary>
    /// Number of checks before the client gives up because no browser window has appeared. A browser may take a while
    /// to start.
    /// </summary>
    const int ChecksBeforeBrowser = 20;

    /// <summary>Milliseconds between two checks whether the player has returned from the browser.</summary>
    const int PollMilliseconds = 200;

    static readonly PerGame<KestraneIAP> instance = new(static () => new());
    public static KestraneIAP Instance => instance.Value;

    public override IReadOnlyList<ProductInfo> Products => Rules.Products.Kestrane;
    public override ProductInfo? Pack => null;

    /// <summary>Empty, so players without enough vouchers choose among all products on the top-up page.</summary>
    public override IEnumerable<ProductInfo> Offers => [];

    /// <summary>The app, which can open pages in the browser; null while there is no menu.</summary>
    static App? AppOrNull => MenuManager.Instance is { IsDestroyed: false } menu ? menu.App : null;

    /// <summary>Returns the settings of the payment page, or null if this edition has none.</summary>
    static async Task<GatewaySettings?> GetSettings()
    {
        if (Cloud.Edition.Gateway is { Submit.Length: > 0 } gateway) return gateway;
        if (!Cloud.Edition.HasStandIns) return null;
        var address = await Cloud.Connection.GetAddress();
        return GatewaySettings.ForTests(address);
    }

    protected override async Task<bool> IsOpen() => AppOrNull != null && await GetSettings() != null;

    protected override async Task<string?> Pay(ProductInfo product, string order)
    {
        var gateway = (await GetSettings())!;
        KeyValuePair<string, string>[] parameters =
        [
            new("pid", gateway.Merchant), new("type", "haipay"), new("out_trade_no", order),
            new("notify_url", gateway.Notify), new("return_url", gateway.Return),
            new("name", UserManager.Instance.ObjectId), new("money", FormattableString.Invariant($"{product.price}")),
            new("param", product.id)
        ];
        string query = string.Join('&', parameters.Select(static pair => $"{pair.Key}={pair.Value}"));
        AppOrNull!.OpenWebPage(
            $"{gateway.Submit}?{query}&sign={GatewaySettings.GetSignature(parameters, gateway.Key)}&sign_type=MD5");
        return await QueryPaymentResult(order);
    }

    /// <summary>
    /// Waits until the player returns from the browser, and then asks the server several times whether it has received
    /// the payment.
    /// </summary>
    static async Task<string?> QueryPaymentResult(string order)
    {
        int remainingChecks = ChecksBeforeBrowser;
        while (remainingChecks > 0)
        {
            await Wait(CheckInterval);
            if (AppOrNull is not { } app) return UnknownResult;
            if (app.IsActive)
            {
                if (await TapDataStorage.Instance.IsPaid(order)) return null;
                remainingChecks--;
                continue;
            }
            // The player is in the browser. When they return, the payment should arrive soon.
            while (AppOrNull is { IsActive: false }) await Wait(PollMilliseconds);
            remainingChecks = MaxChecks;
        }
        return UnknownResult;
    }
}
