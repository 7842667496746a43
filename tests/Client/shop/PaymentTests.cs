/*
 * Checks that purchases deliver what was paid for, once, whatever happens between the payment and
 * the delivery. PaymentTester.Run signs a player in, selects the payment mode and simulates the
 * payment, and the tests then disturb single steps: requests are lost, refused, delayed or cut off
 * by a crash. Most of them restart the client and compare the goods with the sales. Tests may
 * replace PaymentChannel.Wait, Publisher.Bridge or PaymentSimulator.Ask, but only inside the play
 * function, because Run sets its own values before calling it.
 */
using System.Text.Json;
using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Shop;

[Trait("Needs", "server")]
public sealed class PaymentTests
{
    const string PaymentFailed = "充值失败", PaymentUnknown = "获取充值结果失败，请重新进入游戏";

    /// <summary>
    /// The pauses between checks in milliseconds: after the first, they start at 5000 and grow by
    /// half, cut to whole numbers, up to 30000. So 16875 is followed by 25312, and the next would
    /// be 37968 and is capped. In total the client waits about 201 seconds.
    /// </summary>
    static readonly int[] pauses = [15000, 5000, 7500, 11250, 16875, 25312, 30000, 30000, 30000, 30000];

    public static IEnumerable<object[]> ModesAndBehaviours =>
        from mode in Enum.GetValues<IapMode>()
        where mode != IapMode.empty
        from behaviour in mode == IapMode.kestrane ? [SimulatorBehaviour.Prompt] : Enum.GetValues<SimulatorBehaviour>()
        select new object[] { mode, behaviour };

    [Theory, MemberData(nameof(ModesAndBehaviours))]
    public void Paid_goods_arrive_exactly_once_however_the_payment_service_behaves(IapMode mode,
        SimulatorBehaviour behaviour) =>
        PaymentTester.Run(mode, behaviour, async tester =>
    {
        string? error = await tester.Buy("Product2");
        Assert.Null(error);
        error = await tester.Buy(Products.MonthlyCard);
        Assert.Null(error);
        Assert.Equal(250, UserManager.Instance.Voucher);
        tester.Pays = false;
        error = await tester.Buy("Product1");
        // A kestrane purchase that isn't paid ends with the message for an unknown result, the
        // other modes with a plain failure.
        Assert.Equal(mode == IapMode.kestrane ? PaymentUnknown : PaymentFailed, error);
        await tester.Restart();
        // Still 250 vouchers and 30 days: the restart delivers neither the paid goods again nor
        // the unpaid ones.
        Assert.Equal((250, 30), (await TapDataStorage.Instance.GetVoucher(), await DaysOfCard()));
    });

    static async Task<int> DaysOfCard()
    {
        // Asks the server anew, so that the days don't come from an earlier answer. Cards add up
        // to one period, so two sales make 60 days.
        var card = await TapDataStorage.Instance.GetMonthlyCardInfo(isNewRequest: true);
        return card == null ? 0 : (card.endTime!.Value - card.startTime!.Value).Days;
    }

