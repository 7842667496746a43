namespace Velmora.Client.Tests.Core;

public sealed class DialogTests : IDisposable
{
    readonly TestScene test = new();

    public void Dispose() => test.Dispose();

    [Fact]
    public void Messages_stand_below_each_other_and_leave_after_three_seconds()
    {
        var column = test.Root.Add(new Node());
        var messages = column.Attach(new MessagesUI { MessageTemplate = () => new Widget() });
        column.Visible = false;                                 // with all that a match had
        messages.AddMessageRaw("old", "", MessageLevel.None);
        test.Run(.1f);
        Assert.True(messages.Toasts[0].IsShown);
        messages.AddMessageRaw("new", "two lines", MessageLevel.Bad);
        messages.AddMessageRaw("new", "", MessageLevel.Good);
        test.Run(.01f);
        Assert.Equal([10, 50, 90], messages.Toasts.Select(r => r.At.Y));
        test.Run(2.9f);
        Assert.Equal(["new\ntwo lines", "new"], messages.Toasts.Select(r => ((Widget)r).Text));
        Assert.Equal([10, 50], messages.Toasts.Select(r => r.At.Y));
        test.Run(.2f);
        Assert.Equal((0, 0), (messages.LastMessageCount, column.Kids.Count));
    }

    [Fact]
    public void Only_the_plain_dialog_lets_an_answer_ask_again()
    {
        foreach (var dialog in (PopUpUI[])[PopUpUI.AddTo<PopUpUI>(test.Scene), PopUpUI.AddTo<PopUpUIText>(test.Scene)])
        {
            int answers = 0;
            dialog.ShowPopUp("提示", "确定？", "确定", "取消", () => { answers++; dialog.ShowPopUp("提示", "真的？", "确定", "取消"); });
            test.Run(.3f);
            test.App.Stage.Tap(dialog.Node.Find("confirmLabel"));
            Assert.Equal((1, dialog is PopUpUIText), (answers, dialog.IsShown));
            dialog.OnCancel();
            Assert.False(dialog.IsShown);
        }
    }

    [Fact]
    public async Task A_question_that_another_one_takes_the_place_of_is_denied()
    {
        var dialog = PopUpUI.AddTo<PopUpUIText>(test.Scene);
        var (first, second) = (dialog.Ask("", "Pay?", "yes", "no"), dialog.Ask("", "Leave?", "yes", "no"));
        Assert.False(await first);
        dialog.OnConfirm();
        Assert.True(await second);
    }

    [Fact]
    public void Two_lines_make_a_box_higher_and_the_next_one_lower()
    {
        var messages = MessagesUI.AddTo(test.Scene);
        messages.AddMessageRaw("one line", "", MessageLevel.None);
        messages.AddMessageRaw("first", "second", MessageLevel.None);
        messages.AddMessageRaw("one line", "", MessageLevel.None);
        test.Run(1);
        var boxes = messages.Toasts.Select(row => row.Place).ToArray();
        Assert.Equal((boxes[0].Height, true), (boxes[2].Height, boxes[1].Height > boxes[0].Height * 1.3f));
        Assert.Equal(boxes[1].Y - boxes[0].Bottom, boxes[2].Y - boxes[1].Bottom, 1f);
    }

    [Fact]
    public void What_players_have_written_is_shown_letter_by_letter()
    {
        var dialog = PopUpUI.AddTo<PopUpUIText>(test.Scene);
        dialog.ShowPopUp("", "<size=70>大</size>", "确定", "");
        var message = dialog.Node.Find<Widget>("message");
        float shown = message.SizeFor(new(4000, 4000)).Y;
        message.Text = "x";
        Assert.Equal(message.SizeFor(new(4000, 4000)).Y, shown);
    }

    [Fact]
    public async Task A_screen_that_has_closed_says_nothing_and_keeps_no_answer_back()
    {
        var (messages, dialog) = (MessagesUI.AddTo(test.Scene), PopUpUI.AddTo<PopUpUI>(test.Scene));
        test.App.Scenes.Remove(test.Scene);
        messages.AddMessage("late", "", MessageLevel.None);
        dialog.ShowPopUp("提示", "late", "确定", "取消");
        Assert.False(dialog.IsShown);
        Assert.Equal(7, await Waiting.For(messages.Node, Task.FromResult(7)));
    }
}
