using System.Text.Json;

namespace Velmora.Client.Shop;

/// <summary>
/// Payments through a publisher's program that runs the client. The program doesn't report every successful payment, so
/// the client also asks the server, at growing intervals.
/// </summary>
/// <param name="name">
/// the publisher's name. The methods by which the client and the program call each other end with it
/// </param>
/// <param name="firstCheckDelay">milliseconds between the program's message and the first check</param>
/// <param name="staysOpen">whether the player can still complete a cancelled payment</param>
public abstract class PublisherIAP(string name, int firstCheckDelay, bool staysOpen) : OrderIAP(name.ToLowerInvariant())
{
    sealed record ChargeSuccessInfo(string? orderId, string? productId, string? cpOrderId);

    sealed class Payment(ProductInfo product, string order)
    {
        public ProductInfo Product => product;
        public string Order => order;
        public TaskCompletionSource<string?> Result { get; } = new();

        /// <summary>Whether the client checks at growing intervals if the payment has arrived.</summary>
        public bool IsPolled { get; set; } = true;

        /// <summary>Whether the server has received the payment.</summary>
        public bool IsPaid { get; set; }
    }

    readonly List<Payment> payments = [];

    protected override bool CanArriveLate => staysOpen;

    /// <summary>The publisher's program; null if there is none.</summary>
    static Action<string, string[]>? Program =>
        Publisher.Bridge ?? (Cloud.Edition.HasStandIns ? SimulatedPublisher.Handle : null);

    protected override Task<bool> IsOpen() => Task.FromResult(Program != null);

    protected override Task<string?> Pay(ProductInfo product, string order)
    {
        var payment = new Payment(product, order);
        payments.Add(payment);
        Program!("ShowChargeView" + name, Arguments(product, order));
        _ = Cloud.RunAndLogErrors(() => PollingPaymentResults(payment));
        return payment.Result.Task;
    }

    /// <summary>Returns the values that the program needs for a payment, in its order.</summary>
    protected abstract string[] Arguments(ProductInfo product, string order);

    /// <summary>Asks the server at growing intervals whether it has received the payment.</summary>
    async Task PollingPaymentResults(Payment payment)
    {
        foreach (int pause in CheckDelays)
        {
            await Wait(pause);
            if (!payment.IsPolled) return;
            if (await CheckPayment(payment)) return;
        }
        Engine.Log.Message("达到最大查询次数，支付可能未成功。");
        payment.Result.TrySetResult(UnknownResult);
    }

    /// <summary>
    /// Asks the server a few times after the program has reported success, because the payment should soon arrive
    /// there.
    /// </summary>
    async Task QueryPaymentResult(Payment payment)
    {
        payment.IsPolled = false;
        await Wait(firstCheckDelay);
        for (int check = 0; check < MaxChecks; check++)
        {
            if (check > 0) await Wait(CheckInterval);
            if (await CheckPayment(payment)) return;
        }
        payment.Result.TrySetResult(UnknownResult);
    }

    /// <summary>
    /// Returns whether the server has received the payment. If the client has stopped waiting, a message tells the
    /// player.
    /// </summary>
    async Task<bool> CheckPayment(Payment payment)
    {
        if (payment.IsPaid) return true;
        bool isPaid = await TapDataStorage.Instance.IsPaid(payment.Order);
        if (payment.IsPaid) return true;                // another check has found the payment in the meantime
        if (!isPaid) return false;
        payment.IsPaid = true;
        if (payment.Result.TrySetResult(null)) return true;
        if (await Receive(payment.Product) == null) AnnounceLatePayment();
        return true;
    }

    /// <summary>Handles a message from the program.</summary>
    public async Task HandleMessage(string method, string text)
    {
        if (method == "OnChargeSuccess" + name)
        {
            string order = JsonSerializer.Deserialize<ChargeSuccessInfo>(text)?.cpOrderId ?? "";
            if (payments.Find(payment => payment.Order == order) is { } reportedPayment)
                await QueryPaymentResult(reportedPayment);
        }
        else if (method == "OnChargeFail" + name || method == "OnChargeCancel" + name)
        {
            if (payments.LastOrDefault() is not { } lastPayment) return;
            lastPayment.IsPolled &= staysOpen;
            lastPayment.Result.TrySetResult(Failed);
        }
    }
}
