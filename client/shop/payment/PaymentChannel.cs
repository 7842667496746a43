using Velmora.Screen.Storage;

namespace Velmora.Client.Shop;

/// <summary>
/// The service through which players pay. The field "Payment" in data/online/edition.json selects it. To sell
/// something, use the current channel:
/// <code>
/// // The result is null if the player has received the product.
/// if (await PaymentChannel.Current.Buy(product, "80点券") is { } failure) ShowToast(failure);
/// </code>
/// </summary>
public abstract class PaymentChannel
{
    protected const string NotAvailable = "功能暂未开放", Failed = "充值失败", UnknownResult = "获取充值结果失败，请重新进入游戏",
        InProgress = "请勿重复点击";

    /// <summary>The message if the player couldn't buy the monthly card or the starter pack.</summary>
    const string NotBought = "购买失败";

    /// <summary>The payment in progress. There is only one at a time.</summary>
    static readonly PerGame<object?> currentPayment = new();

    /// <summary>
    /// The ID of this client's attempt to buy the starter pack, see <see cref="BeginStarterPackPurchase"/>.
    /// </summary>
    static readonly PerGame<string> starterPackAttempt = new(CreateAttemptId);

    static readonly PerGame<Func<int, Task>> wait = new(static () => Task.Delay);

    /// <summary>Waits for a number of milliseconds. Tests replace this function to save time.</summary>
    public static Func<int, Task> Wait { get => wait.Value; set => wait.Value = value; }

    /// <summary>Pauses between the checks whether a payment has arrived, in milliseconds.</summary>
    protected static IReadOnlyList<int> CheckDelays { get; } =
        [15000, 5000, 7500, 11250, 16875, 25312, 30000, 30000, 30000, 30000];

    public static PaymentChannel Current => UserManager.Instance.iapMode switch
    {
        IapMode.easy => EasyIAP.Instance,
        IapMode.tap => TapIAP.Instance,
        IapMode.vesk => VeskIAP.Instance,
        IapMode.oru => OruIAP.Instance,
        IapMode.kestrane => KestraneIAP.Instance,
        _ => NoPayment.Instance
    };

    /// <summary>
    /// All products of the channel: first vouchers, then the monthly card and the starter pack if the channel sells
    /// them.
    /// </summary>
    public abstract IReadOnlyList<ProductInfo> Products { get; }

    /// <summary>The starter pack; null if this channel doesn't sell it.</summary>
    public virtual ProductInfo? Pack =>
        Products.FirstOrDefault(static product => product.Key == Rules.Products.NoviceGiftPack);

    /// <summary>The products that are offered to players without enough vouchers.</summary>
    public virtual IEnumerable<ProductInfo> Offers => Products.Where(static product => product.amount > 0);

    /// <summary>Whether a payment may still arrive after the player has cancelled it.</summary>
    protected virtual bool CanArriveLate => false;

    /// <summary>Prepares payments for the player who signs in. The store may have old purchases to deliver.</summary>
    public static void Init(Preferences preferences)
    {
        bool usesSimulatedStore = Cloud.Edition.HasStandIns
            && (UserManager.Instance.iapMode != IapMode.tap || !Cloud.Edition.IsRegionCN);
        StopWaiting();
        if (Current is StoreIAP storeChannel)
            storeChannel.Connect(usesSimulatedStore ? new SimulatedStore(preferences) : null);
    }

    /// <summary>Stops waiting for the payment in progress, so that the next player can pay.</summary>
    public static void StopWaiting() => currentPayment.Value = null;

    /// <summary>Asks the player for the payment, and waits until the goods have arrived.</summary>
    /// <param name="title">name of the product on the screen</param>
    /// <returns>null on success, otherwise a message for the player</returns>
    public async Task<string?> Buy(ProductInfo product, string title)
    {
        if (currentPayment.Value != null) return InProgress;
        object payment = new();
        currentPayment.Value = payment;
        string? failure;
        try
        {
            bool isPack = product.Key == Rules.Products.NoviceGiftPack;
            failure = await (isPack ? BuyPack(product, title) : BuyProduct(product, title));
        }
        catch (Exception error)  // an error of the payment service must not stop the client
        {
            Engine.Log.Error($"{GetType().Name}: {error.Message}");
            failure = Failed;
        }
        finally
        {
            if (currentPayment.Value == payment) currentPayment.Value = null;
            UpdateBalances();
        }
        return failure == Failed && product.amount == 0 ? NotBought : failure;
    }

    static string CreateAttemptId() => Guid.NewGuid().ToString("N");

    /// <summary>
    /// Buys the starter pack, which is sold only once. It can't be bought again while an earlier payment may still
    /// arrive.
    /// </summary>
    async Task<string?> BuyPack(ProductInfo pack, string title)
    {
        string attemptId = starterPackAttempt.Value;
        var (outcome, _) = await TapDataStorage.Instance.Execute(new BeginStarterPackPurchase(attemptId));
        if (outcome != Outcome.Done) return outcome.GetFailureText(FailureTexts.StarterPack);
        starterPackAttempt.Value = CreateAttemptId();
        string? failure = await BuyProduct(pack, title);
        // No payment can arrive for this attempt any more, so the player may repeat it.
        if (failure == NotAvailable || failure == Failed && !CanArriveLate) starterPackAttempt.Value = attemptId;
        return failure;
    }

    protected abstract Task<string?> BuyProduct(ProductInfo product, string title);

    /// <summary>Updates the balances on the home screen.</summary>
    static void UpdateBalances() => MenuManager.Instance?.UpdateVoucher();

    /// <summary>Announces a payment that has arrived after the client stopped waiting for it.</summary>
    protected static void AnnounceLatePayment()
    {
        UpdateBalances();
        if (MenuManager.Instance is { IsDestroyed: false } menu)
            MessagesUI.AddTo(menu.Scene).AddMessage("充值成功", "", MessageLevel.None);
    }
}
