namespace Velmora.Screen.Text;

/// <summary>The style of a text. Sizes are in canvas units. <see cref="Width"/> is that of the outline.</summary>
public sealed record TextStyle(float Size, Color Colour, Color? Outline = null, float Width = 0, bool Bold = false)
{
    internal FontFace Face => Bold ? FontFace.Bold : FontFace.Regular;
}
