namespace Velmora.Client.Core;

/// <summary>Asks for a name, or another short text.</summary>
public sealed class NewNameView : Component, IQuestion
{
    TextField input = null!;
    Widget title = null!, confirmBtn = null!, cancelBtn = null!;
    Func<string, Task<bool>>? onConfirm;
    Func<string, string>? filter;
    Action? onCancel;
    int question;

    /// <summary>The scene's one.</summary>
    public static NewNameView Of(Scene scene)
    {
        if (scene.Root.ComponentBelow<NewNameView>() is { } known) return known;
        var screen = scene.App.Screens.Build("dialogs");
        var layer = new Node { Ids = ["newNameLayer"], Size = Stage.Design, Drawn = Stage.Design, Grow = Vector2.One, Visible = false };
        foreach (var id in (string[])["shade", "newNameView"]) layer.Add(screen.Find(id)).Visible = true;
        return scene.Root.Add(layer).Attach(new NewNameView());
    }

    protected override void OnCreate()
    {
        (title, confirmBtn, cancelBtn) = (Node.Find<Widget>("nameTitle"), Node.Find<Widget>("nameConfirm"), Node.Find<Widget>("nameCancel"));
        var field = Node.Find<Widget>("nameInput");
        field.Text = "";                                        // the table's sample is no hint
        input = new(field);
        input.Changed += typed =>
        {
            if (filter?.Invoke(typed) is { } kept && kept != typed) input.Set(kept);
        };
        confirmBtn.Clicked += () => _ = Press.Run(App, Confirm);
        input.Sent += _ =>
        {
            if (confirmBtn.IsActive) confirmBtn.Click();
        };
        cancelBtn.Clicked += () =>
        {
            Node.Visible = false;
            onCancel?.Invoke();
        };
    }

    protected override void OnUpdate(float time) => WayOut.Hear(cancelBtn);

    public bool IsShown => Node.Visible;

    /// <summary>Tells later whether he is still asked the same: he may have given that up, and write something else there.</summary>
    public Func<bool> Watch()
    {
        int asked = question;
        return () => !IsDestroyed && IsShown && question == asked;
    }

    /// <summary>Closes with either button. The text is passed on as it was typed.</summary>
    /// <param name="filter">what stays of the text while it is typed</param>
    public void Show(string title, string content, Action<string> onConfirm, Action? onCancel = null, Func<string, string>? filter = null) =>
        Ask(title, content, name =>
        {
            onConfirm(name);
            return Task.FromResult(true);
        }, onCancel, filter: filter);

    /// <param name="accepts">says whether the text will do; otherwise the player may try another one</param>
    /// <param name="filter">what stays of the text while it is typed</param>
    public void Ask(string title, string content, Func<string, Task<bool>> accepts, Action? onCancel = null,
        string confirm = "确定", Func<string, string>? filter = null)
    {
        (this.title.Text, confirmBtn.Text) = (MenuManager.Localization(title), MenuManager.Localization(confirm));
        (onConfirm, this.onCancel, this.filter) = (accepts, onCancel, filter);
        (question, confirmBtn.Busy) = (question + 1, false);
        input.Set(content);
        Node.Visible = true;
        Node.ToFront();
        App.Stage.SetFocus(input);
    }

    public void Hide() => Node.Visible = false;

    /// <summary>While an answer is on its way a second press does nothing.</summary>
    async Task Confirm()
    {
        var (isAsked, asked, isDone) = (Watch(), question, false);
        confirmBtn.Busy = true;
        try { isDone = onConfirm != null && await onConfirm(input.Text); }
        finally { confirmBtn.Busy &= question != asked; }
        if (!isAsked()) return;
        if (isDone) Hide();
        else App.Stage.SetFocus(input);                         // he tries another one at once
    }
}
