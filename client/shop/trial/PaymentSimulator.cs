namespace Velmora.Client.Shop;

/// <summary>Ways in which a payment service may respond. All of them occur with real services.</summary>
public enum SimulatorBehaviour
{
    /// <summary>Responds once, without a delay.</summary>
    Prompt,

    /// <summary>Responds after a long delay.</summary>
    Slow,

    /// <summary>Takes the money and never responds.</summary>
    Silent,

    /// <summary>Sends every response twice.</summary>
    Twice,

    /// <summary>First sends a response about another payment.</summary>
    Wrong
}

/// <summary>
/// Simulates payments. Instead of calling a payment service, the client asks the player whether to pay. No money is
/// taken.
/// </summary>
public static class PaymentSimulator
{
    const int SlowDelay = 20_000;

    static readonly PerGame<SimulatorBehaviour> behaviour =
        new(static () => Enum.TryParse(Environment.GetEnvironmentVariable("VELMORA_TRIAL"), ignoreCase: true,
            out SimulatorBehaviour parsed)
            ? parsed : SimulatorBehaviour.Prompt);
    public static SimulatorBehaviour Behaviour { get => behaviour.Value; set => behaviour.Value = value; }

    static readonly PerGame<Func<ProductInfo, Task<bool>>> ask = new(static () => ConfirmPayment);

    /// <summary>Asks the player whether to pay, and returns the answer.</summary>
    public static Func<ProductInfo, Task<bool>> Ask { get => ask.Value; set => ask.Value = value; }

    /// <summary>Asks the player in a dialog on top of the menu.</summary>
    public static async Task<bool> ConfirmPayment(ProductInfo product)
    {
        if (MenuManager.Instance is not { IsDestroyed: false } menu) return false;
        return await PopUpUI.GetOrCreate(menu.Scene).Confirm("充值", new("试用付款：{0}。不会收钱", product.priceString), "支付",
            "取消");
    }

    /// <summary>Sends a response to the client, in the way that <see cref="Behaviour"/> selects.</summary>
    public static async Task Respond(Action message, Action wrongMessage)
    {
        if (Behaviour == SimulatorBehaviour.Silent) return;
        if (Behaviour == SimulatorBehaviour.Slow) await PaymentChannel.Wait(SlowDelay);
        if (Behaviour == SimulatorBehaviour.Wrong) wrongMessage();
        message();
        if (Behaviour == SimulatorBehaviour.Twice) message();
    }
}
