using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>Gives a widget the width or height of its text.</summary>
public sealed class ContentFitter : Component
{
    public bool Wide { get; init; } = true;
    public bool High { get; init; }

    public void Fit()
    {
        if (Node is not Widget widget) return;
        if (Wide) widget.Size.X = 4000;                     // as wide as it wants
        var text = widget.TextSize;
        if (Wide) widget.Size.X = MathF.Ceiling(text.X) + 1;
        if (High) widget.Size.Y = MathF.Ceiling(text.Y);
    }
}
