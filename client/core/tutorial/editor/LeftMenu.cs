/*
 * Slides a drawer in and out over a shade. The menu button, the shade and a picked name all go
 * through Toggle, which flips isOpen and starts the tween. A picked name is then passed on through
 * Chosen.
 */
using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>A drawer on the left with all tutorial scripts.</summary>
public sealed class LeftMenu : Component
{
    const float Closed = -240, Opened = 240;            // horizontal positions of the drawer
    const float Shade = .4f, Seconds = .2f;

    Widget shade = null!;
    PopulateDropdown names = null!;
    bool isOpen;

    public event Action<string>? Chosen;

    protected override void OnCreate()
    {
        shade = Node.Parent!.Find<Widget>("menuShade");
        shade.Clicked += Toggle;
        Node.Parent.Find<Widget>("menuBtn").Clicked += Toggle;
        names = Node.Find("resources").Attach(new PopulateDropdown("tutorials"));
        names.Chosen += name =>
        {
            Toggle();
            Chosen?.Invoke(name);
        };
        Node.Position.X = Closed;
        shade.Visible = false;
    }

    void Toggle()
    {
        isOpen = !isOpen;
        if (isOpen) names.Populate();
        var (startX, endX) = (Node.Position.X, isOpen ? Opened : Closed);
        App.Tweens.Run(Node, Seconds, t =>
        {
            Node.Position.X = float.Lerp(startX, endX, t);
            // Follows the drawer: at position 0, halfway, alpha is .4 * 240 / 480 = .2.
            shade.Alpha = Shade * (Node.Position.X - Closed) / (Opened - Closed);
            // While closing, the shade stays visible until t reaches 1, so that it can fade out.
            shade.Visible = isOpen || t < 1;
        }, Ease.Out);
    }
}
