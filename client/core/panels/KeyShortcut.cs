namespace Velmora.Client.Core;

/// <summary>
/// Makes Esc press its button if nothing covers the button. Panels don't need this: Esc also presses their
/// <see cref="Panel.CloseButton"/>.
/// </summary>
sealed class KeyShortcut : Component
{
    /// <summary>A node that may cover the button. Esc works as long as nothing covers this node.</summary>
    public Node? Backdrop { get; init; }

    protected override void OnUpdate(float time) => Poll((Widget)Node, Backdrop);

    /// <summary>
    /// Presses the button if the player has just pressed the key and nothing covers the button. Call this for each
    /// rendered frame.
    /// </summary>
    /// <param name="over">
    /// a node that may cover the button, such as a drawer in front of its shade; the key works if nothing covers this
    /// node
    /// </param>
    /// <param name="act">runs instead of a click on the button</param>
    public static void Poll(Widget button, Node? over = null, Key key = Key.Escape, Action? act = null)
    {
        if (TutorialController.instance?.FindHoleOver(button) is { } hole) (button, over) = (hole, null);
        var position = (over ?? button).Bounds.Middle;
        var app = button.Scene!.App;
        if (!app.Keys.IsPressed(key) || !button.IsActive || !button.IsShown) return;
        var touched = LoadingOverlay.FindBelowShade(app.Stage.Root.HitTest(position), position);
        for (var node = touched; node != null; node = node.Parent)
            if (node == over || node == button)
            {
                app.Keys.MarkHandled(key);
                (act ?? button.Click)();
                return;
            }
    }
}
