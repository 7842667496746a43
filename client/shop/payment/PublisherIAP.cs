using System.Text.Json;

namespace Velmora.Client.Shop;

/// <summary>
/// A publisher's program around the game takes the money. It tells when that went well, but not always: the game looks by
/// itself, too, less and less often.
/// </summary>
/// <param name="name">stands behind the names by which both call each other</param>
/// <param name="settling">milliseconds from the program's word to the first look</param>
/// <param name="staysOpen">who has given up may still pay, and gets what he has paid for</param>
public abstract class PublisherIAP(string name, int settling, bool staysOpen) : OrderIAP(name.ToLowerInvariant())
{
    sealed record ChargeSuccessInfo(string? orderId, string? productId, string? cpOrderId);

    sealed class Payment(ProductInfo product, string order)
    {
        public ProductInfo Product => product;
        public string Order => order;
        public TaskCompletionSource<string?> Answer { get; } = new();

        /// <summary>The long watch is over.</summary>
        public bool IsWatched { get; set; } = true;
        public bool IsPaid { get; set; }
    }

    readonly List<Payment> payments = [];

    protected override bool MayPayLate => staysOpen;

    /// <summary>Null: there is no such program around this game.</summary>
    static Action<string, string[]>? Program => Publisher.Bridge ?? (Cloud.Edition.HasStandIns ? TrialPublisher.Call : null);

    protected override Task<bool> IsOpen() => Task.FromResult(Program != null);

    protected override Task<string?> Pay(ProductInfo product, string order)
    {
        var payment = new Payment(product, order);
        payments.Add(payment);
        Program!("ShowChargeView" + name, Arguments(product, order));
        _ = Cloud.Alone(() => PollingPaymentResults(payment));
        return payment.Answer.Task;
    }

    protected abstract string[] Arguments(ProductInfo product, string order);

    async Task PollingPaymentResults(Payment payment)
    {
        foreach (int pause in Patience)
        {
            await Wait(pause);
            if (!payment.IsWatched) return;
            if (await Look(payment)) return;
        }
        Engine.Log.Message("达到最大查询次数，支付可能未成功。");
        payment.Answer.TrySetResult(Unknown);
    }

    /// <summary>After the program's word the server should know it soon.</summary>
    async Task QueryPaymentResult(Payment payment)
    {
        payment.IsWatched = false;
        await Wait(settling);
        for (int look = 0; look < Looks; look++)
        {
            if (look > 0) await Wait(Pause);
            if (await Look(payment)) return;
        }
        payment.Answer.TrySetResult(Unknown);
    }

    async Task<bool> Look(Payment payment)
    {
        if (payment.IsPaid) return true;
        if (!await TapDataStorage.Instance.IsPaid(payment.Order) || payment.IsPaid) return payment.IsPaid;
        payment.IsPaid = true;
        if (payment.Answer.TrySetResult(null)) return true;
        if (await Receive(payment.Product) == null) TellLate();
        return true;
    }

    /// <summary>The program has something to say.</summary>
    public async Task Hear(string method, string text)
    {
        if (method == "OnChargeSuccess" + name)
        {
            string order = JsonSerializer.Deserialize<ChargeSuccessInfo>(text)?.cpOrderId ?? "";
            if (payments.Find(payment => payment.Order == order) is { } paid) await QueryPaymentResult(paid);
        }
        else if (method == "OnChargeFail" + name || method == "OnChargeCancel" + name)
        {
            if (payments.LastOrDefault() is not { } last) return;
            last.IsWatched &= staysOpen;
            last.Answer.TrySetResult(Failed);
        }
    }
}