    /// <summary>
    /// The client exits at one of the first five requests after the payment, before or after the request has reached
    /// the server.
    /// </summary>
    [Theory]
    [InlineData(IapMode.tap)]
    [InlineData(IapMode.easy)]
    [InlineData(IapMode.vesk)]
    [InlineData(IapMode.oru)]
    [InlineData(IapMode.kestrane)]
    public void Client_that_ends_between_payment_and_delivery_gets_the_goods_after_a_restart(IapMode mode) =>
        PaymentTester.Run(mode, SimulatorBehaviour.Prompt, async tester =>
    {
        PendingPurchase.Pack = ("悟空", "小胖_1");
        int voucherSales = 0, cardSales = 0, packSales = 0, crashCount = 0;
        // Each pair of moments shares a request: moments 6 and 7 both crash at the fourth request
        // after the payment, 6 before it is sent and 7 before its response arrives.
        for (int moment = 0; moment < 10; moment++)
        {
            string product;
            // Has to come before the next case, which would also match, as 4 % 3 is 1. With the
            // gift pack, the ten moments sell seven vouchers, two cards and one pack; kestrane
            // sells a third card instead of the pack.
            if (moment == 4 && mode != IapMode.kestrane)
            {
                product = Products.NoviceGiftPack;
                packSales++;
            }
            else if (moment % 3 == 1)
            {
                product = Products.MonthlyCard;
                cardSales++;
            }
            else
            {
                product = "Product2";
                voucherSales++;
            }
            // A value of -1 means that nothing is counted, which holds until the player has paid.
            int requestsLeft = -1, crashRequest = moment / 2;
            tester.OnPaid = () => requestsLeft = crashRequest;
            bool isSent = moment % 2 == 1;
            Task CountDown(Envelope request)
            {
                // The payment request starts the count and isn't counted itself. With 0, the next
                // request crashes the client; with 2, the third one does. The counter then stands
                // at -1, so there is one crash per moment.
                if (request.Name is nameof(BuyInTestShop) or nameof(PayOrderInTestShop)) requestsLeft = crashRequest;
                else if (requestsLeft >= 0 && requestsLeft-- == 0) return tester.Device.Crash();
                return Task.CompletedTask;
            }
            tester.Device.Disruption = new("")
            {
                BeforeRequest = isSent ? null : CountDown, BeforeResponse = isSent ? CountDown : null
            };
            // The result is ignored, since a purchase that is cut off may well report an error.
            // What counts is the state after the restart.
            await tester.Buy(product);
            if (tester.Device.IsOffline) crashCount++;
            tester.Device.RestoreConnection();
            await tester.Restart();
            int vouchers = await TapDataStorage.Instance.GetVoucher();
            int days = await DaysOfCard();
            // The totals cover all sales so far, so goods that are missing or delivered twice show
            // up in the same round. The moment is included only to name the round in a failure.
            Assert.Equal((moment, 250 * voucherSales, 30 * cardSales, 5000 * packSales),
                (moment, vouchers, days, UserManager.Instance.Coin));
        }
        // A purchase may need fewer requests than the count allows and then ends without a crash.
        // This makes sure that enough crashes took place for the test to mean something.
        Assert.True(crashCount > 3, $"the client has ended only {crashCount} times");
    });

    [Theory]
    [InlineData(IapMode.vesk, 1)]
    [InlineData(IapMode.oru, 2)]
    public void Payment_that_arrives_after_the_client_has_given_up_is_still_delivered(IapMode mode, int orderIndex) =>
        PaymentTester.Run(mode, SimulatorBehaviour.Prompt, async tester =>
    {
        string order = "";
        var actualPauses = new List<int>();
        // The bridge only notes the order and pays nothing, so the client checks in vain until its
        // pauses are used up. The position of the order in the values depends on the mode.
        Publisher.Bridge = (_, values) => order = values[orderIndex];
        PaymentChannel.Wait = milliseconds =>
        {
            actualPauses.Add(milliseconds);
            return Task.Delay(1);               // real time: the client's own pauses, cut short
        };
        string? error = await tester.Buy("Product3");
        Assert.Equal(PaymentUnknown, error);
        Assert.Equal(pauses, actualPauses);

        var product = PaymentChannel.Current.Products[2];
        var payment = new PayOrderInTestShop(order, product.id, "late");
        bool isNew = await Cloud.Connection.Request(payment);
        Assert.True(isNew);
        // The same payment sent twice is accepted but no longer new, so it must not add goods
        // again.
        isNew = await Cloud.Connection.Request(payment);
        Assert.False(isNew);
        // The message name ends with the type name of the channel without its last three letters,
        // so renaming the class changes the message that is sent here.
        await Publisher.HandleMessage(tester.Device.Screen.App,
            "OnChargeSuccess" + PaymentChannel.Current.GetType().Name[..^3],
            JsonSerializer.Serialize(new { cpOrderId = order }));
        Assert.Equal(420, UserManager.Instance.Voucher);
    });

