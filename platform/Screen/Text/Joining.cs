using System.Runtime.InteropServices;
using HarfBuzzSharp;
using SkiaSharp;

namespace Velmora.Screen.Text;

/// <summary>
/// Players write in all scripts, and in some the letters join, stack or change places, as in Arabic and Hindi. There a word
/// is drawn as the shapes that its typeface has for it; all other texts are spared that.
/// </summary>
static class Joining
{
    /// <summary>Shapes are measured in these parts of the letters' size.</summary>
    const int Parts = 1000;

    static readonly List<(SKTypeface Face, HarfBuzzSharp.Font Font)> known = [];

    /// <summary>Digits stand alone in all of them, and Thai needs nothing.</summary>
    public static bool IsJoined(int rune) => rune is >= 0x600 and < 0x1800
        && rune is < 0x660 or >= 0x66A and < 0x6F0 or >= 0x6FA and < 0xE00 or >= 0xF00 and < 0x10A0 or >= 0x1780 and < 0x17E0;

    // These have no picture, and say whether their neighbours join.
    static bool GoesOn(int rune) => IsJoined(rune) || rune is 0x200C or 0x200D;

    /// <summary>
    /// Puts shapes in place of the letters of all joined words, in the order in which they are read. They know their width, for
    /// letters of size 1.
    /// </summary>
    public static void Join(List<Letter> letters, Face face)
    {
        for (int from = 0; from < letters.Count; from++)
        {
            var first = letters[from];
            if (!IsJoined(first.Rune)) continue;
            int to = from + 1;
            while (to < letters.Count && GoesOn(letters[to].Rune) && letters[to].Colour == first.Colour && letters[to].Size == first.Size) to++;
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
        int number;
        lock (known)
        {
            number = known.FindIndex(face => face.Face == typeface);
            if (number < 0)
            {
                number = known.Count;
                known.Add((typeface, Open(typeface)));
            }
            known[number].Font.Shape(buffer);
        }
        var (glyphs, places) = (buffer.GlyphInfos, buffer.GlyphPositions);
        var shapes = new Letter[glyphs.Length];
        for (int i = 0; i < shapes.Length; i++)
            shapes[i] = word[(int)glyphs[i].Cluster] with
            {
                Shape = ~(number << 16 | (int)glyphs[i].Codepoint), Width = places[i].XAdvance / (float)Parts,
                Shift = new Vector2(places[i].XOffset, -places[i].YOffset) / Parts
            };
        if (buffer.Direction == Direction.RightToLeft) Array.Reverse(shapes);
        return shapes;
    }

    static HarfBuzzSharp.Font Open(SKTypeface typeface)
    {
        using var file = typeface.OpenStream(out int index);
        var bytes = new byte[file.Length];
        file.Read(bytes, bytes.Length);
        var memory = Marshal.AllocHGlobal(bytes.Length);              // for as long as the game runs
        Marshal.Copy(bytes, 0, memory, bytes.Length);
        var font = new HarfBuzzSharp.Font(new HarfBuzzSharp.Face(new Blob(memory, bytes.Length, MemoryMode.ReadOnly), index));
        font.SetScale(Parts, Parts);
        font.SetFunctionsOpenType();
        return font;
    }

    /// <summary>The typeface of a shape, and its number there.</summary>
    public static (SKTypeface Face, ushort Glyph) Find(int shape)
    {
        lock (known) return (known[~shape >> 16].Face, (ushort)~shape);
    }
}
