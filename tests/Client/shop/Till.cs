using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

/// <summary>A signed-in player who can pay, where a second of waiting takes a thousandth.</summary>
sealed class Till(Device device, IapMode mode)
{
    static UserManager Player => UserManager.Instance;

    public Device Device => device;

    /// <summary>What the player does when he is asked for money.</summary>
    public bool Pays { get; set; } = true;

    public static void Run(IapMode mode, Manner manner, Func<Till, Task> play, bool isBadRoad = false) => Device.Run(async device =>
    {
        var till = new Till(device, mode);
        (Trial.Manner, PaymentChannel.Wait) = (manner, static milliseconds => Task.Delay(milliseconds / 1000));
        Trial.Ask = _ => Task.FromResult(till.Pays);
        try
        {
            await till.Enter();
            await play(till);
        }
        finally { (Player.iapMode, Trial.Manner, PaymentChannel.Wait) = (IapMode.empty, Manner.Prompt, Task.Delay); }
    }, isBadRoad);

    async Task Enter()
    {
        Assert.True(await device.Enter());
        Player.iapMode = mode;
        if (PaymentChannel.Current is StoreIAP store) store.Use(new TrialStore(device.Screen.App.Preferences));
    }

    /// <summary>The game ends wherever it is, and begins anew.</summary>
    public async Task Restart()
    {
        if (PaymentChannel.Current is StoreIAP store) store.Use(null);
        await device.SignIn.Out();
        await Enter();
        await TapCloud.Instance.CollectPaid();
    }

    public Task<string?> Buy(string key) => PaymentChannel.Current.Buy(PaymentChannel.Current.Products.First(product => product.Key == key), key);
}
