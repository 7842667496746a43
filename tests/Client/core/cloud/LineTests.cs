using Velmora.Client.Lobby;
using Velmora.Client.Tests.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class LineTests
{
    const double Promised = 3;

    /// <summary>By the game's own time: a slow machine makes it pass more slowly, and what the game is promised to notice comes no later.</summary>
    static async Task<double> Seconds(App app, Action<float> run, Func<bool> until, double most = 3 * Promised)
    {
        double start = app.Time;
        for (; !until() && app.Time - start < most; await Task.Delay(17)) run(1 / 60f);
        return app.Time - start;
    }

    [Fact]
    public void Who_loses_his_line_in_a_match_reads_so_within_three_seconds() => Device.Play(async device =>
    {
        using var match = new TestMatch();
        LineBand.ShowIn(match.App);
        var (band, ping) = (match.Scene.Root.Find("lineBand"), match.Scene.Root.Find<Widget>("PingText"));
        Task<double> Until(Func<bool> until, double most = 3 * Promised) => Seconds(match.App, time => match.Run(time), until, most);

        await Until(static () => false, 2);
        int asked = device.Asked;
        await Until(() => band.IsShown, 6);
        Assert.Equal((false, true), (band.IsShown, ping.Text.EndsWith("ms")));
        Assert.InRange(device.Asked - asked, 0, 2);                                     // on a slow machine a sign of life may come late
        device.IsCutOff = true;
        Assert.InRange(await Until(() => band.IsShown), 1, Promised);
        await Until(static () => false, 1);
        Assert.Equal("", ping.Text);
        device.IsCutOff = false;
        Assert.InRange(await Until(() => !band.IsShown), 0, Promised);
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
        Assert.InRange(await Until(() => device.IsShown("lineBand")), 1, Promised);
        Assert.Equal((false, false), (device.IsShown("HintTitle"), device.IsShown("TimeLeft")));          // nobody knows what is so
        line.IsSilent = false;
        await device.Until(() => !device.IsShown("lineBand"));

        device.IsCutOff = true;
        Assert.InRange(await Until(() => device.IsShown("lineBand")), 1, Promised);
        int tick = match.Verified.Tick;
        await device.Until(() => match.Verified.Tick > tick + match.Setup.TickRate);
        Assert.True(device.IsShown("lineBand"));

        Task<double> Until(Func<bool> until) => Seconds(device.Screen.App, time => device.Screen.Run(time, time), until);
    });
}
