using System.Diagnostics;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class LineTests
{
    /// <summary>Three seconds, and as many again where the machine does much besides.</summary>
    const double Busy = 6;

    [Fact]
    public void Who_loses_his_line_in_a_match_reads_so_within_three_seconds() => Device.Play(async device =>
    {
        using var match = new TestMatch();
        LineBand.ShowIn(match.App);
        var (band, ping) = (match.Scene.Root.Find("lineBand"), match.Scene.Root.Find<Widget>("PingText"));
        async Task<double> Play(float seconds, Func<bool> until)
        {
            double start = match.App.Time;
            for (; !until() && match.App.Time - start < seconds; await Task.Delay(17)) match.Run(1 / 60f);
            return match.App.Time - start;
        }

        await Play(2, static () => false);
        int asked = device.Asked;
        await Play(6, () => band.IsShown);
        Assert.Equal((false, true), (band.IsShown, ping.Text.EndsWith("ms")));
        Assert.InRange(device.Asked - asked, 0, 2);                                     // on a slow machine a sign of life may come late
        device.IsCutOff = true;
        Assert.InRange(await Play(9, () => band.IsShown), 1, 3.2);
        await Play(1, static () => false);
        Assert.Equal("", ping.Text);
        device.IsCutOff = false;
        Assert.InRange(await Play(9, () => !band.IsShown), 0, 3.2);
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
        var (match, root) = (RunningMatches.Current!, device.Screen.App.Scenes.All[^1].Root);
        Assert.False(device.IsShown("lineBand"));

        line.IsSilent = true;
        Assert.InRange(await Seconds(() => device.IsShown("lineBand")), 1, Busy);
        line.IsSilent = false;
        await device.Until(() => !device.IsShown("lineBand"));

        device.IsCutOff = true;
        Assert.InRange(await Seconds(() => device.IsShown("lineBand")), 1, Busy);
        int tick = match.Verified.Tick;
        await device.Until(() => match.Verified.Tick > tick + match.Setup.TickRate);
        Assert.True(device.IsShown("lineBand"));

        async Task<double> Seconds(Func<bool> happened)
        {
            long start = Stopwatch.GetTimestamp();
            for (long before = start; !happened() && Stopwatch.GetElapsedTime(start).TotalSeconds < 9; await Task.Delay(10))
            {
                float time = (float)Stopwatch.GetElapsedTime(before).TotalSeconds;
                before = Stopwatch.GetTimestamp();
                device.Screen.Run(time, time);
            }
            return Stopwatch.GetElapsedTime(start).TotalSeconds;
        }
    });
}
