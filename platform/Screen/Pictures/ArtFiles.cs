using System.Collections.Concurrent;
using System.Globalization;
using System.Text.RegularExpressions;
using System.Xml.Linq;
using SkiaSharp;
using Svg.Skia;

namespace Velmora.Screen.Pictures;

/// <summary>
/// Reads SVG files. Understanding one takes up to a second, drawing it a millisecond: so what was understood is kept
/// in the user's folder and read back as long as the file stays the same. Safe from any thread.
/// </summary>
/// <param name="heroes">the folder of all heroes: what only one of them has lies in his own</param>
public sealed partial class ArtFiles(string art, string? kept = null, string? heroes = null)
{
    static readonly XNamespace svg = "http://www.w3.org/2000/svg";
    static readonly ParallelOptions half = new() { MaxDegreeOfParallelism = Math.Max(1, Environment.ProcessorCount / 2) };

    // The colours of sides: drawn in those of the own one, replaced for the other.
    static readonly Dictionary<string, string> foe = new() { ["#A9DCFF"] = "#FFC2A8", ["#3C93FF"] = "#FF5A48", ["#1C4FC2"] = "#B01E3A" };

    readonly ConcurrentDictionary<string, Lazy<Artwork>> read = new();
    readonly ArtStore store = new(kept);
    readonly Dictionary<string, string> ofHeroes = heroes == null ? [] : FindOwn(heroes);
    readonly SkinColours skins = new(heroes);

    /// <summary>What was drawn by nobody here.</summary>
    public Photos Photos { get; } = new();

    /// <summary>A file of the art folder, without its ending, as one picture.</summary>
    public Artwork Whole(string name) => read.GetOrAdd(name, n => new(() => Read(n, true, false))).Value;

    /// <summary>The same with each top-level group apart; <paramref name="ofFoe"/>: in the colours of the other side.</summary>
    public Artwork Apart(string name, bool ofFoe = false) => read.GetOrAdd((ofFoe ? "!" : "/") + name, _ => new(() => Read(name, false, ofFoe))).Value;

    /// <summary>Understands every drawing that is not yet kept, so that a first start is as quick as any other.</summary>
    public void PrepareAll()
    {
        var shared = Directory.GetFiles(art, "*.svg", SearchOption.AllDirectories).Select(file => Path.GetRelativePath(art, file)[..^4].Replace('\\', '/'));
        Parallel.ForEach([.. shared, .. ofHeroes.Keys, .. skins.Names], half, name =>
        {
            var text = InSkin(name, File.ReadAllText(PathOf(name, ".svg")));
            bool apart = text.Contains("data-pivot") || text.Contains("data-rect");
            if (!store.Has(ArtStore.Key(text, !apart))) Read(name, !apart, false);
            if (apart && foe.Keys.Any(text.Contains)) Read(name, false, true);
        });
    }

    /// <summary>Some of it is in the colours of its side, so the other side's looks different.</summary>
    public bool HasSides(string name) => foe.Keys.Any(File.ReadAllText(PathOf(name, ".svg")).Contains);

    public bool Exists(string name) => File.Exists(PathOf(name, ".svg"));
    internal string PathOf(string name, string ending) => PathOf(skins.EffectOf(name)) + ending;
    string PathOf(string name) => ofHeroes.GetValueOrDefault(name) ?? Path.Combine(art, name);

    // "puppets/lizi_1" is look_1 in the folder of lizi, "icons/lizi_2" is icon_2, "fx/nut" is fx/nut.
    static Dictionary<string, string> FindOwn(string heroes)
    {
        var found = new Dictionary<string, string>();
        foreach (var folder in Directory.GetDirectories(heroes))
            foreach (var file in Directory.GetFiles(folder, "*.svg", SearchOption.AllDirectories))
            {
                string hero = Path.GetFileName(folder), name = Path.GetFileNameWithoutExtension(file);
                found[Path.GetDirectoryName(file) != folder
                    ? "fx/" + name : name.StartsWith("icon") ? "icons/" + hero + name[4..] : "puppets/" + hero + name[4..]] = file[..^4];
            }
        return found;
    }

    Artwork Read(string name, bool whole, bool ofFoe)
    {
        var text = File.ReadAllText(PathOf(name, ".svg"));
        if (ofFoe) text = Colours().Replace(text, static m => foe.GetValueOrDefault(m.Value, m.Value));
        text = InSkin(name, text);
        var key = ArtStore.Key(text, whole);
        if (store.Load(key) is { } known) return known;
        var artwork = whole ? Whole(text, name) : Apart(text, name);
        store.Save(key, artwork);
        return artwork;
    }

