using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

/// <summary>A signed-in player who can pay, where a second of waiting takes a thousandth.</summary>
sealed class Till(Device device)
{
    static UserManager Player => UserManager.Instance;

    public Device Device => device;

    /// <summary>What the player does when he is asked for money.</summary>
    public bool Pays { get; set; } = true;

    /// <summary>He has paid, and nothing has come of it yet.</summary>
    public Action Paid { get; set; } = static () => { };

    public static void Run(IapMode mode, Manner manner, Func<Till, Task> play, bool isBadRoad = false) => Device.Run(async device =>
    {
        var (till, shipped) = (new Till(device), Cloud.Edition);
        Cloud.Edition = shipped with { Payment = mode.ToString(), Region = "global", HasStandIns = true };
        (Trial.Manner, PaymentChannel.Wait) = (manner, static milliseconds => Task.Delay(Math.Max(1, milliseconds / 1000)));
        Trial.Ask = _ => Task.FromResult(till.Pays);
        await till.Enter();
        await play(till);
    }, isBadRoad);

    async Task Enter()
    {
        Assert.True(await device.Enter());
        device.Screen.Root.Attach(new MenuManager());
        device.Screen.App.Browse = page => _ = Pay(page);
    }

    /// <summary>In the browser, which covers the game meanwhile.</summary>
    async Task Pay(string page)
    {
        using var browser = new HttpClient();
        device.Screen.App.IsActive = false;
        Assert.True((await browser.GetAsync(page)).IsSuccessStatusCode);
        for (int clicks = Pays ? 2 : 0; clicks > 0; clicks--) Assert.True((await browser.PostAsync(page, null)).IsSuccessStatusCode);
        if (Pays) Paid();
        device.Screen.App.IsActive = true;
    }

    /// <summary>The game ends wherever it is, and begins anew.</summary>
    public async Task Restart()
    {
        if (PaymentChannel.Current is StoreIAP store) store.Use(null);
        await device.SignIn.Out();
        await Enter();
    }

    public Task<string?> Buy(string key) => PaymentChannel.Current.Buy(PaymentChannel.Current.Products.First(product => product.Key == key), key);
}
