namespace Velmora.Client.Core;

/// <summary>
/// Makes Esc press a button that closes something, if nothing covers it. Panels do the same with their
/// <see cref="Panel.CloseButton"/>.
/// </summary>
sealed class KeyShortcut : Component
{
    /// <summary>See <see cref="Poll"/>.</summary>
    public Node? Backdrop { get; init; }

    protected override void OnUpdate(float time) => Poll((Widget)Node, Backdrop);

    /// <summary>
    /// Asked for every picture while the button is shown: its cross, its arrow, or its "no". What covers it keeps the
    /// key from it, too.
    /// </summary>
    /// <param name="over">what may lie over it: a drawer closes by the shade below</param>
    /// <param name="key">that means this button</param>
    /// <param name="act">what the key does instead of pressing the button</param>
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
