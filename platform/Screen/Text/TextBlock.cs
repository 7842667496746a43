using System.Runtime.InteropServices;
using Velmora.Screen.Drawing;

namespace Velmora.Screen.Text;

/// <summary>
/// A text that is laid out in a box. If it is too long, it gets smaller, down to three quarters of its size, and breaks
/// into lines. The layout is calculated again when the text, its style or the box changes.
/// </summary>
public sealed class TextBlock
{
    readonly record struct Line(int Start, int End, float Width, float Height);

    /// <summary>Number of steps, of 5% each, by which a text may shrink.</summary>
    const int MaxShrinkSteps = 5;

    const float LineHeight = 1.24f;         // as a share of the font size

    readonly List<Letter> letters = [];
    readonly List<Line> lines = [];
    string text = "";
    TextStyle? style;
    Vector2 box;
    float scale = 1;

    /// <summary>
    /// Whether the text fits into its box. If not, it has its smallest size and extends beyond the box.
    /// </summary>
    public bool Fits { get; private set; } = true;

    /// <summary>The size that the text takes, in canvas units.</summary>
    public Vector2 Size
    {
        get
        {
            var size = Vector2.Zero;
            foreach (var l in lines) size = new(Math.Max(size.X, l.Width), size.Y + l.Height);
            return size * scale;
        }
    }

    internal int LineCount => lines.Count;

    /// <summary>Position of the caret behind the text, if it has one line.</summary>
    public float CaretPosition
    {
        get
        {
            if (letters.Count == 0) return 0;
            var last = letters[^1];
            return IsRightToLeft(last.Rune) ? last.X : last.X + last.Width;
        }
    }
    internal IReadOnlyList<Letter> Letters => letters;

    /// <summary>The smallest font size in the text, in canvas units.</summary>
    public float MinFontSize =>
        letters.Count == 0 ? float.MaxValue : letters.Min(static l => l.Size) * style!.Size * scale;

    /// <param name="shrinks">if false, the text keeps its size and only breaks into lines</param>
    /// <param name="isLabel">whether the text stays on one line if it can</param>
    /// <param name="isBalanced">
    /// whether to make the lines equally long, without adding lines; in a centred text, a line with a single word looks
    /// bad
    /// </param>
    public void Set(string text, TextStyle style, Vector2 box, bool shrinks = true, bool isLabel = false,
        bool isBalanced = false)
    {
        // The options aren't compared. To use others, change the box, too.
        if (text == this.text && style == this.style && box == this.box) return;
        this.text = text;
        this.style = style;
        this.box = box;
        letters.Clear();
        RichText.Read(text, style.Size, letters);
        bool isJoined = false;
        foreach (var l in letters) isJoined |= TextShaping.IsJoined(l.Rune);
        if (isJoined) TextShaping.ShapeWords(letters, style.Face);
        foreach (ref var l in CollectionsMarshal.AsSpan(letters))
        {
            if (l.Rune == '\n')
            {
                l.Width = 0;
                continue;
            }
            float width = l.Shape != 0 ? l.Width : style.Face.GetWidth(l.Rune);
            l.Width = width * l.Size * style.Size;
        }
        Fits = true;
        for (int step = 0; step <= (shrinks ? MaxShrinkSteps : 0); step++)
        {
            scale = 1 - step * .05f;
            BreakIntoLines(box.X / scale);
            float maxHeight = box.Y / scale + style.Size * .3f;
            float textHeight = 0, textWidth = 0;
            foreach (var l in lines)
            {
                textHeight += l.Height;
                textWidth = Math.Max(textWidth, l.Width);
            }
            bool isOneLine = lines.Count == 1;
            bool fits = (isOneLine || textHeight <= maxHeight && !isLabel) && textWidth <= box.X / scale + 1;
            if (fits && (step > 0 || isOneLine || maxHeight >= style.Size * 2 * LineHeight))
            {
                if (isBalanced && !isOneLine) BalanceLines(box.X / scale);
                else if (!isOneLine && SplitLineCount is > 0 and var splitLines)
                {
                    // Prefer one more line to a line break within a clause.
                    BreakIntoLines(box.X / scale, extraLines: 1);
                    if (SplitLineCount >= splitLines || lines.Sum(static line => line.Height) > maxHeight)
                        BreakIntoLines(box.X / scale);
                }
                return;
            }
            // A label that doesn't fit on one line may have several. Begin again at full size.
            if (step == MaxShrinkSteps && isLabel)
            {
                step = -1;
                isLabel = false;
            }
        }
        Fits = false;
    }

