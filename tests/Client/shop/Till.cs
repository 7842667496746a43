using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

/// <summary>A signed-in player who can pay, where a second of waiting takes a thousandth.</summary>
sealed class Till(Device device)
{
    /// <summary>He has paid, and the server hasn't heard all of it yet.</summary>
    volatile bool isPaying;

    public Device Device => device;

    /// <summary>What the player does when he is asked for money.</summary>
    public bool Pays { get; set; } = true;

    /// <summary>He has paid, and nothing has come of it yet.</summary>
    public Action Paid { get; set; } = static () => { };

    public static void Run(IapMode mode, Manner manner, Func<Till, Task> play, bool isBadRoad = false) => Device.Run(async device =>
    {
        var (till, shipped) = (new Till(device), Cloud.Edition);
        Cloud.Edition = shipped with { Payment = mode.ToString(), Region = "global", HasStandIns = true };
        DateTimeUtil.Clock = new DateTimeTests.Fixed($"{DateTime.UtcNow:O}");                       // no day ends while he is in the shop
        (Trial.Manner, PaymentChannel.Wait, Trial.Ask) = (manner, till.Pass, _ => Task.FromResult(till.isPaying = till.Pays));
        device.Answered = request => till.isPaying &= request.Name is not (nameof(BuyOnTrial) or nameof(PayOrderOnTrial));
        await till.Enter();
        await play(till);
    }, isBadRoad);

    /// <summary>The game waits long enough for any payment, so here it does, too.</summary>
    async Task Pass(int milliseconds)
    {
        await Task.Delay(Math.Max(1, milliseconds / 1000));                 // clock: the game's own pauses, a thousand times as short
        await Wait.Until(() => !isPaying);
    }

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
