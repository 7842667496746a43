namespace Velmora.Client.Core;

/// <summary>Shows players that the client waits for a response.</summary>
public static class LoadingOverlay
{
    const float ShowDelay = .3f;

    /// <summary>
    /// Waits for a response that the panel needs. After a moment a shade with a walking cat covers the panel. The shade
    /// blocks all touches except those that close something. If the client is offline, the response may take long.
    /// </summary>
    public static Task<T> ShowWhile<T>(Node panel, Task<T> answer) => ShowWhile(panel, answer, isVeiled: true);

    /// <summary>Waits for a response while the player can use the panel. The walking cat blocks no touches.</summary>
    public static Task<T> ForNonBlocking<T>(Node panel, Task<T> answer) => ShowWhile(panel, answer, isVeiled: false);

    static async Task<T> ShowWhile<T>(Node panel, Task<T> answer, bool isVeiled)
    {
        // The scene has closed in the meantime.
        if (panel.Scene?.App is not { } app) return await answer;
        var veil = new LoadingShade(isVeiled) { Size = Stage.DesignSize, DesignSize = Stage.DesignSize,
            Grow = Vector2.One };
        app.Scheduler.After(veil, ShowDelay, () =>
        {
            if (panel.IsDestroyed || !isVeiled && panel.FindOrNull("waiting") != null) return;
            var waiting = panel.Add(veil).Add(app.Screens.Part("dialogs", "waiting"));
            if (!isVeiled) ((Widget)waiting).Look = "";
            PuppetNode.Replace(veil.Find<Widget>("walker"), app.PuppetFiles.Get("puppets/cat"), "walk");
        });
        try { return await answer; }
        finally
        {
            app.Scheduler.Cancel(veil);
            veil.Destroy();
        }
    }

    public static Task ShowWhile(Node panel, Task answer) => ShowWhile(panel, WithResult(answer));

    /// <summary>
    /// Loads the content of a page: <c>if (await LoadingOverlay.Load(Node, LoadMatches) is { } matches)
    /// Fill(matches);</c> If there is no response, the page says so, and a tap sends the request again.
    /// </summary>
    /// <returns>null if the page has closed in the meantime</returns>
    public static async Task<T?> Load<T>(Node panel, Func<Task<T?>> request) where T : class
    {
        do
        {
            panel.FindOrNull("unanswered")?.Destroy();
            if (await ShowWhile(panel, request()) is { } answer) return answer;
        }
        while (await RetryPrompt.Confirm(panel));
        return null;
    }

    static async Task<bool> WithResult(Task task)
    {
        await task;
        return true;
    }

    /// <summary>
    /// Returns the node that would take a touch at this position if no shade covered the panel.
    /// </summary>
    public static Node? FindBelowShade(Node? touched, Vector2 at)
    {
        for (var node = touched; node != null; node = node.Parent)
            if (node is LoadingShade veil) return veil.Beneath(at);
        return touched;
    }

    sealed class LoadingShade(bool takesTouches) : Node
    {
        public Node? Beneath(Vector2 at) =>
            Parent!.Children.TakeWhile(child => child != this).Select(child => child.HitTest(at))
                .LastOrDefault(static hit => hit != null);

        public override Node? HitTest(Vector2 at) =>
            !takesTouches || Panel.ClosesPanel(Beneath(at)) ? null : base.HitTest(at);
    }

    /// <summary>Covers the page with an error message until the player tries again or the page closes.</summary>
    sealed class RetryPrompt : Component
    {
        readonly TaskCompletionSource<bool> again = new(TaskCreationOptions.RunContinuationsAsynchronously);

        public static Task<bool> Confirm(Node panel)
        {
            if (!panel.IsShown || panel.Scene is not { } scene) return Task.FromResult(false);
            return panel.Add(scene.App.Screens.Part("dialogs", "unanswered")).Attach(new RetryPrompt()).again.Task;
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
