/*
 * Works the layout editor with taps and drags as a player would, and checks where controls end up,
 * how large and opaque they are, and which layout a later match uses. A test opens the editor,
 * drags controls or the knobs of its sliders, and ends with determine to keep the changes, cancel
 * to drop them, or reset to return to the default. The tests inside TestDevice.Play also sign out
 * and in again, to see what the account keeps.
 */
using System.Globalization;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Match;

[Trait("Needs", "server")]
public sealed class LayoutTests
{
    const string CurrentKey = "LAST-CUSTOM-LAYOUT-DATA-V2", DefaultKey = "LAST-CUSTOM-LAYOUT-INITIAL-DATA-V2";

    /// <summary>
    /// Updates the layout before reading it, because callers also ask right after a tap, when no
    /// frame has run that would have moved the control.
    /// </summary>
    static Vector2 GetCentre(TestMatch match, string control)
    {
        match.App.Stage.UpdateLayout();
        return match.Scene.Root.Find(control).Bounds.Middle;
    }

    /// <summary>
    /// Start and offset are in the units of the stage and are converted to pixels for the pointer.
    /// The short run afterwards lets the match react before the caller measures.
    /// </summary>
    static void Drag(TestMatch match, Vector2 start, Vector2 offset)
    {
        var stage = match.App.Stage;
        stage.HandlePointer(1, TouchPhase.Down, start * stage.PixelsPerUnit);
        stage.HandlePointer(1, TouchPhase.Move, (start + offset) * stage.PixelsPerUnit);
        stage.HandlePointer(1, TouchPhase.Up, (start + offset) * stage.PixelsPerUnit);
        match.Run(.05f);
    }

    static void OpenEditor(TestMatch match)
    {
        match.Run(.3f);
        match.App.Stage.Tap("settingBtn");
        match.App.Stage.Tap("layoutBtn");
        match.Run(.1f);
    }

    [Fact]
    public void Layout_editor_moves_resizes_and_fades_a_control_with_all_its_parts()
    {
        using var match = new TestMatch();
        var root = match.Scene.Root;
        OpenEditor(match);
        var oldPosition = GetCentre(match, "Skill1");
        var offset = new Vector2(-200, -90);
        // Takes hold beside the centre, so the check below also shows that the control moves by
        // the offset and doesn't jump to the finger.
        Drag(match, oldPosition + new Vector2(10, 5), offset);
        var size = root.Find("customLayout").Find("slider");
        var opacity = root.Find("slider2");
        // Both knobs are dragged far enough to reach the ends of their sliders, so the test
        // needn't know the sliders' widths.
        Drag(match, size.Find("knob").Bounds.Middle, new(500, 0));
        Drag(match, opacity.Find("knob").Bounds.Middle, new(-500, 0));
        Assert.Equal(("150%", "0%"), (size.Find<Widget>("value").Text, opacity.Find<Widget>("value").Text));
        foreach (string part in (string[])["Skill1", "UiSkill1", "circleHighlight"])
            Assert.Equal(oldPosition + offset, GetCentre(match, part));
        // The usual width of 160 at 150% gives 240.
        Assert.Equal((240, 240), (root.Find("Skill1").Bounds.Width, root.Find("UiSkill1").Bounds.Width));
        Assert.Equal(0, root.Find("UiSkill1").Alpha);
        Drag(match, GetCentre(match, "LevelUpSkill0"), new(0, -50));
        Assert.False(opacity.Find("slideBar").Enabled);                  // the opacity of buttons for learning is fixed
        // Dragging the button in the editor must not count as a press that learns a skill.
        Assert.Equal(InputManager.None, InputManager.levelUpSkillId);
        match.App.Stage.Tap("cancel");
        match.Run(.1f);
        Assert.Equal(oldPosition, GetCentre(match, "UiSkill1"));
        Assert.Equal((160, 1), (root.Find("Skill1").Bounds.Width, root.Find("UiSkill1").Alpha));
        Assert.True(root.Find("settingBtn").IsShown);
    }