    void BalanceLines(float width)
    {
        const float step = .05f, min = .5f;
        int count = lines.Count, splitLines = SplitLineCount;
        for (float share = 1 - step; share >= min; share -= step)
        {
            BreakIntoLines(width * share);
            bool fits = lines.TrueForAll(line => line.Width <= width * share);
            if (fits && lines.Count == count && SplitLineCount <= splitLines) continue;
            BreakIntoLines(width * (share + step));
            return;
        }
    }

    /// <summary>
    /// Number of lines that end within a clause. In Chinese, they may even end within a word, because it has no spaces.
    /// </summary>
    int SplitLineCount => lines.Count(line => line.End < letters.Count && letters[line.End].Rune is not (' ' or '\n')
        && letters[line.End - 1].Rune != ' ' && !IsPunctuation(letters[line.End - 1].Rune));

    /// <summary>
    /// Breaks the text into as few lines as possible. Lines end where a clause ends, if this needs at most
    /// <paramref name="extraLines"/> additional lines.
    /// </summary>
    void BreakIntoLines(float width, int extraLines = 0)
    {
        lines.Clear();
        for (int from = 0; from <= letters.Count;)
        {
            var (to, clause) = FindLineEnd(from, width);
            if (clause > from)
            {
                int moreLines = CountLines(clause, width) - CountLines(to, width);
                if (moreLines <= extraLines)
                {
                    to = clause;
                    extraLines -= moreLines;
                }
            }
            AddLine(from, to);
            from = to == letters.Count || letters[to].Rune == '\n' ? to + 1 : to;
        }
    }

    /// <summary>Returns how many lines the rest of a paragraph takes.</summary>
    int CountLines(int from, float width)
    {
        int count = 0;
        for (; from < letters.Count && letters[from].Rune != '\n'; count++) from = FindLineEnd(from, width).To;
        return count;
    }

    /// <summary>
    /// Returns where a line has to end, and where the last clause in the line ends.
    /// The second value is 0 if no clause ends in the line, or if the line needn't break.
    /// </summary>
    (int To, int Clause) FindLineEnd(int from, float width)
    {
        int lastBreak = 0, clause = 0, index = from;
        for (float usedWidth = 0; index < letters.Count && letters[index].Rune != '\n'; index++)
        {
            if (index > from && MayBreak(letters[index - 1].Rune, letters[index].Rune))
            {
                lastBreak = index;
                if (IsPunctuation(letters[index - 1].Rune)) clause = index;
            }
            usedWidth += letters[index].Width;
            if (usedWidth - GetHangingWidth(index) > width && lastBreak > 0 && letters[index].Rune != ' ')
                return (lastBreak, clause);
        }
        return (index, 0);
    }

    /// <summary>
    /// Returns the width of the blank part of a punctuation mark, which may extend beyond the end of a line.
    /// </summary>
    float GetHangingWidth(int i) => "，。、；".Contains((char)Math.Min(letters[i].Rune, 0xffff)) ? letters[i].Width / 2 : 0;

    // A line may break after a space, and before any Chinese character except closing marks.
    static bool MayBreak(int previous, int next) =>
        previous == ' ' || (next >= 0x2e80 || previous >= 0x2e80) && !IsPunctuation(next) && next != ' ';

    static bool IsPunctuation(int rune) => "，。！？；：）》、”".Contains((char)Math.Min(rune, 0xffff));

    void AddLine(int from, int to)
    {
        while (lines.Count > 0 && from < to && letters[from].Rune == ' ') from++;
        while (to > from && to < letters.Count && letters[to].Rune != '\n' && letters[to - 1].Rune == ' ') to--;
        float x = 0, size = 0;
        foreach (ref var l in CollectionsMarshal.AsSpan(letters)[from..to])
        {
            l.X = x;
            x += l.Width;
            size = Math.Max(size, l.Size);
        }
        ReverseRightToLeft(from, to);
        if (to > from) x -= GetHangingWidth(to - 1);
        lines.Add(new(from, to, x, style!.Size * LineHeight * (size > 0 ? size : 1)));
    }

    /// <summary>Reverses Hebrew and Arabic words, and sequences of them, because they run from right to left.</summary>
    void ReverseRightToLeft(int from, int to)
    {
        var span = CollectionsMarshal.AsSpan(letters);
        for (int i = from; i < to; i++)
        {
            if (!IsRightToLeft(span[i].Rune)) continue;
            int end = i + 1;
            for (int next = end; next < to && (span[next].Rune == ' ' || IsRightToLeft(span[next].Rune)); next++)
                if (span[next].Rune != ' ') end = next + 1;
            float edges = span[i].X + span[end - 1].X + span[end - 1].Width;
            foreach (ref var l in span[i..end]) l.X = edges - l.X - l.Width;
            i = end - 1;
        }
    }

