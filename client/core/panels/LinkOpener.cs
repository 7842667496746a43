namespace Velmora.Client.Core;

/// <summary>Opens the links in a text in the browser when they are tapped.</summary>
public sealed class LinkOpener : Component
{
    protected override void OnCreate()
    {
        var text = (Widget)Node;
        text.TakesTouches = true;
        text.Touched += touch =>
        {
            if (touch.Phase == TouchPhase.Up && text.FindLink(touch.Position) is { } page) App.OpenWebPage(page);
        };
    }
}
