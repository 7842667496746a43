/*
 * Drives the toggle, slider, text field, scroll list, tabs and hovering through the stage and
 * keyboard of a TestApp, in the way that a player would. A test adds widgets under the app's root,
 * sends taps, pointer moves, keys or composed text, and then compares texts, positions and
 * recorded events. Keys reach a text field only while it has the focus, so the text tests tap the
 * field first. Scrolling and layout need time or a layout pass, so those tests call Run or
 * UpdateLayout before they look at the result.
 */
using Velmora.Screen.Nodes;

namespace Velmora.Screen.Tests.Nodes;

public sealed class ControlTests : IDisposable
{
    /// <summary>
    /// xUnit creates a new instance of the class for each test, so focus, held keys and clipboard
    /// hooks never leak from one test into the next.
    /// </summary>
    readonly TestApp test = new();

    public void Dispose() => test.Dispose();

    /// <summary>
    /// Both handlers write to one list, so a silent Set that raised an event would show up as an
    /// extra entry before those of the taps.
    /// </summary>
    [Fact]
    public void Silent_changes_of_toggle_and_slider_raise_no_event()
    {
        var changes = new List<string>();
        var button = test.Root.Add(TestApp.CreateButton("music", 0, 0));
        var toggle = new Toggle(button, button);
        toggle.Changed += on => changes.Add($"switch {on}");
        // The toggle has to be on before the tap; the tap then turns it off, which proves that the
        // silent change did take effect.
        toggle.Set(true, silent: true);
        test.Stage.Tap("music");
        Assert.Equal("toggle_off", button.Look);

        var bar = test.Root.Add(TestApp.CreateButton("bar", 0, 200, 340, 60));
        var fill = bar.Add(new Widget { Size = new(10, 20) });
        var knob = bar.Add(new Widget { Size = new(40, 40) });
        var slider = new Slider(bar, fill, knob);
        slider.Changed += value => changes.Add($"slider {value}");
        slider.Set(0, silent: true);
        // The tap hits the middle of the bar, at 170 of 340. The knob is 40 wide and can travel
        // 300, so its left edge goes to 170 - 20 = 150, and the value is 150 / 300 = 0.5.
        test.Stage.Tap("bar");
        Assert.Equal(["switch False", "slider 0.5"], changes);
        Assert.Equal(150, knob.Position.X);
    }

    /// <summary>
    /// The handler gives the focus back to the field, so the repeated key presses arrive at a field
    /// that could submit again. Only a release of Enter allows the next submission, hence one more
    /// per round.
    /// </summary>
    [Fact]
    public void Enter_that_is_held_submits_a_text_once()
    {
        var field = new TextField(test.Root.Add(TestApp.CreateButton("code", 0, 0, 400)), max: 5);
        int count = 0;
        field.Submitted += _ =>
        {
            count++;
            test.Stage.SetFocus(field);             // the player has to correct the code
        };
        test.Stage.Tap("code");
        foreach (int expectedCount in (int[])[1, 2])
        {
            // Three presses without a release are what the system sends for a key that is held.
            for (int i = 0; i < 3; i++) test.App.Keys.PressKey(Key.Enter);
            Assert.Equal(expectedCount, count);
            test.App.Keys.ReleaseKey(Key.Enter);
        }
    }

    /// <summary>
    /// The first press belongs to the text field. The repeat after typing has ended makes the key
    /// count as down, so the hero walks, but not as newly pressed, so nothing that reacts to a
    /// fresh press is triggered.
    /// </summary>
    [Fact]
    public void Arrow_key_that_is_still_held_when_typing_ends_moves_the_hero()
    {
        var field = new TextField(test.Root.Add(TestApp.CreateButton("chat", 0, 0, 400)), max: 5);
        test.Stage.Tap("chat");
        test.App.Keys.PressKey(Key.Right);
        test.Stage.SetFocus(null);
        test.App.Keys.PressKey(Key.Right);              // the system repeats the key
        Assert.True(test.App.Keys.IsDown(Key.Right));
        Assert.False(test.App.Keys.IsPressed(Key.Right));
    }

