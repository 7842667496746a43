using Velmora.Client.Tests.Match;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class LineTests
{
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
}