    static bool IsRightToLeft(int rune) =>
        rune is >= 0x590 and < 0x660 or >= 0x66A and < 0x6F0 or >= 0x6FA and < 0x900
            or >= 0xFB1D and < 0xFE00 or >= 0xFE70 and < 0xFEFF;

    /// <param name="point">position relative to the upper left corner of the box</param>
    public string? FindLink(Vector2 point, char align, bool isAtTop)
    {
        float y = isAtTop ? 0 : (box.Y - Size.Y) / 2;
        foreach (var line in lines)
        {
            if (point.Y < y) return null;
            y += line.Height * scale;
            if (point.Y >= y) continue;
            float freeWidth = box.X - line.Width * scale;
            float x = point.X - align switch { 'l' => 0, 'r' => freeWidth, _ => freeWidth / 2 };
            return letters[line.Start..line.End].Find(l => x >= l.X * scale && x < (l.X + l.Width) * scale).Link;
        }
        return null;
    }

    /// <param name="bounds">the box in the window, in canvas units</param>
    /// <param name="align">l, c or r</param>
    /// <param name="zoom">the permanent scale, for which characters are redrawn</param>
    /// <param name="motion">the scale of an animation, which stretches the characters</param>
    internal void Draw(Painter painter, Glyphs glyphs, Box bounds, char align, bool isAtTop, float zoom, float motion,
        float alpha, Color tint)
    {
        if (style == null || letters.Count == 0) return;
        float unit = zoom * motion * scale;
        var outline = style.Outline;
        float outlineWidth = outline == null ? 5 : style.OutlineWidth;
        bool hasOutline = outline != null;
        if (!hasOutline) foreach (var l in letters) hasOutline |= NeedsOutline(l);
        foreach (bool isOutline in (ReadOnlySpan<bool>)[true, false])           // outlines first, behind all characters
        {
            if (isOutline && !hasOutline) continue;
            // The outline fades faster. Otherwise it would show through translucent characters and make them brown.
            float opacity = isOutline ? alpha * alpha : alpha;
            float y = isAtTop ? bounds.Y : bounds.Y + (bounds.Height - Size.Y * zoom * motion) / 2;
            foreach (var line in lines)
            {
                float lineWidth = line.Width * unit;
                float x = align switch
                {
                    'l' => bounds.X,
                    'r' => bounds.Right - lineWidth,
                    _ => bounds.X + (bounds.Width - lineWidth) / 2
                };
                float step = line.Height * unit;
                for (int i = line.Start; i < line.End; i++)
                {
                    var l = letters[i];
                    if (isOutline && outline == null && !NeedsOutline(l)) continue;
                    var colour = isOutline ? outline ?? defaultOutline : l.Colour ?? style.Colour;
                    float glyphOutline = 0;
                    if (isOutline) glyphOutline = outlineWidth * scale * l.Size * zoom;
                    else if (outline != null && l.Shape == 0 && Painter.IsThin(l.Rune)) glyphOutline = Glyphs.BoldText;
                    float size = style.Size * l.Size;
                    var position = new Vector2(x + l.X * unit, y + step / 2 + size * unit * .36f)
                        + l.Shift * (size * unit);
                    painter.DrawCharacter(glyphs, style.Face, l.Shape != 0 ? l.Shape : l.Rune, position,
                        size * scale * zoom, glyphOutline, motion, colour.Times(tint) * opacity);
                    if (l.Link != null && !isOutline)
                        painter.Fill(new(x + l.X * unit, y + step * .88f, l.Width * unit, style.Size * unit * .06f),
                            colour.Times(tint) * alpha);
                }
                y += step;
            }
        }
    }

    /// <summary>
    /// Returns whether a letter in a colour of its own is hard to read on the text's background. Dark texts are on
    /// light backgrounds, where all colours are. On dark backgrounds, only the darker colours are.
    /// </summary>
    bool NeedsOutline(in Letter letter) => letter.Colour is { } colour
        && (style!.Colour.R < 90 || .3f * colour.R + .59f * colour.G + .11f * colour.B < 185);

    static readonly Color defaultOutline = Colours.Parse("#2C1838");
}
