using Velmora.Screen.Motion;
using Velmora.Screen.Text;

namespace Velmora.Client.Core;

/// <summary>
/// A question with two answers on top of everything else. It runs the action of the answer and then closes, so the
/// action can't ask another question in the same dialog. Esc closes the dialog without an answer.
/// </summary>
public class PopUpUI : Component, IQuestion
{
    static readonly TimeSpan pollInterval = TimeSpan.FromMilliseconds(100);

    Action? confirmAction, cancelAction, closeAction;
    Widget title = null!, message = null!, confirmLabel = null!, cancelLabel = null!;

    /// <summary>Returns the dialog in which all panels of a scene ask their questions.</summary>
    public static PopUpUI GetOrCreate(Scene scene) =>
        scene.Root.FindOrNull("popUpLayer")?.GetComponent<PopUpUIText>() ?? AddTo<PopUpUIText>(scene);

    /// <summary>Adds a hidden dialog on top of the widgets of a scene.</summary>
    public static T AddTo<T>(Scene scene) where T : PopUpUI, new()
    {
        var screen = scene.App.Screens.Build("dialogs");
        var layer = new Node
        {
            Ids = ["popUpLayer"],
            Size = Stage.DesignSize,
            DesignSize = Stage.DesignSize,
            Grow = Vector2.One,
            Visible = false
        };
        foreach (var id in (string[])["shade", "popUp"]) layer.Add(screen.Find(id));
        layer.Find("who").Visible = false;
        var message = layer.Find<Widget>("message");
        message.Position.X = 0;
        message.Size.X = 720;
        message.Align = 'c';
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

    protected override void OnUpdate(float time) =>
        KeyShortcut.Poll(cancelLabel.Visible ? cancelLabel : confirmLabel, action: CloseUnanswered);

    /// <summary>
    /// Closes the question without running the action of an answer, because each answer may cost the player something.
    /// </summary>
    void CloseUnanswered()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        var onClosed = closeAction;
        Hide();
        onClosed?.Invoke();
    }

    public bool IsShown => Node.Visible;

    /// <summary>
    /// Returns whether the question with this action is open. Another question may have replaced it in this dialog.
    /// </summary>
    public bool IsAsking(Action confirmAction) => IsShown && this.confirmAction == confirmAction;

    /// <summary>
    /// Highlights the cancel button instead of the confirm button, because cancelling is the better choice.
    /// </summary>
    public void HighlightCancel() => ApplyButtonLooks("btn_cream", "btn_gold");

    void ApplyButtonLooks(string confirm, string cancel)
    {
        App.Screens.ApplyLook(confirmLabel, confirm);
        App.Screens.ApplyLook(cancelLabel, cancel);
    }

    /// <summary>Asks a question. If another one is open, it is replaced.</summary>
    /// <param name="closeAction">runs if the player closes the question without an answer; must not cost them
    /// anything</param>
    public virtual void ShowPopUp(string title, LocalizedText message, string confirmLabel, string cancelLabel,
        Action? confirmAction = null, Action? cancelAction = null, Action? closeAction = null)
    {
        bool hasLobby = MenuManager.Instance != null;
        Func<string, string> translate = hasLobby ? MenuManager.Localization : static text => text;
        Show(translate(title), hasLobby ? $"{message}" : message.Term,
            translate(confirmLabel), translate(cancelLabel), confirmAction, cancelAction, closeAction);
    }

    /// <summary>
    /// Asks a question and waits for the answer. Returns false if the question is closed, replaced or hidden.
    /// </summary>
    public async Task<bool> Confirm(string title, LocalizedText question, string yes, string no)
    {
        var answer = new TaskCompletionSource<bool>();
        Action agree = () => answer.TrySetResult(true);
        Action deny = () => answer.TrySetResult(false);
        ShowPopUp(title, question, yes, no, agree, deny, closeAction: deny);
        while (!answer.Task.IsCompleted && Node.IsShown && IsAsking(agree))
            await Task.WhenAny(answer.Task, Task.Delay(pollInterval));
        return answer.Task is { IsCompleted: true, Result: true };
    }

    /// <summary>Shows the texts without translating them. Formatting tags work.</summary>
    public void ShowRaw(string title, string message, string confirmLabel, string cancelLabel,
        Action? confirmAction = null, Action? closeAction = null) =>
        Show(title, message, confirmLabel, cancelLabel, confirmAction, null, closeAction);

    protected void Show(string title, string message, string confirmLabel, string cancelLabel,
        Action? confirmAction = null, Action? cancelAction = null, Action? closeAction = null)
    {
        if (Node.Scene == null) return;             // the scene has closed
        (this.title.Text, this.message.Text) = (title, message);
        (this.confirmLabel.Text, this.cancelLabel.Text) = (confirmLabel, cancelLabel);
        this.title.Visible = title != "";
        this.cancelLabel.Visible = cancelLabel != "";
        this.confirmLabel.Position.X = cancelLabel == "" ? 0 : 195;
        this.confirmAction = confirmAction;
        this.cancelAction = cancelAction;
        this.closeAction = closeAction;
        ApplyButtonLooks("btn_gold", "btn_cream");
        if (!Node.Visible)
        {
            var panel = Node.Find("popUp");
            App.Tweens.Run(panel, .2f, t => panel.Scale = .92f + .08f * t, Ease.OutBack);
        }
        Node.Visible = true;
        Node.MoveToFront();
        // The player may be double-clicking the button of the previous question.
        App.Stage.IgnoreDoubleClick();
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

/// <summary>
/// A <see cref="PopUpUI"/> for texts from players: formatting tags have no effect. It closes before it runs the action
/// of the answer, so the action can ask the next question.
/// </summary>
public sealed class PopUpUIText : PopUpUI
{
    public override void ShowPopUp(string title, LocalizedText message, string confirmLabel, string cancelLabel,
        Action? confirmAction = null, Action? cancelAction = null, Action? closeAction = null) =>
        Show(Escape(title), Escape(message), Escape(confirmLabel), Escape(cancelLabel), confirmAction, cancelAction,
            closeAction);

    static string Escape(LocalizedText text) => RichText.Escape($"{text}");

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