    [Theory]
    [InlineData(IapMode.vesk)]
    [InlineData(IapMode.oru)]
    [InlineData(IapMode.kestrane)]
    public void Payment_needs_an_order_and_an_order_alone_gives_nothing(IapMode mode) =>
        PaymentTester.Run(mode, SimulatorBehaviour.Prompt, async tester =>
    {
        int requestCount = 0;
        Publisher.Bridge = (_, _) => requestCount++;
        tester.Device.Screen.App.OpenWebPage = _ => requestCount++;
        tester.Device.Disruption = Disruption.Lose(nameof(PlaceOrder));
        // Without an order the client must stop before it asks anyone for money: neither the
        // bridge nor a web page may be called.
        Assert.Equal(PaymentFailed, await tester.Buy("Product1"));
        Assert.Equal(0, requestCount);

        // Places an order without paying. It must bring no vouchers after a restart, and a
        // different account must not be able to pay it.
        string order = await TapDataStorage.Instance.PlaceOrder("vesk", Products.Kestrane[^3], "90000");
        await tester.Restart();
        Assert.Equal(0, await TapDataStorage.Instance.GetVoucher());
        await tester.Device.SignIn.SignOut();
        await tester.Device.SignIn.SignInWithNewAccount();
        await Assert.ThrowsAsync<CloudException>(() =>
            Cloud.Connection.Request(new PayOrderInTestShop(order, "com.product.voucher90000", "y")));
    });

    /// <summary>A server that players run themselves sells nothing.</summary>
    [Theory]
    [InlineData(IapMode.tap)]
    [InlineData(IapMode.easy)]
    [InlineData(IapMode.vesk)]
    [InlineData(IapMode.oru)]
    public void Purchase_that_the_server_refuses_fails_at_once_with_a_message(IapMode mode) =>
        PaymentTester.Run(mode, SimulatorBehaviour.Prompt, async tester =>
    {
        tester.Device.Disruption = Disruption.Refuse("InTestShop", CloudError.NotAvailable);
        // A pause that never ends: if the client waited for a payment after the refusal, the test
        // would hang instead of passing.
        PaymentChannel.Wait = _ => new TaskCompletionSource().Task;
        string? error = await tester.Buy("Product1");
        Assert.Equal(PaymentFailed, error);
    });

    [Fact]
    public void Purchase_is_dropped_if_the_player_signs_out_before_paying() =>
        PaymentTester.Run(IapMode.tap, SimulatorBehaviour.Prompt, async tester =>
    {
        int requestCount = 0;
        // Counts the request and declines it, as the incremented number is never below 0 here.
        PaymentSimulator.Ask = _ => Task.FromResult(++requestCount < 0);
        var delay = tester.Device.Disruption = Disruption.Delay(nameof(PlaceOrder));
        var purchase = tester.Buy("Product1");
        // The order is still on its way when the player signs out and in again. Only then is it
        // let through, and the old purchase must fail without asking for a payment.
        await tester.Restart();
        await delay.End();
        Assert.Equal((PaymentFailed, 0), (await purchase, requestCount));
    });

    [Fact]
    public void Payment_gateway_accepts_our_signature() =>
        Assert.Equal("300e52c78c1d3cf05838728d370df027", GatewaySettings.GetSignature(new Dictionary<string, string>
    {
        ["pid"] = "1001", ["type"] = "haipay", ["out_trade_no"] = "6560a1b2c3d4e5f601020399",
        ["notify_url"] = "https://pay.example/notify_url.php",
        ["return_url"] = "https://cloud.example/1.1/functions/KestranePaymentCallback",
        ["name"] = "6560a1b2c3d4e5f601020301",
        ["money"] = "0.99", ["param"] = "com.product.voucher60",
        ["empty"] = "", ["sign"] = "no", ["sign_type"] = "MD5"
    }, "0123456789abcdefghijklmnopqrstuv"));
}
