using Velmora.Screen.Text;

namespace Velmora.Screen.Drawing;

public sealed partial class Painter
{
    /// <summary>Draws the pictures of a character in advance, in all variants that the style needs.</summary>
    internal void PrepareCharacter(int rune, TextStyle style)
    {
        int size = (int)MathF.Round(style.Size * PixelsPerUnit);
        for (int shift = 0; shift < (rune < FirstWideRune ? 4 : 1); shift++)
        {
            if (style.Outline != null) Glyphs.Get(style.Face, rune, size, style.OutlineWidth * PixelsPerUnit, shift);
            float bodyOutline = style.Outline != null && IsThin(rune) ? Text.Glyphs.BoldText
                : GetBodyOutline(style.Colour);
            Glyphs.Get(style.Face, rune, size, bodyOutline, shift);
        }
    }

    // Characters below this code point are narrow. Chinese characters are above it.
    const int FirstWideRune = 0x2e80;

    /// <summary>
    /// Whether an outline would hide the character's thin lines, so that they have to
    /// be drawn bolder. Chinese characters have no room for bolder lines.
    /// </summary>
    internal static bool IsThin(int rune) => rune is >= 0 and < FirstWideRune;

    // Dark characters have pictures of their own, see Glyphs.DarkText.
    static float GetBodyOutline(Color colour) => colour.G * 2 < colour.A ? Text.Glyphs.DarkText : 0;

    /// <summary>
    /// Draws a character of a line. A character at its normal size is aligned to
    /// whole pixels, or to quarters of a pixel if it is narrow.
    /// </summary>
    /// <param name="outline">see <see cref="Text.Glyphs.Get"/>, but the width is in canvas units</param>
    internal void DrawCharacter(Glyphs glyphs, FontFace face, int rune, Vector2 position, float size, float outline,
        float scale, Color colour)
    {
        int pixels = (int)MathF.Round(size * PixelsPerUnit);
        if (pixels < 1) return;
        position *= PixelsPerUnit;
        bool isUnscaled = Math.Abs(scale - 1) < .001f;
        float x = MathF.Floor(position.X), fraction = position.X - x;
        int shift = isUnscaled && rune < FirstWideRune ? (int)(fraction * 4) : 0;
        float outlinePixels = outline switch
        {
            > 0 => outline * PixelsPerUnit,
            < 0 => outline,
            _ => GetBodyOutline(colour)
        };
        var glyph = glyphs.Get(face, rune, pixels, outlinePixels, shift);
        if (glyph.Picture is not { } picture) return;
        if (isUnscaled)
        {
            if (rune >= FirstWideRune) x = MathF.Round(position.X);
            float left = x + glyph.Offset.X, top = MathF.Round(position.Y) + glyph.Offset.Y;
            DrawQuad(picture.Texture, left, top, left + picture.Size.X, top + picture.Size.Y, picture.Uv, colour,
                colour);
            return;
        }
        Vector2 from = position + glyph.Offset * scale, to = from + picture.Size * scale;
        DrawQuad(picture.Texture, from.X, from.Y, to.X, to.Y, picture.Uv, colour, colour);
    }
}
