namespace Velmora.Client.Shop;

/// <summary>A web page takes the money. It opens in the player's browser, and the game waits beside it.</summary>
public sealed class KestraneIAP() : OrderIAP("kestrane")
{
    /// <summary>A browser that has to start first needs a while until it covers the game.</summary>
    const int Starting = 20, Glance = 200;

    static readonly PerGame<KestraneIAP> own = new(static () => new());
    public static KestraneIAP Instance => own.Value;

    public override IReadOnlyList<ProductInfo> Products => Rules.Products.Kestrane;
    public override ProductInfo? Pack => null;

    /// <summary>Whoever is short of vouchers chooses among all that there is.</summary>
    public override IEnumerable<ProductInfo> Offers => [];

    static App? Game => MenuManager.Instance is { IsDestroyed: false } menu ? menu.App : null;

    static async Task<GatewaySettings?> Settings() =>
        Cloud.Edition.Gateway is { Submit.Length: > 0 } sold
            ? sold : Cloud.Edition.HasStandIns ? GatewaySettings.OnTrial(await Cloud.Connection.Address()) : null;

    protected override async Task<bool> IsOpen() => Game != null && await Settings() != null;

    protected override async Task<string?> Pay(ProductInfo product, string order)
    {
        var gateway = (await Settings())!;
        KeyValuePair<string, string>[] parameters =
        [
            new("pid", gateway.Merchant), new("type", "haipay"), new("out_trade_no", order),
            new("notify_url", gateway.Notify), new("return_url", gateway.Return),
            new("name", UserManager.Instance.ObjectId), new("money", FormattableString.Invariant($"{product.price}")), new("param", product.id)
        ];
        string query = string.Join('&', parameters.Select(static pair => $"{pair.Key}={pair.Value}"));
        Game!.Browse($"{gateway.Submit}?{query}&sign={GatewaySettings.GetSign(parameters, gateway.Key)}&sign_type=MD5");
        return await QueryPaymentResult(order);
    }

    /// <summary>Nobody looks while the player is in his browser. Once he is back, the server should know it soon.</summary>
    static async Task<string?> QueryPaymentResult(string order)
    {
        for (int left = Starting; left > 0; left--)
        {
            await Wait(Pause);
            if (Game is not { } game) return Unknown;
            if (!game.IsActive)
            {
                while (Game is { IsActive: false }) await Wait(Glance);
                left = Looks + 1;
            }
            else if (await TapDataStorage.Instance.IsPaid(order)) return null;
        }
        return Unknown;
    }
}
