/*
 * Checks what happens to player actions when several devices or servers are involved. One test
 * follows the notices that a change sends to the devices of its player, one checks that a report
 * about a dead match ends in a final refusal, and one sends the same action from eight devices at
 * once. Devices of one player share a DeviceKey: the first signs in as new, and the others join
 * its account afterwards.
 */
using System.Collections.Concurrent;

namespace Velmora.Server.Tests.Rows;

public sealed class PlayerActionTests
{
    /// <summary>With PostgreSQL, the devices are connected to different servers.</summary>
    [Fact]
    public async Task Changed_rows_reach_all_devices_of_their_player_and_nobody_else()
    {
        await using var servers = await ServerProcesses.Start();
        using var key = DeviceKey.Create();
        await using var firstDevice = servers.All[0].Connect();
        // The last server differs from the first only if several are running. With a single one,
        // both devices are connected to it.
        await using var secondDevice = servers.All[^1].Connect();
        await using var stranger = servers.All[0].Connect();
        string player = (await firstDevice.SignIn(key, isNew: true)).Id;
        await secondDevice.SignIn(key, isNew: false);
        await stranger.SignIn(DeviceKey.Create(), isNew: true);
        foreach (var device in (Connection[])[firstDevice, secondDevice, stranger])
            await device.Request(new LoadPlayer());
        // Notices arrive while the test continues, hence the concurrent queues. The devices
        // subscribe after they have loaded the player, so the counts below concern the later
        // changes.
        ConcurrentQueue<RowsNotice> firstNotices = [], secondNotices = [], strangerNotices = [];
        firstDevice.Subscribe<RowsNotice>(firstNotices.Enqueue);
        secondDevice.Subscribe<RowsNotice>(secondNotices.Enqueue);
        stranger.Subscribe<RowsNotice>(strangerNotices.Enqueue);

        var coinsResult = await firstDevice.Request(new ClaimDailyCoins());
        // The refused claim changes no row, so it must not cause a notice: the counts below have
        // to be 1 and not 2.
        await Assert.ThrowsAsync<CloudException>(() => secondDevice.Request(new ClaimDailyCoins()));
        // A notice can arrive after the response to the request that caused it, so the test has to
        // wait for it. Waiting before the next change also fixes the order of the notices.
        await Wait.Until(() => (firstNotices.Count, secondNotices.Count) == (1, 1));
        var settings = await secondDevice.Request(new SaveSettings(PlayerSettings.Class,
            new Fields { [nameof(PlayerSettings.preparation)] = new { } }));
        await Wait.Until(() => (firstNotices.Count, secondNotices.Count) == (2, 2));
        (string, string, long)[] expectedNotices =
        [
            (player, Account.Class, coinsResult.Rows.Single().Updated), (player, PlayerSettings.Class, settings.Updated)
        ];
        // The Updated values come from the responses to the two requests, so this also shows that
        // a notice and a response describe the same version of the row.
        Assert.Equal(expectedNotices, firstNotices.Select(Describe));
        Assert.Equal(expectedNotices, secondNotices.Select(Describe));
        // This is checked last, when the other devices already have both notices, so that a
        // wrongly sent one has had time to arrive.
        Assert.Empty(strangerNotices);

        static (string, string, long) Describe(RowsNotice notice)
        {
            var row = notice.Rows.Single();
            return (notice.Player, row.Class, row.Updated);
        }
    }

    /// <summary>
    /// The device sends reports one after the other. So a report that is never accepted or refused delays all others.
    /// </summary>
    [Fact]
    public async Task Report_is_refused_if_the_match_will_never_have_a_result()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        await using var mimi = new Connection(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            Interceptor = async (_, send) =>
            {
                // Every response passes through here. Each TryLater moves the server's clock on by
                // a minute, so the server's waiting period passes without the test having to wait
                // that long.
                var response = await send();
                if (response.Code == CloudError.TryLater) clock.ElapsedTime += TimeSpan.FromMinutes(1);
                return response;
            }
        };
        string player = (await mimi.SignIn(DeviceKey.Create(), isNew: true)).Id;
        (string Match, RunningMatch Row)[] matches =
        [
            ("not simulated", new("here", "", 0, [], [], [], IsLost: true)),
            ("on a failed server", new("gone", "", 0, [], [], []))
        ];
        foreach (var (match, row) in matches)
        {
            await server.InsertSeat(match, player);
            await server.InsertRow(match, row);
            // This runs before each report. In the second round it shows that the lost match was
            // refused at once, without a single TryLater that would have moved the clock.
            Assert.Equal(TimeSpan.Zero, clock.ElapsedTime);
            await Wait.For(mimi.AssertRefused(CloudError.Gone, new Accuse(match, "tom", [3], "he sang")));
        }
        // Another server could have continued the second match, so the report had to wait.
        Assert.NotEqual(TimeSpan.Zero, clock.ElapsedTime);
    }

    /// <summary>All devices show the same state, and send the request at the same moment.</summary>
    [Fact]
    public async Task Action_that_eight_devices_request_at_once_is_carried_out_once()
    {
        await using var server = await TestServer.Start();
        using var key = DeviceKey.Create();
        var devices = Enumerable.Range(0, 8).Select(_ => server.Connect()).ToArray();
        string accountId = (await devices[0].SignIn(key, isNew: true)).Id;
        // The first device has already created the account, so the others can only join it.
        foreach (var device in devices[1..]) await device.SignIn(key, isNew: false);
        await devices[0].Request(new LoadPlayer());
        var cat = new PetCatInfo
        {
            goOutInfo = new() { id = 22, time = 5, count = PetHomeRules.ReturnedWithLetter }, money = 130
        };
        await server.ChangeRow(accountId, PetInfo.Class, new() { ["cats"] = new[] { cat } });

        // Had repeats the 130 that the cat was given above. All eight devices send this same
        // state, as if none knew of the others' requests.
        await RequestOnAllDevices(new GivePocketMoney(0, 100, Had: 130));
        await RequestOnAllDevices(new OpenCatLetter(0, Left: 5));
        await RequestOnAllDevices(new RollDice(From: 0, Multiple: 20));
        await server.ChangeRow(accountId, (PetInfo home) => home.draw = 1);
        await RequestOnAllDevices(new DrawCard(new bool[5]));
        await RequestOnAllDevices(new ClaimDailyCoins());

        // Exactly one device has to succeed, and the other seven have to be told AlreadyDone. Any
        // other code fails the test, because a device could take it for a real failure of the
        // action.
        async Task RequestOnAllDevices<T>(PlayerAction<T> action)
        {
            int successCount = 0;
            await Task.WhenAll(devices.Select(async device =>
            {
                try
                {
                    await device.Request(action);
                    // The responses can be handled on several threads at once, so a plain
                    // increment could lose a count.
                    Interlocked.Increment(ref successCount);
                }
                catch (CloudException exception)
                {
                    Assert.Equal((CloudError.AlreadyDone, action), (exception.Code, action));
                }
            }));
            Assert.Equal((1, action), (successCount, action));
        }
    }
}
