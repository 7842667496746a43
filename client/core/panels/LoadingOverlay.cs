namespace Velmora.Client.Core;

/// <summary>Shows players that the client waits for a response.</summary>
public static class LoadingOverlay
{
    const float ShowDelay = .3f;

    /// <summary>
    /// Waits for a response that the panel needs. After a moment, a shade with a walking cat covers the panel. The
    /// shade blocks all touches except those that close something, because the response may take long.
    /// </summary>
    public static Task<T> ShowWhile<T>(Node panel, Task<T> response) => ShowWhile(panel, response, isBlocking: true);

    /// <summary>Waits for a response while the player can use the panel. The walking cat blocks no touches.</summary>
    public static Task<T> ShowWithoutBlocking<T>(Node panel, Task<T> response) =>
        ShowWhile(panel, response, isBlocking: false);

    static async Task<T> ShowWhile<T>(Node panel, Task<T> response, bool isBlocking)
    {
        // The scene has closed, so there is nothing to cover.
        if (panel.Scene?.App is not { } app) return await response;
        var shade = new LoadingShade(isBlocking) { Size = Stage.DesignSize, DesignSize = Stage.DesignSize,
            Grow = Vector2.One };
        app.Scheduler.After(shade, ShowDelay, () =>
        {
            // One walking cat is enough, but each blocking shade must cover the panel.
            if (panel.IsDestroyed || !isBlocking && panel.FindOrNull("waiting") != null) return;
            var indicator = panel.Add(shade).Add(app.Screens.BuildPart("dialogs", "waiting"));
            if (!isBlocking) ((Widget)indicator).Look = "";
            PuppetNode.Replace(shade.Find<Widget>("walker"), app.PuppetFiles.Get("puppets/cat"), "walk");
        });
        try { return await response; }
        finally
        {
            app.Scheduler.Cancel(shade);
            shade.Destroy();
        }
    }

    public static Task ShowWhile(Node panel, Task response) => ShowWhile(panel, WithResult(response));

    /// <summary>
    /// Loads the content of a page: <c>if (await LoadingOverlay.Load(Node, LoadMatches) is { } matches)
    /// Fill(matches);</c> If there is no response, the page says so, and a tap sends the request again.
    /// </summary>
    /// <returns>null if the page has closed before there was a response</returns>
    public static async Task<T?> Load<T>(Node panel, Func<Task<T?>> request) where T : class
    {
        do
        {
            panel.FindOrNull("unanswered")?.Destroy();
            if (await ShowWhile(panel, request()) is { } response) return response;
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
    public static Node? FindBelowShade(Node? touchedNode, Vector2 position)
    {
        for (var node = touchedNode; node != null; node = node.Parent)
            if (node is LoadingShade shade) return shade.FindNodeBelow(position);
        return touchedNode;
    }

    sealed class LoadingShade(bool takesTouches) : Node
    {
        public Node? FindNodeBelow(Vector2 position) =>
            Parent!.Children.TakeWhile(child => child != this).Select(child => child.HitTest(position))
                .LastOrDefault(static hit => hit != null);

        public override Node? HitTest(Vector2 position) =>
            !takesTouches || Panel.ClosesPanel(FindNodeBelow(position)) ? null : base.HitTest(position);
    }

    /// <summary>Covers the page with an error message until the player tries again or the page closes.</summary>
    sealed class RetryPrompt : Component
    {
        readonly TaskCompletionSource<bool> choice = new(TaskCreationOptions.RunContinuationsAsynchronously);

        public static Task<bool> Confirm(Node panel)
        {
            if (!panel.IsShown || panel.Scene is not { } scene) return Task.FromResult(false);
            return panel.Add(scene.App.Screens.BuildPart("dialogs", "unanswered")).Attach(new RetryPrompt())
                .choice.Task;
        }

        protected override void OnCreate() => Node.Find<Widget>("askAgain").Clicked += () => CloseWith(isRetry: true);
        protected override void OnHide() => CloseWith(isRetry: false);
        protected override void OnDestroy() => choice.TrySetResult(false);

        void CloseWith(bool isRetry)
        {
            choice.TrySetResult(isRetry);
            Node.Destroy();
        }
    }
}
