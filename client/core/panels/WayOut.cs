namespace Velmora.Client.Core;

/// <summary>Makes Esc press a button that closes something, if nothing covers it. Panels do the same with their <see cref="Panel.Exit"/>.</summary>
sealed class WayOut : Component
{
    /// <summary>See <see cref="Hear"/>.</summary>
    public Node? Over { get; init; }

    protected override void OnUpdate(float time) => Hear((Widget)Node, Over);

    /// <summary>Asked for every picture while the button is shown: its cross, its arrow, or its "no". What covers it keeps the key from it, too.</summary>
    /// <param name="over">what may lie over it: a drawer closes by the shade below</param>
    /// <param name="key">that means this button</param>
    /// <param name="act">what the key does instead of pressing the button</param>
    public static void Hear(Widget button, Node? over = null, Key key = Key.Escape, Action? act = null)
    {
        if (TutorialController.instance?.HoleOver(button) is { } hole) (button, over) = (hole, null);
        var at = (over ?? button).Place.Middle;
        var app = button.Scene!.App;
        if (!app.Keys.IsPressed(key) || !button.IsActive || !button.IsShown) return;
        for (var node = Waiting.Beneath(app.Stage.Root.Hit(at), at); node != null; node = node.Parent)
            if (node == over || node == button)
            {
                app.Keys.Answer(key);
                (act ?? button.Click)();
                return;
            }
    }
}