    [Fact]
    public void Layout_editor_keeps_controls_within_reach_at_the_edge_and_under_its_panel()
    {
        using var match = new TestMatch();
        var root = match.Scene.Root;
        OpenEditor(match);
        Drag(match, GetCentre(match, "Skill1"), new(3000, -3000));
        Drag(match, root.Find("customLayout").Find("slider").Find("knob").Bounds.Middle, new(500, 0));
        // Enlarged to 240, the button needs 120 between its centre and the right edge, so x stops
        // at 1800. At the top, a further 120 stay free, so y stops at 240.
        Assert.Equal(new(1920 - 120, 120 + 120), GetCentre(match, "Skill1"));
        Drag(match, GetCentre(match, "SkillCancel"), new(0, 20));
        Drag(match, root.Find("slider2").Find("knob").Bounds.Middle, new(-500, 0));
        // The offset is the target minus the present centre, which puts the button exactly at
        // (960, 300), where the panel will cover it.
        Drag(match, GetCentre(match, "Atk0"), new Vector2(960, 300) - GetCentre(match, "Atk0"));
        match.App.Stage.Tap("determine");
        match.Run(.1f);
        Assert.Equal((new Vector2(1668, 472), 0), (GetCentre(match, "SkillCancel"), root.Find("SkillCancel").Alpha));

        match.App.Stage.Tap("settingBtn");
        match.App.Stage.Tap("layoutBtn");
        match.Run(.1f);
        // The tap fails because the panel lies over the button. The panel is then dragged away by
        // its corner, and the same button can be moved.
        Assert.Throws<InvalidOperationException>(() => match.App.Stage.Tap("Atk0"));
        Drag(match, root.Find("customLayout").Bounds.Position + new Vector2(20, 20), new(-2000, 2000));
        Drag(match, GetCentre(match, "Atk0"), new(300, 0));
        Assert.Equal(new(1260, 300), GetCentre(match, "Atk0"));
        match.App.Stage.Tap("cancel");
    }

    [Fact]
    public void Stick_works_where_the_layout_editor_puts_it_and_stays_in_its_quarter_of_the_screen()
    {
        using var match = new TestMatch();
        OpenEditor(match);
        // The drag aims far beyond the middle of the screen, where the stick has to stop: 960 is
        // half of 1920.
        Drag(match, GetCentre(match, "dpadInner"), new(2000, -2000));
        Assert.Equal(new(960, 540), GetCentre(match, "dpadInner"));
        match.App.Stage.Tap("determine");
        match.Run(.1f);
        var position = GetCentre(match, "dpadInner") + new Vector2(100, -100);  // outside the corner for the stick
        match.App.Stage.HandlePointer(1, TouchPhase.Down, position);
        match.App.Stage.HandlePointer(1, TouchPhase.Move, position + new Vector2(0, -80));
        match.Run(.05f);
        // The finger went up, which lowers y on the stage, but the input's Y must be positive.
        Assert.True(InputManager.inputUV is { Y: > .3f, X: < .01f });
        match.App.Stage.HandlePointer(1, TouchPhase.Up, position);
        match.Run(.05f);
        Assert.Equal(new(960, 540), GetCentre(match, "dpadInner"));
    }

    [Fact]
    public void Layout_follows_the_account_to_another_device_and_can_be_reset_there() => TestDevice.Play(async device =>
    {
        // With a decimal comma, a layout written or read by the rules of the current culture would
        // break. The offset of -300.25 below has decimals to reveal this.
        CultureInfo.CurrentCulture = new("") { NumberFormat = { NumberDecimalSeparator = "," } };
        Vector2 defaultPosition, chosenPosition;
        using (var match = new TestMatch())
        {
            defaultPosition = GetCentre(match, "Atk0");
            OpenEditor(match);
            Drag(match, defaultPosition, new(-300.25f, -200));
            match.App.Stage.Tap("determine");
            chosenPosition = GetCentre(match, "Atk0");
            Assert.Equal(defaultPosition + new Vector2(-300.25f, -200), chosenPosition);
            Assert.Equal(45, match.App.Preferences.GetText(CurrentKey).Split('/').Length);
            // The layout must have reached the storage before signing out, or there would be
            // nothing to load later.
            await TapDataStorage.Instance.WaitForWrites();
        }
        await device.SignIn.SignOut();
        // Signing out is followed by clearing the user's data in memory, so the next match starts
        // from the default and the later one can get the chosen place only through the account.
        UserManager.Instance.ForgetAccount();
        using (var match = new TestMatch()) Assert.Equal(defaultPosition, GetCentre(match, "Atk0"));
        Assert.True(await device.Enter());
        using (var match = new TestMatch())
        {
            Assert.Equal(chosenPosition, GetCentre(match, "Atk0"));
            OpenEditor(match);
            match.App.Stage.Tap("reset");
            Assert.Equal(defaultPosition, GetCentre(match, "Atk0"));
            Assert.Equal(UserManager.Instance.customLayout[DefaultKey], UserManager.Instance.customLayout[CurrentKey]);
        }
    });

