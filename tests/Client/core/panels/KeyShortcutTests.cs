/*
 * Presses Escape in a simulated match and on the home screen and checks what closes, what stays
 * open and when the settings appear. The match tests build their own TestMatch, open panels by
 * tapping buttons and send the key through PressEscape, with Run moving the match on between the
 * steps. The home test runs inside TestDevice.Play and presses the key on the device instead. A
 * further test lets time pass without any key and watches the duel rules vanish.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Social;
using Velmora.Client.Tests.Match;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class KeyShortcutTests
{
    [Fact]
    public void Esc_closes_the_topmost_panel_and_answers_a_question_with_no()
    {
        using var match = new TestMatch();
        var root = match.Scene.Root;
        match.Run(1);
        match.App.Stage.Tap("shopBtn");
        match.Run(.5f);
        Assert.True(root.Find("magicToggle").IsShown);
        Escape();
        Assert.False(root.Find("magicToggle").IsShown);

        match.App.Stage.Tap("settingBtn");
        match.Run(.5f);
        // The settings are open underneath, so this puts two layers on the screen and shows which
        // of them the next Escape reaches.
        PopUpUI.GetOrCreate(match.Scene).ShowPopUp("", "?", "yes", "no", () => Assert.Fail("Esc must not confirm"));
        match.Run(.5f);
        Escape();
        // One press removes one layer: the question is gone, the settings below it are still
        // there.
        Assert.Equal((false, true), (PopUpUI.GetOrCreate(match.Scene).IsShown, root.Find("settingContent").IsShown));
        Escape();
        Assert.False(root.Find("settingContent").IsShown);
        Escape();          // nothing is left to close, so the settings open: they contain the button to leave the match
        Assert.True(root.Find("disconnectBtn").Parent!.IsShown);

        void Escape() => PressEscape(match);
    }

    /// <summary>
    /// Lets the match run between press and release, so that it sees the key held down for a while,
    /// and again afterwards, so that the result can be checked at once.
    /// </summary>
    static void PressEscape(TestMatch match)
    {
        match.App.Keys.PressKey(Key.Escape);
        match.Run(.1f);
        match.App.Keys.ReleaseKey(Key.Escape);
        match.Run(.1f);
    }

    [Fact]
    public void Esc_closes_every_panel_of_a_match_before_it_opens_the_settings()
    {
        using var match = new TestMatch(mode: Sim.MatchModeType.Practice);
        var root = match.Scene.Root;
        match.Run(1);
        // This panel is made visible directly, as the test taps no button for it.
        root.Find("SoloRuleView").Visible = true;
        match.Run(.1f);
        PressEscape(match);
        Assert.False(root.Find("SoloRuleView").Visible || root.Find("settingContent").IsShown);
        (string, string)[] panels =
        [
            ("shopBtn", "magicToggle"), ("messageButton", "quickMessage"), ("statisticsBtn", "statisticsView"),
            ("minimap", "bigMap"), ("practiceBtn", "practiceContent")
        ];
        foreach (var (button, panel) in panels)
        {
            match.App.Stage.Tap(button);
            match.Run(.5f);
            Assert.True(root.Find(panel).IsShown, panel);
            PressEscape(match);
            // Fails in two cases: the panel ignored the key, or the key also opened the settings
            // behind it.
            Assert.False(root.Find(panel).IsShown || root.Find("settingContent").IsShown, panel);
        }
    }

    /// <summary>Players who don't find the close button still get to see the fight.</summary>
    [Fact]
    public void Duel_rules_disappear_by_themselves_after_fifteen_seconds()
    {
        using var match = new TestMatch(mode: Sim.MatchModeType.Solo);
        var rules = match.Scene.Root.Find("SoloRuleView");
        match.Run(1);
        Assert.True(rules.Visible);
        // Together with the first second this makes 16 seconds of match, so a limit of fifteen has
        // passed even if it counts from a little after the start.
        match.Run(15);
        Assert.False(rules.Visible);
    }

    [Fact]
    public void Esc_at_home_closes_windows_without_a_close_button_and_keeps_the_page_below() =>
        TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        await device.Until(() => device.IsShown("moreBtn"));
        // Taken after moreBtn has appeared, so that the last scene in the list is the one that
        // shows the menu.
        var scene = device.Screen.App.Scenes.All[^1];
        device.Tap("moreBtn");
        AssertEscCloses("MenuBar");

        Panel.GetOrCreate<PlayerDetails>(scene).ShowCard("", "", "Mochi", new(900, 500));
        device.Screen.Run(.5f);
        AssertEscCloses("cardAvatarImg");

        Panel.GetOrCreate<ModeView>(scene).Open();
        device.Screen.Run(.5f);
        scene.Root.Find<Widget>("ladderInfo").Click();
        AssertEscCloses("LadderPopup");
        // The popup was opened from this page. AssertEscCloses stops pressing once the popup is
        // hidden, so a closed page would mean that one press had closed both.
        Assert.True(Panel.GetOrCreate<ModeView>(scene).IsOpen);

        // Checks first that the widget is shown, because otherwise the loop would end after zero
        // presses and the test would pass without having tested anything. A widget that survives
        // five presses fails the last check.
        void AssertEscCloses(string widget)
        {
            Assert.True(device.IsShown(widget), widget);
            // The home screen opens some windows by itself. These close first.
            for (int i = 0; i < 5 && device.IsShown(widget); i++) device.Press(Key.Escape);
            Assert.False(device.IsShown(widget), widget);
        }
    });
}
