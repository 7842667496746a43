/*
 * Sends Escape to a match and to the home screen and checks the order in which things close. In a
 * match, Press holds the key down for a moment of running time, and the checks read the widgets
 * below the scene's root. The settings serve as the counter-check: they may appear when nothing
 * else is open, but not together with the closing of a panel. At home, Leaves repeats the key on a
 * device until a given widget is gone.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Social;
using Velmora.Client.Tests.Match;

namespace Velmora.Client.Tests.Core;

public sealed class WayOutTests
{
    [Fact]
    public void Esc_closes_what_lies_uppermost_and_says_no_to_a_question()
    {
        using var match = new TestMatch();
        var root = match.Scene.Root;
        match.Run(1);
        match.App.Stage.Tap("shopBtn");
        match.Run(.5f);
        Assert.True(root.Find("magicToggle").IsShown);
        Escape();
        Assert.False(root.Find("magicToggle").IsShown);

        // The settings are opened by their button here, so that they lie below the question as an
        // ordinary panel that Escape has to close.
        match.App.Stage.Tap("settingBtn");
        match.Run(.5f);
        // The callback belongs to the answer yes, so the test fails at once if Escape triggers it.
        PopUpUI.Of(match.Scene).ShowPopUp("", "?", "yes", "no", () => Assert.Fail("Esc is no yes"));
        match.Run(.5f);
        Escape();
        // Reads as: question hidden, settings still shown. The second Escape is needed to close
        // those.
        Assert.Equal((false, true), (PopUpUI.Of(match.Scene).IsShown, root.Find("settingContent").IsShown));
        Escape();
        Assert.False(root.Find("settingContent").IsShown);
        Escape();                                       // nothing is left to close: here is the way out of the match
        Assert.True(root.Find("disconnectBtn").Parent!.IsShown);

        void Escape() => Press(match);
    }

    /// <summary>
    /// The run after Down gives the match time to notice the key, and the run after Up gives it
    /// time to react before the caller checks the widgets.
    /// </summary>
    static void Press(TestMatch match)
    {
        match.App.Keys.Down(Key.Escape);
        match.Run(.1f);
        match.App.Keys.Up(Key.Escape);
        match.Run(.1f);
    }

    [Fact]
    public void Every_sheet_of_a_match_closes_before_the_settings_open()
    {
        using var match = new TestMatch(mode: Sim.MatchModeType.Practice);
        var root = match.Scene.Root;
        match.Run(1);
        // Sets the rules visible by hand in a Practice match, so that Escape has something to
        // close before any button has been tapped.
        root.Find("SoloRuleView").Visible = true;
        match.Run(.1f);
        Press(match);
        Assert.False(root.Find("SoloRuleView").Visible || root.Find("settingContent").IsShown);
        // Pairs the button to tap with a widget that is shown when its sheet is open. The sheets
        // are tried one after another in the same match, so each must be closed again before the
        // next tap.
        foreach (var (button, sheet) in new[] { ("shopBtn", "magicToggle"), ("messageButton", "quickMessage"),
            ("statisticsBtn", "statisticsView"), ("minimap", "bigMap"), ("practiceBtn", "practiceContent") })
        {
            match.App.Stage.Tap(button);
            match.Run(.5f);
            Assert.True(root.Find(sheet).IsShown, sheet);
            Press(match);
            // A single check covers both mistakes: a sheet that stays, and settings that open with
            // the same press.
            Assert.False(root.Find(sheet).IsShown || root.Find("settingContent").IsShown, sheet);
        }
    }

    /// <summary>Whoever never finds their cross sees the fight all the same.</summary>
    [Fact]
    public void The_rules_of_a_duel_go_by_themselves_once_they_have_been_read()
    {
        using var match = new TestMatch(mode: Sim.MatchModeType.Solo);
        var rules = match.Scene.Root.Find("SoloRuleView");
        match.Run(1);
        Assert.True(rules.Visible);
        // The match has then run for 16 seconds in total, one more than the wait itself.
        match.Run(15);
        Assert.False(rules.Visible);
    }

    [Fact]
    public void At_home_it_closes_what_has_no_cross_of_its_own_and_leaves_the_page_below_open() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        await device.Until(() => device.IsShown("moreBtn"));
        var scene = device.Screen.App.Scenes.All[^1];
        device.Tap("moreBtn");
        Leaves("MenuBar");

        Panel.Of<PlayerDetails>(scene).ShowCard("", "", "Mochi", new(900, 500));
        device.Screen.Run(.5f);
        Leaves("cardAvatarImg");

        Panel.Of<ModeView>(scene).Open();
        device.Screen.Run(.5f);
        scene.Root.Find<Widget>("ladderInfo").Click();
        Leaves("LadderPopup");
        // ModeView was open below LadderPopup and must outlive it: the presses end as soon as the
        // popup is hidden.
        Assert.True(Panel.Of<ModeView>(scene).IsOpen);

        // Needs the widget to be shown at the start, since the loop would otherwise press nothing
        // and the last check would hold by itself. Five presses are the upper limit.
        void Leaves(string widget)
        {
            Assert.True(device.IsShown(widget), widget);
            for (int i = 0; i < 5 && device.IsShown(widget); i++) device.Press(Key.Escape);          // home shows some things by itself: those first
            Assert.False(device.IsShown(widget), widget);
        }
    });
}
