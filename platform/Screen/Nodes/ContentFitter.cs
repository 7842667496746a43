/*
 * Measures the text with a limit of 4000 in each fitted direction and the widget's own size in the
 * other, then overwrites only the fitted sides.
 */
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>Gives a widget the width or height of its text.</summary>
public sealed class ContentFitter : Component
{
    const float MaxSize = 4000;

    public bool FitsWidth { get; init; } = true;
    public bool FitsHeight { get; init; }

    public void Fit()
    {
        if (Node is not Widget widget) return;
        var textSize = widget.GetSizeForText(
            new(FitsWidth ? MaxSize : widget.Size.X, FitsHeight ? MaxSize : widget.Size.Y));
        // A text 100.2 wide gives 102.
        if (FitsWidth) widget.Size.X = MathF.Ceiling(textSize.X) + 1;
        if (FitsHeight) widget.Size.Y = MathF.Ceiling(textSize.Y);
    }
}
