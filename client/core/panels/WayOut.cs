using Velmora.Screen.Window;

namespace Velmora.Client.Core;

/// <summary>Esc leads out of what lies uppermost, as its own button does.</summary>
static class WayOut
{
    /// <summary>Asked for every picture while the button is shown: its cross, its arrow, or its "no".</summary>
    public static void Hear(Widget button)
    {
        var app = button.Scene!.App;
        if (!app.Keys.IsPressed(Key.Escape) || !button.IsActive || !button.IsShown) return;
        for (var node = app.Stage.Root.Hit(button.Place.Middle); node != null; node = node.Parent)
            if (node == button)
            {
                app.Keys.Answer(Key.Escape);
                button.Click();
                return;
            }
    }
}