    /// <summary>
    /// Follows one field through several edits, so each step depends on the text, the cursor and
    /// the held keys that the steps before it left behind.
    /// </summary>
    [Fact]
    public void Text_field_never_splits_characters_and_hides_its_keys_from_the_match()
    {
        var widget = test.Root.Add(TestApp.CreateButton("name", 0, 0, 400));
        widget.Text = "hint";
        var field = new TextField(widget, max: 5);
        Assert.Equal("hint", widget.Text);
        test.Stage.Tap("name");
        var keys = test.App.Keys;
        keys.TypeText("a喵");
        // The limit counts UTF-16 units: "a喵" has 2 and each cat 2 more. The first cat makes 4,
        // the second would make 6, and half a cat must not be used to fill the fifth unit.
        keys.TypeText("🐱🐱");
        Assert.Equal("a喵🐱", field.Text);
        // Back removes both units of the cat, and Left puts the cursor between "a" and "喵", where
        // the "b" goes.
        keys.PressKey(Key.Back);
        keys.PressKey(Key.Left);
        keys.TypeText("b");
        // A key press alone adds no space to the text, as characters arrive through TypeText. The
        // match must not see the key either.
        keys.PressKey(Key.Space);
        Assert.Equal("ab喵", field.Text);
        Assert.False(keys.IsDown(Key.Space));

        string? submittedText = null;
        field.Submitted += text => submittedText = text;
        keys.PressKey(Key.Enter);
        Assert.Equal("ab喵", submittedText);
        keys.PressKey(Key.Enter);                       // the system repeats a key that is held
        Assert.False(keys.IsPressed(Key.Enter));
        keys.ReleaseKey(Key.Enter);
        // Space was pressed while the field had the focus, so it has to be released before a new
        // press can count for the match.
        keys.ReleaseKey(Key.Space);
        keys.PressKey(Key.Space);
        Assert.True(keys.IsDown(Key.Space));

        // A friend's code can be pasted.
        field.Set("");
        test.Stage.Tap("name");
        // The line break at the end of the copied text is dropped and doesn't submit the field.
        Paste("MEOW\r\n");
        Assert.Equal("MEOW", field.Text);
        PressTogether(Key.Enter);

        // Typing replaces a text that the game has set, but not one that the player has typed.
        foreach (var (presetText, expected) in ((string, string)[])[("cat1", "X"), (null!, "XX")])
        {
            // The first round sets "cat1", which the X replaces. The second sets nothing, so the
            // field still has the typed "X" from the first round and the new X is appended.
            if (presetText != null) field.Set(presetText);
            test.Stage.Tap("name");
            // Pasting nothing must neither delete the preset text nor stop the next letter from
            // replacing it. The same goes for Shift below.
            Paste("");                              // the clipboard is empty or contains a picture
            Assert.Equal(presetText ?? "X", field.Text);
            keys.PressKey(Key.LeftShift);               // pressed before a capital letter
            keys.TypeText("X");
            Assert.Equal(expected, field.Text);
            PressTogether(Key.Enter);
        }

        void Paste(string clipboardText)
        {
            keys.ReadClipboard = () => clipboardText;
            PressTogether(Key.LeftControl, Key.V);
        }
    }

    /// <summary>
    /// Presses all keys before it releases any, so a modifier has to come first in the list to be
    /// down when the letter is pressed.
    /// </summary>
    void PressTogether(params Key[] keys)
    {
        foreach (var key in keys) test.App.Keys.PressKey(key);
        foreach (var key in keys) test.App.Keys.ReleaseKey(key);
    }

    /// <summary>
    /// While an input method composes, the widget shows the provisional letters at the cursor, but
    /// the field's Text keeps its value. Only TypeText commits characters.
    /// </summary>
    [Fact]
    public void Text_field_shows_composed_letters_until_the_player_has_chosen_characters()
    {
        var widget = test.Root.Add(TestApp.CreateButton("name", 0, 0, 400));
        var field = new TextField(widget, max: 5);
        var changes = new List<string>();
        field.Changed += changes.Add;
        test.Stage.Tap("name");
        test.App.Keys.TypeText("小猫");
        test.App.Keys.PressKey(Key.Left);
        field.OnTextComposed("hua");
        Assert.Equal(("小hua猫", "小猫"), (widget.Text, field.Text));
        test.App.Keys.TypeText("花");
        Assert.Equal(("小花猫", "小花猫"), (widget.Text, field.Text));
        field.OnTextComposed("hua");
        field.OnTextComposed("");                       // the player has pressed Esc
        Assert.Equal("小花猫", widget.Text);

        PressTogether(Key.LeftControl, Key.A);
        field.OnTextComposed("mi");                     // replaces the selected text
        Assert.Equal(("mi", "小花猫"), (widget.Text, field.Text));
        field.OnTextComposed("");
        Assert.Equal("小花猫", widget.Text);
        field.OnTextComposed("mi");
        // Losing the focus drops the unfinished letters and shows the committed text again,
        // including the part that was selected.
        test.Stage.SetFocus(null);
        Assert.Equal(("小花猫", "小花猫"), (widget.Text, field.Text));
        // Composing and cancelling raise no Changed event; only the two calls of TypeText do.
        Assert.Equal(["小猫", "小花猫"], changes);
    }

