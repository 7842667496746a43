using System.Collections.Concurrent;
using System.Globalization;
using SkiaSharp;
using Velmora.Screen.Storage;

namespace Velmora.Screen.Text;

/// <summary>
/// A weight of the game's typeface, LXGW WenKai. It has simplified and
/// traditional Chinese and all Latin accents. Measuring needs no window.
/// </summary>
public sealed class FontFace
{
    static readonly string[] folders =
    [
        "/usr/share/fonts/truetype/lxgw-wenkai",
        "/usr/share/fonts/lxgw-wenkai",
        "/usr/local/share/fonts",
        "/Library/Fonts",
        Path.Combine(Environment.GetFolderPath(Environment.SpecialFolder.UserProfile), ".local/share/fonts"),
        Environment.GetFolderPath(Environment.SpecialFolder.Fonts)
    ];

    /// <summary>
    /// Fallback fonts for Linux, where the system isn't searched for missing characters. The
    /// first font has most alphabets, the others have those of India and Thailand.
    /// </summary>
    static readonly Lazy<SKFont[]> fallbackFonts = new(static () =>
    {
        string[] scripts =
        [
            "Bengali", "Devanagari", "Gujarati", "Gurmukhi", "Kannada", "Malayalam",
            "Oriya", "Sinhala", "Tamil", "Telugu", "Thai"
        ];
        var names = scripts.Select(static script => $"noto/NotoSans{script}-Regular.ttf")
            .Prepend("dejavu/DejaVuSans.ttf");
        return [.. names.Select(FallbackFileOf).Where(File.Exists)
            .Select(static file => CreateFont(SKTypeface.FromFile(file), 1))];
    });

    public static FontFace Regular { get; } = new("Regular");
    public static FontFace Bold { get; } = new("Bold");

    readonly SKTypeface face;
    readonly SKFont measuringFont;
    readonly ConcurrentDictionary<int, float> widths = new();

    /// <summary>
    /// Typefaces for characters that the game's typeface lacks, because players write in all scripts.
    /// </summary>
    readonly ConcurrentDictionary<int, SKTypeface?> fallbackTypefaces = new();

    static string FallbackFileOf(string name)
    {
        string shipped = DataPath.Combine("fonts", Path.GetFileName(name));
        return File.Exists(shipped) ? shipped : "/usr/share/fonts/truetype/" + name;
    }

    FontFace(string weight)
    {
        var name = $"LXGWWenKai-{weight}.ttf";
        var files = folders.Where(folder => folder != "").Prepend(DataPath.Combine("fonts"))
            .Select(folder => Path.Combine(folder, name));
        var file = files.FirstOrDefault(File.Exists) ?? throw new FileNotFoundException(
            $"The font {name} is missing. On Debian and Ubuntu it comes with the package fonts-lxgw-wenkai.");
        face = SKTypeface.FromFile(file);
        measuringFont = CreateFont(face, 1000);
    }

    /// <summary>Returns a font that has this character.</summary>
    public SKFont CreateFont(float size, int rune) => CreateFont(TypefaceOf(rune), size);

    internal SKTypeface TypefaceOf(int rune) =>
        Has(rune) ? face : fallbackTypefaces.GetOrAdd(rune, FindFallbackTypeface) ?? face;

    static SKTypeface? FindFallbackTypeface(int rune) => SKFontManager.Default.MatchCharacter(rune)
        ?? fallbackFonts.Value.FirstOrDefault(font => font.GetGlyph(rune) != 0)?.Typeface;

    internal static SKFont CreateFont(SKTypeface face, float size) =>
        new(face, size)
        {
            Edging = SKFontEdging.Antialias,
            Subpixel = true,
            LinearMetrics = true,
            Hinting = SKFontHinting.None
        };

    public bool Has(int rune) => measuringFont.GetGlyph(rune) != 0;

    const ushort BoxGlyph = 0;

    /// <summary>
    /// Returns the outline of a character. A character that no font has becomes
    /// a box: if it were left out, two names could look the same.
    /// </summary>
    internal SKPath? GetOutline(int rune, SKFont font, out bool isBox)
    {
        ushort glyph = font.GetGlyph(rune);
        var path = glyph > 0 ? font.GetGlyphPath(glyph) : null;
        isBox = path is not { IsEmpty: false } && IsVisible(rune, hasGlyph: glyph > 0);
        if (!isBox) return path;
        path?.Dispose();
        using var boxFont = CreateFont(face, font.Size);
        return boxFont.GetGlyphPath(BoxGlyph);
    }

    /// <param name="hasGlyph">
    /// whether the font has the character; if it does, an accent may be invisible, because only the character before it
    /// changes
    /// </param>
    static bool IsVisible(int rune, bool hasGlyph) => CharUnicodeInfo.GetUnicodeCategory(rune) switch
    {
        UnicodeCategory.Control or UnicodeCategory.Format or UnicodeCategory.SpaceSeparator
            or UnicodeCategory.LineSeparator or UnicodeCategory.ParagraphSeparator => false,
        UnicodeCategory.NonSpacingMark => !hasGlyph,
        _ => true
    };

    /// <summary>Returns the distance to the next character, for font size 1.</summary>
    public float GetWidth(int rune) => widths.TryGetValue(rune, out float width) ? width : widths[rune] = Measure(rune);

    float Measure(int rune)
    {
        lock (measuringFont)
            if (Has(rune)) return measuringFont.MeasureText([measuringFont.GetGlyph(rune)]) / 1000;
        using var fallbackFont = CreateFont(1000, rune);
        if (fallbackFont.GetGlyph(rune) is > 0 and var glyph) return fallbackFont.MeasureText([glyph]) / 1000;
        return IsVisible(rune, hasGlyph: false) ? measuringFont.MeasureText([BoxGlyph]) / 1000 : 0;
    }
}
