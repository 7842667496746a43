namespace Velmora.Client.Core;

/// <summary>What a player sees while an answer is on its way.</summary>
public static class Waiting
{
    const float Patience = .3f;

    /// <summary>
    /// Something without which the panel can't go on: after a moment a cat walks over a shade that takes all touches but those that lead
    /// out, as without a line there may be no answer for long.
    /// </summary>
    public static Task<T> For<T>(Node panel, Task<T> answer) => For(panel, answer, isVeiled: true);

    /// <summary>What a button leads to, where he can do something else meanwhile: the cat walks there, and takes no touch.</summary>
    public static Task<T> Beside<T>(Node panel, Task<T> answer) => For(panel, answer, isVeiled: false);

    static async Task<T> For<T>(Node panel, Task<T> answer, bool isVeiled)
    {
        if (panel.Scene?.App is not { } app) return await answer;                          // its screen has closed meanwhile
        var veil = new Veil(isVeiled) { Size = Stage.Design, Drawn = Stage.Design, Grow = Vector2.One };
        app.Calls.After(veil, Patience, () =>
        {
            if (panel.IsDestroyed || !isVeiled && panel.Seek("waiting") != null) return;
            var waiting = panel.Add(veil).Add(app.Screens.Part("dialogs", "waiting"));
            if (!isVeiled) ((Widget)waiting).Look = "";
            Figure.InPlaceOf(veil.Find<Widget>("walker"), app.Looks.Get("puppets/cat"), "walk");
        });
        try { return await answer; }
        finally
        {
            app.Calls.Cancel(veil);
            veil.Destroy();
        }
    }

    public static Task For(Node panel, Task answer) => For(panel, Then(answer));

    /// <summary>
    /// What a page is about: <c>if (await Waiting.Until(Node, Load) is { } matches) Fill(matches);</c> It claims nothing before the
    /// answer is there. Without one it says so, and a tap asks again.
    /// </summary>
    /// <returns>null: the page has closed meanwhile</returns>
    public static async Task<T?> Until<T>(Node panel, Func<Task<T?>> question) where T : class
    {
        do
        {
            panel.Seek("unanswered")?.Destroy();
            if (await For(panel, question()) is { } answer) return answer;
        }
        while (await Unanswered.Ask(panel));
        return null;
    }

    static async Task<bool> Then(Task task)
    {
        await task;
        return true;
    }

    /// <summary>What takes a touch here, or would if the player didn't wait.</summary>
    public static Node? Beneath(Node? touched, Vector2 at)
    {
        for (var node = touched; node != null; node = node.Parent) if (node is Veil veil) return veil.Beneath(at);
        return touched;
    }

    sealed class Veil(bool takesTouches) : Node
    {
        public Node? Beneath(Vector2 at) =>
            Parent!.Kids.TakeWhile(kid => kid != this).Select(kid => kid.Hit(at)).LastOrDefault(static hit => hit != null);

        public override Node? Hit(Vector2 at) => !takesTouches || Panel.LeadsOut(Beneath(at)) ? null : base.Hit(at);
    }

    /// <summary>Lies over the page until it closes or the player wants to try again.</summary>
    sealed class Unanswered : Component
    {
        readonly TaskCompletionSource<bool> again = new(TaskCreationOptions.RunContinuationsAsynchronously);

        public static Task<bool> Ask(Node panel)
        {
            if (!panel.IsShown || panel.Scene is not { } scene) return Task.FromResult(false);
            return panel.Add(scene.App.Screens.Part("dialogs", "unanswered")).Attach(new Unanswered()).again.Task;
        }

        protected override void OnCreate() => Node.Find<Widget>("askAgain").Clicked += () => Leave(isAgain: true);
        protected override void OnHide() => Leave(isAgain: false);
        protected override void OnDestroy() => again.TrySetResult(false);

        void Leave(bool isAgain)
        {
            again.TrySetResult(isAgain);
            Node.Destroy();
        }
    }
}
