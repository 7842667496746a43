namespace Velmora.Screen.Text;

/// <summary>The style of a text. Sizes are in canvas units.</summary>
/// <param name="OutlineWidth">width of the outline</param>
public sealed record TextStyle(float Size, Color Colour, Color? Outline = null, float OutlineWidth = 0,
    bool Bold = false)
{
    internal FontFace Face => Bold ? FontFace.Bold : FontFace.Regular;
}
