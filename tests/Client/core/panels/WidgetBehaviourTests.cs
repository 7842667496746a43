/*
 * Tests small interface components one at a time in an otherwise bare scene. A test adds widgets
 * to the root, attaches the component, and then drives it with taps, with single pointer events or
 * by letting time run. Where an action waits for a response, a TaskCompletionSource stands for the
 * server, and Loop.Update must be called after SetResult so that the waiting code continues before
 * the next check. xUnit creates a new instance of the class for each test case, so the scene isn't
 * shared.
 */
using Velmora.Screen.Motion;
using Velmora.Engine;

namespace Velmora.Client.Tests.Core;

public sealed class WidgetBehaviourTests : IDisposable
{
    readonly TestScene test = new();

    public void Dispose() => test.Dispose();

    /// <summary>
    /// Places the buttons side by side: the number of children already in the root gives the
    /// column. With two children present the new button starts at 240, and as it is 100 wide and a
    /// column 120, neighbours are 20 apart and a tap can't hit two of them.
    /// </summary>
    Widget AddButton(string id) => test.Root.Add(new Widget
    {
        Ids = [id],
        Size = new(100, 100),
        Position = new(test.Root.Children.Count * 120, 0),
        TakesTouches = true
    });

    [Theory]
    [InlineData(true, true)]
    [InlineData(false, false)]
    public void News_appear_once_and_never_for_new_players(bool hasFinishedTutorial, bool isShown)
    {
        UserManager.Instance.isCompletedNoviceGuidance = hasFinishedTutorial;
        var popup = test.Root.Add(new Node { Visible = false });
        var firstView = Open();
        // A new player doesn't see the popup, yet the notice counts as read from then on. For a
        // player who has finished the tutorial it is visible and still unread.
        Assert.Equal((isShown, !isShown), (popup.Visible, firstView.readNotice_1_3_0));
        firstView.ClosePopup();
        // From here both cases are the same: even the player who was new before must not get the
        // old notice after finishing the tutorial.
        UserManager.Instance.isCompletedNoviceGuidance = true;
        Open();
        Assert.False(popup.Visible);
        // An explicit call shows the notice regardless of whether it has been read.
        firstView.ShowNotice();
        Assert.True(popup.Visible);

        // Creates a further view on the same popup, as if the page were entered again, and runs
        // briefly so that the view can start.
        NoticeView Open()
        {
            var view = test.Root.Attach(new NoticeView { Popup = popup });
            test.Run(.02f);
            return view;
        }
    }

    [Fact]
    public void List_disables_only_the_pressed_row_until_its_response_arrives_even_after_scrolling()
    {
        // One response per row, so that the test can answer row 0 while the others stay pending.
        var responses = Enumerable.Range(0, 9).Select(static _ => new TaskCompletionSource()).ToArray();
        var pressedRows = new List<int>();
        // Rows are 100 high and the window 250, so the list shows two and a half of its nine rows
        // at a time.
        var list = test.Root.Add(new ScrollList
        {
            Size = new(100, 250), DesignSize = new(100, 250), Step = new(0, 100), Count = 9,
            CreateRow = static () => new Widget { Size = new(100, 100), TakesTouches = true }
        });
        list.OnTapAsync(i =>
        {
            pressedRows.Add(i);
            return responses[i].Task;
        });
        Tap(0);
        Tap(0);
        Tap(1);
        Tap(1);
        // Row 5 now lies where row 0 lay before. If the lock stuck to the place or to a reused
        // widget instead of the row's index, this tap would be lost.
        list.Offset = 500;
        Tap(5);
        Tap(6);
        list.Offset = 0;
        Tap(0);
        // Seven taps give four calls: the repeated ones on rows 0 and 1 are dropped, as is the one
        // on row 0 after scrolling back.
        Assert.Equal([0, 1, 5, 6], pressedRows);
        responses[0].SetResult();
        ClientTestFramework.Loop.Update();
        // Row 1 is still waiting and stays silent, while row 0 has its response and accepts a tap
        // again.
        Tap(1);
        Tap(0);
        Assert.Equal([0, 1, 5, 6, 0], pressedRows);

        // Runs the scene before it asks for the row's centre, because the test may just have
        // changed Offset.
        void Tap(int row)
        {
            test.Run(.1f, .05f);
            test.App.Stage.HandlePointer(0, TouchPhase.Down, list.GetEntryCentre(row));
            test.App.Stage.HandlePointer(0, TouchPhase.Up, list.GetEntryCentre(row));
        }
    }

