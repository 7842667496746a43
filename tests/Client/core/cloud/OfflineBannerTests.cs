using System.Diagnostics;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Match;
using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class OfflineBannerTests
{
    /// <summary>
    /// Maximum seconds until the banner appears or disappears, and seconds without heartbeats that the banner ignores.
    /// </summary>
    const double MaxBannerDelay = 3, MaxHeartbeatPause = 2;

    /// <summary>
    /// Whether the connection works and no request waits for a response. Such a response could arrive after the test
    /// has cut the connection.
    /// </summary>
    static bool IsConnectedAndIdle =>
        Cloud.Connection is { PendingRequests: 0, TimeSinceLastMessage.TotalSeconds: < 1 };

    /// <summary>
    /// Runs the client until a condition is met, and returns the seconds that have passed on the client's clock. The
    /// banner uses that clock, too, which is slower on a slow machine.
    /// </summary>
    static async Task<double> MeasureSeconds(TestDevice device, App app, Action<float> run, Func<bool> condition,
        double maxSeconds = 3 * MaxBannerDelay)
    {
        var start = app.Time;
        var silence = TimeSpan.Zero;
        while (!condition() && app.Time - start < maxSeconds)
        {
            await Task.Delay(17);               // real time: one frame
            run(1 / 60f);
            device.ServerTime.MatchTime.KeepRunning();
            // On a busy machine, the match may reconnect, and the response arrives even while the device is offline. So
            // the measurement starts again with each message.
            var currentSilence = Cloud.Connection.TimeSinceLastMessage;
            if (device.IsOffline && currentSilence < silence) start = app.Time;
            silence = currentSilence;
        }
        return app.Time - start;
    }

    /// <summary>
    /// Checks that the banner appears in time, but not within the first second. That second is measured in real time,
    /// because the client's clock is slower on a slow machine.
    /// </summary>
    static async Task AssertBannerInTime(Func<Task<double>> measureDelay)
    {
        var watch = Stopwatch.StartNew();               // real time: the client's clock is slower
        Assert.InRange(await measureDelay(), 0, MaxBannerDelay);
        Assert.True(watch.Elapsed.TotalSeconds > 1, "the banner appeared after an interruption of less than a second");
    }

    [Fact, Trait("Long", "")]
    public void Offline_banner_appears_in_a_match_within_three_seconds() => TestDevice.Play(async device =>
    {
        using var match = new TestMatch();
        ConnectionBanner.ShowIn(match.App);
        var banner = match.Scene.Root.Find("lineBand");
        var ping = match.Scene.Root.Find<Widget>("PingText");
        Task<double> MeasureUntil(Func<bool> condition, double maxSeconds = 3 * MaxBannerDelay) =>
            MeasureSeconds(device, match.App, time => match.Run(time), condition, maxSeconds);

        await MeasureUntil(static () => false, 2);
        int requestCount = device.RequestCount;
        device.MaxSilence = default;
        await MeasureUntil(() => banner.IsShown, 6);
        // If the machine itself has stopped for a while, heartbeats were missing, so the banner may have appeared.
        if (device.MaxSilence.TotalSeconds < MaxHeartbeatPause)
        {
            Assert.False(banner.IsShown);
            Assert.EndsWith("ms", ping.Text);
            Assert.Equal(requestCount, device.RequestCount);
        }
        await RunUntil(() => !banner.IsShown && IsConnectedAndIdle);
        device.IsOffline = true;
        await AssertBannerInTime(() => MeasureUntil(() => banner.IsShown));
        await MeasureUntil(static () => false, 1);
        Assert.Equal("", ping.Text);
        device.IsOffline = false;
        await RunUntil(static () => Cloud.Connection.TimeSinceLastMessage.TotalSeconds < 1);
        Assert.InRange(await MeasureUntil(() => !banner.IsShown), 0, MaxBannerDelay);

        Task RunUntil(Func<bool> condition) => device.Until(() =>
        {
            match.Run(1 / 60f);
            return condition();
        });
    });

    /// <summary>If only the lobby is unreachable, the match continues.</summary>
    [Fact]
    public void Offline_banner_appears_if_either_the_match_or_the_lobby_is_unreachable() =>
        TestDevice.Play(async device =>
    {
        using var proxy = device.RelayProxy = new();
        device.Show(new MainMenu());
        ConnectionBanner.ShowIn(device.Screen.App);
        MenuManager.Instance!.PlayGame((int)MatchModeType.Solo);
        await device.Until(static () => MenuManager.Room is { } room
            && room.Players.All(static player => player.Properties.Get(PlayerProperties.Side, 2) < 2));
        await device.Press("start");
        // On a busy machine, the match may have been stalled for a moment.
        await device.Until(() => !device.IsShown("lineBand") && RunningMatches.Current is RelaySession
            { IsStalled: false, Verified.Global.Status: >= GamePlayStatus.Lobby });
        var match = RunningMatches.Current!;

        proxy.DropsPackets = true;
        await AssertBannerInTime(() => MeasureUntil(() => device.IsShown("lineBand")));
        // Without a connection, the client knows neither the phase of the match nor the remaining time.
        Assert.Equal((false, false), (device.IsShown("HintTitle"), device.IsShown("TimeLeft")));
        proxy.DropsPackets = false;
        await device.Until(() => !device.IsShown("lineBand") && IsConnectedAndIdle);

        device.IsOffline = true;
        await AssertBannerInTime(() => MeasureUntil(() => device.IsShown("lineBand")));
        int tick = match.Verified.Tick;
        // On a busy machine, the banner may have appeared because the match was unreachable for a moment. So the test
        // waits until the match has continued for a second.
        await device.Until(() => match.Verified.Tick > tick + match.Setup.TickRate && device.IsShown("lineBand"));

        Task<double> MeasureUntil(Func<bool> condition) =>
            MeasureSeconds(device, device.Screen.App, time => device.Screen.Run(time, time), condition);
    });

    /// <summary>The server's disk is full, for example, but the connection works.</summary>
    [Fact]
    public void Banner_appears_while_the_server_or_the_device_cant_store_what_the_player_does() =>
        TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        ConnectionBanner.ShowIn(device.Screen.App);
        device.Disruption = Disruption.Fail(nameof(ClaimDailyCoins), CloudError.TryLater);
        var claim = Cloud.Connection.Request(new ClaimDailyCoins());
        await device.Until(() => device.IsShown("lineBand") && !Cloud.Connectivity.IsOffline);
        device.Disruption = null;
        await claim;
        await device.Until(() => !device.IsShown("lineBand"));

        var preferences = device.Screen.App.Preferences;
        string obstacle = Directory.CreateDirectory(device.Screen.PreferencesFile + ".new").FullName;
        preferences.SetInt("volume", 3);
        preferences.Save();
        await device.Until(() => device.IsShown("lineBand"));
        Directory.Delete(obstacle);
        preferences.Save();
        await device.Until(() => !device.IsShown("lineBand"));
    });
}
