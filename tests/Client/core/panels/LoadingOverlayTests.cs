/*
 * Checks how panels of the main menu behave while the server is unreachable or slow. The tests set
 * IsOffline or a Disruption on the device before they open a panel, look at the panel in that
 * state, then lift the obstacle and wait with Until for the outcome. The first two tests run
 * through Play; the last one uses Run and calls Enter itself, because it needs the time before the
 * account has loaded.
 */
using Velmora.Client.Lobby;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class LoadingOverlayTests
{
    [Fact]
    public void Page_says_that_it_is_empty_only_after_a_response_from_the_server() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        (string, string, string)[] panels =
        [
            ("mail", "emptyContent", "deleteBtn"),
            ("history", "emptyContent", "emptyContent"),
            ("petfeed", "emptyFeed", "emptyFeed")
        ];
        // The third name is the widget that proves a response has arrived. For mail it is
        // deleteBtn; for history and petfeed it is the hint itself, which was hidden offline and
        // must now appear.
        foreach (var (table, emptyHint, loadedWidget) in panels)
        {
            var panel = Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], table)!;
            // Set before Open, so that the panel's first request already fails and askAgain is
            // offered.
            device.IsOffline = true;
            panel.Open();
            await device.Until(() => device.IsShown("askAgain"));
            Assert.False(panel.Widgets.Find(emptyHint).Visible, table);

            device.IsOffline = false;
            device.Tap("askAgain");
            await device.Until(() => panel.Widgets.Find(loadedWidget).Visible);
            Assert.False(device.IsShown("askAgain"), table);
            panel.Close();
        }
    });

    [Fact]
    public void Panel_can_be_closed_while_it_waits_for_a_response() => TestDevice.Play(async device =>
    {
        // Holds back the responses to both requests, whose names are joined by a bar, until End is
        // called.
        var delay = device.Disruption = Disruption.DelayResponse($"{nameof(ClaimSignInReward)}|{nameof(FeedCat)}");
        UserManager.Instance.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        (string, string[])[] panels = [("signin", ["receiveBtn"]), ("pethome", ["catBtn", "foodBtn", "buyBtn"])];
        foreach (var (table, buttons) in panels)
        {
            var panel = Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], table)!;
            panel.Open();
            foreach (string button in buttons) await device.Press(button);
            // The panel must really be waiting before it is closed, or the test would prove
            // nothing about closing during a request.
            await device.Until(() => panel.Widgets.FindOrNull("waiting") is { IsShown: true });
            if (table == "signin")
                device.Screen.App.Stage.Tap(panel.Widgets.Find("firstWeekRewardsView").Find("close"));
            else
                for (int window = 0; window < 3; window++) device.Press(Key.Escape);
            // Checked while the responses are still held back, so closing can't depend on them.
            Assert.False(panel.IsOpen, table);
        }
        await delay.End();
    });

    [Fact]
    public void Panel_that_is_opened_too_early_appears_when_the_account_has_loaded() => TestDevice.Run(async device =>
    {
        var delay = device.Disruption = Disruption.Delay(nameof(LoadPlayer));
        // Not awaited here, since LoadPlayer is held back until End; the result is checked in the
        // last line.
        var entering = device.Enter();
        device.Show(new MainMenu());
        device.Tap("heroBtn");
        await device.Until(() => device.IsShown("walker"));
        var scene = device.Screen.App.Scenes.All[^1];
        Assert.False(Panel.IsAnyOpen(scene));

        // Neither this call nor the question that Escape dismisses may open a panel during the
        // wait, and they must not make the client forget the tap on heroBtn.
        MenuManager.Instance!.AIMatchPlay();
        PopUpUI.GetOrCreate(scene).ShowPopUp("", "?", "yes", "no");
        device.Screen.Run(.5f, .05f);
        device.Press(Key.Escape);
        Assert.False(Panel.IsAnyOpen(scene));

        await delay.End();
        // Looks up the scene anew on each try and accepts that the panel doesn't exist yet.
        await device.Until(() => Panel.FindOrNull(device.Screen.App.Scenes.All[^1], "heroes") is { IsOpen: true });
        Assert.NotEmpty(UserManager.Instance.herosPrice);
        Assert.True(await entering);
    });
}
