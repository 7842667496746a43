using System.Text.Json;
using SkiaSharp;
using Velmora.Screen.Drawing;
using Velmora.Screen.Pictures;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>An upright object on the battlefield. Nearer objects are drawn over farther ones.</summary>
public interface IDepthSorted
{
    /// <summary>Position in the drawing order. Objects with a lower value are nearer to the viewer.</summary>
    float SortingY { get; }

    /// <summary>
    /// The area in which the object can hide units behind it, in canvas units of the window; empty for small objects.
    /// </summary>
    Box ScreenBounds => default;
    void DrawBody(Painter painter);
}

/// <summary>
/// Ground, hedges, trees and light of the garden. The drawings contain the pieces of the first team's half and their
/// positions. The second team's half is the mirror image.
/// </summary>
public sealed class Battlefield
{
    static readonly Color lawn = Colours.Parse("#A2D97C");

    readonly MapLook map = GameData.Map;
    readonly World world;
    readonly ArtFiles art;
    readonly List<Piece> flatPieces = [], uprightPieces = [];
    readonly Dictionary<string, Picture> groundPictures = [];
    Picture? light;
    int cacheVersion = -1;

    sealed class Piece(World world, ArtworkPart part, Vector2 position, float scale) : IDepthSorted
    {
        public float X => position.X;
        public float SortingY => position.Y;

        // The piece is drawn once, for the size after the opening zoom, and stretched while the camera zooms. Drawing a
        // piece again for each size would take too long.
        public Picture GetPicture(Painter painter)
        {
            float density = Math.Abs(scale) * world.DefaultUnit / World.PixelsPerUnit * painter.PixelsPerUnit;
            return painter.LookCache.GetUnscaled(part, density);
        }

        bool IsFlipped => scale < 0 != world.IsMirrored;

        public Box ScreenBounds
        {
            get
            {
                float density = Math.Abs(scale) * world.Unit / World.PixelsPerUnit;
                var box = part.Rect!.Value;
                var pivot = part.Pivot!.Value - box.Position;
                if (IsFlipped) pivot.X = box.Width - pivot.X;
                var foot = world.Bounds.Position + world.ToCanvas(position);
                return new(foot.X - pivot.X * density, foot.Y - pivot.Y * density, box.Width * density,
                    box.Height * density);
            }
        }

        public void DrawBody(Painter painter)
        {
            var bounds = ScreenBounds;
            var place = new Box(bounds.Position + world.PixelShift, bounds.Size);
            if (painter.IsVisible(place)) painter.DrawPicture(GetPicture(painter), place, Color.White, IsFlipped);
        }
    }

    public Battlefield(World world, ArtFiles art)
    {
        this.world = world;
        this.art = art;
        using var places = JsonDocument.Parse(art.ReadParts("battle/beyond").Notes);
        foreach (var sheet in places.RootElement.EnumerateObject())
        {
            var parts = art.ReadParts("battle/" + sheet.Name).Parts.ToDictionary(p => p.Id);
            foreach (var piece in sheet.Value.EnumerateArray())                    // [part ID, x, y, scale]
            {
                string name = piece[0].GetString()!;
                Vector2 position = new(piece[1].GetSingle(), piece[2].GetSingle());
                float scale = piece[3].GetSingle();
                var list = sheet.Name == "lawn" || name.StartsWith("flat_") ? flatPieces : uprightPieces;
                list.Add(new(world, parts[name], position, scale));
                if (position.X != map.Middle)
                    list.Add(new(world, parts[name], position with { X = 2 * map.Middle - position.X }, -scale));
            }
        }
    }

    /// <summary>Adds the upright scenery near the visible area to the objects that are drawn with the units.</summary>
    public void Collect(List<IDepthSorted> objects)
    {
        float halfWidth = world.LocalSize.X / 2 / world.Unit + 10;
        foreach (var piece in uprightPieces)
            if (Math.Abs(piece.X - world.Center.X) < halfWidth) objects.Add(piece);
    }

    /// <summary>Draws the ground and flat objects, below all units.</summary>
    public void DrawBelow(Painter painter)
    {
        if (cacheVersion != painter.LookCache.Version)
        {
            // The cache was emptied, and these pictures with it.
            cacheVersion = painter.LookCache.Version;
            light = null;
            groundPictures.Clear();
        }
        painter.Clear(lawn);
        foreach (var strip in map.Ground) DrawStrip(painter, strip);
        foreach (var piece in flatPieces) piece.DrawBody(painter);
    }

    void DrawStrip(Painter painter, GroundStrip strip)
    {
        var picture = art.ReadPicture(strip.Drawing);
        float density = world.Unit / World.PixelsPerUnit;
        var corner = world.Bounds.Position + world.PixelShift;
        float startX = corner.X + world.ToCanvas(new(strip.From, map.Axis)).X;
        float endX = corner.X + world.ToCanvas(new(strip.To, map.Axis)).X;
        float top = corner.Y + world.ToCanvas(new(strip.From, map.Axis)).Y - picture.Size.Y / 2 * density;
        var place = new Box(Math.Min(startX, endX), top, Math.Abs(endX - startX), picture.Size.Y * density);
        if (!painter.IsVisible(place)) return;
        painter.DrawPicture(GetGroundPicture(painter, strip.Drawing), place, Color.White, endX < startX);
    }

    Picture GetGroundPicture(Painter painter, string file)
    {
        if (groundPictures.TryGetValue(file, out var picture)) return picture;
        var artwork = art.ReadPicture(file);
        picture = Draw(painter, artwork.Picture, artwork.Size, painter.PixelsPerUnit);
        groundPictures[file] = picture;
        return picture;
    }

    /// <summary>Loads the drawings of the ground. Can run on any thread.</summary>
    public void Read()
    {
        foreach (var strip in map.Ground) art.ReadPicture(strip.Drawing);
    }

    /// <summary>Prepares the pictures of the whole garden before play begins.</summary>
    public void Prepare(Prerenderer prerenderer)
    {
        foreach (var strip in map.Ground) prerenderer.Enqueue(painter => GetGroundPicture(painter, strip.Drawing));
        foreach (var piece in flatPieces.Concat(uprightPieces))
            prerenderer.Enqueue(painter => piece.GetPicture(painter));
    }

    static Picture Draw(Painter painter, SKPicture picture, Vector2 size, float scale) =>
        painter.Atlas.Draw((int)(size.X * scale), (int)(size.Y * scale), canvas =>
        {
            canvas.Scale(scale);
            canvas.DrawPicture(picture);
        });

    /// <summary>
    /// Draws sunlight from the upper left and darker corners, which give depth. Both are blurred, so a small picture
    /// is enough.
    /// </summary>
    public void DrawAbove(Painter painter)
    {
        light ??= painter.Atlas.Draw(480, 270, canvas =>
        {
            canvas.Scale(.25f);
            foreach (var part in art.ReadParts("battle/light").Parts)
                if (part.Id is "sun" or "vignette") canvas.DrawPicture(part.Picture);
        });
        painter.DrawPicture(light, world.Bounds, Color.White);
    }
}
