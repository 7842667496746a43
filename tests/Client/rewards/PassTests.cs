using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class PassTests
{
    [Fact]
    public void A_tap_on_who_can_be_won_leads_to_his_level() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        var pass = Panel.Of(device.Screen.App.Scenes.All[^1], "pass")!;
        pass.Open();
        await device.Press("star");
        var path = pass.Widgets.Find<ScrollList>("scrollRect");
        Assert.Equal((40 - 2) * path.Step.X, path.Offset);
    });

    [Fact]
    public void Levels_come_with_the_elite_pass_as_long_as_they_are_worth_their_price() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        var pass = Panel.Of(device.Screen.App.Scenes.All[^1], "pass")!;
        foreach (var (level, offer) in ((int, string)[])[(12, "+30 Lv"), (92, "+28 Lv"), (96, "")])
        {
            await device.Have<SeasonPass>(season => season.level = level);
            pass.Open();
            await device.Press("eliteLock");
            await device.Until(() => device.IsShown("buyElitePassView"));
            Assert.Equal((level, offer), (level, device.IsShown("eliteMore") ? pass.Widgets.Find<Widget>("eliteLevels").Text : ""));
            device.Press(Key.Escape);
            device.Screen.Run(.5f, .1f);
            pass.Close();
        }
    });
}
