namespace Velmora.Client.Core;

/// <summary>Opens the links in a text in the browser when they are tapped.</summary>
public sealed class LinkOpener : Component
{
    protected override void OnCreate()
    {
        var text = (Widget)Node;
        text.Solid = true;
        text.Touched += touch =>
        {
            if (touch.Phase == Phase.Up && text.LinkAt(touch.At) is { } page) App.Browse(page);
        };
    }
}
