/*
 * Checks what the main menu shows while an answer from the server is missing. The tests control
 * the device through IsCutOff or through a function that returns a task for a request: a finished
 * task lets it pass, an unfinished one holds it up. Each test creates the obstacle first, acts on
 * a panel or button, and completes the task or restores the connection near its end.
 */
using Velmora.Client.Lobby;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class WaitingTests
{
    [Fact]
    public void A_page_says_that_there_is_nothing_only_when_the_server_has_said_so() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        // Each entry names a panel, its hint for an empty page and the widget to wait for after
        // the second attempt. Where the last two are equal, the same hint that had to stay hidden
        // without an answer must appear with one.
        foreach (var (table, empty, then) in ((string, string, string)[])[("mail", "emptyContent", "deleteBtn"),
            ("history", "emptyContent", "emptyContent"), ("petfeed", "emptyFeed", "emptyFeed")])
        {
            var panel = Panel.Of(device.Screen.App.Scenes.All[^1], table)!;
            // Has to come before Open, because the panel is meant to fail at its first attempt.
            device.IsCutOff = true;
            panel.Open();
            await device.Until(() => device.IsShown("askAgain"));
            Assert.False(panel.Widgets.Find(empty).Visible, table);

            device.IsCutOff = false;
            device.Tap("askAgain");
            await device.Until(() => panel.Widgets.Find(then).Visible);
            Assert.False(device.IsShown("askAgain"), table);
            panel.Close();
        }
    });

    [Fact]
    public void Who_waits_for_an_answer_that_doesnt_come_can_leave() => Device.Play(async device =>
    {
        var answer = new TaskCompletionSource();
        // Both named requests share one task, so they stay unanswered together; other requests get
        // a completed task and go through.
        device.Late = request => request.Name is nameof(ClaimDay) or nameof(FeedCat) ? answer.Task : Task.CompletedTask;
        UserManager.Instance.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        foreach (var (table, buttons) in ((string, string[])[])[("signin", ["receiveBtn"]), ("pethome", ["catBtn", "foodBtn", "buyBtn"])])
        {
            var panel = Panel.Of(device.Screen.App.Scenes.All[^1], table)!;
            panel.Open();
            foreach (string button in buttons) await device.Press(button);
            await device.Until(() => panel.Widgets.Seek("waiting") is { IsShown: true });
            // The two panels are left in different ways: signin by the close widget inside
            // firstWeekRewardsView, pethome by three presses of Escape.
            if (table == "signin") device.Screen.App.Stage.Tap(panel.Widgets.Find("firstWeekRewardsView").Find("close"));
            else for (int window = 0; window < 3; window++) device.Press(Key.Escape);
            Assert.False(panel.IsOpen, table);
        }
        // Releases the held requests after both panels have been closed, so the answers come when
        // nobody waits for them on the screen.
        answer.SetResult();
    });

    [Fact]
    public void What_is_opened_before_the_account_is_there_opens_with_it() => Device.Run(async device =>
    {
        var road = new TaskCompletionSource();
        // Holds up ComeIn alone. With everything else passing, the menu can be shown and tapped
        // although the account isn't there.
        device.Delay = envelope => envelope.Name == nameof(ComeIn) ? road.Task : Task.CompletedTask;
        // Awaiting this here would block the test, as road is completed further down.
        var entering = device.Enter();
        device.Show(new MainMenu());
        device.Tap("heroBtn");
        await device.Until(() => device.IsShown("walker"));
        var scene = device.Screen.App.Scenes.All[^1];
        // The tap on heroBtn has brought up the walker, but no panel yet.
        Assert.False(Panel.IsAnyOpen(scene));

        MenuManager.Instance!.AIMatchPlay();
        PopUpUI.Of(scene).ShowPopUp("", "?", "yes", "no");
        device.Screen.Run(.5f, .05f);
        device.Press(Key.Escape);
        Assert.False(Panel.IsAnyOpen(scene));

        road.SetResult();
        // The tap from before the wait takes effect now, although a question was answered with
        // Escape in between. The scene is fetched again on each check.
        await device.Until(() => Panel.In(device.Screen.App.Scenes.All[^1], "heroes") is { IsOpen: true });
        Assert.NotEmpty(UserManager.Instance.herosPrice);
        Assert.True(await entering);
    });
}
