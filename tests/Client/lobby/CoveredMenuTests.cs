/*
 * Signs in with the connection cut, lets the menu ask whether to try again and confirms, then
 * checks what that waiting menu does. All tests begin with OpenMenuOffline. Two of them go on with
 * Practise, which puts a practice match above the menu, and check that the menu below stays quiet
 * when time passes, keys are pressed or the server returns. The last one has no match and checks
 * that the play button still answers.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>A practice match without a server, above a menu that still waits for the server.</summary>
[Trait("Needs", "server")]
public sealed class CoveredMenuTests
{
    /// <summary>Seconds after which the menu would ask again.</summary>
    const float RetryTime = 60;

    /// <summary>Opens the menu without a server, and agrees to try again.</summary>
    static async Task<MainMenu> OpenMenuOffline(Device device)
    {
        device.IsCutOff = true;
        Assert.False(await device.Enter());
        var home = new MainMenu();
        device.Show(home);
        await device.Until(() => PopUpUI.Of(home).IsShown);
        device.Screen.App.Stage.Tap(PopUpUI.Of(home).Node.Find("confirmLabel"));
        return home;
    }

    /// <summary>
    /// Goes through MenuManager.Instance, so a menu must have been shown before. The match starts
    /// later than the call, hence the wait.
    /// </summary>
    static async Task<Engine.Session> Practise(Device device)
    {
        MenuManager.Instance!.PlayGame((int)MatchModeType.Practice);
        await device.Until(static () => RunningMatches.Current != null);
        return RunningMatches.Current!;
    }

    [Fact]
    public void Menu_below_a_match_asks_nothing_and_ignores_input() => Device.Run(async device =>
    {
        var question = PopUpUI.Of(await OpenMenuOffline(device)).Node;
        await Practise(device);
        // Runs through the whole retry time in steps of a tenth of a second, so a menu that still
        // counted would have asked by the end.
        device.Screen.Run(RetryTime, .1f);
        Assert.False(question.IsShown);
        question.Visible = true;                                    // any other question may appear down there
        device.Press(Key.Escape);
        var stage = device.Screen.App.Stage;
        // Down and up at the label's position make a tap on a place of the screen, not on the node
        // itself. Had Escape or this tap reached the question, the app would be closing.
        foreach (var phase in (Phase[])[Phase.Down, Phase.Up]) stage.Pointer(0, phase, question.Find("cancelLabel").Place.Middle * stage.K);
        Assert.False(device.Screen.App.IsClosing);
    });

    [Fact]
    public void Menu_below_a_match_opens_nothing_when_the_server_is_back() => Device.Run(async device =>
    {
        FirstLesson.IsOffered = true;
        var home = await OpenMenuOffline(device);
        // There is no account yet, so the shop can't open now. The wish stays pending and could be
        // carried out when the server is back, which must not happen above the match.
        device.Tap("shopBtn");
        var practice = await Practise(device);
        device.IsCutOff = false;
        await device.Until(static () => LoginManager.Record.IsCompleted);              // the client tries again by itself
        device.Screen.Run(5, .1f);
        // The pattern also holds if the shop was never created, because null isn't an open panel.
        // The match must be the same object as before.
        Assert.Equal((practice, true), (RunningMatches.Current, Panel.In(home, "shop") is not { IsOpen: true }));
    });

    [Fact]
    public void Play_button_doesnt_wait_for_a_server_that_has_already_failed_to_respond() => Device.Run(async device =>
    {
        FirstLesson.IsOffered = true;
        var home = await OpenMenuOffline(device);
        device.Tap("play");
        // Checked right after the tap without waiting, since the failed sign-in is already known
        // and the modes must open at once.
        Assert.True(Panel.In(home, "modes") is { IsOpen: true });
    });
}
