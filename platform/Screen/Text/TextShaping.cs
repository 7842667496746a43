using System.Runtime.InteropServices;
using HarfBuzzSharp;
using SkiaSharp;

namespace Velmora.Screen.Text;

/// <summary>
/// Shapes words in scripts whose letters join, stack or change places, such as Arabic and Hindi.
/// The typeface has special shapes for such words.
/// </summary>
static class TextShaping
{
    /// <summary>Units of the font size in which shapes are measured.</summary>
    const int UnitsPerEm = 1000;

    static readonly List<(SKTypeface Face, HarfBuzzSharp.Font Font)> fonts = [];

    /// <summary>
    /// Whether a character may join with its neighbours. Digits don't, and Thai needs no shaping.
    /// </summary>
    public static bool IsJoined(int rune) =>
        rune is >= 0x600 and < 0x660 or >= 0x66A and < 0x6F0 or >= 0x6FA and < 0xE00        // Arabic to Sinhala
            or >= 0xF00 and < 0x10A0 or >= 0x1780 and < 0x17E0;                             // Tibetan, Myanmar, Khmer

    // U+200C and U+200D are invisible and control whether the characters next to them join.
    static bool ContinuesWord(int rune) => IsJoined(rune) || rune is 0x200C or 0x200D;

    /// <summary>
    /// Replaces the letters of all joined words by shapes, in reading order. The width of a shape is for font size 1.
    /// </summary>
    public static void ShapeWords(List<Letter> letters, FontFace face)
    {
        for (int from = 0; from < letters.Count; from++)
        {
            var first = letters[from];
            if (!IsJoined(first.Rune)) continue;
            int to = from + 1;
            while (to < letters.Count && ContinuesWord(letters[to].Rune)
                && letters[to].Colour == first.Colour && letters[to].Size == first.Size) to++;
            var shapes = ShapesOf(CollectionsMarshal.AsSpan(letters)[from..to], face.TypefaceOf(first.Rune));
            letters.RemoveRange(from, to - from);
            letters.InsertRange(from, shapes);
            from += shapes.Length - 1;
        }
    }

    static Letter[] ShapesOf(ReadOnlySpan<Letter> word, SKTypeface typeface)
    {
        using var buffer = new HarfBuzzSharp.Buffer { ContentType = ContentType.Unicode };
        for (int i = 0; i < word.Length; i++) buffer.Add((uint)word[i].Rune, (uint)i);
        buffer.GuessSegmentProperties();
        int fontIndex;
        lock (fonts)
        {
            fontIndex = fonts.FindIndex(face => face.Face == typeface);
            if (fontIndex < 0)
            {
                fontIndex = fonts.Count;
                fonts.Add((typeface, LoadFont(typeface)));
            }
            fonts[fontIndex].Font.Shape(buffer);
        }
        var (glyphs, positions) = (buffer.GlyphInfos, buffer.GlyphPositions);
        var shapes = new Letter[glyphs.Length];
        for (int i = 0; i < shapes.Length; i++)
            shapes[i] = word[(int)glyphs[i].Cluster] with
            {
                Shape = ~(fontIndex << 16 | (int)glyphs[i].Codepoint),
                Width = positions[i].XAdvance / (float)UnitsPerEm,
                Shift = new Vector2(positions[i].XOffset, -positions[i].YOffset) / UnitsPerEm
            };
        if (buffer.Direction == Direction.RightToLeft) Array.Reverse(shapes);
        return shapes;
    }

    static HarfBuzzSharp.Font LoadFont(SKTypeface typeface)
    {
        using var file = typeface.OpenStream(out int index);
        var bytes = new byte[file.Length];
        file.Read(bytes, bytes.Length);
        // Never freed, because the font is used until the game ends.
        var memory = Marshal.AllocHGlobal(bytes.Length);
        Marshal.Copy(bytes, 0, memory, bytes.Length);
        var data = new Blob(memory, bytes.Length, MemoryMode.ReadOnly);
        var font = new HarfBuzzSharp.Font(new HarfBuzzSharp.Face(data, index));
        font.SetScale(UnitsPerEm, UnitsPerEm);
        font.SetFunctionsOpenType();
        return font;
    }

    /// <summary>Returns the typeface that contains a shape, and the shape's glyph.</summary>
    public static (SKTypeface Face, ushort Glyph) FindGlyph(int shape)
    {
        lock (fonts) return (fonts[~shape >> 16].Face, (ushort)~shape);
    }
}
