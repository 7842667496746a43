using Velmora.Screen.Storage;

namespace Velmora.Client.Shop;

/// <summary>
/// How this edition takes money, chosen by "Payment" in data/online/edition.json. Whoever sells something asks the one in use:
/// <code>
/// if (await PaymentChannel.Current.Buy(product, "80点券") is { } failure) Say(failure);      // else it is the player's
/// </code>
/// </summary>
public abstract class PaymentChannel
{
    protected const string NotOpen = "功能暂未开放", Failed = "充值失败", Unknown = "获取充值结果失败，请重新进入游戏", Twice = "请勿重复点击";

    /// <summary>For what is no top-up: the card and the starter pack.</summary>
    const string NotBought = "购买失败";

    /// <summary>The payment that is under way: there is one at a time.</summary>
    static readonly PerGame<object?> open = new();

    /// <summary>How this game calls its attempt to buy the starter pack, see <see cref="BeginPack"/>.</summary>
    static readonly PerGame<string> attempt = new(NewAttempt);

    static readonly PerGame<Func<int, Task>> own = new(static () => Task.Delay);

    /// <summary>Lets time pass; tests have less of it.</summary>
    public static Func<int, Task> Wait { get => own.Value; set => own.Value = value; }

    /// <summary>What a player may have to wait for who has paid, in milliseconds: from one look to the next.</summary>
    protected static IReadOnlyList<int> Patience { get; } = [15000, 5000, 7500, 11250, 16875, 25312, 30000, 30000, 30000, 30000];

    public static PaymentChannel Current => UserManager.Instance.iapMode switch
    {
        IapMode.easy => EasyIAP.Instance,
        IapMode.tap => TapIAP.Instance,
        IapMode.vesk => VeskIAP.Instance,
        IapMode.oru => OruIAP.Instance,
        IapMode.kestrane => KestraneIAP.Instance,
        _ => NoPayment.Instance
    };

    /// <summary>Vouchers first, then the monthly card and the starter pack where they are sold.</summary>
    public abstract IReadOnlyList<ProductInfo> Products { get; }

    /// <summary>Null: it isn't sold this way.</summary>
    public virtual ProductInfo? Pack => Products.FirstOrDefault(static product => product.Key == Rules.Products.NoviceGiftPack);

    /// <summary>What is offered to somebody who is short of vouchers.</summary>
    public virtual IEnumerable<ProductInfo> Offers => Products.Where(static product => product.amount > 0);

    /// <summary>Money may also come from who has called it off.</summary>
    protected virtual bool MayPayLate => false;

    /// <summary>Somebody signs in: the store may have something for him.</summary>
    public static void Init(Preferences device)
    {
        bool isOpen = Cloud.Edition.HasStandIns && (UserManager.Instance.iapMode != IapMode.tap || !Cloud.Edition.IsRegionCN);
        Leave();
        if (Current is StoreIAP shop) shop.Use(isOpen ? new TrialStore(device) : null);
    }

    /// <summary>Nobody waits any more for what was being paid: another player may pay now.</summary>
    public static void Leave() => open.Value = null;

    /// <summary>Asks the player for the money, and waits until he has what he paid for.</summary>
    /// <param name="title">what it was called on the screen</param>
    /// <returns>null: it is his; otherwise what he should be told</returns>
    public async Task<string?> Buy(ProductInfo product, string title)
    {
        if (open.Value != null) return Twice;
        object mine = open.Value = new();
        string? failure;
        try { failure = await (product.Key == Rules.Products.NoviceGiftPack ? BuyPack(product, title) : BuyProduct(product, title)); }
        catch (Exception fault)                                 // whatever the other side does, the game goes on
        {
            Engine.Log.Error($"{GetType().Name}: {fault.Message}");
            failure = Failed;
        }
        finally
        {
            if (open.Value == mine) open.Value = null;
            Show();
        }
        return failure == Failed && product.amount == 0 ? NotBought : failure;
    }

    static string NewAttempt() => Guid.NewGuid().ToString("N");

    /// <summary>What can be had once isn't sold again while its payment may still come.</summary>
    async Task<string?> BuyPack(ProductInfo pack, string title)
    {
        string mine = attempt.Value;
        var (outcome, _) = await TapDataStorage.Instance.Do(new BeginPack(mine));
        if (outcome != Outcome.Done) return outcome.Why(Wanted.StarterPack);
        attempt.Value = NewAttempt();
        string? failure = await BuyProduct(pack, title);
        if (failure == NotOpen || failure == Failed && !MayPayLate) attempt.Value = mine;
        return failure;
    }

    protected abstract Task<string?> BuyProduct(ProductInfo product, string title);

    /// <summary>Home and its pages tell what there is now.</summary>
    static void Show() => MenuManager.Instance?.UpdateVoucher();

    /// <summary>Something has come that nobody waits for any more.</summary>
    protected static void TellLate()
    {
        Show();
        if (MenuManager.Instance is { IsDestroyed: false } menu) MessagesUI.AddTo(menu.Scene).AddMessage("充值成功", "", MessageLevel.None);
    }
}
