/*
 * Sends raw touches to the stage and checks which widget gets them, when a touch becomes a click
 * or is cancelled, and where nodes are placed. AddButton makes each button write its clicks and
 * cancellations to the shared list of events, so a test can compare the whole sequence and notice
 * unwanted events, too. SendTouch updates the layout before each touch, because widgets may have
 * been added or hidden since the last one. The last two tests read bounds, scale and alpha
 * directly.
 */
using Velmora.Screen.Nodes;

namespace Velmora.Screen.Tests.Nodes;

public sealed class StageTests : IDisposable
{
    readonly TestApp test = new();
    readonly List<string> events = [];

    public void Dispose() => test.Dispose();

    /// <summary>
    /// Later buttons lie above earlier ones at the same position, which the tests of covered
    /// widgets rely on.
    /// </summary>
    Widget AddButton(string id, float x, float y)
    {
        var button = test.Root.Add(TestApp.CreateButton(id, x, y));
        button.Clicked += () => events.Add(id);
        button.Touched += t => { if (t.Phase == TouchPhase.Cancel) events.Add($"{id} cancelled"); };
        return button;
    }

    void SendTouch(int id, TouchPhase phase, float x, float y)
    {
        test.Stage.UpdateLayout();
        test.Stage.HandlePointer(id, phase, new(x, y));
    }

    [Fact]
    public void Two_fingers_press_two_buttons_independently()
    {
        var stick = AddButton("stick", 0, 0);
        var skill = AddButton("skill", 500, 0);
        SendTouch(1, TouchPhase.Down, 50, 50);
        SendTouch(2, TouchPhase.Down, 550, 50);
        Assert.True(stick.IsPressed && skill.IsPressed);
        // Each finger is tracked by its id, so lifting the second one clicks its own button and
        // leaves the first pressed.
        SendTouch(2, TouchPhase.Up, 550, 50);
        Assert.Equal(["skill"], events);
        Assert.True(stick.IsPressed);
    }

    [Fact]
    public void Finger_that_leaves_its_button_clicks_nothing()
    {
        AddButton("a", 0, 0);
        AddButton("b", 500, 0);
        SendTouch(1, TouchPhase.Down, 50, 50);
        SendTouch(1, TouchPhase.Move, 550, 50);
        // A click needs Down and Up on the same button, so b gets none either, although the finger
        // is lifted there.
        SendTouch(1, TouchPhase.Up, 550, 50);
        Assert.Empty(events);
    }

    [Fact]
    public void Disabled_button_blocks_taps_on_the_widgets_below()
    {
        AddButton("below", 0, 0);
        // The disabled button still takes the touch. If it were skipped, "below" would be clicked
        // through it.
        AddButton("above", 0, 0).Enabled = false;
        SendTouch(0, TouchPhase.Down, 50, 50);
        SendTouch(0, TouchPhase.Up, 50, 50);
        Assert.Empty(events);
    }

    [Fact]
    public void Round_button_takes_no_taps_at_its_corners()
    {
        AddButton("below", 0, 0);
        AddButton("round", 0, 0).IsRound = true;
        // This corner is inside the square bounds but outside the circle, so the touch goes to the
        // button below. The tap in the middle then hits the round one.
        SendTouch(0, TouchPhase.Down, 5, 5);
        SendTouch(0, TouchPhase.Up, 5, 5);
        test.Stage.Tap("round");
        Assert.Equal(["below", "round"], events);
    }

    [Fact]
    public void Touches_are_cancelled_when_the_window_loses_the_focus()
    {
        var button = AddButton("run", 0, 0);
        SendTouch(1, TouchPhase.Down, 50, 50);
        test.Stage.ReleaseAll();
        Assert.False(button.IsPressed);
        // The finger is lifted after its touch was cancelled, which must add neither a click nor a
        // second cancellation.
        SendTouch(1, TouchPhase.Up, 50, 50);
        Assert.Equal(["run cancelled"], events);
    }