    [Fact]
    public void Mode_selection_stops_at_the_first_and_the_last_mode()
    {
        var left = AddButton("left");
        var right = AddButton("right");
        var text = AddButton("text");
        var modes = test.Root.Attach(new ModeSelection
            { ArrowLeft = left, ArrowRight = right, Text = text, Names = ["a", "b", "c", "d"] });
        test.Run(.02f);
        Assert.Equal(("a", false, true), (text.Text, left.Enabled, right.Enabled));
        // Starting from mode 0, three taps reach mode 3 and the other two must change nothing.
        for (int i = 0; i < 5; i++) test.App.Stage.Tap("right");
        Assert.Equal((3, "d"), (modes.modeType, text.Text));
        Assert.Equal((true, false), (left.Enabled, right.Enabled));
    }

    /// <summary>
    /// Two quarters are exactly .5 seconds and still a click; three make .75 and a long press. The
    /// steps of .25 add up without rounding, so the limit itself can be tested.
    /// </summary>
    [Theory]
    [InlineData(2, "click")]
    [InlineData(3, "long")]
    public void Press_of_more_than_half_a_second_is_a_long_press(int quarterSeconds, string expected)
    {
        var events = new List<string>();
        var handler = AddButton("board").Attach(new InputHandler());
        handler.onClick += () => events.Add("click");
        handler.onLongPress += () => events.Add("long");
        test.App.Update(0);
        test.App.Stage.HandlePointer(0, TouchPhase.Down, handler.Node.Bounds.Middle);
        for (int i = 0; i < quarterSeconds; i++) test.App.Update(.25f);
        test.App.Stage.HandlePointer(0, TouchPhase.Up, handler.Node.Bounds.Middle);
        // Compares the whole list, so a long press that also reports a click on release would
        // fail.
        Assert.Equal([expected], events);
    }

    [Fact]
    public void Tooltip_is_shown_after_a_tap_until_the_next_tap_and_during_a_press()
    {
        var target = AddButton("sign");
        var other = AddButton("other");
        var text = test.Root.Add(new Node { Visible = false });
        target.Attach(new Tooltip(text));
        // The entries build on each other: the text left by one tap is the starting point of the
        // next. The last one shows that a tap elsewhere hides it too.
        foreach (var (widget, isShown) in new[] { (target, true), (target, false), (target, true), (other, false) })
        {
            test.App.Stage.Tap(widget);
            test.Run(.1f, .05f);
            Assert.Equal(isShown, text.Visible);
        }
        // Starts with the text hidden. Holding the pointer down for a second shows it, and letting
        // go hides it, unlike after a short tap.
        test.App.Stage.HandlePointer(0, TouchPhase.Down, target.Bounds.Middle);
        test.Run(1, .1f);
        Assert.True(text.Visible);
        test.App.Stage.HandlePointer(0, TouchPhase.Up, target.Bounds.Middle);
        test.Run(.1f, .05f);
        Assert.False(text.Visible);
    }

    [Fact]
    public void Toggle_shows_one_node_and_hides_the_other()
    {
        var firstNode = AddButton("on");
        var secondNode = AddButton("off");
        var toggle = new Toggle(AddButton("touch"), AddButton("knob"));
        test.Root.Attach(new ToggleTool { onObj = firstNode, offObj = secondNode, toggle = toggle });
        // Works on the same two nodes as the ToggleTool above, so its Toggle call must reverse
        // what the tap has set.
        var toggler = test.Root.Attach(new UIToggler { elements = [firstNode, secondNode] });
        test.Run(.02f);
        test.App.Stage.Tap("touch");
        Assert.Equal((true, false), (firstNode.Visible, secondNode.Visible));
        toggler.Toggle();
        Assert.Equal((false, true), (firstNode.Visible, secondNode.Visible));
    }

