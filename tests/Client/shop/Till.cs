using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

/// <summary>A signed-in player with a means of payment. Pauses are a thousand times shorter.</summary>
sealed class Till(Device device)
{
    /// <summary>Whether the player has paid and the server doesn't know all of it yet.</summary>
    volatile bool isPaying;

    public Device Device => device;

    /// <summary>Whether the player pays when asked to.</summary>
    public bool Pays { get; set; } = true;

    /// <summary>Called when the player has paid and nothing has come of it yet.</summary>
    public Action Paid { get; set; } = static () => { };

    public static void Run(IapMode mode, Manner manner, Func<Till, Task> play, bool isBadRoad = false) => Device.Run(async device =>
    {
        var (till, shipped) = (new Till(device), Cloud.Edition);
        Cloud.Edition = shipped with { Payment = mode.ToString(), Region = "global", HasStandIns = true };
        DateTimeUtil.Clock = new DateTimeTests.Fixed($"{DateTime.UtcNow:O}");                       // no day may end during the test
        (Trial.Manner, PaymentChannel.Wait, Trial.Ask) = (manner, till.Pass, _ => Task.FromResult(till.isPaying = till.Pays));
        device.Answered = request => till.isPaying &= request.Name is not (nameof(BuyOnTrial) or nameof(PayOrderOnTrial));
        await till.Enter();
        await play(till);
    }, isBadRoad);

    /// <summary>The real pauses are long enough for any payment, so this waits for it, too.</summary>
    async Task Pass(int milliseconds)
    {
        await Task.Delay(Math.Max(1, milliseconds / 1000));                 // clock: the client's own pauses, a thousand times shorter
        await Wait.Until(() => !isPaying);
    }

    async Task Enter()
    {
        Assert.True(await device.Enter());
        device.Screen.Root.Attach(new MenuManager());
        device.Screen.App.Browse = page => _ = Pay(page);
    }

    /// <summary>Pays in the browser, which covers the client in the meantime.</summary>
    async Task Pay(string page)
    {
        using var browser = new HttpClient();
        device.Screen.App.IsActive = false;
        Assert.True((await browser.GetAsync(page)).IsSuccessStatusCode);
        for (int clicks = Pays ? 2 : 0; clicks > 0; clicks--) Assert.True((await browser.PostAsync(page, null)).IsSuccessStatusCode);
        if (Pays) Paid();
        device.Screen.App.IsActive = true;
    }

    /// <summary>Ends the client wherever it is, and starts it again.</summary>
    public async Task Restart()
    {
        if (PaymentChannel.Current is StoreIAP store) store.Use(null);
        await device.SignIn.Out();
        await Enter();
    }

    public Task<string?> Buy(string key) => PaymentChannel.Current.Buy(PaymentChannel.Current.Products.First(product => product.Key == key), key);
}
