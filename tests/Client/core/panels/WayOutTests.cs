using Velmora.Client.Tests.Match;
using Velmora.Screen.Window;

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

        match.App.Stage.Tap("settingBtn");
        match.Run(.5f);
        PopUpUI.Of(match.Scene).ShowPopUp("", "?", "yes", "no", () => Assert.Fail("Esc is no yes"));
        match.Run(.5f);
        Escape();
        Assert.Equal((false, true), (PopUpUI.Of(match.Scene).IsShown, root.Find("settingContent").IsShown));
        Escape();
        Assert.False(root.Find("settingContent").IsShown);

        void Escape()
        {
            match.App.Keys.Down(Key.Escape);
            match.Run(.1f);
            match.App.Keys.Up(Key.Escape);
            match.Run(.1f);
        }
    }
}
