using SkiaSharp;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Text;

/// <summary>
/// A drawn character: its picture, and the offset of the picture
/// from the character's position on the line, in pixels.
/// </summary>
readonly record struct Glyph(Picture? Picture, Vector2 Offset);

/// <summary>
/// Characters, drawn once for each size and outline. They are white, so that a text can give them any colour.
/// </summary>
sealed class Glyphs(Atlas atlas)
{
    readonly record struct Key(int Rune, bool Bold, short Size, short Outline, byte Shift);

    readonly Dictionary<Key, Glyph> cache = [];

    /// <summary>Value for the parameter outline: the character itself, for dark text.</summary>
    public const float DarkText = -1;

    /// <summary>
    /// Value for the parameter outline: the character itself, for text with an outline. It is drawn bolder, so that it
    /// stays readable.
    /// </summary>
    public const float BoldText = -2;

    /// <summary>Width of the line that makes a character bolder, as a share of its size.</summary>
    const float BoldLineWidth = .06f;

    /// <param name="rune">a character, or a shape of joined letters</param>
    /// <param name="outline">width of the line around the character, or 0 for the character itself</param>
    /// <param name="shift">distance to the right of a whole pixel, in quarters of a pixel</param>
    public Glyph Get(FontFace face, int rune, int size, float outline, int shift)
    {
        var key = new Key(rune, face == FontFace.Bold, (short)size, (short)MathF.Round(outline * 4), (byte)shift);
        return cache.TryGetValue(key, out var glyph) ? glyph : cache[key] = Draw(face, rune, size, outline, shift / 4f);
    }

    Glyph Draw(FontFace face, int rune, int size, float outline, float shift)
    {
        var (typeface, shape) = rune < 0 ? TextShaping.FindGlyph(rune) : default;
        using var font = typeface != null ? FontFace.CreateFont(typeface, size) : face.CreateFont(size, rune);
        bool isBox = false;
        using var path = typeface != null ? font.GetGlyphPath(shape) : face.GetOutline(rune, font, out isBox);
        if (path == null || path.IsEmpty) return default;
        var box = path.TightBounds;
        float line = outline == BoldText ? size * BoldLineWidth : Math.Max(0, outline);
        float edge = line / 2 + 1;
        box.Inflate(edge, edge);
        int x = (int)MathF.Floor(box.Left), y = (int)MathF.Floor(box.Top);
        int width = (int)MathF.Ceiling(box.Right + shift) - x, height = (int)MathF.Ceiling(box.Bottom) - y;
        var picture = atlas.Draw(width, height, canvas =>
        {
            using var paint = new SKPaint
            {
                IsAntialias = true,
                Color = SKColors.White,
                StrokeJoin = SKStrokeJoin.Round,
                StrokeWidth = line,
                Style = outline switch
                {
                    BoldText => SKPaintStyle.StrokeAndFill,
                    > 0 => SKPaintStyle.Stroke,
                    _ => SKPaintStyle.Fill
                }
            };
            canvas.Translate(shift - x, -y);
            // Characters that are drawn as text become slightly bolder. That is right
            // for light characters, but not for dark characters and outlines.
            if (outline != 0 || rune < 0 || isBox) canvas.DrawPath(path, paint);
            else canvas.DrawText(char.ConvertFromUtf32(rune), 0, 0, SKTextAlign.Left, font, paint);
        });
        return new(picture, new(x, y));
    }

    public void Clear() => cache.Clear();
}
