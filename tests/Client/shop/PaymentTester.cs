using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

/// <summary>
/// A signed-in player with a means of payment. The client's pauses between checks are a thousand times shorter than
/// usual.
/// </summary>
sealed class PaymentTester(TestDevice device)
{
    /// <summary>Whether the player has paid, and the server hasn't registered the whole payment yet.</summary>
    volatile bool isPaying;

    public TestDevice Device => device;

    /// <summary>Whether the player pays when asked to.</summary>
    public bool Pays { get; set; } = true;

    /// <summary>Called when the player has paid in the browser, before they return to the client.</summary>
    public Action OnPaid { get; set; } = static () => { };

    public static void Run(IapMode mode, SimulatorBehaviour behaviour, Func<PaymentTester, Task> play,
        bool isNetworkBad = false) => TestDevice.Run(async device =>
    {
        var tester = new PaymentTester(device);
        Cloud.Edition = Cloud.Edition with { Payment = mode.ToString(), Region = "global", HasStandIns = true };
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{DateTime.UtcNow:O}");  // no day may end during the test
        PaymentSimulator.Behaviour = behaviour;
        PaymentChannel.Wait = tester.Pause;
        PaymentSimulator.Ask = _ =>
        {
            tester.isPaying = tester.Pays;
            return Task.FromResult(tester.Pays);
        };
        device.ResponseArrived = request =>
        {
            if (request.Name is nameof(BuyInTestShop) or nameof(PayOrderInTestShop)) tester.isPaying = false;
        };
        await tester.Enter();
        await play(tester);
    }, isNetworkBad);

    /// <summary>
    /// Waits between two checks for a payment. Real pauses are long enough for any payment, so this also waits for the
    /// payment.
    /// </summary>
    async Task Pause(int milliseconds)
    {
        await Task.Delay(Math.Max(1, milliseconds / 1000));  // real time: the client's pauses, a thousand times shorter
        await Wait.Until(() => !isPaying);
    }

    async Task Enter()
    {
        Assert.True(await device.Enter());
        device.Screen.Root.Attach(new MenuManager());
        device.Screen.App.OpenWebPage = page => _ = Pay(page);
    }

    /// <summary>Pays in the browser, which covers the client in the meantime.</summary>
    async Task Pay(string page)
    {
        using var browser = new HttpClient();
        device.Screen.App.IsActive = false;
        Assert.True((await browser.GetAsync(page)).IsSuccessStatusCode);
        for (int clicks = Pays ? 2 : 0; clicks > 0; clicks--)
            Assert.True((await browser.PostAsync(page, null)).IsSuccessStatusCode);
        if (Pays) OnPaid();
        device.Screen.App.IsActive = true;
    }

    /// <summary>Ends the client, whatever it is doing, and starts it again.</summary>
    public async Task Restart()
    {
        if (PaymentChannel.Current is StoreIAP store) store.Connect(null);
        await device.SignIn.SignOut();
        await Enter();
    }

    public Task<string?> Buy(string key) =>
        PaymentChannel.Current.Buy(PaymentChannel.Current.Products.First(product => product.Key == key), key);
}
