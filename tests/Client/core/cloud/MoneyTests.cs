/*
 * Checks everything that moves money or goods between a player and the server: vouchers, coins,
 * cash, the monthly card, prices and gift codes. Purchases are made with BuyOnTrial, then claimed
 * or spent through TapCloud and TapDataStorage, and the balances are compared with exact sums.
 * Most steps build on the balance the previous one left, so a changed amount or order shifts the
 * numbers after it. Gift codes are tried both with codes kept by the server and with a local HTTP
 * service in place of the platform's.
 */
using Velmora.Server;
using System.Net;
using System.Text;
using System.Text.Json;
using Velmora.Server.Tests;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class MoneyTests
{
    static TapDataStorage Store => TapDataStorage.Instance;
    static TapCloud Functions => TapCloud.Instance;
    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// Returns the code given to the callback with the balance after the call. In these tests 0
    /// means done, 1 that nothing is left to claim, and 2 that the balance is too small.
    /// </summary>
    static async Task<(int Code, int Balance)> Change(ChangeVoucherKey key)
    {
        // No expected result is -1, so a callback that never ran is noticed.
        int code = -1;
        await Functions.ChangeVoucher(key, "", c => code = c);
        return (code, Player.Voucher);
    }

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Vouchers_come_only_from_what_was_paid(bool isBadRoad) => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        await Store.InitUserData();
        string order = await Store.AddRechargeOrder("tap", "US$4.99", "250", "");
        await Store.UpdateRechargeOrder(order, "4.99 USD", "x");
        Assert.Equal("4.99", (await Store.GetRechargeOrder(order))!.Text("productPrice"));
        // Recording and updating an order is not paying, so there is nothing to claim yet.
        Assert.Equal((1, 0), await Change(ChangeVoucherKey.Product2));

        foreach (string paid in (string[])["Product2", "Product1", "Product1"]) await Cloud.Connection.Ask(new BuyOnTrial(paid));
        Assert.Equal((0, 250), await Change(ChangeVoucherKey.Product2));
        Assert.Equal((1, 250), await Change(ChangeVoucherKey.Product2));
        // Collects both Product1 purchases, which are still unclaimed: 250 + 2 * 80 = 410.
        await Functions.CollectPaid();
        Assert.Equal((0, 410 - 128), await Change(ChangeVoucherKey.BuyHero128));
        Assert.Equal((2, 282), await Change(ChangeVoucherKey.BuyHero488));
        // The sign does not matter, each call takes 30: 282 - 30 - 30 = 222.
        foreach (int value in (int[])[30, -30]) await Functions.ReduceVoucher(value, "");
        Assert.Equal((222, 222), (Player.Voucher, await Store.GetVoucher()));
    }, isBadRoad);

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Who_pays_has_what_he_paid_for_and_pays_once(bool isBadRoad) => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        Assert.Equal(Payment.Failed, await Store.Pay(Balance.Coin, 1, Unlock.Hero("圣女")));         // he has no account yet
        await Store.InitUserData();
        await Store.InitInheritData([], []);
        await Store.UpdateCoin(1000);
        await Store.UpdateCash(50);
        await Cloud.Connection.Ask(new BuyOnTrial("Product4"));
        await Functions.ChangeVoucher(ChangeVoucherKey.Product4, "");

        // Three presses at once cost 400 only once, which leaves 600: too little for 601 and just
        // enough for the 600 below.
        var presses = await Task.WhenAll(Enumerable.Range(0, 3).Select(_ => Store.Pay(Balance.Coin, 400, Unlock.Hero("圣女"))));
        Assert.Equal([Payment.Done, Payment.Already, Payment.Already], presses);
        Assert.Equal(Payment.TooLittle, await Store.Pay(Balance.Coin, 601, Unlock.Hero("武士")));
        Assert.Equal(Payment.Done, await Store.Pay(Balance.Coin, 600, Unlock.Hero("小胖")));

        Change Keys(int count) => new("InheritForm") { Add = new() { ["keyCount"] = count } };
        Assert.Equal(Payment.Done, await Store.Pay(Balance.Cash, 50, Keys(2)));
        Assert.Equal(Payment.TooLittle, await Store.Pay(Balance.Cash, 1, Keys(2)));
        // Costs nothing, but 2 - 3 keys would fall below zero, so it is refused like a missing
        // balance.
        Assert.Equal(Payment.TooLittle, await Store.Pay(Balance.Cash, 0, Keys(-3)));
        Assert.Equal((0, 0, 2), (Player.Coin, Player.Cash, (await Store.GetInheritData())!.Int("keyCount")));

        var skin = Unlock.Skin("圣女_1");
        var skins = await Task.WhenAll(Enumerable.Range(0, 2).Select(_ => Functions.ChangeVoucher(ChangeVoucherKey.BuySkin388, "", buys: skin)));
        Assert.Equal([Payment.Done, Payment.Already], skins);
        Assert.Equal(Payment.TooLittle, await Functions.ChangeVoucher(ChangeVoucherKey.BuyHero488, "", buys: Unlock.Hero("武士")));
        // A purchase must not write the balance itself. It is refused as a whole, so the 1 voucher
        // is not taken either.
        Assert.Equal(Payment.Failed, await Functions.ReduceVoucher(1, "", buys: new Change("UserForm") { Set = new Fields { ["voucher"] = 9999 } }));

        var held = (await Store.GetUserData(userId: Player.ObjectId))!;
        foreach (var own in (Row[])[held, (await Store.GetUserData())!])
        {
            Assert.Equal(["圣女", "小胖"], own.As<Dictionary<string, bool>>("unlockHero")!.Keys);
            Assert.Equal(["圣女_1"], own.As<Dictionary<string, bool>>("unlockSkins")!.Keys);
            // Product4 brought 845 vouchers, and of the two simultaneous skin purchases only one
            // was charged.
            Assert.Equal((0, 845 - 388), (own.Int("coin"), own.Int("voucher")));
        }
    }, isBadRoad);

    [Fact]
    public void A_paid_card_runs_thirty_days_and_pays_once_a_day() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        await Store.InitUserData();
        var today = DateTimeUtil.GetBeiJingTime().Date;
        async Task<DateTime?> Set(int days)
        {
            // The outcome is read back with a new request, because a refused period shows only in
            // what is stored.
            await Store.SetMonthlyCardInfo(today, today.AddDays(days));
            return (await Store.GetMonthlyCardInfo(isNewRequest: true))?.Time("endTime");
        }
        Assert.Null(await Set(30));
        await Cloud.Connection.Ask(new BuyOnTrial("MonthlyCard"));
        // One paid card covers 30 days: 300 are refused, 30 are accepted, and asking for 60
        // afterwards leaves the end where it was.
        Assert.Null(await Set(300));
        Assert.Equal(today.AddDays(30), await Set(30));
        Assert.Equal(today.AddDays(30), await Set(60));
        Assert.Equal((0, 30), await Change(ChangeVoucherKey.MonthlyCardReward30));
        Assert.Equal((1, 30), await Change(ChangeVoucherKey.MonthlyCardReward30));
    });

    [Fact]
    public void The_server_knows_every_price() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        var prices = (await Store.GetHeroPriceList())!;
        // Builds the key name for each price, such as "BuyHero488" for 488. A price without a
        // matching ChangeVoucherKey could not be charged. Skins with a negative price are left
        // out.
        var keys = prices.As<Dictionary<string, int>>("heroVoucher")!.Values.Select(price => "BuyHero" + price)
            .Concat(prices.As<List<Discount>>("discounts")!.Select(offer => "BuyDiscountHero" + offer.currentPrice))
            .Concat(prices.As<List<Skin>>("skins")!.SelectMany(hero => hero.skins).Where(skin => skin.price >= 0).Select(skin => "BuySkin" + skin.voucher));
        Assert.All(keys, key => Assert.True(Enum.TryParse<ChangeVoucherKey>(key, out _), key));
    });

    [Fact]
    public void Gift_codes_are_exchanged_once() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        Assert.True(await Store.ComeIn());
        using var scene = new TestScene();
        var exchange = scene.Root.Add(new Node()).Attach(new TapGiftPack());
        // The quote and the backslash show that a code survives being passed on unchanged. "old"
        // has a date in the past and "none" a 0 as its last value, and each is refused with its
        // own number below.
        foreach (string[] code in (string[][])[["a\"b\\c", "500"], ["old", "500", "9", "2020-01-01"], ["none", "500", "0"]]) await device.Server.Operate(["code", .. code]);
        foreach (var (code, answer) in ((string, string)[])[("a\"b\\c", "金币500"), ("a\"b\\c", "100016"), ("x", "100006"), ("old", "100008"), ("none", "100025")])
            Assert.Equal(answer, await Try(exchange, code));
        await device.Server.Operate("code", "none", "70");
        // The code is used up when he leaves before the answer is there, so the coins have to come.
        var late = Try(exchange, "none");
        exchange.Node.Destroy();
        Assert.Equal("金币70", await late);
    });

    /// <summary>
    /// Turns the two callbacks into one text to compare: name and number of the only item, such as
    /// "金币500", or the error number.
    /// </summary>
    static Task<string> Try(TapGiftPack exchange, string code)
    {
        var done = new TaskCompletionSource<string>();
        exchange.ExchangeGiftPack(code, good => done.SetResult(good.content_obj.Single().name + good.content_obj[0].number), bad => done.SetResult($"{bad.error}"));
        return done.Task;
    }

    /// <summary>Its status counts, not what stands in its answer.</summary>
    [Fact]
    public void The_platforms_service_gets_a_signed_request_and_its_coins_arrive() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        using var service = new HttpListener();
        string address = $"http://127.0.0.1:{TestServer.FreePort()}/";
        service.Prefixes.Add(address);
        service.Start();
        // The server reads its edition when it starts, so it is restarted with the local address
        // before the player signs in.
        await device.Server.Restart(Cloud.Edition with { GiftCodes = new(address, "cats", "MIAOW") });
        await device.SignIn.Anew();
        Assert.True(await Store.ComeIn());
        var exchange = scene.Root.Attach(new TapGiftPack());
        foreach (var (status, answer) in ((int, string)[])[(200, "金币5"), (400, "100016")])
        {
            // Not awaited yet: the exchange can finish only after the test itself has answered the
            // request below.
            var result = Try(exchange, "a\"b");
            var call = await service.GetContextAsync();
            string body = await new StreamReader(call.Request.InputStream).ReadToEndAsync();
            // The time is not known beforehand, so it is taken from the request and put into the
            // expected text and its signature.
            int time = JsonDocument.Parse(body).RootElement.GetProperty("timestamp").GetInt32();
            Assert.Equal($$"""{"client_id":"cats","gift_code":"a\u0022b","character_id":"{{Player.ObjectId}}","nonce_str":"MIAOW","timestamp":{{time}},"sign":"{{CodeService.GetSign(time, "MIAOW", "cats")}}"}""", body);
            call.Response.StatusCode = status;
            call.Response.Close(Encoding.UTF8.GetBytes("""{"error":100016,"content_obj":[{"name":"金币","number":5}]}"""), willBlock: true);
            Assert.Equal(answer, await result);
        }
        service.Stop();
        // With the service gone there is no answer to read an error from, and 0 is reported.
        Assert.Equal("0", await Try(exchange, "a"));
        // Of the three attempts only the one answered with 200 brought coins.
        Assert.Equal(5, (await Store.GetUserData())!.Int("coin"));
        // A fixed result for fixed input. The comparison above uses GetSign on both sides and
        // would not notice a change in how it signs.
        Assert.Equal("40a4347508be632aa31f8092f6115f2d526ebf99", CodeService.GetSign(1700000000, "MIAOW", "velmoracatsandmice"));
    });
}
