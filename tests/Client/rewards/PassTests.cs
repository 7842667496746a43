/*
 * Checks the season pass on a device with a server, opening its panel by the name "pass" from the
 * home scene. The tests cover the jump to the hero's level, the task page at the end of a season,
 * and the levels offered along with the elite pass. They change the clock or the player's level
 * first, then wait until the client has caught up.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class PassTests
{
    [Fact]
    public void Tap_on_the_hero_of_the_season_scrolls_to_its_level() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        var pass = Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], "pass")!;
        pass.Open();
        await device.Press("star");
        var levels = pass.Widgets.Find<ScrollList>("scrollRect");
        // The hero is at level 40, and the list stops two steps short of that number: 38 steps
        // from its start.
        Assert.Equal((40 - 2) * levels.Step.X, levels.Offset);
    });

    [Fact]
    public void Tasks_of_the_last_week_count_until_the_season_ends() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        var lastDay = BattlePassManager.Instance.Season.seasonEndTime.AddDays(-1);
        // The clock stands still one day before the end, so the remaining time is exactly 1 day
        // and 0 hours.
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{lastDay:O}");
        // The season has more cycles than weeks with tasks. Waiting for a later cycle makes sure
        // the last week's tasks are tested beyond their own week.
        await device.Until(static () => BattlePassManager.Instance.Season.cycle > BattlePassTasks.Weeks);
        var pass = Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], "pass")!;
        pass.Open();
        pass.Widgets.Find<Widget>("toggle1").Click();
        device.Screen.Run(.5f, .1f);
        // Hidden labels are found too and could hold the text for ended tasks, so they are left
        // out.
        string[] results = [.. pass.Widgets.FindAll<Widget>("resultTxt").Where(static text => text.IsShown)
            .Select(static text => text.Text)];
        Assert.NotEmpty(results);
        Assert.DoesNotContain(MenuManager.Localization("已结束"), results);
        string remainingTime = string.Format(MenuManager.Localization("本周剩余{0}天{1}小时"), 1, 0);
        var timeLabel = pass.Widgets.Find<Widget>("tipsTxt");
        Assert.Equal((remainingTime, true), (timeLabel.Text, timeLabel.IsShown));
        pass.Widgets.Find<Widget>("leftArrow").Click();
        Assert.False(timeLabel.IsShown);                                // the tasks of earlier weeks are over
    });

    [Fact]
    public void Elite_pass_is_offered_with_levels_only_if_enough_are_left() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        var pass = Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], "pass")!;
        // Level 12 gets the full offer of 30 levels, level 92 a smaller one of 28, and level 96
        // none.
        foreach (var (level, offer) in ((int, string)[])[(12, "+30 Lv"), (92, "+28 Lv"), (96, "")])
        {
            await device.GivePlayer<SeasonPass>(season => season.level = level);
            pass.Open();
            await device.Press("eliteLock");
            await device.Until(() => device.IsShown("buyElitePassView"));
            string shownOffer = device.IsShown("eliteMore") ? pass.Widgets.Find<Widget>("eliteLevels").Text : "";
            // The level stands on both sides so that a failure tells which case it was.
            Assert.Equal((level, offer), (level, shownOffer));
            // Escape leaves the purchase view, so the next pass doesn't find it still open.
            device.Press(Key.Escape);
            device.Screen.Run(.5f, .1f);
            pass.Close();
        }
    });
}
