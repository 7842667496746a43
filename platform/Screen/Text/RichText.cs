using System.Globalization;
using System.Text;
using Velmora.Screen.Drawing;

namespace Velmora.Screen.Text;

/// <summary>A character of a text, with the colour and size from its tags.</summary>
public struct Letter
{
    public int Rune;
    public Color? Colour;
    public float Size;              // as a share of the style's font size
    public float Width;
    public float X;                 // position in the line

    /// <summary>
    /// In scripts with joined letters: a negative number for the shape that replaces the character, see
    /// <see cref="TextShaping.FindGlyph"/>. Otherwise 0.
    /// </summary>
    public int Shape;

    /// <summary>Offset of the shape, as a share of the font size.</summary>
    public Vector2 Shift;

    /// <summary>The address that a tap on the character opens.</summary>
    public string? Link;
}

/// <summary>
/// Parses complete, known tags: &lt;color=#RRGGBB&gt;, &lt;color=name&gt;, &lt;size=30&gt;,
/// &lt;link=address&gt; and their closing tags. Everything else is shown as written, so players can type anything.
/// </summary>
public static class RichText
{
    const char NoTag = '\u2060';     // an invisible character that Escape adds after "<", so that no tag begins
    const int MaxTagLength = 24, MaxLinkLength = 500;

    static readonly Dictionary<string, Color> coloursByName = new(StringComparer.OrdinalIgnoreCase)
    {
        ["white"] = Color.White,
        ["black"] = Color.Black,
        ["red"] = Colours.Parse("#FF5D3C"),
        ["green"] = Colours.Parse("#50DD4E"),
        ["blue"] = Colours.Parse("#92CDFF"),
        ["yellow"] = Colours.Parse("#FFD800"),
        ["orange"] = Colours.Parse("#FF9C1E"),
        ["purple"] = Colours.Parse("#C9A0FF"),
        ["grey"] = Colours.Parse("#808080"),
        ["gray"] = Colours.Parse("#808080")
    };

    /// <summary>
    /// Escapes a player's text, so that it can be inserted into another text: tags in it have no effect and are shown.
    /// </summary>
    public static string Escape(string text) => text.Replace("<", "<" + NoTag);

    /// <summary>
    /// Appends the characters of a text. <paramref name="size"/> is the
    /// font size of the style, to which the sizes in tags are compared.
    /// </summary>
    public static void Read(ReadOnlySpan<char> text, float size, List<Letter> letters)
    {
        var colours = new Stack<Color>();
        var sizes = new Stack<float>();
        string? link = null;
        while (text.Length > 0)
        {
            int end = text[0] == '<' ? text.IndexOf('>') : -1;
            bool isTag = end is > 0 and < MaxTagLength && TryApplyTag(text[1..end], size, colours, sizes);
            if (!isTag && end is > 0 and < MaxLinkLength) isTag = TryApplyLink(text[1..end], ref link);
            if (isTag)
            {
                text = text[(end + 1)..];
                continue;
            }
            if (text[0] == NoTag)
            {
                text = text[1..];
                continue;
            }
            Rune.DecodeFromUtf16(text, out var rune, out int unitCount);      // half a surrogate pair becomes U+FFFD
            letters.Add(new()
            {
                Rune = rune.Value,
                Colour = colours.Count > 0 ? colours.Peek() : null,
                Size = sizes.Count > 0 ? sizes.Peek() : 1,
                Link = link
            });
            text = text[unitCount..];
        }
    }

    static bool TryApplyLink(ReadOnlySpan<char> tag, ref string? link)
    {
        bool begins = tag.StartsWith("link=");
        if (begins) link = tag[5..].Trim('"').ToString();
        else if (tag is "/link") link = null;
        else return false;
        return true;
    }

    static bool TryApplyTag(ReadOnlySpan<char> tag, float size, Stack<Color> colours, Stack<float> sizes)
    {
        if (tag is "/color")
        {
            colours.TryPop(out _);
            return true;
        }
        if (tag is "/size")
        {
            sizes.TryPop(out _);
            return true;
        }
        if (tag.StartsWith("color="))
        {
            var value = tag[6..].ToString();
            if (!coloursByName.TryGetValue(value, out var colour))
                try { colour = Colours.Parse(value); }
                catch (FormatException) { return false; }
            colours.Push(colour);
            return true;
        }
        if (tag.StartsWith("size=")
            && float.TryParse(tag[5..], NumberStyles.Float, CultureInfo.InvariantCulture, out float points)
            && points is > 0 and < 500)
        {
            sizes.Push(points / size);
            return true;
        }
        return false;
    }
}
