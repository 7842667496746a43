namespace Velmora.Client.Core;

/// <summary>
/// Lets Esc press the button to which this component is attached, unless something covers the button. The <see
/// cref="Panel.CloseButton"/> of a panel doesn't need this component.
/// </summary>
sealed class KeyShortcut : Component
{
    /// <summary>
    /// The node that normally covers the button, such as a drawer that opens in front of it; null if there is none. Esc
    /// works unless something else covers this node.
    /// </summary>
    public Node? Cover { get; init; }

    protected override void OnUpdate(float time) => Poll((Widget)Node, Cover);

    /// <summary>
    /// Presses the button if the player has just pressed the key, unless something covers the button. Call this for
    /// each rendered frame.
    /// </summary>
    /// <param name="cover">
    /// the node that normally covers the button, such as a drawer that opens in front of it; the key works unless
    /// something else covers this node
    /// </param>
    /// <param name="action">runs instead of a click on the button; null to click</param>
    public static void Poll(Widget button, Node? cover = null, Key key = Key.Escape, Action? action = null)
    {
        if (TutorialController.instance?.FindHiddenButtonOver(button) is { } tutorialButton)
        {
            button = tutorialButton;
            cover = null;
        }
        var position = (cover ?? button).Bounds.Middle;
        var app = button.Scene!.App;
        if (!app.Keys.IsPressed(key) || !button.IsActive || !button.IsShown) return;
        var touchedNode = LoadingOverlay.FindBelowShade(app.Stage.Root.HitTest(position), position);
        for (var node = touchedNode; node != null; node = node.Parent)
            if (node == cover || node == button)
            {
                app.Keys.MarkHandled(key);
                (action ?? button.Click)();
                return;
            }
    }
}
