using Velmora.Screen.Motion;
using Velmora.Screen.Text;

namespace Velmora.Client.Core;

/// <summary>
/// A question with two answers over everything else. An answer acts first and closes the dialog after; so one that asks
/// again through this dialog is not seen.
/// </summary>
public class PopUpUI : Component, IQuestion
{
    static readonly TimeSpan glance = TimeSpan.FromMilliseconds(100);

    Action? confirmAction, cancelAction;
    Widget title = null!, message = null!, confirmLabel = null!, cancelLabel = null!;

    /// <summary>The scene's dialog for whatever a panel asks.</summary>
    public static PopUpUI Of(Scene scene) => scene.Root.Seek("popUpLayer")?.Component<PopUpUIText>() ?? AddTo<PopUpUIText>(scene);

    /// <summary>Puts a dialog over the widgets of a scene, hidden.</summary>
    public static T AddTo<T>(Scene scene) where T : PopUpUI, new()
    {
        var screen = scene.App.Screens.Build("dialogs");
        var layer = new Node { Ids = ["popUpLayer"], Size = Stage.Design, Drawn = Stage.Design, Grow = Vector2.One, Visible = false };
        foreach (var id in (string[])["shade", "popUp"]) layer.Add(screen.Find(id));
        layer.Find("who").Visible = false;
        var message = layer.Find<Widget>("message");
        (message.At, message.Size, message.Align) = (message.At with { X = 0 }, message.Size with { X = 720 }, 'c');
        scene.Root.Add(layer);
        return layer.Attach(new T());
    }

    protected override void OnCreate()
    {
        title = Node.Find<Widget>("title");
        message = Node.Find<Widget>("message");
        confirmLabel = Node.Find<Widget>("confirmLabel");
        cancelLabel = Node.Find<Widget>("cancelLabel");
        confirmLabel.Clicked += OnConfirm;
        cancelLabel.Clicked += OnCancel;
    }

    protected override void OnUpdate(float time) => WayOut.Hear(cancelLabel.Visible ? cancelLabel : confirmLabel);

    public bool IsShown => Node.Visible;

    /// <summary>The question that is shown should rather be denied: that answer is the golden one.</summary>
    public void Warn() => Dress("btn_cream", "btn_gold");

    void Dress(string confirm, string cancel)
    {
        App.Screens.Dress(confirmLabel, confirm);
        App.Screens.Dress(cancelLabel, cancel);
    }

    /// <summary>Asks. Asking again while it is shown replaces texts and answers.</summary>
    public virtual void ShowPopUp(string title, Sentence message, string confirmLabel, string cancelLabel,
        Action? confirmAction = null, Action? cancelAction = null)
    {
        Func<string, string> say = MenuManager.Instance != null ? MenuManager.Localization : static text => text;
        Show(say(title), MenuManager.Instance != null ? $"{message}" : message.Term, say(confirmLabel), say(cancelLabel), confirmAction, cancelAction);
    }

    /// <summary>Whoever leaves the question behind, perhaps for a friend's room, or is asked something else instead, hasn't agreed.</summary>
    public async Task<bool> Ask(string title, Sentence question, string yes, string no)
    {
        var answer = new TaskCompletionSource<bool>();
        Action agree = () => answer.TrySetResult(true);
        ShowPopUp(title, question, yes, no, agree, () => answer.TrySetResult(false));
        while (!answer.Task.IsCompleted && Node.IsShown && confirmAction == agree) await Task.WhenAny(answer.Task, Task.Delay(glance));
        return answer.Task is { IsCompleted: true, Result: true };
    }

    /// <summary>With texts as they stand, tags in them and all.</summary>
    public void ShowRaw(string title, string message, string confirmLabel, string cancelLabel, Action? confirmAction = null) =>
        Show(title, message, confirmLabel, cancelLabel, confirmAction, null);

    protected void Show(string title, string message, string confirmLabel, string cancelLabel, Action? confirmAction, Action? cancelAction)
    {
        if (Node.Scene == null) return;             // its screen has closed meanwhile
        (this.title.Text, this.message.Text) = (title, message);
        (this.confirmLabel.Text, this.cancelLabel.Text) = (confirmLabel, cancelLabel);
        this.title.Visible = title != "";
        this.cancelLabel.Visible = cancelLabel != "";
        this.confirmLabel.At.X = cancelLabel == "" ? 0 : 195;
        (this.confirmAction, this.cancelAction) = (confirmAction, cancelAction);
        Dress("btn_gold", "btn_cream");
        if (!Node.Visible)
        {
            var panel = Node.Find("popUp");
            App.Tweens.Run(panel, .2f, t => panel.Scale = .92f + .08f * t, Ease.OutBack);
        }
        Node.Visible = true;
        Node.ToFront();
        App.Stage.Exchange();                       // the answer before may have led to this question
    }

    protected void Hide() => Node.Visible = false;

    public virtual void OnConfirm()
    {
        confirmAction?.Invoke();
        Hide();
    }

    public virtual void OnCancel()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        cancelAction?.Invoke();
        Hide();
    }

    private protected (Action? Confirm, Action? Cancel) Answers => (confirmAction, cancelAction);
}

/// <summary>The same dialog for what players have written: tags do nothing. It closes first, so an answer may ask the next question.</summary>
public sealed class PopUpUIText : PopUpUI
{
    public override void ShowPopUp(string title, Sentence message, string confirmLabel, string cancelLabel, Action? confirmAction =
        null, Action? cancelAction = null) =>
        Show(Say(title), Say(message), Say(confirmLabel), Say(cancelLabel), confirmAction, cancelAction);

    static string Say(Sentence text) => RichText.Plain($"{text}");

    public override void OnConfirm()
    {
        var answer = Answers.Confirm;
        Hide();
        answer?.Invoke();
    }

    public override void OnCancel()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        var answer = Answers.Cancel;
        Hide();
        answer?.Invoke();
    }
}
