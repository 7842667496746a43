namespace Velmora.Client.Core;

/// <summary>A tap on a link of this text opens its page in the browser.</summary>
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
