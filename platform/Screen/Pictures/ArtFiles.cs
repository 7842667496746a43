using System.Collections.Concurrent;
using System.Globalization;
using System.Text.RegularExpressions;
using System.Xml.Linq;
using SkiaSharp;
using Svg.Skia;

namespace Velmora.Screen.Pictures;

/// <summary>
/// Reads SVG files. Parsing a file takes up to a second, drawing it a millisecond. Parsed files are
/// therefore kept in the user's folder, and used until the original changes. Thread-safe.
/// </summary>
/// <param name="heroes">the folder of all heroes; the drawings of a single hero are in its own folder</param>
public sealed partial class ArtFiles(string art, string? cacheFolder = null, string? heroes = null)
{
    static readonly XNamespace svg = "http://www.w3.org/2000/svg";
    static readonly ParallelOptions halfTheCores = new()
    {
        MaxDegreeOfParallelism = Math.Max(1, Environment.ProcessorCount / 2)
    };

    // The colours of the teams. Drawings contain the colours of the player's team. For opponents, they are replaced.
    static readonly Dictionary<string, string> opponentColours = new()
    {
        ["#A9DCFF"] = "#FFC2A8",
        ["#3C93FF"] = "#FF5A48",
        ["#1C4FC2"] = "#B01E3A"
    };

    readonly ConcurrentDictionary<string, Lazy<Artwork>> artworks = new();
    readonly ArtStore store = new(cacheFolder);
    readonly Dictionary<string, string> heroFiles = heroes == null ? [] : FindHeroFiles(heroes);
    readonly SkinColours skins = new(heroes);

    /// <summary>Photos from outside the game.</summary>
    public Photos Photos { get; } = new();

    /// <summary>Reads a file of the art folder as one picture. The name has no extension.</summary>
    public Artwork ReadPicture(string name) =>
        artworks.GetOrAdd(name, n => new(() => Read(n, isOnePicture: true, forOpponents: false))).Value;

    /// <summary>
    /// Reads a file with each top-level group as a separate part.
    /// <paramref name="forOpponents"/> selects the colours of the opponents.
    /// </summary>
    public Artwork ReadParts(string name, bool forOpponents = false)
    {
        // The first character keeps the keys of parts, of opponents' parts and of pictures apart.
        string key = (forOpponents ? "!" : "/") + name;
        return artworks.GetOrAdd(key, _ => new(() => Read(name, isOnePicture: false, forOpponents))).Value;
    }

    /// <summary>Parses every drawing that isn't stored yet, so that the first start is as fast as later ones.</summary>
    public void PrepareAll()
    {
        var shared = Directory.GetFiles(art, "*.svg", SearchOption.AllDirectories)
            .Select(file => Path.GetRelativePath(art, file)[..^4].Replace('\\', '/'));
        Parallel.ForEach([.. shared, .. heroFiles.Keys, .. skins.Names], halfTheCores, name =>
        {
            var text = ApplySkinColours(name, File.ReadAllText(GetPath(name, ".svg")));
            bool hasParts = text.Contains("data-pivot") || text.Contains("data-rect");
            // Toys are also shown as icons. The garden's light has parts, but none of them moves.
            bool isShownWhole = !hasParts || name.StartsWith("items/", StringComparison.Ordinal);
            bool isDivided = hasParts || name == "battle/light";
            if (isShownWhole && !store.Has(ArtStore.GetKey(text, isOnePicture: true)))
                Read(name, isOnePicture: true, forOpponents: false);
            if (isDivided && !store.Has(ArtStore.GetKey(text, isOnePicture: false)))
                Read(name, isOnePicture: false, forOpponents: false);
            if (hasParts && opponentColours.Keys.Any(text.Contains))
                Read(name, isOnePicture: false, forOpponents: true);
        });
    }

    /// <summary>Whether the drawing has team colours, so that it looks different for the opponents.</summary>
    public bool HasTeamColours(string name) =>
        opponentColours.Keys.Any(File.ReadAllText(GetPath(name, ".svg")).Contains);

    public bool Exists(string name) => File.Exists(GetPath(name, ".svg"));
    internal string GetPath(string name, string extension) => GetPath(skins.DrawingOf(name)) + extension;
    string GetPath(string name) => heroFiles.GetValueOrDefault(name) ?? Path.Combine(art, name);

    // lizi/look_1.svg is named "puppets/lizi_1", lizi/icon_2.svg "icons/lizi_2", lizi/fx/nut.svg "fx/nut".
    static Dictionary<string, string> FindHeroFiles(string heroes)
    {
        var files = new Dictionary<string, string>();
        foreach (var folder in Directory.GetDirectories(heroes))
            foreach (var file in Directory.GetFiles(folder, "*.svg", SearchOption.AllDirectories))
            {
                string hero = Path.GetFileName(folder), name = Path.GetFileNameWithoutExtension(file);
                string drawing;
                if (Path.GetDirectoryName(file) != folder) drawing = "fx/" + name;
                else if (name.StartsWith("icon")) drawing = "icons/" + hero + name[4..];
                else drawing = "puppets/" + hero + name[4..];
                files[drawing] = file[..^4];
            }
        return files;
    }

