/*
 * Checks messages, dialogs and the loading overlay on a scene without a window. xUnit creates a
 * new instance of the class for each test, so every test has its own TestScene, and Dispose ends
 * it. The tests let time pass with test.Run, in seconds, and answer dialogs by a tap, a key or a
 * direct call. Where a test loops over PopUpUI and PopUpUIText, both dialogs are in the same
 * scene.
 */
namespace Velmora.Client.Tests.Core;

public sealed class DialogTests : IDisposable
{
    readonly TestScene test = new();

    public void Dispose() => test.Dispose();

    [Fact]
    public void Messages_appear_below_each_other_and_disappear_after_three_seconds()
    {
        var column = test.Root.Add(new Node());
        var messages = column.Attach(new MessagesUI { MessageTemplate = () => new Widget() });
        column.Visible = false;                                 // as the end of a match hides all widgets
        messages.AddMessageRaw("old", "", MessageLevel.None);
        test.Run(.1f);
        Assert.True(messages.Toasts[0].IsShown);
        // These two messages come .1 s after "old". After the next two runs, "old" is 3.01 s old
        // and gone, while they are 2.91 s old and have moved up from 50 and 90 to 10 and 50. The
        // last run takes them to 3.11 s.
        messages.AddMessageRaw("new", "two lines", MessageLevel.Bad);
        messages.AddMessageRaw("new", "", MessageLevel.Good);
        test.Run(.01f);
        Assert.Equal([10, 50, 90], messages.Toasts.Select(r => r.Position.Y));
        test.Run(2.9f);
        Assert.Equal(["new\ntwo lines", "new"], messages.Toasts.Select(r => ((Widget)r).Text));
        Assert.Equal([10, 50], messages.Toasts.Select(r => r.Position.Y));
        test.Run(.2f);
        Assert.Equal((0, 0), (messages.LastMessageCount, column.Children.Count));
    }

    [Fact]
    public void Answer_can_open_another_question_only_in_the_plain_text_dialog()
    {
        foreach (var dialog in (PopUpUI[])[PopUpUI.AddTo<PopUpUI>(test.Scene), PopUpUI.AddTo<PopUpUIText>(test.Scene)])
        {
            int confirmCount = 0;
            dialog.ShowPopUp("提示", "确定？", "确定", "取消", () =>
            {
                confirmCount++;
                dialog.ShowPopUp("提示", "真的？", "确定", "取消");
            });
            test.Run(.3f);
            test.App.Stage.Tap(dialog.Node.Find("confirmLabel"));
            // The callback runs once in both dialogs. In PopUpUI, the question that it opens is
            // closed again after the tap; in PopUpUIText, it stays open and needs the cancel
            // below.
            Assert.Equal((1, dialog is PopUpUIText), (confirmCount, dialog.IsShown));
            dialog.OnCancel();
            Assert.False(dialog.IsShown);
        }
    }

    [Fact]
    public async Task Esc_closes_a_question_without_an_answer()
    {
        foreach (var dialog in (PopUpUI[])[PopUpUI.AddTo<PopUpUI>(test.Scene), PopUpUI.AddTo<PopUpUIText>(test.Scene)])
        {
            int answerCount = 0, closeCount = 0;
            foreach (string cancel in (string[])["", "no"])
            {
                dialog.ShowPopUp("", "?", "yes", cancel, () => answerCount++, () => answerCount++, () => closeCount++);
                Escape();
            }
            dialog.ShowRaw("", "?", "yes", "", () => answerCount++);
            Escape();
            // Esc runs neither of the two answer callbacks, but it does run the close callback,
            // once for each ShowPopUp, with or without a cancel label. ShowRaw got no close
            // callback, so the count is 2.
            Assert.Equal((0, 2, false), (answerCount, closeCount, dialog.IsShown));
            var answer = dialog.Confirm("", "Pay?", "yes", "no");
            Escape();
            // Esc must complete the task with false; if it only hid the dialog, this await would
            // never end.
            Assert.False(await answer);
        }

        void Escape()
        {
            test.Run(.3f);
            test.App.Keys.PressKey(Key.Escape);
            test.Run(.1f);
            test.App.Keys.ReleaseKey(Key.Escape);
        }
    }

    [Fact]
    public void Esc_closes_the_question_for_a_name_at_the_first_press()
    {
        var dialog = NewNameView.GetOrCreate(test.Scene);
        dialog.Show("", "cat", static _ => Assert.Fail("Esc must not confirm"));
        test.Run(.3f);
        test.App.Keys.PressKey(Key.Escape);
        // No time passes between the press and this check, so the key press itself must close the
        // dialog.
        Assert.False(dialog.IsShown);
    }

    [Fact]
    public async Task Question_that_is_replaced_by_another_one_is_answered_with_no()
    {
        var dialog = PopUpUI.AddTo<PopUpUIText>(test.Scene);
        var firstAnswer = dialog.Confirm("", "Pay?", "yes", "no");
        // The dialog holds one question at a time. Asking again completes the first task with
        // false, so its caller doesn't wait forever, and OnConfirm then answers only the second.
        var secondAnswer = dialog.Confirm("", "Leave?", "yes", "no");
        Assert.False(await firstAnswer);
        dialog.OnConfirm();
        Assert.True(await secondAnswer);
    }

    [Fact]
    public void Message_with_two_lines_is_higher_and_moves_the_next_one_down()
    {
        var messages = MessagesUI.AddTo(test.Scene);
        messages.AddMessageRaw("one line", "", MessageLevel.None);
        messages.AddMessageRaw("first", "second", MessageLevel.None);
        messages.AddMessageRaw("one line", "", MessageLevel.None);
        test.Run(1);
        var boxes = messages.Toasts.Select(row => row.Bounds).ToArray();
        Assert.Equal(boxes[0].Height, boxes[2].Height);
        Assert.True(boxes[1].Height > boxes[0].Height * 1.3f);
        // The gaps between the boxes must match within 1, so each position follows from the real
        // height of the box above, not from a fixed step.
        Assert.Equal(boxes[1].Y - boxes[0].Bottom, boxes[2].Y - boxes[1].Bottom, 1f);
    }

    [Fact]
    public void Dialog_shows_formatting_tags_of_players_as_plain_text()
    {
        var dialog = PopUpUI.AddTo<PopUpUIText>(test.Scene);
        dialog.ShowPopUp("", "<size=70>大</size>", "确定", "");
        var message = dialog.Node.Find<Widget>("message");
        // The limit of 4000 leaves room for the text without wrapping. If the size tag took
        // effect, this height would differ from that of a plain "x".
        float height = message.GetSizeForText(new(4000, 4000)).Y;
        message.Text = "x";
        Assert.Equal(message.GetSizeForText(new(4000, 4000)).Y, height);
    }

    [Fact]
    public async Task Closed_scene_shows_no_messages_but_delivers_the_results_of_tasks()
    {
        var messages = MessagesUI.AddTo(test.Scene);
        var dialog = PopUpUI.AddTo<PopUpUI>(test.Scene);
        test.App.Scenes.Remove(test.Scene);
        messages.AddMessage("late", "", MessageLevel.None);
        dialog.ShowPopUp("提示", "late", "确定", "取消");
        Assert.False(dialog.IsShown);
        int result = await LoadingOverlay.ShowWhile(messages.Node, Task.FromResult(7));
        Assert.Equal(7, result);
    }
}