    [Fact]
    public void Text_field_selects_copies_cuts_and_pastes()
    {
        var field = new TextField(test.Root.Add(TestApp.CreateButton("name", 0, 0, 400)));
        string clipboard = "two\r\nlines\tand a tab\n";
        test.App.Keys.ReadClipboard = () => clipboard;
        test.App.Keys.WriteClipboard = text => clipboard = text;
        test.Stage.Tap("name");
        PressTogether(Key.LeftControl, Key.V);
        // A line break of two characters becomes one space, as does the tab, and the break at the
        // end disappears.
        Assert.Equal("two lines and a tab", field.Text);
        // Cutting without a selection must not clear the field.
        PressTogether(Key.LeftControl, Key.X);          // nothing is selected
        Assert.Equal("two lines and a tab", field.Text);
        PressTogether(Key.LeftControl, Key.A);
        PressTogether(Key.LeftControl, Key.X);
        Assert.Equal(("", "two lines and a tab"), (field.Text, clipboard));
        test.App.Keys.TypeText("cat");
        PressTogether(Key.LeftControl, Key.A);
        PressTogether(Key.LeftControl, Key.C);
        Assert.Equal(("cat", "cat"), (field.Text, clipboard));
        // Copying keeps the text selected, so the typed letter replaces all of "cat".
        test.App.Keys.TypeText("C");
        Assert.Equal("C", field.Text);
        PressTogether(Key.LeftControl, Key.A);
        test.Stage.Tap("name");                         // deselects the text
        test.App.Keys.TypeText("at");
        Assert.Equal("Cat", field.Text);

        // AltGr with a letter types another letter. Windows reports AltGr as Ctrl and Alt.
        PressTogether(Key.LeftControl, Key.RightAlt, Key.A);
        // If Ctrl+Alt+A were taken for Ctrl+A, the text would be selected and this letter would
        // replace "Cat".
        test.App.Keys.TypeText("ą");
        Assert.Equal("Catą", field.Text);
    }

    /// <summary>
    /// In the second case, 360 units of extra height let the cards grow by 4/3: 1600 / 267 gives 6
    /// columns, 16 cards need 3 rows of 400, and the 160 that remain are split into 80 above and
    /// below. In the third, 10 rows of 300 don't fit into 1360, so the cards keep their size.
    /// </summary>
    [Theory]
    [InlineData(16, 1000, 8, 0, 300)]                   // positions as in the screen's table
    [InlineData(16, 1360, 6, 80, 400)]                  // larger, and centred
    [InlineData(80, 1360, 8, 0, 300)]                   // has to scroll in a tall window, too
    public void Card_list_fills_a_tall_window_unless_it_has_to_scroll(int count, float height, int columns, float top,
        float rowDistance)
    {
        var page = test.Root.Add(new Node
        {
            Anchor = Vector2.Zero, Pivot = Vector2.Zero, Size = new(1600, height), DesignSize = new(1600, 1000)
        });
        var list = page.Add(new ScrollList
        {
            Anchor = Vector2.Zero, Pivot = Vector2.Zero, Size = new(1600, 1000), Grow = new(0, 1),
            Step = new(200, 300), Columns = 8, Count = count, CreateRow = static () => new() { Size = new(190, 290) }
        });
        test.Run(.01f);
        // Compares the first cards of the first two rows, which gives both the top margin and the
        // distance between rows.
        Assert.Equal([new(0, top), new(0, top + rowDistance)],
            new[] { 0, columns }.Select(card => list.Children[card].Bounds.Position));
    }