    Artwork Read(string name, bool isOnePicture, bool forOpponents)
    {
        var text = File.ReadAllText(GetPath(name, ".svg"));
        if (forOpponents)
            text = ColourPattern().Replace(text, static m => opponentColours.GetValueOrDefault(m.Value, m.Value));
        text = ApplySkinColours(name, text);
        var key = ArtStore.GetKey(text, isOnePicture);
        if (store.Load(key) is { } storedArtwork) return storedArtwork;
        var artwork = isOnePicture ? ReadPicture(text, name) : ReadParts(text, name);
        store.Save(key, artwork);
        return artwork;
    }

    string ApplySkinColours(string name, string text) =>
        skins.ColoursOf(name) is { } colours
            ? ColourPattern().Replace(text, m => colours.GetValueOrDefault(m.Value, m.Value))
            : text;

    static Artwork ReadPicture(string text, string name)
    {
        var picture = Parse(text, name);
        var box = picture.CullRect;
        var part = new ArtworkPart { Id = "", Picture = picture, Bounds = new(0, 0, box.Width, box.Height) };
        return new() { Size = new(box.Width, box.Height), Parts = [part] };
    }

    static Artwork ReadParts(string text, string name)
    {
        var root = XDocument.Parse(text).Root!;
        var shared = string.Concat(root.Elements().Where(e => e.Name == svg + "defs" || e.Name == svg + "style")
            .Select(e => e.ToString(SaveOptions.DisableFormatting)));
        string width = (string)root.Attribute("width")!, height = (string)root.Attribute("height")!;
        var groups = root.Elements(svg + "g").Where(g => g.Attribute("id") != null).ToArray();
        var parts = new ArtworkPart[groups.Length];
        Parallel.For(0, groups.Length, halfTheCores, i =>
        {
            var g = groups[i];
            bool hidden = (string?)g.Attribute("display") == "none";
            g.Attribute("display")?.Remove();
            var groupDocument = $"<svg xmlns=\"{svg}\" viewBox=\"{root.Attribute("viewBox")!.Value}\" "
                + $"width=\"{width}\" height=\"{height}\">"
                + $"{shared}{g.ToString(SaveOptions.DisableFormatting)}</svg>";
            var rect = Numbers(g, "data-rect");
            var slice = Numbers(g, "data-slice");
            var picture = Parse(groupDocument, name);
            parts[i] = new()
            {
                Id = (string)g.Attribute("id")!,
                Picture = picture,
                IsHidden = hidden,
                Bounds = rect == null ? GetCoveredArea(picture) : default,
                Rect = rect == null ? null : new(rect[0], rect[1], rect[2], rect[3]),
                Slice = slice == null ? null : new(slice[0], slice[1], slice[2], slice[3]),
                Pivot = Point(g, "data-pivot"),
                IsFlat = (string?)g.Attribute("data-plane") == "ground"
            };
        });
        return new()
        {
            Size = new(Number(width), Number(height)),
            Ground = Point(root, "data-ground"),
            Parts = parts,
            Notes = root.Descendants(svg + "metadata").FirstOrDefault()?.Value ?? ""
        };
    }

    static SKPicture Parse(string text, string name)
    {
        using var file = new SKSvg();
        return file.FromSvg(text) is { } picture
            ? Copy(picture)
            : throw new InvalidDataException($"{name}.svg can't be drawn");
    }

    // Returns a copy of the picture. Disposing the reader would dispose the original,
    // and without disposing it, the whole document would stay in memory.
    static SKPicture Copy(SKPicture picture)
    {
        using var data = picture.Serialize();
        return SKPicture.Deserialize(data);
    }

    // Returns the area that a picture covers. To find it, the picture is drawn at half its size.
    static unsafe Box GetCoveredArea(SKPicture picture)
    {
        int width = (int)picture.CullRect.Width / 2 + 1, height = (int)picture.CullRect.Height / 2 + 1;
        var pixels = new uint[width * height];
        fixed (uint* p = pixels)
        {
            var format = new SKImageInfo(width, height, SKColorType.Rgba8888, SKAlphaType.Premul);
            using var surface = SKSurface.Create(format, (nint)p, width * 4);
            surface.Canvas.Scale(.5f);
            surface.Canvas.DrawPicture(picture);
            surface.Canvas.Flush();
        }
        int left = width, top = height, right = 0, bottom = 0;
        for (int y = 0; y < height; y++)
        {
            var row = pixels.AsSpan(y * width, width);
            int firstPixel = row.IndexOfAnyExcept(0u);
            if (firstPixel < 0) continue;
            (left, right) = (Math.Min(left, firstPixel), Math.Max(right, row.LastIndexOfAnyExcept(0u) + 1));
            (top, bottom) = (Math.Min(top, y), y + 1);
        }
        return right == 0 ? default : new(left * 2 - 2, top * 2 - 2, (right - left) * 2 + 4, (bottom - top) * 2 + 4);
    }

    static float Number(string text) => float.Parse(text, CultureInfo.InvariantCulture);
    static float[]? Numbers(XElement e, string name) =>
        ((string?)e.Attribute(name))?.Split(' ', StringSplitOptions.RemoveEmptyEntries).Select(Number).ToArray();
    static Vector2? Point(XElement e, string name) => Numbers(e, name) is [var x, var y] ? new(x, y) : null;

    [GeneratedRegex("#[0-9A-F]{6}")] private static partial Regex ColourPattern();
}
