namespace Velmora.Client.Shop;

/// <summary>How a payment service behaves that means no harm: all of this happens with real ones.</summary>
public enum Manner
{
    Prompt,

    /// <summary>What it has to say comes long after.</summary>
    Slow,

    /// <summary>It takes the money and says nothing.</summary>
    Silent,

    /// <summary>It says everything twice.</summary>
    Twice,

    /// <summary>It speaks of something else first.</summary>
    Wrong
}

/// <summary>Payments on trial: the game asks in place of the service, and no money is taken.</summary>
public static class Trial
{
    const int Late = 20_000;

    static readonly PerGame<Manner> ownManner =
        new(static () => Enum.TryParse(Environment.GetEnvironmentVariable("VELMORA_TRIAL"), ignoreCase: true, out Manner manner) ? manner : Manner.Prompt);
    public static Manner Manner { get => ownManner.Value; set => ownManner.Value = value; }

    static readonly PerGame<Func<ProductInfo, Task<bool>>> ask = new(static () => Question);

    /// <summary>Whether the player pays.</summary>
    public static Func<ProductInfo, Task<bool>> Ask { get => ask.Value; set => ask.Value = value; }

    /// <summary>A dialog over the menu.</summary>
    public static async Task<bool> Question(ProductInfo product)
    {
        if (MenuManager.Instance is not { IsDestroyed: false } menu) return false;
        return await PopUpUI.Of(menu.Scene).Ask("充值", new("试用付款：{0}。不会收钱", product.priceString), "支付", "取消");
    }

    /// <summary>Says something to the game, in the manner of today.</summary>
    public static async Task Say(Action message, Action wrongMessage)
    {
        if (Manner == Manner.Silent) return;
        if (Manner == Manner.Slow) await PaymentChannel.Wait(Late);
        if (Manner == Manner.Wrong) wrongMessage();
        message();
        if (Manner == Manner.Twice) message();
    }
}