    [Fact]
    public void Layout_that_was_chosen_before_the_account_loaded_replaces_the_accounts() =>
        TestDevice.Play(async device =>
    {
        // Gives the account a layout of its own first, which the one chosen while signed out must
        // then replace.
        using (var match = new TestMatch()) Choose(match, new(-300, -200));
        await TapDataStorage.Instance.WaitForWrites();
        await device.SignIn.SignOut();
        UserManager.Instance.ForgetAccount();
        Vector2 chosenPosition;
        Dictionary<string, string> layouts;
        using (var match = new TestMatch())
        {
            chosenPosition = Choose(match, new(-100, -100));
            var preferences = match.App.Preferences;
            // Keeps the layout entries of this match's preferences, because the match after
            // signing in gets them through setPreferences.
            layouts = preferences.Names.Where(static name => name.Contains("LAYOUT"))
                .ToDictionary(static name => name, name => preferences.GetText(name));
        }
        Assert.True(await device.Enter());
        using (var match = new TestMatch(setPreferences: preferences =>
        {
            foreach (var (name, layout) in layouts) preferences.SetText(name, layout);
        }))
            Assert.Equal(chosenPosition, GetCentre(match, "Atk0"));
        // This match gets no layout through its preferences, so the chosen place must come from
        // the user's data, where it has replaced the account's earlier one.
        using (var match = new TestMatch()) Assert.Equal(chosenPosition, GetCentre(match, "Atk0"));

        static Vector2 Choose(TestMatch match, Vector2 offset)
        {
            OpenEditor(match);
            Drag(match, GetCentre(match, "Atk0"), offset);
            match.App.Stage.Tap("determine");
            return GetCentre(match, "Atk0");
        }
    });

    [Theory]
    [InlineData("(1300.00, 0.00, 0.00)", true)]
    [InlineData("(-700.50, 30.00, 0.00)", false)]
    [InlineData("(1,5, 2,5, 0)", true)]
    [InlineData("(NaN, 0, 0)", true)]
    public void Layout_that_does_not_fit_the_window_is_replaced_by_the_default(string firstPlace, bool isReplaced)
    {
        // Together with the first place this makes 38 parts, fewer than the 45 that the editor
        // stores, and such a layout must still load. The final 0.5 turns up as the opacity of
        // UiSkill0.
        string otherPlaces = string.Concat(Enumerable.Repeat("/(1.00, 1.00, 1.00)/(0.00, 0.00, 0.00)", 16))
            + "/(1.00, 1.00, 1.00)/1/1/1/0.5";
        string layout = firstPlace + otherPlaces;
        using var match = new TestMatch(setPreferences: preferences => preferences.SetText(CurrentKey, layout));
        // Places count from the middle of the screen, (960, 540), with y upwards: (-700.50, 30.00)
        // gives 960 - 700.5 = 259.5 and 540 - 30 = 510. An x of 1300 would give 2260, beyond the
        // width of 1920, so the default takes its place, as it does for places that aren't three
        // usable numbers.
        Assert.Equal(isReplaced ? new(1752, 932) : new(259.5f, 510), GetCentre(match, "Atk0"));
        Assert.Equal(isReplaced ? 1 : .5f, match.Scene.Root.Find("UiSkill0").Alpha);
        Assert.Equal(1, match.Scene.Root.Find("SkillCancel").Alpha);
    }
}
