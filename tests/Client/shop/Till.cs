using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;
using Velmora.Screen.Storage;

namespace Velmora.Client.Tests.Shop;

/// <summary>A signed-in player who can pay, where a second of waiting takes a thousandth.</summary>
sealed class Till
{
    static UserManager Player => UserManager.Instance;

    public required Device Device { get; init; }
    public required TestScene Scene { get; init; }

    public bool Pays { get; set; } = true;

    public static void Run(IapMode mode, Manner manner, Func<Till, Task> play) => Device.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        var till = new Till { Device = device, Scene = scene };
        (Player.iapMode, Trial.Manner, PaymentChannel.Wait) = (mode, manner, static milliseconds => Task.Delay(milliseconds / 1000));
        Trial.Ask = _ => Task.FromResult(till.Pays);
        try
        {
            await till.SignIn();
            await play(till);
        }
        finally { (Player.iapMode, Trial.Manner, PaymentChannel.Wait) = (IapMode.empty, Manner.Prompt, Task.Delay); }
    });

    async Task SignIn()
    {
        new LoginManager(Device.SignIn, Scene.App.Preferences).Start();
        Assert.True(await LoginManager.Record);
        PaymentChannel.Leave();
        if (PaymentChannel.Current is StoreIAP store) store.Use(new TrialStore(Scene.App.Preferences));
    }

    /// <summary>The game ends wherever it is, and begins anew.</summary>
    public async Task Restart()
    {
        if (PaymentChannel.Current is StoreIAP store) store.Use(null);
        await Device.SignIn.Out();
        await SignIn();
        await TapCloud.Instance.CollectPaid();
    }

    public Task<string?> Buy(string key) => PaymentChannel.Current.Buy(PaymentChannel.Current.Products.First(product => product.Key == key), key);
}