    [Fact]
    public void Hiding_a_button_under_the_finger_cancels_the_click()
    {
        var button = AddButton("buy", 0, 0);
        SendTouch(1, TouchPhase.Down, 50, 50);
        // Hides the parent, not the button itself, so visibility has to be checked up the tree.
        test.Root.Visible = false;
        SendTouch(1, TouchPhase.Up, 50, 50);
        Assert.Equal(["buy cancelled"], events);
        Assert.False(button.IsPressed);
    }

    /// <summary>
    /// For each position, the first tap changes what is under the finger, the second comes .15
    /// seconds later and is ignored, and the third comes after another half second and counts. That
    /// makes two events out of three taps.
    /// </summary>
    [Fact]
    public void Double_click_never_hits_a_widget_that_has_just_appeared()
    {
        AddButton("card", 0, 0).Clicked += () => AddButton("pay", 0, 0);
        var list = test.Root.Add(new ScrollList
        {
            Anchor = Vector2.Zero, Pivot = Vector2.Zero, Position = new(500, 0), Size = new(200, 250),
            Step = new(0, 100), Count = 3, CreateRow = static () => TestApp.CreateButton("row", 0, 0, 200)
        });
        // The text gets the count before it is reduced, so the taps report 3 and then 2. Changing
        // the count changes the rows, which protects them from the second tap.
        list.OnTap(_ => events.Add($"{list.Count--} left"));
        foreach (float x in (float[])[50, 550])
            foreach (float pause in (float[])[.15f, .5f, .5f])
            {
                SendTouch(0, TouchPhase.Down, x, 50);
                SendTouch(0, TouchPhase.Up, x, 50);
                test.Run(pause);
            }
        Assert.Equal(["card", "pay", "3 left", "2 left"], events);
    }

    [Fact]
    public void Tapping_a_covered_widget_throws_an_exception()
    {
        AddButton("buy", 0, 0);
        test.Root.Add(new Node { Ids = ["shade"], Size = Stage.DesignSize, TakesTouches = true });
        // Tap refuses to click through another widget, and its message names the one in the way,
        // so a test can't pass with a button that players couldn't reach.
        Assert.Contains("shade", Assert.Throws<InvalidOperationException>(() => test.Stage.Tap("buy")).Message);
    }

    /// <summary>
    /// The scale is the smaller of width / 1920 and height / 1080, and the other direction gets
    /// more units. A window of 1000 x 1000 has the scale 1000 / 1920 and is 1920 units high, so a
    /// corner widget of 100 starts at 1820.
    /// </summary>
    [Theory]
    [InlineData(1920, 1080, 1, 1820, 980)]
    [InlineData(1280, 720, 2 / 3f, 1820, 980)]
    [InlineData(2520, 1080, 1, 2420, 980)]
    [InlineData(1000, 1000, 1000 / 1920f, 1820, 1820)]
    public void Widgets_keep_their_distance_to_the_corner_in_windows_of_any_size(int width, int height, float scale,
        float x, float y)
    {
        var corner = test.Root.Add(new Widget { Anchor = Vector2.One, Pivot = Vector2.One, Size = new(100, 100) });
        test.App.Resize(width, height);
        Assert.Equal(scale, test.Stage.PixelsPerUnit, 4);
        Assert.Equal((x, y), (MathF.Round(corner.Bounds.X), MathF.Round(corner.Bounds.Y)));
    }

    [Fact]
    public void Node_is_scaled_about_its_pivot_together_with_its_children()
    {
        var panel = test.Root.Add(new Node
        {
            Anchor = Vector2.Zero, Pivot = new(.5f), Position = new(500, 500), Size = new(200, 200), Scale = .5f,
            Alpha = .5f
        });
        var inner = panel.Add(new Node
        {
            Anchor = Vector2.Zero, Pivot = Vector2.Zero, Position = new(100, 100), Size = new(20, 20), Alpha = .5f
        });
        test.Stage.UpdateLayout();
        // The panel shrinks from 200 to 100 around (500, 500), so it starts at 450. The child's
        // offset of 100 is halved as well: 450 + 50 = 500.
        Assert.Equal(new(450, 450, 100, 100), panel.Bounds);
        Assert.Equal(new(500, 500, 10, 10), inner.Bounds);
        Assert.Equal(.25f, inner.TotalAlpha);
    }
}