    [Fact]
    public void Scroll_list_only_has_nodes_for_visible_rows_and_follows_the_finger()
    {
        int createdRowCount = 0, clicks = 0;
        var boundRows = new List<int>();
        var list = test.Root.Add(new ScrollList
        {
            Anchor = Vector2.Zero, Pivot = Vector2.Zero, Size = new(200, 250), Step = new(0, 100), Count = 1000,
            TakesTouches = true, ClipsToBounds = true,
            CreateRow = CreateRow, Bind = (_, row) => boundRows.Add(row)
        });
        test.Run(.05f);
        // A view of 250 can touch four rows of 100 at once, for example at an offset of 60, so
        // four nodes are enough for 1000 rows.
        Assert.Equal([0, 1, 2, 3], boundRows);

        boundRows.Clear();
        test.Stage.HandlePointer(0, TouchPhase.Down, new(50, 200));
        test.Stage.HandlePointer(0, TouchPhase.Move, new(50, 180));
        test.Stage.HandlePointer(0, TouchPhase.Move, new(50, 60));
        test.Stage.UpdateLayout();
        test.Stage.HandlePointer(0, TouchPhase.Up, new(50, 60));
        // The finger moves by 140, but the first 20 only turn the touch into a drag. The list
        // follows from 180 to 60, which is 120.
        Assert.Equal(120, list.Offset);
        // At 120 the rows 1 to 3 are in view. The node of row 0 is reused for row 4, so one row is
        // bound and none is created.
        Assert.Equal([4], boundRows);
        Assert.Equal((4, 0), (createdRowCount, clicks));

        boundRows.Clear();
        list.Refresh();
        list.Count = 2;
        test.Run(.01f);
        Assert.Equal(0, list.Offset);
        // Two rows are shorter than the view, so the offset returns to 0. The rows are sorted
        // because the order in which nodes are bound doesn't matter.
        Assert.Equal([0, 1], boundRows.Order());

        Widget CreateRow()
        {
            createdRowCount++;
            var row = TestApp.CreateButton("row", 0, 0, 200);
            row.Clicked += () => clicks++;
            return row;
        }
    }

    [Fact]
    public void Mouse_wheel_scrolls_all_lists_equally_far_and_short_lists_take_no_touches()
    {
        ScrollList AddList(float x, float step, int count) => test.Root.Add(new ScrollList
        {
            Anchor = Vector2.Zero, Pivot = Vector2.Zero, Position = new(x, 0), Size = new(200, 250),
            Step = new(0, step), Count = count
        });
        // The second list has a single huge row and the third is only 144 high in a view of 250,
        // so it can't scroll.
        ScrollList[] lists = [AddList(0, 48, 100), AddList(200, 3000, 1), AddList(400, 48, 3)];
        test.Run(.05f);
        for (int i = 0; i < lists.Length; i++)
        {
            test.Stage.HandlePointer(0, TouchPhase.Move, new(100 + 200 * i, 100));
            test.Stage.HandleWheel(-.5f);                     // a touchpad sends fractions of a step
            test.Run(.02f);
            // Half a step is worth 75, which must not be reached within .02 seconds.
            Assert.True(lists[i].Offset < 75, "the list jumps instead of scrolling smoothly");
            test.Stage.HandleWheel(-.5f);
        }
        test.Run(.5f);
        Assert.Equal([150, 150, 0], lists.Select(static l => MathF.Round(l.Offset)));
        // This point lies within the third list, so a touch there passes through to whatever is
        // below.
        Assert.Null(test.Stage.Root.HitTest(new(500, 100)));
    }

    [Fact]
    public void Mouse_hovers_only_over_the_topmost_widget_and_never_while_pressed()
    {
        Widget below = test.Root.Add(TestApp.CreateButton("below", 0, 0));
        Widget above = test.Root.Add(TestApp.CreateButton("above", 0, 0));
        test.Stage.UpdateLayout();
        var point = above.Bounds.Middle;
        test.Stage.Tap("above");
        // The tap alone doesn't leave the widget hovered; that takes a pointer move.
        Assert.Equal((false, false), GetHovered());
        test.Stage.HandlePointer(0, TouchPhase.Move, point);
        Assert.Equal((false, true), GetHovered());
        above.Visible = false;
        // The mouse hasn't moved. The layout pass in GetHovered is enough to find the widget that
        // is now on top.
        Assert.Equal((true, false), GetHovered());
        test.Stage.HandlePointer(0, TouchPhase.Down, point);
        Assert.Equal((false, false), GetHovered());

        (bool, bool) GetHovered()
        {
            test.Stage.UpdateLayout();
            return (below.IsHovered, above.IsHovered);
        }
    }

    [Fact]
    public void Tabs_swap_the_looks_of_their_buttons_when_another_tab_is_selected()
    {
        var a = test.Root.Add(TestApp.CreateButton("a", 0, 0));
        var b = test.Root.Add(TestApp.CreateButton("b", 200, 0));
        a.Look = "btn_gold_selected";
        b.Look = "btn_blue";
        var tabs = new Tabs([a, b]);
        test.Stage.Tap("b");
        // The look of the selected tab moves to b, and a takes over the one that b had.
        Assert.Equal((1, "btn_blue", "btn_gold_selected"), (tabs.SelectedIndex, a.Look, b.Look));
    }
}
