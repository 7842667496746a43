/*
 * Checks what a client learns when its rules differ from the server's, and how it moves on from an
 * outdated server. One test alters a copy of the game data and sends that copy's fingerprint with
 * VerifyVersion. The other two start two real servers with equal data and imitate an outdated one
 * in the connection's interceptor, which lets the real request finish and then replaces the
 * response. Local variables that the test changes between requests decide which server counts as
 * old.
 */
using Velmora.Sim;
using Velmora.Sim.Tests;

namespace Velmora.Server.Tests;

/// <summary>The client and the server each use their own copies of the game's data.</summary>
public sealed class VersionTests
{
    [Theory]
    [InlineData("pethome/pethome.json", "\"price\": ", true)]
    [InlineData("heroes/dianmao/hero.json", "\"Health\": { \"Value\": ", true)]
    [InlineData("heroes/dianmao/hero.json", "\"Coins\": ", false)]                 // clients get prices from the server
    public async Task Client_with_different_rules_is_told_which_side_is_outdated(string file, string number,
        bool isDifferent)
    {
        await using var server = await TestServer.Start();
        using var oldData = new DataCopy(DataFolder.Find());
        // Puts a 1 in front of the number, as if 50 became 150, so the JSON stays valid but the
        // value differs.
        oldData.Replace(file, number, number + "1");
        string rules = Sim.Content.Load(oldData.Root).Fingerprint;
        // The version matters only when the fingerprints differ. A change that the fingerprint
        // ignores, like the one to Coins, gives 0 for both versions.
        foreach (var (version, code) in new[] { ("1.11", 1), ("99.0", CloudResult.ServerOutdated) })
        {
            var response = await server.Connect().Request(new VerifyVersion(version, "", rules));
            Assert.Equal(isDifferent ? code : 0, response.code);
        }
    }

    /// <summary>While servers are updated one after the other, some still have the previous version.</summary>
    [Fact]
    public async Task Updated_client_finds_an_updated_server()
    {
        await using var firstServer = await TestServer.Start();
        await using var secondServer = await TestServer.Start();
        Uri? oldServer = null;
        bool areAllOld = false;
        Connection player = null!;
        // Assigned apart from its declaration because the interceptor uses the variable.
        // TestServer.Connect didn't create this connection, so the test has to dispose it.
        player = new(firstServer.Address, secondServer.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            FailoverTimeout = Wait.Timeout, ProbeTimeout = Wait.Timeout,
            Interceptor = async (request, send) =>
            {
                var response = await send();
                var address = await player.GetAddress();
                // Whichever server answers first plays the old one.
                oldServer ??= address;
                if (address != oldServer && !areAllOld) return response;
                // VerifyVersion reports an outdated side in its result, while other requests fail
                // with an error code, so the two need different refusals.
                return request.Name == nameof(VerifyVersion)
                    ? response with { Result = CloudJson.Write(new CloudResult(1, "too old")) }
                    : response with { Code = CloudError.Outdated };
            }
        };
        var request = new VerifyVersion("99.0", "", GameContent.Content.Fingerprint);
        var response = await player.RequestFromAny(request, static response => response.code == 0);
        Assert.Equal(0, response.code);
        Assert.NotEqual(oldServer, await player.GetAddress());

        oldServer = await player.GetAddress();                          // as if a lost connection had led there
        Assert.NotEmpty(await player.Request(new AskRegions()));
        Assert.NotEqual(oldServer, await player.GetAddress());
        // Now both servers refuse, so the request must end with the error instead of switching
        // back and forth.
        areAllOld = true;
        await player.AssertRefused(CloudError.Outdated, new AskRegions());
        await player.DisposeAsync();
    }

    /// <summary>If each of them switched the server, they would get back to the outdated one.</summary>
    /// <param name="isOneLate">
    /// whether one refusal only arrives when the other request has already reached the next server
    /// </param>
    [Theory, InlineData(false), InlineData(true)]
    public async Task Requests_that_an_outdated_server_refuses_together_switch_the_server_once(bool isOneLate)
    {
        await using var firstServer = await TestServer.Start();
        await using var secondServer = await TestServer.Start();
        Uri? oldServer = null;
        int refusalCount = 0;
        TaskCompletionSource firstRefusal = new(), secondRefusal = new();
        Connection player = null!;
        player = new(firstServer.Address, secondServer.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            FailoverTimeout = Wait.Timeout, ProbeTimeout = Wait.Timeout,
            Interceptor = async (_, send) =>
            {
                var response = await send();
                if (await player.GetAddress() != oldServer) return response;
                // The first refusal is held back until the second request has its answer too, so
                // both have met the old server before either switches. The second waits until the
                // test releases it.
                int number = Interlocked.Increment(ref refusalCount);
                if (number == 2) firstRefusal.SetResult();
                await (number == 1 ? firstRefusal : secondRefusal).Task;
                return response with { Code = CloudError.Outdated };
            }
        };
        // Passes the interceptor unchanged, because oldServer is still null.
        await player.Request(new AskRegions());
        // Several times, because the connection is often closed before the second request would switch the server.
        for (int i = 0; i < 10; i++)
        {
            // No request is under way here, so the state can be reset. A TaskCompletionSource
            // completes only once, hence new ones for each round.
            refusalCount = 0;
            firstRefusal = new();
            secondRefusal = new();
            // The server reached in the last round is the old one now, so the two swap roles each
            // time.
            oldServer = await player.GetAddress();
            Task[] requests = [player.Request(new AskRegions()), player.Request(new AskRegions())];
            // The request refused first finishes on the next server before the other refusal
            // arrives. A second switch would lead back to oldServer.
            if (isOneLate) await Task.WhenAny(requests);
            secondRefusal.SetResult();
            await Task.WhenAll(requests);
            Assert.NotEqual(oldServer, await player.GetAddress());
        }
        await player.DisposeAsync();
    }
}
