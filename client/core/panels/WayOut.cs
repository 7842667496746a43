namespace Velmora.Client.Core;

/// <summary>Esc leads out of what lies uppermost, as its own button does. A button that has this is pressed by it; panels do so with their <see cref="Panel.Exit"/>.</summary>
sealed class WayOut : Component
{
    protected override void OnUpdate(float time) => Hear((Widget)Node);

    /// <summary>Asked for every picture while the button is shown: its cross, its arrow, or its "no".</summary>
    /// <param name="over">what may lie over it: a drawer closes by the shade below</param>
    public static void Hear(Widget button, Node? over = null)
    {
        var seen = over ?? button;
        var app = button.Scene!.App;
        if (!app.Keys.IsPressed(Key.Escape) || !button.IsActive || !button.IsShown) return;
        for (var node = app.Stage.Root.Hit(seen.Place.Middle); node != null; node = node.Parent)
            if (node == seen || node == button)
            {
                app.Keys.Answer(Key.Escape);
                button.Click();
                return;
            }
    }
}