    [Fact]
    public void Pressed_button_shrinks_until_it_is_released()
    {
        var button = AddButton("play");
        button.Attach(new ButtonEffect());
        // No time has run in this test, so the layout is updated by hand before Bounds is read.
        test.App.Stage.UpdateLayout();
        var position = button.Bounds.Middle;
        test.App.Stage.HandlePointer(0, TouchPhase.Down, position);
        Assert.Equal(.9f, button.Scale);
        // A release on a disabled button leaves it at .9. After it has been enabled again, a
        // complete tap brings it back to 1.
        button.Enabled = false;
        test.App.Stage.HandlePointer(0, TouchPhase.Up, position);
        Assert.Equal(.9f, button.Scale);
        button.Enabled = true;
        test.App.Stage.Tap(button);
        Assert.Equal(1, button.Scale);
    }

    [Fact]
    public void Button_ignores_taps_until_its_action_ends_and_keeps_the_state_that_the_action_has_set()
    {
        var button = AddButton("claim");
        var response = new TaskCompletionSource();
        int tapCount = 0;
        button.OnTapAsync(async () =>
        {
            tapCount++;
            button.Enabled = true;                      // other code updates the panel
            await response.Task;
            button.Enabled = false;                     // nothing is left to claim
        });
        // The action has enabled the button during the first tap, so the second can't be stopped
        // by Enabled alone; the button has to remember that its action is running.
        test.App.Stage.Tap("claim");
        test.App.Stage.Tap("claim");
        Assert.Equal(1, tapCount);
        response.SetResult();
        ClientTestFramework.Loop.Update();
        // The action ended with Enabled set to false. Restoring the value from before the tap
        // would wrongly enable the button again.
        Assert.Equal((false, false), (button.Enabled, button.Busy));
    }

    [Fact]
    public void Timer_shows_its_node_once_and_play_button_shines_every_five_seconds()
    {
        var target = test.Root.Add(new Node());
        test.Root.Attach(new Client.Core.Timer { time = (Fp)1.0, target = target });
        var shineTimes = new List<double>();
        var button = AddButton("play");
        var anim = button.Attach(new Animator().Add("PlayButtonShine", 1, t =>
        {
            // The animation passes its progress, which is 0 at a start. Rounding the time absorbs
            // the small offset that the length of a frame causes.
            if (t == 0) shineTimes.Add(Math.Round(test.App.Time));
        }));
        button.Attach(new PlayButtonShineAnim { anim = anim });
        test.Run(.9f);
        Assert.False(target.Visible);
        // Brings the total to 11.9 seconds: past the timer's one second and past the shines at 5
        // and 10, but short of one at 15.
        test.Run(11);
        Assert.True(target.Visible);
        Assert.Equal([5, 10], shineTimes);
        Assert.True(anim.GetBool("AnimState"));
    }

    [Fact]
    public void Row_pool_reuses_hidden_rows_and_grows_only_when_all_are_visible()
    {
        var parent = test.Root.Add(new Node());
        var pool = new GameObjectPoolData();
        pool.Init(() => new Node(), parent, 3);
        // Get doesn't reserve a row. A row counts as taken once it is visible, so two calls
        // without showing it return the same one.
        Assert.Same(pool.Get(), pool.Get());
        for (int i = 0; i < 4; i++) pool.Get().Visible = true;
        // Three rows come from Init and the fourth is created when those are visible. The new row
        // has to be in the pool and below the parent.
        Assert.Equal((4, 4), (pool.pool.Count, parent.Children.Count));
        pool.PutAll();
        for (int i = 0; i < 3; i++)
        {
            // Hidden rows are handed out in the order of the pool. As this Get leaves the row
            // hidden, the next line receives the same row and shows it.
            Assert.Same(pool.pool[i], pool.Get());
            pool.Get().Visible = true;
        }
        Assert.Equal(4, pool.pool.Count);
    }
}
