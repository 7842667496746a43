using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>A practice match without a server, above a menu that still waits for the server.</summary>
[Trait("Needs", "server")]
public sealed class OfflinePracticeTests
{
    /// <summary>
    /// Within this many seconds, the menu asks again whether to retry the connection, unless a match covers the menu.
    /// </summary>
    const float RetryTime = 60;

    /// <summary>Opens the menu without a server, and agrees to try again.</summary>
    static async Task<MainMenu> OpenMenuOffline(TestDevice device)
    {
        device.IsOffline = true;
        Assert.False(await device.Enter());
        var home = new MainMenu();
        device.Show(home);
        await device.Until(() => PopUpUI.GetOrCreate(home).IsShown);
        device.Screen.App.Stage.Tap(PopUpUI.GetOrCreate(home).Node.Find("confirmLabel"));
        return home;
    }

    static async Task<Engine.Session> StartPractice(TestDevice device)
    {
        MenuManager.Instance!.PlayGame((int)MatchModeType.Practice);
        await device.Until(static () => RunningMatches.Current != null);
        return RunningMatches.Current!;
    }

    [Fact]
    public void Menu_below_a_match_asks_nothing_and_ignores_input() => TestDevice.Run(async device =>
    {
        var question = PopUpUI.GetOrCreate(await OpenMenuOffline(device)).Node;
        await StartPractice(device);
        device.Screen.Run(RetryTime, .1f);
        Assert.False(question.IsShown);
        question.Visible = true;                                    // the menu may also ask another question
        device.Press(Key.Escape);
        var stage = device.Screen.App.Stage;
        var button = question.Find("cancelLabel").Bounds.Middle * stage.PixelsPerUnit;
        stage.HandlePointer(0, TouchPhase.Down, button);
        stage.HandlePointer(0, TouchPhase.Up, button);
        Assert.False(device.Screen.App.IsClosing);
    });

    [Fact]
    public void Menu_below_a_match_opens_nothing_when_the_server_is_back() => TestDevice.Run(async device =>
    {
        TutorialStarter.IsOffered = true;
        var home = await OpenMenuOffline(device);
        device.Tap("shopBtn");
        var practice = await StartPractice(device);
        device.IsOffline = false;
        await device.Until(static () => LoginManager.PlayerLoaded.IsCompleted);      // the client tries again by itself
        device.Screen.Run(5, .1f);
        Assert.Equal(practice, RunningMatches.Current);
        Assert.False(Panel.FindOrNull(home, "shop") is { IsOpen: true });
    });

    [Fact]
    public void Play_button_doesnt_wait_for_a_server_that_has_already_failed_to_respond() =>
        TestDevice.Run(async device =>
    {
        TutorialStarter.IsOffered = true;
        var home = await OpenMenuOffline(device);
        device.Tap("play");
        Assert.True(Panel.FindOrNull(home, "modes") is { IsOpen: true });
    });
}
