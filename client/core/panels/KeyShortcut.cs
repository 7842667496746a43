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
    /// <param name="cover">
    /// a node that may cover the button, such as a drawer in front of its shade; the key works if nothing covers this
    /// node
    /// </param>
    /// <param name="action">runs instead of a click on the button</param>
    public static void Poll(Widget button, Node? cover = null, Key key = Key.Escape, Action? action = null)
    {
        if (TutorialController.instance?.FindHiddenButtonOver(button) is { } hole) (button, cover) = (hole, null);
        var position = (cover ?? button).Bounds.Middle;
        var app = button.Scene!.App;
        if (!app.Keys.IsPressed(key) || !button.IsActive || !button.IsShown) return;
        var touched = LoadingOverlay.FindBelowShade(app.Stage.Root.HitTest(position), position);
        for (var node = touched; node != null; node = node.Parent)
            if (node == cover || node == button)
            {
                app.Keys.MarkHandled(key);
                (action ?? button.Click)();
                return;
            }
    }
}
