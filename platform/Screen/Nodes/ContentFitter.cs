using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>Gives a widget the width or height of its text.</summary>
public sealed class ContentFitter : Component
{
    const float Most = 4000;

    public bool Wide { get; init; } = true;
    public bool High { get; init; }

    public void Fit()
    {
        if (Node is not Widget widget) return;
        var need = widget.SizeFor(new(Wide ? Most : widget.Size.X, High ? Most : widget.Size.Y));
        if (Wide) widget.Size.X = MathF.Ceiling(need.X) + 1;
        if (High) widget.Size.Y = MathF.Ceiling(need.Y);
    }
}
