namespace Velmora.Client.Core;

/// <summary>A dialog that asks for a name or another short text.</summary>
public sealed class NewNameView : Component, IQuestion
{
    TextField input = null!;
    Widget title = null!, confirmBtn = null!, cancelBtn = null!;
    Func<string, Task<bool>>? onConfirm;
    Func<string, string>? filter;
    Action? onCancel;
    int questionNumber;

    /// <summary>Returns the scene's dialog. The first call creates it.</summary>
    public static NewNameView GetOrCreate(Scene scene)
    {
        if (scene.Root.GetComponentInChildren<NewNameView>() is { } dialog) return dialog;
        var screen = scene.App.Screens.Build("dialogs");
        var layer = new Node
        {
            Ids = ["newNameLayer"],
            Size = Stage.DesignSize,
            DesignSize = Stage.DesignSize,
            Grow = Vector2.One,
            Visible = false
        };
        foreach (var id in (string[])["shade", "newNameView"]) layer.Add(screen.Find(id)).Visible = true;
        return scene.Root.Add(layer).Attach(new NewNameView());
    }

    protected override void OnCreate()
    {
        title = Node.Find<Widget>("nameTitle");
        confirmBtn = Node.Find<Widget>("nameConfirm");
        cancelBtn = Node.Find<Widget>("nameCancel");
        var field = Node.Find<Widget>("nameInput");
        field.Text = "";                                        // removes the sample text of the table
        input = new(field);
        input.Changed += newText =>
        {
            if (filter?.Invoke(newText) is { } validText && validText != newText) input.Set(validText);
        };
        confirmBtn.Clicked += () => _ = PressHandler.Run(App, Confirm);
        input.Submitted += _ =>
        {
            if (confirmBtn.IsActive) confirmBtn.Click();
        };
        input.Cancelled += cancelBtn.Click;                     // so one press of Esc closes the dialog
        cancelBtn.Clicked += () =>
        {
            Node.Visible = false;
            onCancel?.Invoke();
        };
    }

    protected override void OnUpdate(float time) => KeyShortcut.Poll(cancelBtn);

    public bool IsShown => Node.Visible;

    /// <summary>
    /// Returns a function that tells whether the current question is still open. When it is called, the dialog may have
    /// closed, or may show another question.
    /// </summary>
    public Func<bool> TrackQuestion()
    {
        int shownQuestion = questionNumber;
        return () => !IsDestroyed && IsShown && questionNumber == shownQuestion;
    }

    /// <summary>Opens the dialog. Both buttons close it.</summary>
    /// <param name="onConfirm">receives the text exactly as it was typed</param>
    /// <param name="filter">returns the part of the text to keep; called at each change</param>
    public void Show(string title, string content, Action<string> onConfirm, Action? onCancel = null,
        Func<string, string>? filter = null) =>
        Open(title, content, name =>
        {
            onConfirm(name);
            return Task.FromResult(true);
        }, onCancel, filter: filter);

    /// <summary>Opens the dialog. It stays open until a text is accepted or the player cancels.</summary>
    /// <param name="accepts">returns whether the text is accepted; if not, the player can try another one</param>
    /// <param name="filter">returns the part of the text to keep; called at each change</param>
    public void Open(string title, string content, Func<string, Task<bool>> accepts, Action? onCancel = null,
        string confirm = "确定", Func<string, string>? filter = null)
    {
        this.title.Text = MenuManager.Localization(title);
        confirmBtn.Text = MenuManager.Localization(confirm);
        onConfirm = accepts;
        this.onCancel = onCancel;
        this.filter = filter;
        questionNumber++;
        confirmBtn.Busy = false;
        input.Set(content);
        Node.Visible = true;
        Node.MoveToFront();
        App.Stage.SetFocus(input);
    }

    public void Hide() => Node.Visible = false;

    /// <summary>Checks the text. The button is disabled until the text has been accepted or rejected.</summary>
    async Task Confirm()
    {
        var isStillOpen = TrackQuestion();
        int shownQuestion = questionNumber;
        bool isAccepted = false;
        confirmBtn.Busy = true;
        try { isAccepted = onConfirm != null && await onConfirm(input.Text); }
        finally
        {
            if (questionNumber == shownQuestion) confirmBtn.Busy = false;
        }
        if (!isStillOpen()) return;
        if (isAccepted) Hide();
        else App.Stage.SetFocus(input);                         // lets the player type another text at once
    }
}
