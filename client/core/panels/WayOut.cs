namespace Velmora.Client.Core;

/// <summary>Makes Esc press a button that closes something, if nothing covers it. Panels do the same with their <see cref="Panel.Exit"/>.</summary>
sealed class WayOut : Component
{
    /// <summary>See <see cref="Hear"/>.</summary>
    public Node? Over { get; init; }

    protected override void OnUpdate(float time) => Hear((Widget)Node, Over);

    /// <summary>
    /// Presses the button if its key is pressed and nothing covers it. Call this for each rendered frame while the button is shown.
    /// </summary>
    /// <param name="over">the node that may cover the button, such as a drawer, which closes by the shade behind it</param>
    /// <param name="key">the key that presses the button</param>
    public static void Hear(Widget button, Node? over = null, Key key = Key.Escape)
    {
        if (TutorialController.instance?.HoleOver(button) is { } hole) (button, over) = (hole, null);
        var at = (over ?? button).Place.Middle;
        var app = button.Scene!.App;
        if (!app.Keys.IsPressed(key) || !button.IsActive || !button.IsShown) return;
        for (var node = Waiting.Beneath(app.Stage.Root.Hit(at), at); node != null; node = node.Parent)
            if (node == over || node == button)
            {
                app.Keys.Answer(key);
                button.Click();
                return;
            }
    }
}
