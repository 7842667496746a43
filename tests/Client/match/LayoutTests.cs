using System.Globalization;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Match;

public sealed class LayoutTests
{
    const string Current = "LAST-CUSTOM-LAYOUT-DATA-V2", Factory = "LAST-CUSTOM-LAYOUT-INITIAL-DATA-V2";

    static Vector2 Middle(TestMatch match, string control)
    {
        match.App.Stage.UpdateLayout();
        return match.Scene.Root.Find(control).Bounds.Middle;
    }

    static void Drag(TestMatch match, Vector2 from, Vector2 by)
    {
        var stage = match.App.Stage;
        stage.Pointer(1, TouchPhase.Down, from * stage.PixelsPerUnit);
        stage.Pointer(1, TouchPhase.Move, (from + by) * stage.PixelsPerUnit);
        stage.Pointer(1, TouchPhase.Up, (from + by) * stage.PixelsPerUnit);
        match.Run(.05f);
    }

    static void Open(TestMatch match)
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
        Open(match);
        var before = Middle(match, "Skill1");
        var by = new Vector2(-200, -90);
        Drag(match, before + new Vector2(10, 5), by);
        var size = root.Find("customLayout").Find("slider");
        var opacity = root.Find("slider2");
        Drag(match, size.Find("knob").Bounds.Middle, new(500, 0));
        Drag(match, opacity.Find("knob").Bounds.Middle, new(-500, 0));
        Assert.Equal(("150%", "0%"), (size.Find<Widget>("value").Text, opacity.Find<Widget>("value").Text));
        foreach (string part in (string[])["Skill1", "UiSkill1", "circleHighlight"])
            Assert.Equal(before + by, Middle(match, part));
        Assert.Equal((240, 240), (root.Find("Skill1").Bounds.Width, root.Find("UiSkill1").Bounds.Width));
        Assert.Equal(0, root.Find("UiSkill1").Alpha);
        Drag(match, Middle(match, "LevelUpSkill0"), new(0, -50));
        Assert.False(opacity.Find("slideBar").Enabled);                  // the opacity of buttons for learning is fixed
        Assert.Equal(InputManager.None, InputManager.levelUpSkillId);
        match.App.Stage.Tap("cancel");
        match.Run(.1f);
        Assert.Equal(before, Middle(match, "UiSkill1"));
        Assert.Equal((160, 1), (root.Find("Skill1").Bounds.Width, root.Find("UiSkill1").Alpha));
        Assert.True(root.Find("settingBtn").IsShown);
    }

    [Fact]
    public void Layout_editor_keeps_controls_within_reach_at_the_edge_and_under_its_panel()
    {
        using var match = new TestMatch();
        var root = match.Scene.Root;
        Open(match);
        Drag(match, Middle(match, "Skill1"), new(3000, -3000));
        Drag(match, root.Find("customLayout").Find("slider").Find("knob").Bounds.Middle, new(500, 0));
        Assert.Equal(new(1920 - 120, 120 + 120), Middle(match, "Skill1"));
        Drag(match, Middle(match, "SkillCancel"), new(0, 20));
        Drag(match, root.Find("slider2").Find("knob").Bounds.Middle, new(-500, 0));
        Drag(match, Middle(match, "Atk0"), new Vector2(960, 300) - Middle(match, "Atk0"));
        match.App.Stage.Tap("determine");
        match.Run(.1f);
        Assert.Equal((new Vector2(1668, 472), 0), (Middle(match, "SkillCancel"), root.Find("SkillCancel").Alpha));

        match.App.Stage.Tap("settingBtn");
        match.App.Stage.Tap("layoutBtn");
        match.Run(.1f);
        Assert.Throws<InvalidOperationException>(() => match.App.Stage.Tap("Atk0"));
        Drag(match, root.Find("customLayout").Bounds.Position + new Vector2(20, 20), new(-2000, 2000));
        Drag(match, Middle(match, "Atk0"), new(300, 0));
        Assert.Equal(new(1260, 300), Middle(match, "Atk0"));
        match.App.Stage.Tap("cancel");
    }

    [Fact]
    public void Layout_editor_keeps_the_stick_in_its_quarter_and_it_works_there()
    {
        using var match = new TestMatch();
        Open(match);
        Drag(match, Middle(match, "dpadInner"), new(2000, -2000));
        Assert.Equal(new(960, 540), Middle(match, "dpadInner"));
        match.App.Stage.Tap("determine");
        match.Run(.1f);
        var at = Middle(match, "dpadInner") + new Vector2(100, -100);  // outside the corner for the stick
        match.App.Stage.Pointer(1, TouchPhase.Down, at);
        match.App.Stage.Pointer(1, TouchPhase.Move, at + new Vector2(0, -80));
        match.Run(.05f);
        Assert.True(InputManager.inputUV is { Y: > .3f, X: < .01f });
        match.App.Stage.Pointer(1, TouchPhase.Up, at);
        match.Run(.05f);
        Assert.Equal(new(960, 540), Middle(match, "dpadInner"));
    }

    [Fact]
    public void Layout_follows_the_account_to_another_device_and_can_be_reset_there() => TestDevice.Play(async device =>
    {
        CultureInfo.CurrentCulture = new("") { NumberFormat = { NumberDecimalSeparator = "," } };
        Vector2 first, put;
        using (var match = new TestMatch())
        {
            first = Middle(match, "Atk0");
            Open(match);
            Drag(match, first, new(-300.25f, -200));
            match.App.Stage.Tap("determine");
            put = Middle(match, "Atk0");
            Assert.Equal(first + new Vector2(-300.25f, -200), put);
            Assert.Equal(45, match.App.Preferences.GetText(Current).Split('/').Length);
            await TapDataStorage.Instance.WaitForWrites();
        }
        await device.SignIn.SignOut();
        UserManager.Instance.ForgetAccount();
        using (var match = new TestMatch()) Assert.Equal(first, Middle(match, "Atk0"));
        Assert.True(await device.Enter());
        using (var match = new TestMatch())
        {
            Assert.Equal(put, Middle(match, "Atk0"));
            Open(match);
            match.App.Stage.Tap("reset");
            Assert.Equal(first, Middle(match, "Atk0"));
            Assert.Equal(UserManager.Instance.customLayout[Factory], UserManager.Instance.customLayout[Current]);
        }
    });

    [Theory]
    [InlineData("(1300.00, 0.00, 0.00)", true)]
    [InlineData("(-700.50, 30.00, 0.00)", false)]
    [InlineData("(1,5, 2,5, 0)", true)]
    [InlineData("(NaN, 0, 0)", true)]
    public void Layout_that_does_not_fit_the_window_is_replaced_by_the_default(string firstPlace, bool givesWay)
    {
        string rest = string.Concat(Enumerable.Repeat("/(1.00, 1.00, 1.00)/(0.00, 0.00, 0.00)", 16))
            + "/(1.00, 1.00, 1.00)/1/1/1/0.5";
        using var match = new TestMatch(preferences: preferences => preferences.SetText(Current, firstPlace + rest));
        Assert.Equal(givesWay ? new(1752, 932) : new(259.5f, 510), Middle(match, "Atk0"));
        Assert.Equal(givesWay ? 1 : .5f, match.Scene.Root.Find("UiSkill0").Alpha);
        Assert.Equal(1, match.Scene.Root.Find("SkillCancel").Alpha);
    }
}
