/*
 * Tests, against a running server, that paid goods and gift codes reach a player's account once,
 * and that a client can't write possessions itself. The tests sign a new account in through the
 * device and load its data with LoadAll before possessions can arrive. They then act through
 * Store, TapCloud or the connection, and compare the player's cached values or the data read back
 * from the server. Two tests play the gift code service with a local HttpListener: they restart
 * the server with its address, start a redemption, take the server's call from the listener and
 * answer it. Redeem turns the callbacks of TapGiftPack into a task, so that a test can hold an
 * attempt open meanwhile.
 */
using System.Net;
using System.Text.Json;
using Velmora.Server;
using Velmora.Server.Tests;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class PurchaseTests
{
    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// The same steps run with a good and a bad network. The flag goes to TestDevice.Run at the
    /// end, and the expected numbers are the same for both.
    /// </summary>
    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Purchases_arrive_once_and_only_if_they_were_paid(bool isNetworkBad) => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        Assert.True(await Store.LoadAll());
        // This order is placed but not paid, so collecting must leave the voucher balance at 0.
        await Store.PlaceOrder("tap", Products.Store[0], "250");
        await TapCloud.Instance.CollectPaidProducts();
        Assert.Equal(0, Player.Voucher);
        foreach (string product in (string[])["Product2", "MonthlyCard", "MonthlyCard", "NoviceGiftPack"])
            await Cloud.Connection.Request(new BuyInTestShop(product));
        // Two collections run at the same time and compete for the same purchases. Both report the
        // pack that is still open, but the goods may be credited by one of them only, or the
        // balance and the delivery counts below would be too high.
        var openPurchases = await Task.WhenAll(TapCloud.Instance.CollectPaidProducts(),
            TapCloud.Instance.CollectPaidProducts());
        // The player still has to choose the contents of the starter pack.
        Assert.All(openPurchases, static purchases => Assert.Equal(["NoviceGiftPack"], purchases!));
        Assert.Equal(250, Player.Voucher);
        Assert.Equal(1, TapCloud.Instance.CountDelivered("Product2"));
        Assert.Equal(2, TapCloud.Instance.CountDelivered("MonthlyCard"));
        // Two cards were bought, and their times add up: 60 days, counted from the start of the
        // current day, rather than two cards that run side by side.
        Assert.Equal(60, (Player.monthlyCardEndTime - DateTimeUtil.GetBeiJingTime().Date).Days);
        // Three attempts to collect one pack, with different skins and a repetition. Afterwards
        // 虎妞_1 is the one unlocked skin and the balance is 5000, so neither the first choice nor
        // the repeated one adds anything.
        foreach (string skin in (string[])["悟空_1", "虎妞_1", "虎妞_1"])
            await Store.Execute(new CollectPurchases("悟空", skin), MonthlyCard.Class);
        Assert.Equal(5000, Player.Coin);
        Assert.True(Player.unlockHero["悟空"]);
        Assert.Equal(["虎妞_1"], Player.unlockSkin.Keys);
    }, isNetworkBad);

    [Fact]
    public void Possessions_cant_be_written_by_the_client() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        Assert.True(await Store.LoadAll());
        (string, string)[] possessions =
        [
            (Account.Class, "coin"), (Account.Class, "voucher"), (Account.Class, "cash"),
            (Account.Class, "unlockHero"), (Account.Class, "userName"), (HeirloomInventory.Class, "keyCount"),
            (SeasonPass.Class, "level"), (Experience.Class, "xpLevel"), ("MonthlyCardForm", "endTime"),
            ("TaskForm", "day"), (Credit.Class, "creditScore"), (PlayerRank.Class, "level"),
            (MatchStatistics.Class, "totalField"), ("SuspensionForm", "suspensionCount"),
            ("RechargeOrderForm", "state")
        ];
        foreach (var (name, field) in possessions)
        {
            // One field per request, because a request with several fields would be refused for
            // any one of them and hide that another is writable.
            var change = new SaveSettings(name, new Fields { [field] = 9 });
            await Assert.ThrowsAsync<CloudException>(() => Cloud.Connection.Request(change));
        }
    });

    [Fact]
    public void Gift_codes_can_be_used_once() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        Assert.True(await Store.LoadAll());
        using var scene = new TestScene();
        var exchange = scene.Root.Add(new Node()).Attach(new TapGiftPack());
        // The quote and the backslash check that a code survives the command line, the request and
        // the database unchanged.
        await device.Server.RunCommand("code", "a\"b\\c", "500");
        // This code has a date in the past, and the next one ends with a 0. The cases below expect
        // a different error for each of them, and another one for a code that was never created.
        await device.Server.RunCommand("code", "old", "500", "9", "2020-01-01");
        await device.Server.RunCommand("code", "none", "500", "0");
        (string, string)[] cases =
        [
            ("a\"b\\c", "金币500"), ("a\"b\\c", "100016"), ("x", "100006"), ("old", "100008"), ("none", "100025")
        ];
        // The order matters: the first code occurs twice in a row, and gives coins the first time
        // and an error the second time.
        foreach (var (code, expected) in cases)
        {
            string result = await Redeem(exchange, code);
            Assert.Equal(expected, result);
        }
        // Running the command again for an existing code replaces its settings, so the code that
        // has just been refused now gives 70 coins.
        await device.Server.RunCommand("code", "none", "70");
        // The code is used up even if the player leaves before the response, so the coins must arrive.
        var redemption = Redeem(exchange, "none");
        // The node is destroyed while the exchange is under way. The callback must still run, or
        // the task below would never complete.
        exchange.Node.Destroy();
        Assert.Equal("金币70", await redemption);
    });

    /// <summary>The service accepts each code only once, even if its response is lost.</summary>
    [Fact]
    public void Gift_code_is_redeemed_once_even_if_the_service_is_slow_or_its_response_is_lost() =>
        TestDevice.Run(async device =>
    {
        using var scene = new TestScene();
        using var service = new HttpListener();
        // HttpListener accepts only prefixes that end with a slash.
        string address = $"http://127.0.0.1:{TestServer.FreePort()}/";
        service.Prefixes.Add(address);
        service.Start();
        var edition = Cloud.Edition with { GiftCodes = new(address, "cats", "MIAOW") };
        // The server gets the address of the local service through the changed edition, so it has
        // to restart before the first redemption.
        await device.Server.Restart(edition);
        await device.SignIn.SignInWithNewAccount();
        Assert.True(await Store.LoadAll());
        var exchange = scene.Root.Attach(new TapGiftPack());
        // The number is both the code and the expected balance. The service grants 5 coins for
        // each code, so the balance is 5 after the code "5" and 10 after the code "10".
        foreach (int coins in (int[])[5, 10])
        {
            var firstAttempt = Redeem(exchange, $"{coins}");
            await LoseResponse();
            // The server got a broken answer to its first call, so it calls the service a second
            // time for the same attempt. This call stays open while the player taps again.
            var call = await service.GetContextAsync();
            var secondAttempt = Redeem(exchange, $"{coins}");   // the player taps again
            await Task.Delay(300);               // real time: the request may or may not have reached the server by now
            call.Response.Close("""{"content_obj":[{"name":"金币","number":5}]}"""u8.ToArray(), willBlock: true);
            // Both attempts report the coins, but the balance below grows by 5, not by 10.
            Assert.Equal(["金币5", "金币5"], [await firstAttempt, await secondAttempt]);
            Assert.Equal(coins, (await Store.GetUserData())!.As<Account>().coin);
        }
        // This time the service answers properly, and the response from the game server to the
        // client is lost instead. The balance rises once, from 10 to 17.
        device.Disruption = Disruption.LoseResponse(nameof(RedeemGiftCode));
        var attemptWithLostResponse = Redeem(exchange, "unheard");
        (await service.GetContextAsync()).Response.Close("""{"content_obj":[{"name":"金币","number":7}]}"""u8.ToArray(),
            willBlock: true);
        Assert.Equal(("金币7", 17), (await attemptWithLostResponse, (await Store.GetUserData())!.As<Account>().coin));

        var attemptDuringUpdate = Redeem(exchange, "updated");
        var pendingCall = await service.GetContextAsync();
        // The restart begins while the call to the service is open, and is awaited only after the
        // service has answered. The redemption must outlast it and add its 3 coins to the 17.
        var restart = device.Server.Restart(edition);
        await Task.Delay(300);                   // real time: the request may or may not have reached the server by now
        pendingCall.Response.Close("""{"content_obj":[{"name":"金币","number":3}]}"""u8.ToArray(), willBlock: true);
        await restart;
        Assert.Equal("金币3", await attemptDuringUpdate);
        Assert.Equal(20, (await Store.GetUserData())!.As<Account>().coin);

        // If a response was lost, the service may have accepted the code. So the player mustn't read that the code was
        // used before.
        foreach (bool isResponseLost in (bool[])[true, false])
        {
            // Both rounds use the same code. The second one loses nothing itself, but the loss in
            // the first round has left the code in doubt, so it must end with "0", too, and not
            // with 100016.
            var attemptWithUsedCode = Redeem(exchange, "gone");
            if (isResponseLost) await LoseResponse();
            var refusal = (await service.GetContextAsync()).Response;
            refusal.StatusCode = 400;
            refusal.Close("""{"error":100016}"""u8.ToArray(), willBlock: true);
            Assert.Equal("0", await attemptWithUsedCode);
        }

        async Task LoseResponse()
        {
            // Announces 100 bytes, sends one and aborts, so the server sees that the service was
            // reached but can't read its answer.
            using var brokenResponse = (await service.GetContextAsync()).Response;
            brokenResponse.ContentLength64 = 100;
            brokenResponse.OutputStream.Write("{"u8);
            brokenResponse.Abort();
        }
    });

    /// <summary>
    /// Returns the name and number of the gift, such as "金币5", or the error code as text, such as
    /// "100016". Single demands exactly one gift, and SetResult throws if a second callback arrives
    /// for the same attempt.
    /// </summary>
    static Task<string> Redeem(TapGiftPack exchange, string code)
    {
        var result = new TaskCompletionSource<string>();
        exchange.ExchangeGiftPack(code,
            gift => result.SetResult(gift.content_obj.Single().name + gift.content_obj[0].number),
            failure => result.SetResult($"{failure.error}"));
        return result.Task;
    }

    /// <summary>The HTTP status of the response decides whether a code is accepted, not the content.</summary>
    [Fact]
    public void Gift_code_is_sent_to_its_service_in_a_signed_request_and_gives_coins() => TestDevice.Run(async device =>
    {
        using var scene = new TestScene();
        using var service = new HttpListener();
        string address = $"http://127.0.0.1:{TestServer.FreePort()}/";
        service.Prefixes.Add(address);
        service.Start();
        await device.Server.Restart(Cloud.Edition with { GiftCodes = new(address, "cats", "MIAOW") });
        await device.SignIn.SignInWithNewAccount();
        var exchange = scene.Root.Attach(new TapGiftPack());
        // The player's account hasn't been loaded and can't receive coins, so the client sends no code to the service.
        Assert.Equal("0", await Redeem(exchange, "a"));
        Assert.True(await Store.LoadAll());
        // The two responses have the same body, which contains both an error and coins, so the
        // status alone makes the difference.
        foreach (var (status, expected) in ((int, string)[])[(200, "金币5"), (400, "100016")])
        {
            var result = Redeem(exchange, "a\"b");
            var call = await service.GetContextAsync();
            string body = await new StreamReader(call.Request.InputStream).ReadToEndAsync();
            // The time differs in each run, so the test takes it from the request and computes the
            // expected signature from it.
            int time = JsonDocument.Parse(body).RootElement.GetProperty("timestamp").GetInt32();
            string signature = PlatformCodeService.GetSign(time, "MIAOW", "cats");
            // Compares the text, not the parsed JSON, so the order of the properties and the
            // escaped quote count as well.
            Assert.Equal("""{"client_id":"cats","gift_code":"a\u0022b",""" + $$"""
                "character_id":"{{Player.ObjectId}}","nonce_str":"MIAOW",
                """ + $$"""
                "timestamp":{{time}},"sign":"{{signature}}"}
                """, body);
            call.Response.StatusCode = status;
            byte[] response = """{"error":100016,"content_obj":[{"name":"金币","number":5}]}"""u8.ToArray();
            call.Response.Close(response, willBlock: true);
            Assert.Equal(expected, await result);
        }
        service.Stop();
        // The service can't be reached any more. The attempt must end with "0" and leave the
        // balance at the 5 coins of the accepted code.
        Assert.Equal("0", await Redeem(exchange, "a"));
        Assert.Equal(5, (await Store.GetUserData())!.As<Account>().coin);
        // The comparison above uses GetSign on both sides and would follow any change to it. This
        // fixed result pins the algorithm itself.
        Assert.Equal("40a4347508be632aa31f8092f6115f2d526ebf99",
            PlatformCodeService.GetSign(1700000000, "MIAOW", "velmoracatsandmice"));
    });
}