    string InSkin(string name, string text) =>
        skins.ColoursOf(name) is { } colours ? Colours().Replace(text, m => colours.GetValueOrDefault(m.Value, m.Value)) : text;

    static Artwork Whole(string text, string name)
    {
        var picture = Understand(text, name);
        var box = picture.CullRect;
        return new() { Size = new(box.Width, box.Height), Parts = [new() { Id = "", Picture = picture, Bounds = new(0, 0, box.Width, box.Height) }] };
    }

    static Artwork Apart(string text, string name)
    {
        var root = XDocument.Parse(text).Root!;
        var shared = string.Concat(
            root.Elements().Where(e => e.Name == svg + "defs" || e.Name == svg + "style").Select(e => e.ToString(SaveOptions.DisableFormatting)));
        string width = (string)root.Attribute("width")!, height = (string)root.Attribute("height")!;
        var groups = root.Elements(svg + "g").Where(g => g.Attribute("id") != null).ToArray();
        var parts = new Part[groups.Length];
        Parallel.For(0, groups.Length, half, i =>
        {
            var g = groups[i];
            bool hidden = (string?)g.Attribute("display") == "none";
            g.Attribute("display")?.Remove();
            var alone = $"<svg xmlns=\"{svg}\" viewBox=\"{root.Attribute("viewBox")!.Value}\" width=\"{width}\" height=\"{height}\">"
                + $"{shared}{g.ToString(SaveOptions.DisableFormatting)}</svg>";
            var rect = Numbers(g, "data-rect");
            var slice = Numbers(g, "data-slice");
            var picture = Understand(alone, name);
            parts[i] = new()
            {
                Id = (string)g.Attribute("id")!, Picture = picture, Hidden = hidden, Bounds = rect == null ? Covered(picture) : default,
                Rect = rect == null ? null : new(rect[0], rect[1], rect[2], rect[3]),
                Slice = slice == null ? null : new(slice[0], slice[1], slice[2], slice[3]),
                Pivot = Point(g, "data-pivot"), Flat = (string?)g.Attribute("data-plane") == "ground"
            };
        });
        return new()
        {
            Size = new(Number(width), Number(height)), Ground = Point(root, "data-ground"), Parts = parts,
            Notes = root.Descendants(svg + "metadata").FirstOrDefault()?.Value ?? ""
        };
    }

    static SKPicture Understand(string text, string name)
    {
        using var file = new SKSvg();
        return file.FromSvg(text) is { } picture ? Copy(picture) : throw new InvalidDataException($"{name}.svg can't be drawn");
    }

    // Disposing the reader ends its picture, and keeping the reader keeps its whole document.
    static SKPicture Copy(SKPicture picture)
    {
        using var data = picture.Serialize();
        return SKPicture.Deserialize(data);
    }

    // Drawn at half its size to see where anything is.
    static unsafe Box Covered(SKPicture picture)
    {
        int width = (int)picture.CullRect.Width / 2 + 1, height = (int)picture.CullRect.Height / 2 + 1;
        var pixels = new uint[width * height];
        fixed (uint* p = pixels)
        {
            using var surface = SKSurface.Create(new SKImageInfo(width, height, SKColorType.Rgba8888, SKAlphaType.Premul), (nint)p, width * 4);
            surface.Canvas.Scale(.5f);
            surface.Canvas.DrawPicture(picture);
            surface.Canvas.Flush();
        }
        int left = width, top = height, right = 0, bottom = 0;
        for (int y = 0; y < height; y++)
        {
            var row = pixels.AsSpan(y * width, width);
            int first = row.IndexOfAnyExcept(0u);
            if (first < 0) continue;
            (left, right) = (Math.Min(left, first), Math.Max(right, row.LastIndexOfAnyExcept(0u) + 1));
            (top, bottom) = (Math.Min(top, y), y + 1);
        }
        return right == 0 ? default : new(left * 2 - 2, top * 2 - 2, (right - left) * 2 + 4, (bottom - top) * 2 + 4);
    }

    static float Number(string text) => float.Parse(text, CultureInfo.InvariantCulture);
    static float[]? Numbers(XElement e, string name) =>
        ((string?)e.Attribute(name))?.Split(' ', StringSplitOptions.RemoveEmptyEntries).Select(Number).ToArray();
    static Vector2? Point(XElement e, string name) => Numbers(e, name) is [var x, var y] ? new(x, y) : null;

    [GeneratedRegex("#[0-9A-F]{6}")] private static partial Regex Colours();
}
