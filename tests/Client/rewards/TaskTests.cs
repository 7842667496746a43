/*
 * Checks the daily tasks: their windows, the coins they pay and the change to a new day.
 * CompleteTasks gives the client and the server the same progress, after which the tests tap
 * through TaskView or send ClaimTaskRewards themselves. The clock is fixed, so a test moves to the
 * next day only by replacing it.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class TaskTests
{
    /// <summary>
    /// Looks up the list at each use, because a new day replaces it. It throws if no challenges are
    /// loaded.
    /// </summary>
    static List<DailyChallenge> Tasks => UserManager.Instance.todaysChallenges!.challenges;

    /// <summary>Stops the clock, because a new day would bring new tasks.</summary>
    public TaskTests() => DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{DateTime.UtcNow:O}");

    static async Task CompleteTasks(TestDevice device, params string[] actions)
    {
        var tasks = UserManager.Instance.todaysChallenges!;
        foreach (string action in actions) tasks.AddProgress(action, 30);
        // The server needs the same progress as the client, stored under the day that the fixed
        // clock shows in Beijing.
        await device.GivePlayer(DailyTaskProgress.Class,
            new() { ["day"] = Beijing.FormatDay(DateTimeUtil.GetBeiJingTime()), ["challenges"] = tasks.challenges });
    }

    [Fact]
    public void Response_about_one_task_does_not_close_the_window_of_another_task() => TestDevice.Play(async device =>
    {
        await CompleteTasks(device, "startMatch3", "winMatch2");
        var tasks = Panel.GetOrCreate<TaskView>(device.Screen.Scene);
        tasks.Open();
        device.Screen.Run(.5f, .05f);
        // The first claim is confirmed and its window closed, then the window of the second task
        // opens, with no wait in between. The response to the first claim must find the second
        // window open and leave it so.
        TapReceive(0);
        device.Tap("confirmLabel");
        device.Tap("cancelLabel");
        TapReceive(1);
        await device.Until(() => Tasks.Exists(static task => task.rewardReceived));
        Assert.True(device.IsShown("taskPopUp"));

        void TapReceive(int row) => device.Screen.App.Stage.Tap(tasks.Widgets.FindAll<Widget>("receiveButton")[row]);
    });

    [Fact]
    public void Claimed_coins_reach_the_balance_even_if_Esc_closes_the_window_that_shows_them() =>
        TestDevice.Play(async device =>
    {
        await CompleteTasks(device, "startMatch3", "winMatch2");
        var tasks = Panel.GetOrCreate<TaskView>(device.Screen.Scene);
        tasks.Open();
        await device.Press("receiveAllBtn");
        await device.Until(() => device.IsShown("taskPopUp"));
        device.Press(Key.Escape);
        Assert.False(device.IsShown("taskPopUp"));
        // Gives the displayed balance time to catch up before it is compared with the player's
        // coins.
        device.Screen.Run(3, .05f);
        Assert.Equal(Numbers.Format(UserManager.Instance.Coin), tasks.Widgets.Find<Widget>("coinTxt").Text);
    });

    [Fact]
    public void New_day_brings_new_tasks_once_the_old_rewards_are_claimed() => TestDevice.Play(async device =>
    {
        await CompleteTasks(device, "startMatch3");
        UserManager.Instance.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        await device.Until(() => device.IsShown("taskRedDot"));
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{DateTime.UtcNow.AddDays(1):O}");
        // A lastDay that isn't empty tells that the client has noticed the new day while rewards
        // of the old one are still open.
        await device.Until(static () => TapDataStorage.Instance.GetOwn<DailyTaskProgress>().lastDay != "");
        // Claims for the day of the challenges the client still holds, not for the new day of the
        // clock.
        var rewards = new ClaimTaskRewards(UserManager.Instance.todaysChallenges!.day, "start_match");
        var result = await TapDataStorage.Instance.Execute(rewards);
        Assert.Equal(Outcome.Done, result.Outcome);
        await device.Until(() => !device.IsShown("taskRedDot"));
        Assert.All(Tasks, static task => Assert.Equal(0, task.progress));
    });
}
