using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Who practises without a server has a menu below him that still waits for one.</summary>
[Trait("Needs", "server")]
public sealed class CoveredMenuTests
{
    /// <summary>Seconds: by then he would be asked again.</summary>
    const float Long = 60;

    /// <summary>He has been asked whether to try again, and has said yes.</summary>
    static async Task<MainMenu> ComeHome(Device device)
    {
        device.IsCutOff = true;
        Assert.False(await device.Enter());
        var home = new MainMenu();
        device.Show(home);
        await device.Until(() => PopUpUI.Of(home).IsShown);
        device.Screen.App.Stage.Tap(PopUpUI.Of(home).Node.Find("confirmLabel"));
        return home;
    }

    static async Task<Engine.Session> Practise(Device device)
    {
        MenuManager.Instance!.PlayGame((int)MatchModeType.Practice);
        await device.Until(static () => RunningMatches.Current != null);
        return RunningMatches.Current!;
    }

    [Fact]
    public void It_asks_nothing_and_hears_neither_keys_nor_touches() => Device.Run(async device =>
    {
        var question = PopUpUI.Of(await ComeHome(device)).Node;
        await Practise(device);
        device.Screen.Run(Long, .1f);
        Assert.False(question.IsShown);
        question.Visible = true;                                    // whoever else asks down there
        device.Press(Key.Escape);
        var stage = device.Screen.App.Stage;
        foreach (var phase in (Phase[])[Phase.Down, Phase.Up]) stage.Pointer(0, phase, question.Find("cancelLabel").Place.Middle * stage.K);
        Assert.False(device.Screen.App.IsClosing);
    });

    [Fact]
    public void It_opens_and_begins_nothing_when_the_server_comes() => Device.Run(async device =>
    {
        FirstLesson.IsOffered = true;
        var home = await ComeHome(device);
        device.Tap("shopBtn");
        var practice = await Practise(device);
        device.IsCutOff = false;
        await device.Until(static () => LoginManager.Record.IsCompleted);              // his game tries by itself
        device.Screen.Run(5, .1f);
        Assert.Equal((practice, true), (RunningMatches.Current, Panel.In(home, "shop") is not { IsOpen: true }));
    });

    [Fact]
    public void Before_it_a_newcomer_who_was_told_that_nobody_answers_doesnt_wait() => Device.Run(async device =>
    {
        FirstLesson.IsOffered = true;
        var home = await ComeHome(device);
        device.Tap("play");
        Assert.True(Panel.In(home, "modes") is { IsOpen: true });
    });
}
