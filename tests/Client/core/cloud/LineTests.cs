using System.Diagnostics;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class LineTests
{
    /// <summary>Seconds.</summary>
    const double Promised = 3, Quiet = 2;

    /// <summary>Nothing is on its way that would still arrive after the line has broken.</summary>
    static bool IsHeard => Cloud.Connection is { Unanswered: 0, SinceHeard.TotalSeconds: < 1 };

    /// <summary>By the game's own time: a slow machine makes it pass more slowly, and what the game is promised to notice comes no later.</summary>
    static async Task<double> Seconds(Device device, App app, Action<float> run, Func<bool> until, double most = 3 * Promised)
    {
        var (start, silence) = (app.Time, TimeSpan.Zero);
        while (!until() && app.Time - start < most)
        {
            await Task.Delay(17);               // clock: one picture
            run(1 / 60f);
            device.Time.Passing.Live();
            // On a busy machine a match may lose its line by itself, and what he hears about another one is the last that he hears.
            var now = Cloud.Connection.SinceHeard;
            if (device.IsCutOff && now < silence) start = app.Time;
            silence = now;
        }
        return app.Time - start;
    }

    /// <summary>Not at the first moment: that is told by the clock, as on a slow machine less of the game passes until then.</summary>
    static async Task IsTold(Func<Task<double>> until)
    {
        var watch = Stopwatch.StartNew();               // clock: see above
        Assert.InRange(await until(), 0, Promised);
        Assert.True(watch.Elapsed.TotalSeconds > 1, "one lost moment is no lost line");
    }

    [Fact, Trait("Long", "")]
    public void Who_loses_his_line_in_a_match_reads_so_within_three_seconds() => Device.Play(async device =>
    {
        using var match = new TestMatch();
        LineBand.ShowIn(match.App);
        var (band, ping) = (match.Scene.Root.Find("lineBand"), match.Scene.Root.Find<Widget>("PingText"));
        Task<double> Until(Func<bool> until, double most = 3 * Promised) => Seconds(device, match.App, time => match.Run(time), until, most);

        await Until(static () => false, 2);
        (int asked, device.LongestSilence) = (device.Asked, default);
        await Until(() => band.IsShown, 6);
        // where the whole machine stands still for so long, he hears nothing either
        if (device.LongestSilence.TotalSeconds < Quiet)
            Assert.Equal((false, true, 0), (band.IsShown, ping.Text.EndsWith("ms", StringComparison.Ordinal), device.Asked - asked));
        await Pass(() => !band.IsShown && IsHeard);
        device.IsCutOff = true;
        await IsTold(() => Until(() => band.IsShown));
        await Until(static () => false, 1);
        Assert.Equal("", ping.Text);
        device.IsCutOff = false;
        await Pass(static () => Cloud.Connection.SinceHeard.TotalSeconds < 1);
        Assert.InRange(await Until(() => !band.IsShown), 0, Promised);

        Task Pass(Func<bool> until) => device.Until(() =>
        {
            match.Run(1 / 60f);
            return until();
        });
    });

    /// <summary>And the other way round: then the match goes on.</summary>
    [Fact]
    public void So_does_he_whose_match_alone_is_away_while_the_lobby_answers() => Device.Play(async device =>
    {
        using var line = device.MatchLine = new();
        device.Show(new MainMenu());
        LineBand.ShowIn(device.Screen.App);
        MenuManager.Instance!.PlayGame((int)MatchModeType.Solo);
        await device.Until(static () => MenuManager.Room is { } room && room.Players.All(static player => player.Properties.Get(InPlayer.Side, 2) < 2));
        await device.Press("start");
        await device.Until(static () => RunningMatches.Current is { Verified.Global.Status: >= GamePlayStatus.Lobby });
        var match = RunningMatches.Current!;
        Assert.False(device.IsShown("lineBand"));

        line.IsSilent = true;
        await IsTold(() => Until(() => device.IsShown("lineBand")));
        Assert.Equal((false, false), (device.IsShown("HintTitle"), device.IsShown("TimeLeft")));          // nobody knows what is so
        line.IsSilent = false;
        await device.Until(() => !device.IsShown("lineBand") && IsHeard);

        device.IsCutOff = true;
        await IsTold(() => Until(() => device.IsShown("lineBand")));
        int tick = match.Verified.Tick;
        // On a busy machine it may have been the match that was away first.
        await device.Until(() => match.Verified.Tick > tick + match.Setup.TickRate && device.IsShown("lineBand"));

        Task<double> Until(Func<bool> until) => Seconds(device, device.Screen.App, time => device.Screen.Run(time, time), until);
    });
}
